-- A message carries several pictures.
ALTER TABLE "messages" DROP CONSTRAINT "messages_file_id_files_id_fk";
--> statement-breakpoint
DROP INDEX "conversations_member_id_index";--> statement-breakpoint
DROP INDEX "conversations_publisher_id_index";--> statement-breakpoint
ALTER TABLE "messages" ADD COLUMN "files" uuid[] DEFAULT '{}' NOT NULL;--> statement-breakpoint
CREATE INDEX "conversations_member_id_updated_at_index" ON "conversations" USING btree ("member_id","updated_at");--> statement-breakpoint
CREATE INDEX "conversations_publisher_id_updated_at_index" ON "conversations" USING btree ("publisher_id","updated_at");--> statement-breakpoint
UPDATE "messages" SET "files" = ARRAY["file_id"] WHERE "file_id" IS NOT NULL;--> statement-breakpoint
ALTER TABLE "messages" DROP COLUMN "file_id";