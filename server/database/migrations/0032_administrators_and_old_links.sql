-- Notices to administrators looked through all users, and the sweep of old links through all links.
CREATE INDEX "download_tokens_expires_at_index" ON "download_tokens" USING btree ("expires_at");--> statement-breakpoint
CREATE INDEX "users_administrators" ON "users" USING btree ("id") WHERE "users"."role" = 'admin';