import { type Static, Type } from "typebox";
import { LONGEST_PASSWORD, SHORTEST_PASSWORD } from "./choices";
import { Iso, idOf, listOf, Nothing, nullable, PublicId, pathId, withChanges } from "./common";
import type { Endpoint } from "./endpoint";

export const AuthUser = Type.Object({
  id: idOf<"user">(),
  publicId: Type.String(),
  displayName: Type.String(),
  /** masked */
  phone: Type.String(),
  role: Type.Enum(["user", "admin"]),
  membership: Type.Object({
    active: Type.Boolean(),
    planId: Type.String(),
    expiresAt: nullable(Iso),
  }),
});
export type AuthUser = Static<typeof AuthUser>;

export const LoginSession = Type.Object({
  id: idOf<"session">(),
  deviceName: Type.String(),
  ipHashPrefix: Type.String(),
  lastSeenAt: Iso,
  expiresAt: Iso,
  current: Type.Boolean(),
});
export type LoginSession = Static<typeof LoginSession>;

/** Proves that the password was typed into this very app, which sends it along as `X-Password-Proof`. */
const PasswordProof = Type.Optional(Type.String());

/** Whoever does not say so sends his token alone, which is then believed for some hours where he typed the password. */
const KeepsProof = Type.Optional(Type.Boolean());

export const AuthSession = Type.Object({
  token: Type.String(),
  passwordProof: PasswordProof,
  user: AuthUser,
  session: Type.Optional(LoginSession),
});
export type AuthSession = Static<typeof AuthSession>;

const Phone = Type.String({
  pattern: "^1\\d{10}$",
  message: "请输入正确的手机号",
});

const NewPassword = Type.String({
  minLength: SHORTEST_PASSWORD,
  maxLength: LONGEST_PASSWORD,
  message: `密码须为${SHORTEST_PASSWORD}—${LONGEST_PASSWORD}个字符`,
});
/**
 * A password that is typed to sign in: one of the wrong length is refused like any wrong password, not by this
 * schema.
 */
export const KnownPassword = Type.String({ maxLength: 1000 });

export const ProofPurpose = Type.Enum(["register", "reset_password", "change_phone"]);
export type ProofPurpose = Static<typeof ProofPurpose>;

/** Ids, codes and tokens of the proof of a phone number: what does not fit is simply unknown. */
const Secret = Type.String({ maxLength: 2000 });

export const CreateCaptcha = {
  route: "POST /auth/captcha",
  body: Type.Object({ purpose: ProofPurpose }),
  reply: Type.Object({ captchaId: Type.String(), imageDataUrl: Type.String() }),
} satisfies Endpoint;

export const SendSmsCode = {
  route: "POST /auth/sms/send",
  body: Type.Object({
    phone: Phone,
    captchaId: Secret,
    captchaCode: Secret,
    purpose: ProofPurpose,
  }),
  reply: Type.Object({
    smsChallengeId: Type.String(),
    retryAfterSeconds: Type.Integer(),
  }),
} satisfies Endpoint;

export const VerifySmsCode = {
  route: "POST /auth/sms/verify",
  body: Type.Object({
    phone: Phone,
    smsChallengeId: Secret,
    smsCode: Secret,
    purpose: ProofPurpose,
  }),
  reply: Type.Object({ smsVerificationToken: Type.String() }),
} satisfies Endpoint;

export const Register = {
  route: "POST /auth/register",
  body: Type.Object({
    phone: Phone,
    password: NewPassword,
    keepsProof: KeepsProof,
    smsVerificationToken: Secret,
    agreementAccepted: Type.Literal(true),
    userAgreementVersion: Type.String({ maxLength: 40 }),
    privacyPolicyVersion: Type.String({ maxLength: 40 }),
    inviterPublicId: Type.Optional(PublicId),
  }),
  reply: AuthSession,
} satisfies Endpoint;

export const LogIn = {
  route: "POST /auth/login",
  body: Type.Object({
    phone: Type.String({ maxLength: 40 }),
    password: KnownPassword,
    keepsProof: KeepsProof,
  }),
  reply: AuthSession,
} satisfies Endpoint;

export const LogOut = {
  route: "POST /auth/logout",
} satisfies Endpoint;

export const ReadOwnUser = {
  route: "GET /auth/me",
  reply: Type.Object({ user: AuthUser }),
} satisfies Endpoint;

export const ResetPassword = {
  route: "POST /auth/password/reset",
  body: Type.Object({
    phone: Phone,
    newPassword: NewPassword,
    smsVerificationToken: Secret,
  }),
} satisfies Endpoint;

export const ChangePassword = {
  route: "POST /auth/password/change",
  body: Type.Object({
    currentPassword: KnownPassword,
    newPassword: NewPassword,
    logoutOtherSessions: Type.Boolean(),
    keepsProof: KeepsProof,
  }),
  reply: Type.Object({ token: Type.String(), passwordProof: PasswordProof, session: LoginSession }),
} satisfies Endpoint;

/** The answer to the refusal `SIGN_IN_AGAIN` */
export const ProvePassword = {
  route: "POST /auth/password/prove",
  body: Type.Object({
    password: KnownPassword,
    keepsProof: KeepsProof,
  }),
  reply: Type.Object({ passwordProof: PasswordProof }),
} satisfies Endpoint;

export const ListSessions = {
  route: "GET /auth/sessions",
  reply: listOf(LoginSession),
} satisfies Endpoint;

export const EndSession = {
  route: "DELETE /auth/sessions/:id",
  params: pathId<"session">(),
} satisfies Endpoint;

export const EndOtherSessions = {
  route: "POST /auth/sessions/revoke-others",
  body: Nothing,
  reply: Type.Object({ revokedCount: Type.Integer() }),
} satisfies Endpoint;

export const ChangePhone = {
  route: "POST /profile/phone",
  body: Type.Object({ phone: Phone, smsVerificationToken: Secret }),
} satisfies Endpoint;

export const SystemSettings = Type.Object({
  platformName: Type.String({ minLength: 2, maxLength: 40 }),
  supportLabel: Type.String({ minLength: 2, maxLength: 40 }),
  announcementBanner: Type.String({ maxLength: 200 }),
  registrationEnabled: Type.Boolean({ untold: true }),
  taskPublishingEnabled: Type.Boolean({ untold: true }),
  withdrawalsEnabled: Type.Boolean({ untold: true }),
  supportEnabled: Type.Boolean({ untold: true }),
});
export type SystemSettings = Static<typeof SystemSettings>;

export const ReadSystemConfig = {
  route: "GET /system/config",
  reply: Type.Object({
    settings: Type.Object({
      ...SystemSettings.properties,
      /** Not switched in the console. Where it is not told, withdrawals to WeChat can be paid. */
      wechatPayoutsEnabled: Type.Optional(Type.Boolean()),
    }),
    /** who runs the platform and how he is reached; empty where nobody has said so */
    company: Type.String(),
    /** the platform's in the register of websites (备案) */
    icpNumber: Type.String(),
  }),
} satisfies Endpoint;

const ClockTime = Type.String({ pattern: "^([01]\\d|2[0-3]):[0-5]\\d$" });

export const NotificationPreferences = Type.Object({
  inAppEnabled: Type.Boolean(),
  smsEnabled: Type.Boolean(),
  securitySmsEnabled: Type.Boolean(),
  /** both set or both null */
  quietHoursStart: nullable(ClockTime),
  quietHoursEnd: nullable(ClockTime),
  timezone: Type.String({ maxLength: 60 }),
});
export type NotificationPreferences = Static<typeof NotificationPreferences>;

const SavedPreferences = Type.Object({
  ...NotificationPreferences.properties,
  inAppEnabled: Type.Boolean({ untold: true }),
  securitySmsEnabled: Type.Boolean({ untold: true }),
  timezone: Type.String({ untold: "Asia/Shanghai" }),
});

export const ReadPreferences = {
  route: "GET /notification-preferences",
  reply: Type.Object({ preferences: SavedPreferences }),
} satisfies Endpoint;

export const ChangePreferences = {
  route: "PUT /notification-preferences",
  /** what is absent stays */
  body: withChanges(NotificationPreferences.properties),
  reply: Type.Object({ preferences: SavedPreferences }),
} satisfies Endpoint;
