-- The trends of the overview are read from indexes.
CREATE INDEX "users_created_at_index" ON "users" USING btree ("created_at");--> statement-breakpoint
CREATE INDEX "applications_paid" ON "applications" USING btree ("reviewed_at") WHERE "applications"."status" = 'approved';--> statement-breakpoint
CREATE INDEX "tasks_created_at_index" ON "tasks" USING btree ("created_at");