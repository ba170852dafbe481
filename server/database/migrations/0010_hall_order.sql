-- The hall is read in each of its orders from an index; sign-ups keep the regions of their task.
DROP INDEX "marks_type_target_id_index";--> statement-breakpoint
DROP INDEX "tasks_hall";--> statement-breakpoint
CREATE INDEX "applications_member_id_task_id_index" ON "applications" USING btree ("member_id","task_id");--> statement-breakpoint
CREATE INDEX "marks_type_target_id_created_at_user_id_index" ON "marks" USING btree ("type","target_id","created_at","user_id");--> statement-breakpoint
CREATE INDEX "tasks_newest" ON "tasks" USING btree ("quick_review",coalesce("refreshed_at", "approved_at", "created_at"),"id") WHERE "tasks"."status" = 'active';--> statement-breakpoint
CREATE INDEX "tasks_newest_by_category" ON "tasks" USING btree ("category","quick_review",coalesce("refreshed_at", "approved_at", "created_at"),"id") WHERE "tasks"."status" = 'active';--> statement-breakpoint
CREATE INDEX "tasks_best_paid" ON "tasks" USING btree ("unit_reward_micros",coalesce("refreshed_at", "approved_at", "created_at"),"id") WHERE "tasks"."status" = 'active';--> statement-breakpoint
CREATE INDEX "tasks_promoted" ON "tasks" USING btree (greatest("topped_until", "recommendation_until")) WHERE "tasks"."status" = 'active';--> statement-breakpoint
UPDATE "applications" SET "task_snapshot" =
	("task_snapshot" - '{publisherPublicId,publisherDisplayName,publisherAvatarUrl}'::text[])
	|| jsonb_build_object('regionMode', "tasks"."content" -> 'regionMode', 'regions', "tasks"."content" -> 'regions')
FROM "tasks" WHERE "tasks"."id" = "applications"."task_id";
