/*
 * Pins the signature that `signedRequest` computes for one fixed input, without a network call.
 * Moment and nonce are passed in because their defaults differ on every run, and both are signed.
 */
import { expect, test } from "vitest";
import { signedRequest } from "./aliyun";

test("a request is signed as in the service's own example", () => {
  const { headers } = signedRequest(
    { keyId: "YourAccessKeyId", keySecret: "YourAccessKeySecret" },
    {
      host: "ecs.cn-shanghai.aliyuncs.com",
      action: "RunInstances",
      version: "2014-05-26",
      query: { RegionId: "cn-shanghai", ImageId: "win2019_1809_x64_dtc_zh-cn_40G_alibase_20230811.vhd" },
    },
    { now: new Date("2023-10-26T10:22:32Z"), nonce: "3156853299f313e23d1673dc12e1703d" },
  );
  // No form is given, so `content-type` is missing from the signed names.
  expect(headers.authorization).toBe(
    "ACS3-HMAC-SHA256 Credential=YourAccessKeyId,SignedHeaders=host;x-acs-action;x-acs-content-sha256;x-acs-date;x-acs-signature-nonce;x-acs-version,Signature=06563a9e1b43f5dfe96b81484da74bceab24a1d853912eee15083a6f0f3283c0",
  );
});
