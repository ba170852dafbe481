-- A barred member's days began anew with every change of the row. Old rows stay empty: an instance of the release before
-- may still run and bars somebody again by "updated_at" alone, which is read where this is empty.
ALTER TABLE "marks" ADD COLUMN "barred_at" timestamp (3) with time zone;