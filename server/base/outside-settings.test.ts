import { generateKeyPairSync } from "node:crypto";
import { expect, test } from "vitest";
import { readOutsideAccounts } from "./outside-settings";
import { readSettings } from "./settings";

const { privateKey, publicKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
const inOneLine = (key: Buffer) => key.toString("base64");
const secretText = inOneLine(privateKey.export({ format: "der", type: "pkcs8" }));
const ownPublicText = inOneLine(publicKey.export({ format: "der", type: "spki" }));
const providersKey = generateKeyPairSync("rsa", { modulusLength: 2048 }).publicKey;

const all = {
  PUBLIC_URL: "https://tasks.example.com",
  ALIYUN_KEY_ID: "id",
  ALIYUN_KEY_SECRET: "secret",
  SMS_SIGN: "榕帆集",
  SMS_TEMPLATES: "SMS_1, SMS_2, SMS_3, SMS_4, SMS_5",
  ALIPAY_APP_ID: "2021",
  ALIPAY_PRIVATE_KEY: secretText,
  ALIPAY_PUBLIC_KEY: inOneLine(providersKey.export({ format: "der", type: "spki" })),
  WECHAT_APP_ID: "wx1",
  WECHAT_APP_SECRET: "secret",
};

test.each([
  { WECHAT_APP_SECRET: "" },
  { ALIYUN_KEY_SECRET: " " },
  { ALIYUN_KEY_ID: "", ALIYUN_KEY_SECRET: "" },
  { SMS_SIGN: "" },
  { SMS_TEMPLATES: "SMS_1,SMS_2,SMS_3,SMS_4" },
  { SMS_TEMPLATES: "SMS_1,SMS_2,SMS_3,SMS_4,SMS_4" },
  { PUBLIC_URL: "" },
  { ALIPAY_PRIVATE_KEY: secretText.slice(0, -100) },
  // The commonest mistake: no answer would ever count as signed.
  { ALIPAY_PUBLIC_KEY: ownPublicText },
])("half of a service ends the start, and the message names what is missing: %o", (changes) => {
  const [name = ""] = Object.keys(changes);
  expect(() => readOutsideAccounts({ ...all, ...changes })).toThrow(name);
});

test("each service may be missing, and a key comes in any of its forms", () => {
  const forms = [
    inOneLine(privateKey.export({ format: "der", type: "pkcs1" })),
    privateKey.export({ format: "pem", type: "pkcs8" }).toString(),
  ];
  for (const ALIPAY_PRIVATE_KEY of forms)
    expect(readOutsideAccounts({ ...all, ALIPAY_PRIVATE_KEY }).alipay?.privateKey.equals(privateKey)).toBe(
      true,
    );
  const { ALIYUN_KEY_ID, ALIYUN_KEY_SECRET } = all;
  expect(readOutsideAccounts({ ALIYUN_KEY_ID, ALIYUN_KEY_SECRET })).toMatchObject({
    identity: { keyId: "id" },
    sms: null,
    alipay: null,
    wechat: null,
  });
  // A test in a terminal that holds them must send nobody an SMS.
  const { outside } = readSettings({ ...all, DATA_DIR: "test-results/settings" });
  expect(Object.values(outside)).toEqual([null, null, null, null]);
});
