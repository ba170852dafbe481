/*
 * Compares figures that are stored, such as wallet balances, stock and task counters, with the
 * same figures counted from the rows behind them. Each named query yields one row per subject with
 * both figures. `check` runs a set of such queries in turn through `differencesIn`, which wraps a
 * query and keeps the rows whose figures differ, then labels them with the name of the rule.
 * Nothing is written or repaired here; an empty list means that the rules of that set held.
 */
import { type SQL, sql } from "drizzle-orm";
import type { Database } from "../database/connection";
import { growthInvariants } from "./growth-invariants";

/** Two figures that must always be the same, and are not. */
interface Mismatch {
  /**
   * The key of the query in its record, so renaming a key changes what is reported.
   */
  invariant: string;
  /** The user or task, and where it has several figures, which one */
  subject: string;
  /**
   * The unit depends on the query: cents for balances, micros (10,000 to a cent) for rewards and
   * commissions, plain counts for slots and stock.
   */
  stored: number;
  /**
   * Always in the same unit as `stored`, since the two are compared directly.
   */
  counted: number;
}

// Each query gives `subject`, `stored` and `counted`.

export const balancesAgainstLedger = sql`
  SELECT w.user_id || ' ' || side.name AS subject, side.stored, side.counted
  FROM wallets w
  LEFT JOIN (
    SELECT user_id,
      sum(amount_cents) FILTER (WHERE wallet = 'income') AS income,
      sum(amount_cents) FILTER (WHERE wallet = 'bounty') AS bounty,
      sum(frozen_delta_cents) AS frozen
    FROM ledger GROUP BY user_id
  ) l USING (user_id)
  CROSS JOIN LATERAL (VALUES
    ('income', w.income_cents, coalesce(l.income, 0)),
    ('bounty', w.bounty_cents, coalesce(l.bounty, 0)),
    ('frozen', w.frozen_cents, coalesce(l.frozen, 0))
  ) side(name, stored, counted)`;

/**
 * Ledger entries that spend are negative, so subtracting their sum adds what left the balance. An
 * order of 500 paid from the balance has an entry of -500 and no payment: 0 - (-500) = 500. A
 * refunded payment still counts as money that came in, so an order that is no longer paid balances
 * only with a credit of the same size: 500 - 500 = 0.
 */
export const ordersAgainstPayments = sql`
  SELECT o.id AS subject, CASE WHEN o.status = 'paid' THEN o.amount_cents ELSE 0 END AS stored,
    coalesce(p.cents, 0) - coalesce(l.cents, 0) AS counted
  FROM product_orders o
  LEFT JOIN (SELECT ref_id, sum(amount_cents) AS cents FROM ledger GROUP BY ref_id) l ON l.ref_id = o.id
  LEFT JOIN (
    SELECT order_id, sum(amount_cents) AS cents FROM payments WHERE status IN ('paid', 'refunded') GROUP BY order_id
  ) p ON p.order_id = o.id`;

/**
 * Where a row may exist on one side only, the two sides are stacked with UNION ALL and summed per
 * subject, each giving 0 for the other's figure. A join from the stored side would overlook ledger
 * entries or stock moves that have no stored row at all.
 */
const moneyInvariants: Record<string, SQL> = {
  "balance = sum of ledger entries": balancesAgainstLedger,
  "credit sums = positive ledger entries": sql`
    SELECT user_id AS subject, sum(stored) AS stored, sum(counted) AS counted
    FROM (
      SELECT user_id, total_cents AS stored, 0 AS counted FROM credit_sums
      UNION ALL
      SELECT user_id, 0, amount_cents FROM ledger WHERE amount_cents > 0
    ) both_sides
    GROUP BY user_id`,
  "frozen money = waiting withdrawals": sql`
    SELECT w.user_id AS subject, w.frozen_cents AS stored, coalesce(sum(o.amount_cents), 0) AS counted
    FROM wallets w LEFT JOIN withdrawals o ON o.user_id = w.user_id AND o.status = 'pending'
    GROUP BY w.user_id`,
  "money in a task = what its publisher paid since the last submission": sql`
    SELECT t.id AS subject, t.reward_budget_cents + t.service_fee_cents - t.refunded_cents AS stored,
      -coalesce(sum(l.amount_cents), 0) AS counted
    FROM tasks t LEFT JOIN ledger l
      ON l.task_id = t.id AND l.user_id = t.publisher_id AND l.created_at >= t.submitted_at
    GROUP BY t.id`,
  "stock = sum of its movements": sql`
    SELECT user_id || ' ' || type AS subject, sum(stored) AS stored, sum(counted) AS counted
    FROM (
      SELECT user_id, type, quantity AS stored, 0 AS counted FROM stock
      UNION ALL
      SELECT user_id, type, 0, delta FROM stock_moves WHERE reason <> 'free'
    ) both_sides
    GROUP BY user_id, type`,
  "what an order has cost = what left the balance or was paid outside": ordersAgainstPayments,
};

/**
 * On equal names the later spread wins, so a growth rule named like a money rule would silently
 * replace it.
 */
const bookInvariants = { ...moneyInvariants, ...growthInvariants };

/**
 * A rule that is a limit and not an equality is written with `greatest`, so that it differs only
 * when broken. A budget of 1,000 cents is 10,000,000 micros: slots worth 9,000,000 leave `counted`
 * at 10,000,000 and pass, while slots worth 11,000,000 raise it to 11,000,000 and are reported.
 */
const orderInvariants: Record<string, SQL> = {
  "slots = free + held + completed": sql`
    SELECT t.id AS subject, t.total_slots AS stored,
      t.available_slots + t.completed_count + count(a.id) AS counted
    FROM tasks t LEFT JOIN applications a
      ON a.task_id = t.id AND a.status IN ('doing', 'pending', 'member_rejected', 'appealed')
    GROUP BY t.id`,
  "completed slots = approved sign-ups": sql`
    SELECT t.id AS subject, t.completed_count AS stored, count(a.id) AS counted
    FROM tasks t LEFT JOIN applications a ON a.task_id = t.id AND a.status = 'approved' GROUP BY t.id`,
  "counters of a task = its sign-ups that are over": sql`
    SELECT t.id || ' ' || counter.name AS subject, counter.stored, counter.counted
    FROM tasks t CROSS JOIN LATERAL (
      SELECT count(*) FILTER (WHERE status <> 'approved') AS closed, count(*) FILTER (WHERE auto_approved) AS auto,
        coalesce(sum(revision), 0) AS submissions
      FROM applications WHERE task_id = t.id AND status NOT IN ('doing', 'pending', 'member_rejected', 'appealed')
    ) a
    CROSS JOIN LATERAL (VALUES
      ('closed', t.closed_count, a.closed),
      ('approved by the clock', t.auto_approved_count, a.auto),
      ('submissions', t.past_submission_count, a.submissions)
    ) counter(name, stored, counted)`,
  "used reward = prices of the approved sign-ups": sql`
    SELECT t.id AS subject, t.used_reward_cents * 10000 AS stored, coalesce(sum(a.unit_reward_micros), 0) AS counted
    FROM tasks t LEFT JOIN applications a ON a.task_id = t.id AND a.status = 'approved' GROUP BY t.id`,
  "income booked of an ended task = what was neither paid out nor refunded": sql`
    SELECT t.id AS subject,
      (SELECT coalesce(sum(commission_micros + rounding_micros), 0) FROM revenue WHERE task_id = t.id) AS stored,
      10000 * (t.reward_budget_cents + t.service_fee_cents - t.refunded_cents
        - (SELECT coalesce(sum(payout_cents), 0) FROM applications WHERE task_id = t.id)) AS counted
    FROM tasks t WHERE t.status = 'ended'`,
  "every slot of a task is paid for": sql`
    SELECT t.id AS subject, t.reward_budget_cents * 10000 AS stored,
      greatest(t.reward_budget_cents * 10000,
        t.available_slots * t.unit_reward_micros + coalesce(sum(a.unit_reward_micros), 0)) AS counted
    FROM tasks t LEFT JOIN applications a
      ON a.task_id = t.id AND a.status IN ('doing', 'pending', 'member_rejected', 'appealed', 'approved')
    WHERE t.status IN ('platform_review', 'active', 'paused', 'violated') GROUP BY t.id`,
  "payout of a sign-up = its ledger entries": sql`
    SELECT a.id AS subject, coalesce(a.payout_cents, 0) AS stored, coalesce(sum(l.amount_cents), 0) AS counted
    FROM applications a LEFT JOIN ledger l ON l.application_id = a.id GROUP BY a.id`,
};

/** What the books must always satisfy. Empty while they do. */
export const findMoneyMismatches = (db: Database) => check(db, bookInvariants);

/**
 * The books, and the tasks' counters against their sign-ups. Tasks that a test has inserted directly may fail these.
 */
export const findMismatches = (db: Database) => check(db, { ...bookInvariants, ...orderInvariants });

/**
 * The queries run one after another, each as a statement of its own. Only the figures within one
 * rule are therefore sure to belong to the same moment; writes may fall between two rules.
 */
async function check(db: Database, invariants: Record<string, SQL>): Promise<Mismatch[]> {
  const found: Mismatch[] = [];
  for (const [invariant, query] of Object.entries(invariants)) {
    // The total is dropped here, so a rule with more than `MOST_DIFFERENCES` broken rows adds only
    // that many to the list.
    const { differences } = await differencesIn(db, query);
    found.push(...differences.map((difference) => ({ invariant, ...difference })));
  }
  return found;
}

/**
 * Bounds the rows that one query returns, not the total that comes with them.
 */
export const MOST_DIFFERENCES = 100;

/** The first mismatches and their count. One statement, so it sees a consistent snapshot. */
export async function differencesIn(db: Database, figures: SQL) {
  // The window count is taken before LIMIT, so 250 differences give 100 rows, each with a total of
  // 250. There is no ORDER BY, so which 100 come back is not fixed. A NULL figure makes `<>`
  // unknown and drops the row, which is why the queries wrap sums that may be empty in `coalesce`.
  const { rows } = await db.execute<{ subject: string; stored: number; counted: number; total: number }>(sql`
    SELECT subject, stored::bigint, counted::bigint, count(*) OVER () AS total
    FROM (${figures}) figures WHERE stored <> counted LIMIT ${MOST_DIFFERENCES}`);
  // Every row repeats the same total, so it is read from the first and removed from all. Without
  // rows there is none to read, and the total is 0.
  return { differences: rows.map(({ total: _, ...difference }) => difference), total: rows[0]?.total ?? 0 };
}
