-- An export outlives its file, so that the list still shows it.
ALTER TABLE "exports" ALTER COLUMN "file_id" DROP NOT NULL;--> statement-breakpoint
CREATE INDEX "exports_with_file" ON "exports" USING btree ("expires_at") WHERE "exports"."file_id" is not null;