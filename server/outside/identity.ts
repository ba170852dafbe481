import type { Verification } from "../../contract/profile";
import { tellOutage } from "../base/outages";
import type { AliyunKey } from "../base/outside-settings";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";
import { askAliyun } from "./aliyun";
import { refusedBy } from "./ask";

export interface IdentityAnswer {
  /** `pending` leaves it to an administrator. */
  status: Verification["status"];
  /** Why, in a sentence for people */
  reason: string;
}

/** What the server needs of a service that knows who people are. */
interface IdentityProvider {
  name: string;
  /** Whether a name and an identity number belong together. Refuses where the service turns out not to be at our disposal. */
  check: (person: { name: string; idNumber: string }) => Promise<IdentityAnswer>;
}

const mismatch = { status: "rejected", reason: "姓名与身份证号不一致，请核对后重新提交。" } as const;
const undecided = { status: "pending", reason: "未能自动核验，需要人工审核。" } as const;

/** What the stand-in answers to a name that contains the word; any other name is verified. */
const answers: [word: string, IdentityAnswer][] = [
  ["不符", mismatch],
  ["故障", { status: "failed", reason: "认证服务暂时无法核验，请稍后重新提交。" }],
  ["待审", undecided],
];

const standIn: IdentityProvider = {
  name: "stand-in",
  check: async ({ name }) =>
    answers.find(([word]) => name.includes(word))?.[1] ?? { status: "verified", reason: "" },
};

/** What 阿里云 answers, with its finding where it has come to one */
const findings: Record<string, IdentityAnswer> = {
  "200.1": { status: "verified", reason: "" },
  "200.2": mismatch,
  "200.3": undecided,
  // No such number can exist. Whoever waited for an administrator could not correct his slip.
  401: { status: "rejected", reason: "身份证号有误，请核对后重新提交。" },
};

/** Not ordered, not allowed, not paid: the key may be there for SMS alone. */
const notOurs = /^(410|411|412|Forbidden(\..+)?)$/;

const aliyun = (key: AliyunKey): IdentityProvider => ({
  name: "阿里云",
  check: async ({ name, idNumber }) => {
    const { Code, ResultObject } = await askAliyun<{ Code: unknown; ResultObject: { BizCode?: unknown } }>(
      "identity",
      key,
      {
        host: "cloudauth.aliyuncs.com",
        action: "Id2MetaVerify",
        version: "2019-03-07",
        form: { ParamType: "normal", IdentifyNum: idNumber, UserName: name },
      },
    );
    // Codes come as texts or as numbers.
    const finding = `${Code}` === "200" ? `200.${ResultObject?.BizCode}` : `${Code}`;
    const answer = findings[finding];
    if (answer) return answer;
    const fault = refusedBy("identity", finding);
    if (!notOurs.test(finding)) throw fault;
    tellOutage(fault.message);
    throw unavailable();
  },
});

const unavailable = () =>
  new Refusal("IDENTITY_UNAVAILABLE", "实名认证服务暂时不可用，请稍后重试", { status: 503 });

/** On a development server the name entered chooses the outcome. */
export function identityProvider({
  production,
  outside: { identity },
}: Pick<Settings, "production" | "outside">): IdentityProvider {
  if (!production) return standIn;
  if (!identity) throw unavailable();
  return aliyun(identity);
}
