-- Money and payees need a recent proof of the password, which can now be given without a new sign-in.
ALTER TABLE "sessions" ADD COLUMN "proved_at" timestamp (3) with time zone;