-- The console finds the cases of a task and of a sign-up.
CREATE INDEX "cases_task_id_index" ON "cases" USING btree ("task_id");--> statement-breakpoint
CREATE INDEX "cases_application_id_index" ON "cases" USING btree ("application_id");