-- A notice says by what it is about where it leads: a sign-up to its worker, a submission to its publisher.
UPDATE "notices" SET "entity_type" = 'submission' WHERE "type" = 'task' AND "entity_type" = 'application';
