-- On millions of rows a task's log, its export page and erasing an account took seconds or failed. While this runs, what is
-- read only goes on: the statements that keep readers out come last.
CREATE INDEX "audit_task_operations" ON "audit" USING btree ("entity_type","entity_id","id") WHERE "audit"."source" = 'task_operation';--> statement-breakpoint
CREATE INDEX "notices_of_cases" ON "notices" USING btree ("entity_id") WHERE "notices"."entity_type" not in ('task', 'application', 'submission');--> statement-breakpoint
CREATE INDEX "applications_paid_by_task" ON "applications" USING btree ("task_id","reviewed_at") WHERE "applications"."status" = 'approved';--> statement-breakpoint
ALTER TABLE "idempotency" ADD COLUMN "names" text[] DEFAULT '{"unread"}' NOT NULL;--> statement-breakpoint
CREATE INDEX "idempotency_names" ON "idempotency" USING gin ("names") WITH (fastupdate=false);--> statement-breakpoint
DROP INDEX "audit_entity_type_entity_id_id_index";--> statement-breakpoint
DROP INDEX "notices_entity_id_index";--> statement-breakpoint
-- Anybody can name a payout account, so only approved ones are taken.
DROP INDEX "payout_bindings_one_owner";--> statement-breakpoint
CREATE UNIQUE INDEX "payout_bindings_one_owner" ON "payout_bindings" USING btree ("type","account_digest") WHERE "payout_bindings"."status" = 'verified';
