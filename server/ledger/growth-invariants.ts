import { type SQL, sql } from "drizzle-orm";
import { GAME_CATEGORY } from "../../rules/growth";

/** Each query gives `subject`, `stored` and `counted`. */
export const growthInvariants: Record<string, SQL> = {
  "a reward that was paid = its ledger entry": sql`
    SELECT r.key AS subject, CASE WHEN r.status IN ('claimed', 'frozen') THEN r.amount_cents ELSE 0 END AS stored,
      coalesce(l.cents, 0) AS counted
    FROM rewards r
    LEFT JOIN (SELECT ref_id, sum(amount_cents) AS cents FROM ledger GROUP BY ref_id) l ON l.ref_id = r.id
    WHERE r.type <> 'official_refund'`,
  "commissions of a sign-up stay within what the platform earned on it": sql`
    SELECT c.id AS subject, c.micros AS stored, least(c.micros, coalesce(sum(commission_micros + rounding_micros), 0)) AS counted
    FROM (
      SELECT (detail ->> 'applicationId')::uuid AS id, 10000 * sum(amount_cents) AS micros
      FROM rewards WHERE type = 'invite' AND detail ->> 'applicationId' IS NOT NULL GROUP BY 1
    ) c LEFT JOIN revenue ON source_id = c.id
    GROUP BY c.id, c.micros`,
  "task and game boards = the month's payouts that count": sql`
    SELECT board || ' ' || period || ' ' || user_id AS subject, sum(stored) AS stored, sum(counted) AS counted
    FROM (
      SELECT board, period::text, user_id, metric AS stored, 0 AS counted FROM rankings WHERE board <> 'promotion'
      UNION ALL
      SELECT board, to_char(l.created_at AT TIME ZONE 'UTC' + interval '8 hours', 'YYYY-MM'), l.user_id, 0, l.amount_cents
      FROM ledger l JOIN tasks t ON t.id = l.task_id
      JOIN (VALUES ('task'), ('game')) boards (board) ON board = 'task' OR t.category = ${GAME_CATEGORY}
      WHERE l.kind = 'task_reward_received' AND l.counts IS NOT FALSE
    ) both_sides
    GROUP BY board, period, user_id`,
  "promotion board of an open month = its qualified friends": sql`
    SELECT period || ' ' || user_id AS subject, sum(stored) AS stored, sum(counted) AS counted
    FROM (
      SELECT period::text, user_id, metric AS stored, 0 AS counted FROM rankings WHERE board = 'promotion'
      UNION ALL
      SELECT period, inviter_id, 0, 1 FROM qualified_friends WHERE held_at IS NULL AND length(period) = 7
    ) both_sides
    WHERE period NOT IN (SELECT period::text FROM closed_months)
    GROUP BY period, user_id`,
  "prizes of a board stay within the tiers in force at its closing": sql`
    SELECT p.board || ' ' || p.period AS subject, p.cents AS stored, least(p.cents, coalesce(pool.cents, 0)) AS counted
    FROM (
      SELECT detail ->> 'board' AS board, period, sum(amount_cents) AS cents FROM rewards WHERE type = 'ranking' GROUP BY 1, 2
    ) p
    LEFT JOIN closed_months closing USING (period)
    CROSS JOIN LATERAL (
      SELECT sum(("rankTo" - "rankFrom" + 1) * "rewardCents") AS cents
      FROM jsonb_array_elements((
        SELECT data FROM versions WHERE type = 'reward_boards' AND effective_at <= closing.created_at
        ORDER BY version DESC LIMIT 1
      )) rules, jsonb_to_recordset(rules -> 'tiers') tier ("rankFrom" int, "rankTo" int, "rewardCents" int)
      WHERE rules ->> 'activityType' = p.board
    ) pool`,
};
