-- What pauses or lapses by the clock is found without looking at every row.
DROP INDEX "tasks_expiring";--> statement-breakpoint
CREATE INDEX "stock_lapsing" ON "stock" USING btree ("expires_at") WHERE "stock"."expires_at" is not null;--> statement-breakpoint
CREATE INDEX "stock_moves_free" ON "stock_moves" USING btree ("user_id","created_at") WHERE "stock_moves"."reason" = 'free';--> statement-breakpoint
CREATE INDEX "tasks_shown_once" ON "tasks" USING btree ("display_once_at") WHERE "tasks"."display_once_at" is not null;--> statement-breakpoint
CREATE INDEX "tasks_expiring" ON "tasks" USING btree ("expiry_pause_at") WHERE "tasks"."expiry_pause_at" is not null;