-- A device is known only since the last change of the password, and a number stays for a day after a reset by SMS.
ALTER TABLE "users" ADD COLUMN "password_changed_at" timestamp (3) with time zone;--> statement-breakpoint
ALTER TABLE "users" ADD COLUMN "phone_held_until" timestamp (3) with time zone;