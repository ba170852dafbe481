/*
 * Declares the endpoints for a user's profile, real-name check and payout bindings. Alipay is
 * bound in one call, while WeChat takes several: StartWechatBinding hands out a request id and a
 * link, the user passes the consent page and WeChat, and ReadWechatBinding tells by that id how
 * the request stands. The pages on that way declare no reply schema, unlike the other endpoints
 * here. `satisfies` checks each endpoint yet keeps its own exact type.
 */
import { type Static, Type } from "typebox";
import {
  LONGEST_ALIPAY_ACCOUNT,
  LONGEST_NICKNAME,
  NICKNAME_LENGTH_FAULT,
  SHORTEST_NICKNAME,
} from "./choices";
import { IdempotencyKey, InlineJpeg, Iso, idOf, listOf, Nothing } from "./common";
import type { Endpoint } from "./endpoint";

const RealNameStatus = Type.Enum(["unverified", "pending", "verified", "rejected", "failed"], {
  untold: "unverified",
});

/**
 * Every field is required and none is nullable, so text that does not exist has to come as an
 * empty string.
 */
export const Profile = Type.Object({
  displayName: Type.String(),
  avatarUrl: Type.String(),
  publicId: Type.String(),
  phoneMasked: Type.String(),
  realNameStatus: RealNameStatus,
  realNameMasked: Type.String(),
  /** why the last check was refused, else "" */
  realNameReason: Type.String(),
  createdAt: Iso,
});
export type Profile = Static<typeof Profile>;

/**
 * Has no `unverified`, unlike the status in Profile.
 */
export const Verification = Type.Object({
  id: Type.String(),
  status: Type.Enum(["pending", "verified", "rejected", "failed"], { untold: "pending" }),
});
export type Verification = Static<typeof Verification>;

export const PayChannel = Type.Enum(["wechat", "alipay", "bank_card"]);

/**
 * One schema serves all channels. Testing `type` does not narrow the optional fields in
 * TypeScript, so readers must still handle undefined, also for WeChat.
 */
export const PayoutBinding = Type.Object({
  id: idOf<"binding">(),
  type: PayChannel,
  status: Type.Enum(["pending", "verified", "rejected"], { untold: "pending" }),
  accountMasked: Type.String(),
  /** why it was rejected, else "" */
  reason: Type.String(),
  // WeChat only
  nickname: Type.Optional(Type.String()),
  avatarUrl: Type.Optional(Type.String()),
  externalRealNameStatus: Type.Optional(Type.Enum(["unverified", "verified"])),
  payoutEligible: Type.Optional(Type.Boolean()),
});
export type PayoutBinding = Static<typeof PayoutBinding>;

/**
 * The state of one attempt to bind, not of the binding: it ends as `completed`, where
 * PayoutBinding says `verified`, and it alone can expire.
 */
const WechatBindingRequest = Type.Object({
  id: Type.String(),
  status: Type.Enum(["pending", "completed", "failed", "expired"], { untold: "pending" }),
});

export const ReadProfile = {
  route: "GET /profile",
  reply: Type.Object({ profile: Profile }),
} satisfies Endpoint;

/**
 * An empty body is valid, as both fields are optional. `code` stands after the spread so that it
 * wins over one that InlineJpeg might bring.
 */
export const ChangeProfile = {
  route: "PATCH /profile",
  body: Type.Object({
    displayName: Type.Optional(
      Type.String({
        minLength: SHORTEST_NICKNAME,
        maxLength: LONGEST_NICKNAME,
        message: NICKNAME_LENGTH_FAULT,
        code: "NICKNAME_INVALID",
      }),
    ),
    avatarUrl: Type.Optional(Type.String({ ...InlineJpeg, code: "AVATAR_INVALID" })),
  }),
  reply: Type.Object({ profile: Profile }),
} satisfies Endpoint;

export const ListBindings = {
  route: "GET /profile/bindings",
  reply: listOf(PayoutBinding),
} satisfies Endpoint;

/** A mobile number or an e-mail address */
const AlipayAccount = Type.String({
  minLength: 5,
  maxLength: LONGEST_ALIPAY_ACCOUNT,
  pattern: "^(1\\d{10}|[^\\s@]+@[^\\s@]+\\.[^\\s@]+)$",
  message: "请输入有效的支付宝账号",
  code: "ALIPAY_ACCOUNT_INVALID",
});

export const BindAlipay = {
  route: "PUT /profile/bindings/alipay",
  body: Type.Object({ account: AlipayAccount }),
  reply: Type.Object({ binding: PayoutBinding }),
} satisfies Endpoint;

/**
 * The number is 17 digits and then a digit or a capital X, 18 characters in all; a lower-case x
 * does not match. Only this form is tested here, not the check digit. An Alipay account may be
 * left out, but one that is sent must meet the same rule as in BindAlipay.
 */
export const VerifyRealName = {
  route: "POST /profile/real-name",
  body: Type.Object({
    name: Type.String({
      minLength: 2,
      maxLength: 40,
      message: "请输入真实姓名",
    }),
    idNumber: Type.String({
      pattern: "^\\d{17}[\\dX]$",
      message: "请输入正确的身份证号",
    }),
    alipayAccount: Type.Optional(AlipayAccount),
    idempotencyKey: IdempotencyKey,
  }),
  reply: Type.Object({ verification: Verification }),
} satisfies Endpoint;

/**
 * The reply has no status, only the id to ask ReadWechatBinding with.
 */
export const StartWechatBinding = {
  route: "POST /auth/wechat/official-account/bind/start",
  body: Nothing,
  reply: Type.Object({
    bindingRequest: Type.Object({ id: Type.String() }),
    authorizationUrl: Type.String(),
    qrCodeDataUrl: Type.String(),
  }),
} satisfies Endpoint;

export const ReadWechatBinding = {
  route: "GET /auth/wechat/official-account/bind/:requestId",
  params: Type.Object({ requestId: Type.String() }),
  reply: Type.Object({ bindingRequest: WechatBindingRequest }),
} satisfies Endpoint;

/** The QR code and the link lead to this page, from which the user goes on to WeChat. */
export const ShowWechatConsent = {
  route: "GET /auth/wechat/official-account/consent",
  querystring: Type.Object({ state: Type.Optional(Type.String()) }),
} satisfies Endpoint;

/**
 * Shared so that the return and the answer take the same query: the POST gets code and state in
 * its address too, not in a body. Both are optional, or a user who declined would fail validation
 * instead of reaching the page.
 */
const comingBack = {
  querystring: Type.Object({
    code: Type.Optional(Type.String()),
    state: Type.Optional(Type.String()),
  }),
};

/**
 * WeChat leads the user here, without a code if he has declined. The reply is a page that asks whether to bind his
 * WeChat to the account.
 */
export const ReturnFromWechat = {
  route: "GET /auth/wechat/official-account/callback",
  ...comingBack,
} satisfies Endpoint;

/** What the user has answered on that page. The reply is a page as well. */
export const FinishWechatBinding = {
  route: "POST /auth/wechat/official-account/callback",
  ...comingBack,
} satisfies Endpoint;
