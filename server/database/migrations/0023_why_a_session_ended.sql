-- Whoever is signed out by a new password or phone was told only that the sign-in is no longer valid.
ALTER TABLE "sessions" ADD COLUMN "ended_by" text;--> statement-breakpoint
ALTER TABLE "sessions" ADD CONSTRAINT "sessions_ended_by_values" CHECK ("sessions"."ended_by" in ('password', 'phone'));