-- A worker reads his list, and what he has done of a project, without joining the tasks.
ALTER TABLE "applications" ADD COLUMN "project_key" text;--> statement-breakpoint
UPDATE "applications" SET "project_key" = t."project_key" FROM "tasks" t WHERE t."id" = "task_id";--> statement-breakpoint
ALTER TABLE "applications" ALTER COLUMN "project_key" SET NOT NULL;--> statement-breakpoint
UPDATE "cases" SET "target_id" = t."publisher_id" FROM "tasks" t WHERE t."id" = "task_id" AND "type" = 'order_dispute';--> statement-breakpoint
DROP TRIGGER append_only ON "submissions";--> statement-breakpoint
CREATE INDEX "cases_target_id_type_index" ON "cases" USING btree ("target_id","type");--> statement-breakpoint
CREATE INDEX "applications_member_id_status_id_index" ON "applications" USING btree ("member_id","status","id");--> statement-breakpoint
CREATE INDEX "applications_done_projects" ON "applications" USING btree ("member_id","project_key") WHERE "applications"."status" = 'approved';