-- Whoever comes back after a deletion is known as the same person.
ALTER TABLE "users" DROP CONSTRAINT "users_identityDigest_unique";--> statement-breakpoint
ALTER TABLE "stock_moves" DROP CONSTRAINT "stock_moves_reason_values";--> statement-breakpoint
ALTER TABLE "users" ADD COLUMN "phone_digest" "bytea";--> statement-breakpoint
ALTER TABLE "users" ADD COLUMN "person_id" uuid;--> statement-breakpoint
UPDATE "users" SET "person_id" = "id";--> statement-breakpoint
ALTER TABLE "users" ALTER COLUMN "person_id" SET NOT NULL;--> statement-breakpoint
ALTER TABLE "content_items" ADD COLUMN "in_force" jsonb;--> statement-breakpoint
ALTER TABLE "notices" ADD COLUMN "key" text;--> statement-breakpoint
ALTER TABLE "schedule_plans" ADD COLUMN "runs" integer DEFAULT 0 NOT NULL;--> statement-breakpoint
ALTER TABLE "tasks" ADD COLUMN "expiry_paused_at" timestamp (3) with time zone;--> statement-breakpoint
CREATE UNIQUE INDEX "users_living_identity" ON "users" USING btree ("identity_digest") WHERE "users"."status" <> 'deleted';--> statement-breakpoint
CREATE INDEX "users_identity_digest_index" ON "users" USING btree ("identity_digest");--> statement-breakpoint
CREATE INDEX "users_phone_digest_index" ON "users" USING btree ("phone_digest");--> statement-breakpoint
CREATE INDEX "users_person_id_index" ON "users" USING btree ("person_id");--> statement-breakpoint
ALTER TABLE "notices" ADD CONSTRAINT "notices_key_unique" UNIQUE("key");--> statement-breakpoint
ALTER TABLE "stock_moves" ADD CONSTRAINT "stock_moves_reason_values" CHECK ("stock_moves"."reason" in ('purchase', 'gift', 'correction', 'use', 'free', 'plan', 'return', 'lapse'));