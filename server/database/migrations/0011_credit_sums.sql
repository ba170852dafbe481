-- The wallet shows its sums without adding up the whole ledger.
CREATE TABLE "credit_sums" (
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"total_cents" bigint NOT NULL,
	"day" date NOT NULL,
	"day_cents" bigint NOT NULL,
	CONSTRAINT "credit_sums_user_id_type_pk" PRIMARY KEY("user_id","type"),
	CONSTRAINT "credit_sums_type_values" CHECK ("credit_sums"."type" in ('task', 'benefit', 'invite', 'other'))
);
--> statement-breakpoint
ALTER TABLE "credit_sums" ADD CONSTRAINT "credit_sums_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
CREATE INDEX "identity_checks_user_id_id_index" ON "identity_checks" USING btree ("user_id","id");--> statement-breakpoint
CREATE INDEX "ledger_user_id_wallet_id_index" ON "ledger" USING btree ("user_id","wallet","id");--> statement-breakpoint
INSERT INTO "credit_sums" ("user_id", "type", "total_cents", "day", "day_cents")
SELECT DISTINCT ON ("user_id", "type") "user_id", "type", sum("cents") OVER (PARTITION BY "user_id", "type"), "day", "cents"
FROM (
	SELECT "user_id",
		CASE
			WHEN "kind" IN ('task_reward_received', 'task_unused_refund', 'task_end_refund') THEN 'task'
			WHEN "kind" = 'benefit_reward' THEN 'benefit'
			WHEN "kind" = 'invite_reward' THEN 'invite'
			ELSE 'other'
		END AS "type",
		("created_at" AT TIME ZONE 'UTC' + interval '8 hours')::date AS "day",
		sum("amount_cents") AS "cents"
	FROM "ledger" WHERE "amount_cents" > 0 GROUP BY 1, 2, 3
) "days"
ORDER BY "user_id", "type", "day" DESC;
