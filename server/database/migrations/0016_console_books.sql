-- The console adds up the books of past days once.
CREATE TABLE "day_sums" (
	"book" text NOT NULL,
	"starts_at" timestamp (3) with time zone NOT NULL,
	"kind" text NOT NULL,
	"count" bigint NOT NULL,
	"amount" numeric NOT NULL,
	CONSTRAINT "day_sums_book_starts_at_kind_pk" PRIMARY KEY("book","starts_at","kind"),
	CONSTRAINT "day_sums_book_values" CHECK ("day_sums"."book" in ('ledger', 'revenue', 'payouts'))
);
--> statement-breakpoint
DROP INDEX "ledger_kind_id_index";--> statement-breakpoint
CREATE INDEX "audit_entity_id_index" ON "audit" USING btree ("entity_id");--> statement-breakpoint
CREATE INDEX "audit_created_at_index" ON "audit" USING btree ("created_at");--> statement-breakpoint
CREATE INDEX "ledger_kind_created_at_index" ON "ledger" USING btree ("kind","created_at");--> statement-breakpoint
CREATE INDEX "ledger_created_at_index" ON "ledger" USING btree ("created_at");--> statement-breakpoint
CREATE INDEX "payments_created_at_index" ON "payments" USING btree ("created_at");--> statement-breakpoint
CREATE INDEX "product_orders_created_at_index" ON "product_orders" USING btree ("created_at");--> statement-breakpoint
CREATE INDEX "revenue_created_at_index" ON "revenue" USING btree ("created_at");--> statement-breakpoint
CREATE INDEX "stock_updated_at_index" ON "stock" USING btree ("updated_at");--> statement-breakpoint
CREATE INDEX "withdrawals_decided_at_index" ON "withdrawals" USING btree ("decided_at");--> statement-breakpoint
ALTER TABLE "drizzle"."__drizzle_migrations" ADD COLUMN "applied_at" timestamp with time zone DEFAULT now() NOT NULL;
