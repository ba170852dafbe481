-- Every 15 seconds the tasks of closed accounts are looked for, among all users.
CREATE INDEX "users_disabled" ON "users" USING btree ("id") WHERE "users"."status" = 'disabled';