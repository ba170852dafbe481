-- Rows from before three rules: rounding is booked, no token is kept in a reply, and no name looks like the staff.
-- What the rounding of the service fee has left to the platform, of the tasks that have ended.
INSERT INTO "revenue" ("id", "kind", "source_id", "task_id", "gross_micros", "commission_micros", "rounding_micros", "created_at")
SELECT id, 'task_service_fee', id, id, 0, 0, rounding, ended_at FROM (
	SELECT t.id, coalesce(t.ended_at, t.updated_at) AS ended_at,
		(t.reward_budget_cents + t.service_fee_cents - t.refunded_cents - t.used_reward_cents) * 10000
			- (SELECT coalesce(sum(commission_micros), 0) FROM "revenue" WHERE task_id = t.id AND kind = 'task_service_fee') AS rounding
	FROM "tasks" t WHERE t.status = 'ended'
) ended WHERE rounding <> 0;--> statement-breakpoint
DELETE FROM "idempotency" WHERE "reply"::text ~ '"(token|uploadToken|smsVerificationToken|authorizationUrl|singleUse)":';--> statement-breakpoint
-- Names that only invisible characters and blanks let through.
UPDATE "users" SET "display_name" = '榕帆用户_' || right("public_id", 4)
WHERE "role" = 'user' AND regexp_replace(
	normalize("display_name", NFKC),
	'[\s\u00ad\u0300-\u036f\u061c\u115f\u1160\u17b4\u17b5\u180b-\u180f\u200b-\u200f\u2060-\u206f\u2800\ufe00-\ufe0f\ufeff\U000e0000-\U000e0fff]', '', 'g'
) ~ '^$|官方|客服|管理员|\d{7}';
