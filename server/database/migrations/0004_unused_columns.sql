-- Nothing read these.
DROP INDEX "challenges_phone_created_at_index";--> statement-breakpoint
DROP INDEX "challenges_device_id_created_at_index";--> statement-breakpoint
ALTER TABLE "challenges" DROP COLUMN "device_id";--> statement-breakpoint
ALTER TABLE "identity_checks" DROP COLUMN "provider_ref";