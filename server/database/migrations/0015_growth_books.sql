-- Invitations, boards and subsidies are settled month by month.
CREATE TABLE "closed_months" (
	"period" char(7) PRIMARY KEY NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL
);
--> statement-breakpoint
CREATE TABLE "qualified_friends" (
	"friend_id" uuid NOT NULL,
	"period" text NOT NULL,
	"inviter_id" uuid NOT NULL,
	"qualified_at" timestamp (3) with time zone NOT NULL,
	"held_at" timestamp (3) with time zone,
	CONSTRAINT "qualified_friends_friend_id_period_pk" PRIMARY KEY("friend_id","period")
);
--> statement-breakpoint
CREATE TABLE "rank_marks" (
	"board" text NOT NULL,
	"period" char(7) NOT NULL,
	"user_id" uuid NOT NULL,
	"metric" bigint NOT NULL,
	"reached_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	"rank" integer NOT NULL,
	CONSTRAINT "rank_marks_board_period_rank_pk" PRIMARY KEY("board","period","rank"),
	CONSTRAINT "rank_marks_board_values" CHECK ("rank_marks"."board" in ('task', 'game', 'promotion'))
);
--> statement-breakpoint
ALTER TABLE "rankings" DROP CONSTRAINT "rankings_board_period_rank_unique";--> statement-breakpoint
DROP INDEX "sessions_user_id_index";--> statement-breakpoint
DROP INDEX "rewards_user_id_type_id_index";--> statement-breakpoint
DROP INDEX "rewards_friend_id_index";--> statement-breakpoint
ALTER TABLE "invite_relations" ADD COLUMN "level2_id" uuid;--> statement-breakpoint
ALTER TABLE "invite_relations" ADD COLUMN "asked_by" text;--> statement-breakpoint
ALTER TABLE "invite_relations" ADD COLUMN "proved_at" timestamp (3) with time zone;--> statement-breakpoint
ALTER TABLE "invite_relations" ADD COLUMN "first_withdrawal_at" timestamp (3) with time zone;--> statement-breakpoint
ALTER TABLE "invite_relations" ADD COLUMN "newcomer_done_at" timestamp (3) with time zone;--> statement-breakpoint
ALTER TABLE "rankings" ADD COLUMN "listed" boolean DEFAULT true NOT NULL;--> statement-breakpoint
ALTER TABLE "ledger" ADD COLUMN "counts" boolean;--> statement-breakpoint
ALTER TABLE "qualified_friends" ADD CONSTRAINT "qualified_friends_friend_id_users_id_fk" FOREIGN KEY ("friend_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "qualified_friends" ADD CONSTRAINT "qualified_friends_inviter_id_users_id_fk" FOREIGN KEY ("inviter_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "rank_marks" ADD CONSTRAINT "rank_marks_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
CREATE INDEX "qualified_friends_inviter_id_period_index" ON "qualified_friends" USING btree ("inviter_id","period");--> statement-breakpoint
ALTER TABLE "invite_relations" ADD CONSTRAINT "invite_relations_level2_id_users_id_fk" FOREIGN KEY ("level2_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
CREATE INDEX "sessions_user_id_device_id_index" ON "sessions" USING btree ("user_id","device_id");--> statement-breakpoint
CREATE INDEX "invite_relations_level2_id_bound_at_index" ON "invite_relations" USING btree ("level2_id","bound_at");--> statement-breakpoint
CREATE INDEX "leader_applications_user_id_id_index" ON "leader_applications" USING btree ("user_id","id");--> statement-breakpoint
CREATE INDEX "leader_applications_running" ON "leader_applications" USING btree ("ends_at") WHERE "leader_applications"."status" = 'assessing';--> statement-breakpoint
CREATE INDEX "rankings_order" ON "rankings" USING btree ("board","period",(-"metric"),"reached_at","user_id") WHERE "rankings"."listed";--> statement-breakpoint
CREATE INDEX "rewards_user_id_type_updated_at_index" ON "rewards" USING btree ("user_id","type","updated_at");--> statement-breakpoint
CREATE INDEX "rewards_friend_id_status_index" ON "rewards" USING btree ("friend_id","status");--> statement-breakpoint
CREATE INDEX "rewards_due" ON "rewards" USING btree ("available_at") WHERE "rewards"."status" = 'waiting';--> statement-breakpoint
CREATE INDEX "rewards_lapsing" ON "rewards" USING btree ("expires_at") WHERE "rewards"."status" in ('pending', 'claimable');--> statement-breakpoint
ALTER TABLE "rankings" DROP COLUMN "rank";--> statement-breakpoint
ALTER TABLE "invite_relations" ADD CONSTRAINT "invite_relations_asked_by_values" CHECK ("invite_relations"."asked_by" in ('registration', 'manual'));--> statement-breakpoint
-- How a relation under review began was not kept: a case from the account's first seconds came with the registration.
UPDATE "invite_relations" r SET
	"level2_id" = (SELECT above.inviter_id FROM "invite_relations" above WHERE above.user_id = r.inviter_id),
	"asked_by" = CASE
		WHEN r.source IN ('registration', 'manual') THEN r.source
		WHEN EXISTS (
			SELECT FROM "cases" c
			WHERE c.user_id = r.user_id AND c.type = 'device' AND c.created_at < r.created_at + interval '2 seconds'
		) THEN 'registration'
		ELSE 'manual' END
WHERE r.status <> 'unbound';--> statement-breakpoint
UPDATE "invite_relations" r SET "proved_at" = greatest(u.verified_at, w.updated_at, a.updated_at)
FROM "users" u
JOIN "payout_bindings" w ON w.user_id = u.id AND w.type = 'wechat' AND w.status = 'verified' AND w.name_checked
JOIN "payout_bindings" a ON a.user_id = u.id AND a.type = 'alipay' AND a.status = 'verified'
WHERE u.id = r.user_id AND u.identity_status = 'verified';--> statement-breakpoint
UPDATE "invite_relations" r SET "first_withdrawal_at" = paid.at
FROM (
	SELECT user_id, min(decided_at) AS at FROM "withdrawals" WHERE status = 'paid' AND wallet = 'income' GROUP BY user_id
) paid WHERE paid.user_id = r.user_id;--> statement-breakpoint
INSERT INTO "rankings" ("board", "period", "user_id", "metric", "reached_at", "created_at")
SELECT board, to_char(l.created_at AT TIME ZONE 'UTC' + interval '8 hours', 'YYYY-MM'), l.user_id,
	sum(l.amount_cents), max(l.created_at), min(l.created_at)
FROM "ledger" l JOIN "tasks" t ON t.id = l.task_id
JOIN (VALUES ('task'), ('game')) boards (board) ON board = 'task' OR t.category = '游戏试玩'
WHERE l.kind = 'task_reward_received' GROUP BY 1, 2, 3;--> statement-breakpoint
-- No board was shown in the months that are over, so none of them has prizes.
INSERT INTO "closed_months" ("period", "created_at")
SELECT DISTINCT period, now() FROM "rankings"
WHERE period < to_char(now() AT TIME ZONE 'UTC' + interval '8 hours', 'YYYY-MM');--> statement-breakpoint
INSERT INTO "versions" ("type", "key", "version", "data", "effective_at", "reason", "created_at")
SELECT type, key, 2, CASE type
		WHEN 'invite_program' THEN '{"enabled": true}' || data
		ELSE replace(data::text, '"次月1—5日"', '"次月1日自动到账"')::jsonb END,
	effective_at, '', now()
FROM "versions" WHERE type IN ('invite_program', 'reward_boards') AND version = 1;
