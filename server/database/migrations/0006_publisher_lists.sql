-- A publisher reads his lists and counters without joining or counting all sign-ups.
DELETE FROM "project_names" WHERE "status" = 'pending';--> statement-breakpoint
ALTER TABLE "project_names" DROP CONSTRAINT "project_names_status_values";--> statement-breakpoint
ALTER TABLE "project_names" DROP CONSTRAINT "project_names_task_id_tasks_id_fk";
--> statement-breakpoint
DROP INDEX "applications_task_id_status_index";--> statement-breakpoint
ALTER TABLE "applications" ADD COLUMN "publisher_id" uuid;--> statement-breakpoint
UPDATE "applications" SET "publisher_id" = t."publisher_id" FROM "tasks" t WHERE t."id" = "task_id";--> statement-breakpoint
ALTER TABLE "applications" ALTER COLUMN "publisher_id" SET NOT NULL;--> statement-breakpoint
ALTER TABLE "tasks" ADD COLUMN "auto_approved_count" integer DEFAULT 0 NOT NULL;--> statement-breakpoint
ALTER TABLE "tasks" ADD COLUMN "closed_count" integer DEFAULT 0 NOT NULL;--> statement-breakpoint
ALTER TABLE "tasks" ADD COLUMN "past_submission_count" integer DEFAULT 0 NOT NULL;--> statement-breakpoint
CREATE INDEX "applications_task_id_status_id_index" ON "applications" USING btree ("task_id","status","id");--> statement-breakpoint
CREATE INDEX "applications_task_id_created_at_index" ON "applications" USING btree ("task_id","created_at");--> statement-breakpoint
CREATE INDEX "applications_publisher_id_status_id_index" ON "applications" USING btree ("publisher_id","status","id");--> statement-breakpoint
CREATE INDEX "applications_waiting_by_task" ON "applications" USING btree ("task_id","submitted_at","id") WHERE "applications"."status" = 'pending';--> statement-breakpoint
CREATE INDEX "applications_waiting_by_publisher" ON "applications" USING btree ("publisher_id","submitted_at","id") WHERE "applications"."status" = 'pending';--> statement-breakpoint
ALTER TABLE "project_names" DROP COLUMN "status";--> statement-breakpoint
ALTER TABLE "project_names" DROP COLUMN "task_id";--> statement-breakpoint
UPDATE "tasks" SET "closed_count" = a.closed, "auto_approved_count" = a.auto, "past_submission_count" = a.submissions
FROM (
  SELECT "task_id", count(*) FILTER (WHERE "status" <> 'approved') AS closed,
    count(*) FILTER (WHERE "auto_approved") AS auto, sum("revision") AS submissions
  FROM "applications" WHERE "status" NOT IN ('doing', 'pending', 'member_rejected', 'appealed') GROUP BY "task_id"
) a WHERE a."task_id" = "tasks"."id";
