import { createPrivateKey, createPublicKey, type KeyObject } from "node:crypto";
import { CannotStart } from "./cannot-start";

export interface AliyunKey {
  keyId: string;
  keySecret: string;
}

/** The texts that carriers have approved, in the order in which `SMS_TEMPLATES` lists their codes */
const templateNames = ["register", "reset_password", "change_phone", "security", "notice"] as const;
export type SmsTemplate = (typeof templateNames)[number];

/** The accounts at the services outside. Who needs one that is null is told that it is not available. */
export interface OutsideAccounts {
  identity: AliyunKey | null;
  sms: (AliyunKey & { sign: string; templates: Record<SmsTemplate, string> }) | null;
  alipay: { appId: string; privateKey: KeyObject; publicKey: KeyObject } | null;
  wechat: { appId: string; secret: string } | null;
}

/** Kept from whatever the server starts, such as its own database. */
export const secretNames = ["ALIYUN_KEY_SECRET", "ALIPAY_PRIVATE_KEY", "WECHAT_APP_SECRET"];

const names = {
  aliyun: ["ALIYUN_KEY_ID", "ALIYUN_KEY_SECRET"],
  sms: ["SMS_SIGN", "SMS_TEMPLATES"],
  alipay: ["ALIPAY_APP_ID", "ALIPAY_PRIVATE_KEY", "ALIPAY_PUBLIC_KEY"],
  wechat: ["WECHAT_APP_ID", "WECHAT_APP_SECRET"],
};

type Environment = Record<string, string | undefined>;

/** Only production has any: a test in a terminal that holds the settings must not send real messages. */
export const noAccounts: OutsideAccounts = { identity: null, sms: null, alipay: null, wechat: null };

export function readOutsideAccounts(env: Environment): OutsideAccounts {
  const [keyId, keySecret] = readGroup(env, names.aliyun);
  const [sign, templates] = readGroup(env, names.sms, names.aliyun);
  const [alipayId, privateKey, publicKey] = readGroup(env, names.alipay, ["PUBLIC_URL"]);
  const [wechatId, secret] = readGroup(env, names.wechat, ["PUBLIC_URL"]);
  const aliyun = keyId && keySecret ? { keyId, keySecret } : null;
  return {
    identity: aliyun,
    sms: aliyun && sign && templates ? { ...aliyun, sign, templates: readTemplates(templates) } : null,
    alipay:
      alipayId && privateKey && publicKey ? { appId: alipayId, ...readKeys(privateKey, publicKey) } : null,
    wechat: wechatId && secret ? { appId: wechatId, secret } : null,
  };
}

/** All of a group or none: half of one is a slip, and would only be noticed by who needs the service. */
function readGroup(env: Environment, group: string[], needed: string[] = []) {
  const values = group.map((name) => env[name]?.trim());
  if (!values.some(Boolean)) return [];
  const missing = [...group, ...needed].filter((name) => !env[name]?.trim());
  if (missing.length === 0) return values;
  const given = group.filter((name) => env[name]?.trim());
  throw new CannotStart(`${given.join(" and ")} without ${missing.join(" and ")}: set all of them, or none.`);
}

function readTemplates(text: string) {
  const codes = text.split(",").map((code) => code.trim());
  if (codes.length !== templateNames.length || !codes.every(Boolean) || new Set(codes).size < codes.length) {
    const wanted = `${templateNames.length} different codes, with commas, for ${templateNames.join(", ")}`;
    throw new CannotStart(`SMS_TEMPLATES must list ${wanted}: ${text}`);
  }
  return Object.fromEntries(templateNames.map((name, at) => [name, codes[at]])) as Record<
    SmsTemplate,
    string
  >;
}

/** The keys are never repeated in a message. */
function readKeys(privateText: string, publicText: string) {
  const privateKey = readKey("ALIPAY_PRIVATE_KEY", privateText, (key) => {
    try {
      return createPrivateKey({ key, format: "der", type: "pkcs8" });
    } catch {
      return createPrivateKey({ key, format: "der", type: "pkcs1" });
    }
  });
  const publicKey = readKey("ALIPAY_PUBLIC_KEY", publicText, (key) =>
    createPublicKey({ key, format: "der", type: "spki" }),
  );
  if (publicKey.equals(createPublicKey(privateKey))) {
    throw new CannotStart(
      "ALIPAY_PUBLIC_KEY is the app's own (应用公钥): give Alipay's (支付宝公钥), which the platform shows beside it.",
    );
  }
  return { privateKey, publicKey };
}

/** One line of base64, as Alipay's tool and pages give it, or with the header and the line breaks of a PEM file. */
function readKey(name: string, text: string, read: (key: Buffer) => KeyObject) {
  try {
    const key = read(Buffer.from(text.replace(/-----[^-]+-----|\s/g, ""), "base64"));
    if (key.asymmetricKeyType === "rsa") return key;
  } catch {
    // Told below, without what the key's reader says of it.
  }
  throw new CannotStart(`${name} cannot be read: give the whole RSA key as one line of base64.`);
}
