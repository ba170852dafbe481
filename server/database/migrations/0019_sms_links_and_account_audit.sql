-- A captcha that is sent again leads to the code it has already brought; changes of an account are on record.
ALTER TABLE "audit" DROP CONSTRAINT "audit_source_values";--> statement-breakpoint
ALTER TABLE "challenges" ADD COLUMN "sms_id" uuid;--> statement-breakpoint
ALTER TABLE "audit" ADD CONSTRAINT "audit_source_values" CHECK ("audit"."source" in ('admin_action', 'configuration', 'user_violation', 'task_operation', 'inventory_adjustment', 'membership_adjustment', 'ticket_event', 'account_change'));