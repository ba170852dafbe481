-- Text messages wait for a decent hour; a deletion finds every row and file of its account.
CREATE TABLE "text_messages" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"phone" text NOT NULL,
	"subject" text NOT NULL,
	"text" text NOT NULL,
	"send_at" timestamp (3) with time zone NOT NULL
);
--> statement-breakpoint
ALTER TABLE "text_messages" ADD CONSTRAINT "text_messages_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
CREATE INDEX "text_messages_send_at_index" ON "text_messages" USING btree ("send_at");--> statement-breakpoint
CREATE INDEX "deletions_user_id_id_index" ON "deletions" USING btree ("user_id","id");--> statement-breakpoint
CREATE INDEX "download_tokens_file_id_index" ON "download_tokens" USING btree ("file_id");--> statement-breakpoint
CREATE INDEX "files_owner_id_index" ON "files" USING btree ("owner_id");--> statement-breakpoint
CREATE INDEX "payout_bindings_avatar_id_index" ON "payout_bindings" USING btree ("avatar_id");--> statement-breakpoint
CREATE INDEX "users_avatar_id_index" ON "users" USING btree ("avatar_id");--> statement-breakpoint
CREATE INDEX "exports_file_id_index" ON "exports" USING btree ("file_id");--> statement-breakpoint
CREATE INDEX "messages_author_id_index" ON "messages" USING btree ("author_id");--> statement-breakpoint
CREATE INDEX "notices_entity_id_index" ON "notices" USING btree ("entity_id");