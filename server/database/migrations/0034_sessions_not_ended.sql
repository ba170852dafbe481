-- Of a million live sessions nobody could end any: the surplus ends here, as it does from now on at each sign-in.
-- The lock comes first: an older instance that marks the use of a session in the surplus would wait for its row, and the
-- index for that instance.
LOCK TABLE "sessions" IN SHARE MODE;--> statement-breakpoint
UPDATE "sessions" SET "ended_at" = now() WHERE "id" IN (
	SELECT "id" FROM (
		SELECT "id", row_number() OVER (
			PARTITION BY "user_id" ORDER BY "last_seen_at" - "created_at" DESC, "id" DESC
		) AS "place"
		FROM "sessions" WHERE "ended_at" IS NULL AND "expires_at" > now()
	) "ranked" WHERE "place" > 1000
);--> statement-breakpoint
CREATE INDEX "sessions_not_ended" ON "sessions" USING btree ("user_id") WHERE "sessions"."ended_at" is null;