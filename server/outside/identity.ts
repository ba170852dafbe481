import type { Verification } from "../../contract/profile";
import { Refusal } from "../base/refusal";
import type { Settings } from "../base/settings";

interface Answer {
  /** `pending` leaves it to an administrator. */
  status: Verification["status"];
  /** Why, in a sentence for people */
  reason: string;
}

/** What the server needs of a service that knows who people are. */
interface IdentityProvider {
  name: string;
  /** Whether a name and an identity number belong together. */
  check: (person: { name: string; idNumber: string }) => Promise<Answer>;
}

/** What the stand-in answers to a name that contains the word; any other name is verified. */
const answers: [word: string, Answer][] = [
  ["不符", { status: "rejected", reason: "姓名与身份证号不一致，请核对后重新提交。" }],
  ["故障", { status: "failed", reason: "认证服务暂时无法核验，请稍后重新提交。" }],
  ["待审", { status: "pending", reason: "未能自动核验，需要人工审核。" }],
];

const standIn: IdentityProvider = {
  name: "stand-in",
  check: async ({ name }) =>
    answers.find(([word]) => name.includes(word))?.[1] ?? { status: "verified", reason: "" },
};

/** No provider is connected yet: on a development server the name entered chooses the outcome. */
export function identityProvider({ production }: Pick<Settings, "production">): IdentityProvider {
  if (production) {
    throw new Refusal("IDENTITY_UNAVAILABLE", "实名认证服务暂时不可用，请稍后重试", { status: 503 });
  }
  return standIn;
}
