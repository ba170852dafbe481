-- A database with real money is refused to any server outside production. One that has people, but none of the sample's,
-- was used in production before this column came.
ALTER TABLE "key_fingerprints" ADD COLUMN "production" boolean DEFAULT false NOT NULL;--> statement-breakpoint
UPDATE "key_fingerprints" SET "production" = true
WHERE EXISTS (SELECT FROM "users") AND NOT EXISTS (SELECT FROM "users" WHERE "phone" LIKE '13800000%');
