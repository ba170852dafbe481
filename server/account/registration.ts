/*
 * Opens an account for a visitor whose phone number is proved by an SMS token. A first step checks
 * the request in a short transaction of its own and then hashes the password. A second, in another
 * transaction, uses up the proof, creates the user, records the agreements, ties him to an inviter
 * if he names one, and signs him in. No lock is held between the two, so the second looks again at
 * what may have changed.
 */
import { Register } from "../../contract/account";
import { Refusal } from "../base/refusal";
import type { Database, Tx } from "../database/connection";
import { inTransaction } from "../database/connection";
import { bindNewcomer } from "../growth/inviter";
import { anyone } from "../http/access";
import { answer, type Routes } from "../http/answer";
import type { Asked, Visitor } from "../http/asked";
import { transactAfter } from "../http/transact";
import { checkSwitch } from "../records/configuration";
import { checkVersions, recordAgreements } from "./agreements";
import { checkNewPassword } from "./password-strength";
import { hashForNumber } from "./passwords";
import { lockProof, useProof } from "./phone-proof";
import { newAuthSession } from "./sign-in";
import { createUser, hasAccount } from "./users";

export const registrationRoutes: Routes = async (app) => {
  answer(app, Register, transactAfter(checkAndHash, register), anyone);
};

type Registration = Asked<typeof Register, Visitor>;

const proofOf = ({ body }: Registration) =>
  ({ token: body.smsVerificationToken, purpose: "register", phone: body.phone }) as const;

const registered = (message = "该手机号已注册，请直接登录") => new Refusal("PHONE_REGISTERED", message);

/** Only who may register gets the processor's time for a password. */
async function checkAndHash(db: Database, asked: Registration) {
  const { phone, password } = asked.body;
  await inTransaction(db, async (tx) => {
    await checkSwitch(tx, "registrationEnabled");
    checkVersions(asked.body);
    checkNewPassword(password, phone);
    const { usedAt } = await lockProof(tx, proofOf(asked), asked.settings);
    // The reply to this very registration was lost.
    if (usedAt) throw registered("注册已成功，请直接登录");
    if (await hasAccount(tx, phone)) throw registered();
  });
  // Hashing waits until the transaction has ended, so that it holds neither a connection nor the
  // lock on the proof.
  return hashForNumber(phone, password);
}

async function register(tx: Tx, asked: Registration, passwordHash: string) {
  const { phone, inviterPublicId, ...accepted } = asked.body;
  const isFirstUse = await useProof(tx, proofOf(asked), asked);
  // Another request may have used the proof or taken the number during the hashing.
  if (!isFirstUse || (await hasAccount(tx, phone))) throw registered();

  const user = await createUser(tx, { phone, passwordHash, deviceId: asked.deviceId }, asked.settings);
  await recordAgreements(tx, user.id, accepted, "注册确认");
  if (inviterPublicId) await bindNewcomer(tx, user, inviterPublicId);
  // openSession wants the account locked; nobody else can see this one before the commit.
  return newAuthSession(tx, user.id, asked);
}
