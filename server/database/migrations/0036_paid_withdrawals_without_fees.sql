-- What has been paid out is less the fee, so that it matches the bank. Emptied for the sweep, an older instance that is
-- still at work would fill these sums as they were.
UPDATE "day_sums" SET "amount" = "day_sums"."amount" - "fees"."cents"
FROM (
	SELECT date_bin('24 hours', "decided_at", '1969-12-31 16:00:00+00') AS "starts_at", "wallet", sum("fee_cents") AS "cents"
	FROM "withdrawals" WHERE "status" = 'paid' GROUP BY 1, 2
) "fees"
WHERE "day_sums"."book" = 'payouts' AND "day_sums"."starts_at" = "fees"."starts_at" AND "day_sums"."kind" = "fees"."wallet";
