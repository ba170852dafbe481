/*
 * Supplies the cast: fixed publisher and member names, a helper that creates users with a checked
 * identity, and one that puts money into a wallet. Other code looks people up by these names, so
 * renaming one here affects those places too.
 */
import type { Id } from "../../../contract/common";
import { createUser } from "../../account/users";
import { clock } from "../../base/clock";
import { newId } from "../../base/ids";
import { digest, encrypt } from "../../base/secrets";
import type { Settings } from "../../base/settings";
import type { Tx } from "../../database/connection";
import { move } from "../../ledger/move";
import { SAMPLE_MONEY } from "../task";

export const publishers = {
  青禾工作室: { plan: "yearly", avatar: "avatar-leaf" },
  南窗科技: { plan: "halfyear", avatar: "avatar-wave" },
  一杯热茶: { plan: "quarterly", avatar: "avatar-cup" },
  风筝小站: { plan: "monthly", avatar: "avatar-kite" },
  周末拾荒者: { plan: "quarterly", avatar: null },
  阿梁同学: { plan: null, avatar: null },
  橘子汽水: { plan: null, avatar: null },
};
export type PublisherName = keyof typeof publishers;

/**
 * Order matters: the task stories take members from the front of this list, and twelve names are
 * the most that one task can draw.
 */
export const members = [
  "清晨六点半",
  "山里来的风",
  "小鱼干",
  "一只橘猫",
  "赵大力",
  "南方的雪",
  "面包和盐",
  "阿宁",
  "跑步的蜗牛",
  "木子李",
  "夏天的蝉",
  "老周",
];

/** A user whose identity the platform has checked. */
export async function verifiedUser(
  tx: Tx,
  settings: Settings,
  values: Parameters<typeof createUser>[1] & { realName: string },
) {
  // The real name is split off so that only its encrypted form reaches createUser. The remaining
  // columns are spread last and therefore win over the defaults, for instance over verifiedAt.
  const { realName, ...columns } = values;
  return createUser(
    tx,
    {
      identityStatus: "verified",
      realNameEnc: encrypt(realName, settings),
      identityDigest: digest(`sample:${columns.phone}`, settings),
      verifiedAt: clock.now(),
      ...columns,
    },
    settings,
  );
}

export async function recharge(tx: Tx, userId: Id<"user">, amountCents: number) {
  // A new id in the source key keeps two recharges of the same user and amount apart.
  await move(tx, userId, {
    wallet: "bounty",
    kind: "recharge_confirmed",
    amountCents,
    sourceKey: `sample-recharge:${newId()}`,
    detail: { providerReference: SAMPLE_MONEY },
  });
}
