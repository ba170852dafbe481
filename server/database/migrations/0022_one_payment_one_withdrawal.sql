-- One payment was recorded for two withdrawals, and the second user got nothing. A running database may hold such pairs, and
-- references such as "支付宝": what is on record stays as it is, so the later ones of each are left out of the index.
ALTER TABLE "withdrawals" ADD COLUMN "repeats_reference" boolean DEFAULT false NOT NULL;--> statement-breakpoint
UPDATE "withdrawals" later SET "repeats_reference" = true
WHERE EXISTS (SELECT FROM "withdrawals" w WHERE w."provider_reference" = later."provider_reference" AND w."id" < later."id");--> statement-breakpoint
CREATE UNIQUE INDEX "withdrawals_one_payment" ON "withdrawals" USING btree ("provider_reference") WHERE not "withdrawals"."repeats_reference";