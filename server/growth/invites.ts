import { and, eq, gt, like, sql } from "drizzle-orm";
import type { Id } from "../../contract/common";
import type { GrowthTier } from "../../contract/invites";
import {
  type InviteProgramConfiguration,
  type InviteProgramState,
  type InviteRecord,
  ReadInvites,
  ReconcileInvites,
} from "../../contract/invites";
import { chinaMonth } from "../../rules/china-time";
import { answer, type Routes } from "../answer";
import type { Asked } from "../asked";
import { clock } from "../clock";
import { configured } from "../configuration";
import type { Database } from "../database/connection";
import { ledger } from "../database/schema";
import { read } from "../transact";
import { readRelation } from "./relation";

export type ConfiguredGrowthTier = Pick<GrowthTier, "targetCount" | "rewardCents" | "enabled" | "sortOrder">;

export const inviteRoutes: Routes = async (app) => {
  answer(app, ReconcileInvites, async () => ({}));
  answer(app, ReadInvites, read(readInvites));
};

const LEADER_TARGET = 10;

async function readInvites(
  db: Database,
  { user, origin }: Asked<typeof ReadInvites>,
): Promise<InviteProgramState> {
  const [relation, items, rewardCents, program, tiers] = await Promise.all([
    readRelation(db, user.id),
    friendsOf(db, user.id),
    earnedByInvitations(db, user.id),
    configured<InviteProgramConfiguration>(db, "invite_program"),
    configured<ConfiguredGrowthTier[]>(db, "growth_tiers"),
  ]);
  const level1Count = items.filter(({ level }) => level === 1).length;
  return {
    ...relation,
    stats: {
      level1Count,
      level2Count: items.length - level1Count,
      totalCount: items.length,
      rewardCents,
      todayLevel1Count: 0,
      todayLevel2Count: 0,
      todayRewardCents: 0,
    },
    inviteUrl: `${origin}/register?inviteCode=${user.publicId}`,
    growth: {
      completedLevel1Count: 0,
      totalRewardCents: tiers.reduce((sum, tier) => sum + (tier.enabled ? tier.rewardCents : 0), 0),
      claimedTargets: [],
      tiers: tiers.map((tier) => ({
        ...tier,
        status: "in_progress",
        reason: "",
        qualifiedCount: 0,
        pendingReviewCount: 0,
      })),
    },
    leaderPromotionQualification: {
      periodKey: chinaMonth(clock.now()),
      qualified: false,
      rank: null,
      rewardQualifiedCount: 0,
    },
    leaderSubsidyPeriods: [],
    promotionReward: null,
    loginRedPacket: {
      maximumReward: program.loginPacketMaximumCents / 100,
      pendingCount: 0,
      pendingPackets: [],
      packets: [],
    },
    leaderApplication: {
      status: "not_applied",
      appliedAt: null,
      assessmentStartsAt: null,
      assessmentEndsAt: null,
      qualifiedAt: null,
      activatedAt: null,
      targetLevel1Count: LEADER_TARGET,
      rewardQualifiedLevel1Count: 0,
    },
    programConfiguration: { configuration: { ...program, enabled: true } },
  };
}

/** The friends that the user invited, and those whom they invited in turn. */
async function friendsOf(db: Database, userId: Id<"user">): Promise<InviteRecord[]> {
  const { rows } = await db.execute<{
    level: 1 | 2;
    publicId: string;
    displayName: string;
    boundAt: Date;
  }>(sql`
    WITH friends AS (
      SELECT user_id, 1 AS level, bound_at FROM invite_relations WHERE inviter_id = ${userId} AND status = 'bound'
    )
    SELECT level, public_id AS "publicId", display_name AS "displayName", bound_at AS "boundAt"
    FROM (
      SELECT * FROM friends
      UNION ALL
      SELECT user_id, 2, bound_at
      FROM invite_relations WHERE inviter_id = ANY (ARRAY(SELECT user_id FROM friends)) AND status = 'bound'
    ) invited JOIN users ON users.id = invited.user_id
    ORDER BY bound_at DESC`);
  return rows.map((row) => ({ ...row, boundAt: new Date(row.boundAt).toISOString() }));
}

async function earnedByInvitations(db: Database, userId: Id<"user">): Promise<number> {
  const [earned] = await db
    .select({ cents: sql<number>`coalesce(sum(${ledger.amountCents}), 0)::bigint` })
    .from(ledger)
    .where(and(eq(ledger.userId, userId), gt(ledger.amountCents, 0), like(ledger.kind, "%invite%")));
  return earned?.cents ?? 0;
}
