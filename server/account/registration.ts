import { Register } from "../../contract/account";
import { arePublished } from "../../rules/agreements";
import { anyone } from "../access";
import { answer, type Routes } from "../answer";
import type { Asked, Visitor } from "../asked";
import type { Tx } from "../database/connection";
import { agreements } from "../database/schema";
import { bindInviter, findInviter } from "../growth/inviter";
import { Refusal } from "../refusal";
import { transact } from "../transact";
import { hashPassword } from "./passwords";
import { useProof } from "./phone-proof";
import { newAuthSession } from "./sign-in";
import { checkSwitch } from "./system-config";
import { createUser, hasAccount } from "./users";

export const registrationRoutes: Routes = async (app) => {
  answer(app, Register, transact(register), anyone);
};

async function register(tx: Tx, asked: Asked<typeof Register, Visitor>) {
  const { phone, password, smsVerificationToken: token, inviterPublicId, ...accepted } = asked.body;
  await checkSwitch(tx, "registrationEnabled");
  if (!arePublished(accepted.userAgreementVersion, accepted.privacyPolicyVersion)) {
    throw new Refusal("AGREEMENT_VERSION_INVALID", "协议版本不存在，请刷新后重试", { status: 400 });
  }
  const isFirstUse = await useProof(tx, { token, purpose: "register", phone }, asked.settings);
  if (!isFirstUse || (await hasAccount(tx, phone)))
    throw new Refusal("PHONE_REGISTERED", "该手机号已注册，请直接登录");

  const passwordHash = await hashPassword(password);
  const user = await createUser(tx, { phone, passwordHash, deviceId: asked.deviceId }, asked.settings);
  const source = "注册确认";
  await tx.insert(agreements).values([
    { userId: user.id, type: "user_agreement", version: accepted.userAgreementVersion, source },
    { userId: user.id, type: "privacy_policy", version: accepted.privacyPolicyVersion, source },
  ]);
  // An unknown number never stops a registration.
  const inviter = inviterPublicId && (await findInviter(tx, inviterPublicId));
  if (inviter) await bindInviter(tx, user, inviter.id, "registration");
  return newAuthSession(tx, user.id, asked);
}
