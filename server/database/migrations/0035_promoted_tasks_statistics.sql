-- The hall's first page: without these, PostgreSQL takes a third of all open tasks for promoted. It knows how an expression
-- is spread only from indexes of whole tables.
CREATE STATISTICS "tasks_promoted_until" ON (greatest("topped_until", "recommendation_until")) FROM "tasks";--> statement-breakpoint
ANALYZE "tasks";
