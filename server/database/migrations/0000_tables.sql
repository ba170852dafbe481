-- The tables of the first release.
CREATE SEQUENCE "public"."case_numbers" INCREMENT BY 1 MINVALUE 1 MAXVALUE 99999 START WITH 1 CACHE 1 CYCLE;--> statement-breakpoint
CREATE SEQUENCE "public"."ticket_numbers" INCREMENT BY 1 MINVALUE 1 MAXVALUE 999999 START WITH 1 CACHE 1 CYCLE;--> statement-breakpoint
CREATE SEQUENCE "public"."order_numbers" INCREMENT BY 1 MINVALUE 1 MAXVALUE 999999 START WITH 1 CACHE 1 CYCLE;--> statement-breakpoint
CREATE TABLE "agreements" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"version" text NOT NULL,
	"source" text NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL
);
--> statement-breakpoint
CREATE TABLE "challenges" (
	"id" uuid PRIMARY KEY NOT NULL,
	"type" text NOT NULL,
	"purpose" text DEFAULT '' NOT NULL,
	"phone" text,
	"user_id" uuid,
	"device_id" text,
	"secret_hash" "bytea" NOT NULL,
	"status" text DEFAULT 'pending' NOT NULL,
	"tries" integer DEFAULT 0 NOT NULL,
	"expires_at" timestamp (3) with time zone NOT NULL,
	"used_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "challenges_type_values" CHECK ("challenges"."type" in ('captcha', 'sms', 'phone_proof', 'wechat'))
);
--> statement-breakpoint
CREATE TABLE "exports" (
	"id" uuid PRIMARY KEY NOT NULL,
	"type" text NOT NULL,
	"user_id" uuid NOT NULL,
	"task_id" uuid,
	"file_id" uuid NOT NULL,
	"file_name" text NOT NULL,
	"row_count" integer DEFAULT 0 NOT NULL,
	"detail" jsonb DEFAULT '{}'::jsonb NOT NULL,
	"expires_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "exports_type_values" CHECK ("exports"."type" in ('account', 'applications'))
);
--> statement-breakpoint
CREATE TABLE "deletions" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"status" text DEFAULT 'pending' NOT NULL,
	"reason" text DEFAULT '' NOT NULL,
	"blockers" jsonb DEFAULT '[]'::jsonb NOT NULL,
	"due_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "deletions_status_values" CHECK ("deletions"."status" in ('pending', 'blocked', 'cancelled', 'executed'))
);
--> statement-breakpoint
CREATE TABLE "download_tokens" (
	"token_hash" "bytea" PRIMARY KEY NOT NULL,
	"file_id" uuid NOT NULL,
	"expires_at" timestamp (3) with time zone NOT NULL,
	"downloads_left" integer,
	"created_at" timestamp (3) with time zone NOT NULL
);
--> statement-breakpoint
CREATE TABLE "files" (
	"id" uuid PRIMARY KEY NOT NULL,
	"owner_id" uuid NOT NULL,
	"purpose" text NOT NULL,
	"content_type" text NOT NULL,
	"size_bytes" integer NOT NULL,
	"sha256" "bytea" NOT NULL,
	"storage_key" text NOT NULL,
	"upload_token_hash" "bytea",
	"upload_status" text DEFAULT 'waiting' NOT NULL,
	"scan_status" text DEFAULT 'pending' NOT NULL,
	"used_by" uuid,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "files_purpose_values" CHECK ("files"."purpose" in ('task_proof', 'report_evidence', 'support_attachment', 'picture', 'chat_media', 'export')),
	CONSTRAINT "files_upload_status_values" CHECK ("files"."upload_status" in ('waiting', 'uploaded')),
	CONSTRAINT "files_scan_status_values" CHECK ("files"."scan_status" in ('pending', 'clean', 'rejected'))
);
--> statement-breakpoint
CREATE TABLE "identity_checks" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"status" text DEFAULT 'pending' NOT NULL,
	"provider" text NOT NULL,
	"provider_ref" text,
	"name_enc" "bytea" NOT NULL,
	"number_enc" "bytea" NOT NULL,
	"identity_digest" "bytea" NOT NULL,
	"alipay_enc" "bytea",
	"reason" text DEFAULT '' NOT NULL,
	"decided_by" uuid,
	"decided_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "identity_checks_status_values" CHECK ("identity_checks"."status" in ('pending', 'verified', 'rejected', 'failed'))
);
--> statement-breakpoint
CREATE TABLE "payout_bindings" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"status" text DEFAULT 'pending' NOT NULL,
	"account_enc" "bytea" NOT NULL,
	"account_digest" "bytea" NOT NULL,
	"account_masked" text NOT NULL,
	"nickname" text,
	"avatar_id" uuid,
	"name_checked" boolean DEFAULT false NOT NULL,
	"reason" text DEFAULT '' NOT NULL,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "payout_bindings_userId_type_unique" UNIQUE("user_id","type"),
	CONSTRAINT "payout_bindings_type_values" CHECK ("payout_bindings"."type" in ('wechat', 'alipay', 'bank_card')),
	CONSTRAINT "payout_bindings_status_values" CHECK ("payout_bindings"."status" in ('pending', 'verified', 'rejected'))
);
--> statement-breakpoint
CREATE TABLE "sessions" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"token_hash" "bytea" NOT NULL,
	"device_id" text DEFAULT '' NOT NULL,
	"device_name" text DEFAULT '' NOT NULL,
	"ip_digest" text DEFAULT '' NOT NULL,
	"last_seen_at" timestamp (3) with time zone NOT NULL,
	"expires_at" timestamp (3) with time zone NOT NULL,
	"ended_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "sessions_tokenHash_unique" UNIQUE("token_hash")
);
--> statement-breakpoint
CREATE TABLE "users" (
	"id" uuid PRIMARY KEY NOT NULL,
	"public_id" char(6) NOT NULL,
	"phone" text,
	"password_hash" text NOT NULL,
	"display_name" text NOT NULL,
	"avatar_id" uuid,
	"role" text DEFAULT 'user' NOT NULL,
	"status" text DEFAULT 'active' NOT NULL,
	"identity_status" text DEFAULT 'unverified' NOT NULL,
	"real_name_enc" "bytea",
	"identity_digest" "bytea",
	"verified_at" timestamp (3) with time zone,
	"device_id" text,
	"ratings" integer DEFAULT 0 NOT NULL,
	"good_ratings" integer DEFAULT 0 NOT NULL,
	"reputation_adjust" numeric DEFAULT 0 NOT NULL,
	"preferences" jsonb DEFAULT '{"inAppEnabled":true,"smsEnabled":false,"securitySmsEnabled":true,"quietHoursStart":null,"quietHoursEnd":null,"timezone":"Asia/Shanghai"}'::jsonb NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "users_publicId_unique" UNIQUE("public_id"),
	CONSTRAINT "users_phone_unique" UNIQUE("phone"),
	CONSTRAINT "users_identityDigest_unique" UNIQUE("identity_digest"),
	CONSTRAINT "users_role_values" CHECK ("users"."role" in ('user', 'admin')),
	CONSTRAINT "users_status_values" CHECK ("users"."status" in ('active', 'disabled', 'deleted')),
	CONSTRAINT "users_identity_status_values" CHECK ("users"."identity_status" in ('unverified', 'pending', 'verified', 'rejected', 'failed'))
);
--> statement-breakpoint
CREATE TABLE "case_statements" (
	"id" uuid PRIMARY KEY NOT NULL,
	"case_id" uuid NOT NULL,
	"type" text NOT NULL,
	"side" text NOT NULL,
	"turn" integer DEFAULT 1 NOT NULL,
	"text" text NOT NULL,
	"evidence" jsonb DEFAULT '[]'::jsonb NOT NULL,
	"status" text DEFAULT 'filed' NOT NULL,
	"resolution" text DEFAULT '' NOT NULL,
	"decided_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "case_statements_caseId_type_side_turn_unique" UNIQUE("case_id","type","side","turn"),
	CONSTRAINT "case_statements_type_values" CHECK ("case_statements"."type" in ('argument', 'remediation', 'appeal')),
	CONSTRAINT "case_statements_side_values" CHECK ("case_statements"."side" in ('member', 'publisher')),
	CONSTRAINT "case_statements_status_values" CHECK ("case_statements"."status" in ('filed', 'pending', 'approved', 'rejected'))
);
--> statement-breakpoint
CREATE TABLE "cases" (
	"id" uuid PRIMARY KEY NOT NULL,
	"type" text NOT NULL,
	"case_no" text,
	"status" text NOT NULL,
	"user_id" uuid NOT NULL,
	"task_id" uuid,
	"application_id" uuid,
	"target_id" uuid,
	"category" text DEFAULT '' NOT NULL,
	"reason" text DEFAULT '' NOT NULL,
	"evidence" jsonb DEFAULT '[]'::jsonb NOT NULL,
	"detail" jsonb DEFAULT '{}'::jsonb NOT NULL,
	"deadline" timestamp (3) with time zone,
	"resolution" text DEFAULT '' NOT NULL,
	"decided_by" uuid,
	"decided_at" timestamp (3) with time zone,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "cases_caseNo_unique" UNIQUE("case_no"),
	CONSTRAINT "cases_type_values" CHECK ("cases"."type" in ('report', 'order_dispute', 'task_violation', 'device'))
);
--> statement-breakpoint
CREATE TABLE "invite_relations" (
	"user_id" uuid PRIMARY KEY NOT NULL,
	"inviter_id" uuid,
	"status" text DEFAULT 'unbound' NOT NULL,
	"source" text,
	"bound_at" timestamp (3) with time zone,
	"eligible_from" timestamp (3) with time zone,
	"reason" text,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "invite_relations_status_values" CHECK ("invite_relations"."status" in ('unbound', 'bound', 'pending_review'))
);
--> statement-breakpoint
CREATE TABLE "leader_applications" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"status" text DEFAULT 'assessing' NOT NULL,
	"target" integer NOT NULL,
	"ends_at" timestamp (3) with time zone NOT NULL,
	"qualified_at" timestamp (3) with time zone,
	"activated_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "leader_applications_status_values" CHECK ("leader_applications"."status" in ('assessing', 'qualified', 'active', 'expired'))
);
--> statement-breakpoint
CREATE TABLE "rankings" (
	"board" text NOT NULL,
	"period" char(7) NOT NULL,
	"user_id" uuid NOT NULL,
	"rank" integer NOT NULL,
	"metric" bigint NOT NULL,
	"reached_at" timestamp (3) with time zone NOT NULL,
	"prize_cents" bigint DEFAULT 0 NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "rankings_board_period_user_id_pk" PRIMARY KEY("board","period","user_id"),
	CONSTRAINT "rankings_board_period_rank_unique" UNIQUE("board","period","rank"),
	CONSTRAINT "rankings_board_values" CHECK ("rankings"."board" in ('task', 'game', 'promotion'))
);
--> statement-breakpoint
CREATE TABLE "rewards" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"key" text NOT NULL,
	"friend_id" uuid,
	"level" integer,
	"period" char(7),
	"amount_cents" bigint NOT NULL,
	"status" text NOT NULL,
	"detail" jsonb DEFAULT '{}'::jsonb NOT NULL,
	"available_at" timestamp (3) with time zone,
	"expires_at" timestamp (3) with time zone,
	"settled_at" timestamp (3) with time zone,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "rewards_key_unique" UNIQUE("key"),
	CONSTRAINT "rewards_type_values" CHECK ("rewards"."type" in ('mission', 'invite', 'red_packet', 'growth', 'ranking', 'leader_subsidy', 'official_refund')),
	CONSTRAINT "rewards_status_values" CHECK ("rewards"."status" in ('waiting', 'pending', 'claimable', 'claimed', 'pending_review', 'rejected', 'expired', 'frozen'))
);
--> statement-breakpoint
CREATE TABLE "audit" (
	"id" uuid PRIMARY KEY NOT NULL,
	"source" text NOT NULL,
	"action" text NOT NULL,
	"entity_type" text NOT NULL,
	"entity_id" text NOT NULL,
	"actor_id" uuid,
	"reason" text DEFAULT '' NOT NULL,
	"detail" jsonb DEFAULT '{}'::jsonb NOT NULL,
	"before" jsonb,
	"after" jsonb,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "audit_source_values" CHECK ("audit"."source" in ('admin_action', 'configuration', 'user_violation', 'task_operation', 'inventory_adjustment', 'membership_adjustment', 'ticket_event'))
);
--> statement-breakpoint
CREATE TABLE "idempotency" (
	"user_id" uuid NOT NULL,
	"endpoint" text NOT NULL,
	"key" text NOT NULL,
	"body_hash" "bytea" NOT NULL,
	"reply" json DEFAULT '{}'::json NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "idempotency_user_id_endpoint_key_pk" PRIMARY KEY("user_id","endpoint","key")
);
--> statement-breakpoint
CREATE TABLE "versions" (
	"type" text NOT NULL,
	"key" text DEFAULT '' NOT NULL,
	"version" integer DEFAULT 1 NOT NULL,
	"data" jsonb NOT NULL,
	"effective_at" timestamp (3) with time zone NOT NULL,
	"actor_id" uuid,
	"reason" text DEFAULT '' NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "versions_type_key_version_pk" PRIMARY KEY("type","key","version")
);
--> statement-breakpoint
CREATE TABLE "content_items" (
	"id" uuid PRIMARY KEY NOT NULL,
	"type" text NOT NULL,
	"slug" text NOT NULL,
	"audience" text DEFAULT 'all' NOT NULL,
	"title" text NOT NULL,
	"summary" text DEFAULT '' NOT NULL,
	"content" text NOT NULL,
	"sort_order" integer DEFAULT 0 NOT NULL,
	"published" boolean DEFAULT false NOT NULL,
	"scheduled_at" timestamp (3) with time zone,
	"published_at" timestamp (3) with time zone,
	"version" integer DEFAULT 1 NOT NULL,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "content_items_slug_unique" UNIQUE("slug"),
	CONSTRAINT "content_items_type_values" CHECK ("content_items"."type" in ('announcement', 'rule', 'violation_notice')),
	CONSTRAINT "content_items_audience_values" CHECK ("content_items"."audience" in ('all', 'member', 'publisher'))
);
--> statement-breakpoint
CREATE TABLE "conversations" (
	"id" uuid PRIMARY KEY NOT NULL,
	"task_id" uuid NOT NULL,
	"member_id" uuid NOT NULL,
	"publisher_id" uuid NOT NULL,
	"member_read" uuid,
	"publisher_read" uuid,
	"auto_replied" boolean DEFAULT false NOT NULL,
	"last_message_id" uuid,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "conversations_taskId_memberId_unique" UNIQUE("task_id","member_id")
);
--> statement-breakpoint
CREATE TABLE "discover_posts" (
	"id" uuid PRIMARY KEY NOT NULL,
	"type" text NOT NULL,
	"author_id" uuid,
	"task_id" uuid,
	"title" text NOT NULL,
	"content" text DEFAULT '' NOT NULL,
	"payload" jsonb DEFAULT '{}'::jsonb NOT NULL,
	"published_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL
);
--> statement-breakpoint
CREATE TABLE "messages" (
	"id" uuid PRIMARY KEY NOT NULL,
	"thread_type" text NOT NULL,
	"thread_id" uuid NOT NULL,
	"author_id" uuid NOT NULL,
	"type" text DEFAULT 'text' NOT NULL,
	"content" text DEFAULT '' NOT NULL,
	"file_id" uuid,
	"removed_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "messages_thread_type_values" CHECK ("messages"."thread_type" in ('conversation', 'ticket', 'discover_post')),
	CONSTRAINT "messages_type_values" CHECK ("messages"."type" in ('text', 'image', 'video', 'user_message', 'admin_reply', 'internal_note'))
);
--> statement-breakpoint
CREATE TABLE "notices" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"channel" text DEFAULT 'user' NOT NULL,
	"type" text NOT NULL,
	"severity" text DEFAULT 'info' NOT NULL,
	"title" text NOT NULL,
	"body" text DEFAULT '' NOT NULL,
	"entity_type" text,
	"entity_id" text,
	"read_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "notices_channel_values" CHECK ("notices"."channel" in ('user', 'official', 'admin'))
);
--> statement-breakpoint
CREATE TABLE "tickets" (
	"id" uuid PRIMARY KEY NOT NULL,
	"ticket_no" text NOT NULL,
	"user_id" uuid NOT NULL,
	"subject" text NOT NULL,
	"category" text NOT NULL,
	"status" text DEFAULT 'open' NOT NULL,
	"priority" text DEFAULT 'normal' NOT NULL,
	"version" integer DEFAULT 1 NOT NULL,
	"assignee_id" uuid,
	"resolution" text DEFAULT '' NOT NULL,
	"resolved_at" timestamp (3) with time zone,
	"rating" integer,
	"rating_comment" text DEFAULT '' NOT NULL,
	"latest_message_at" timestamp (3) with time zone NOT NULL,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "tickets_ticketNo_unique" UNIQUE("ticket_no"),
	CONSTRAINT "tickets_status_values" CHECK ("tickets"."status" in ('open', 'in_progress', 'waiting_user', 'resolved', 'closed')),
	CONSTRAINT "tickets_priority_values" CHECK ("tickets"."priority" in ('low', 'normal', 'high', 'urgent'))
);
--> statement-breakpoint
CREATE TABLE "ledger" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"wallet" text NOT NULL,
	"kind" text NOT NULL,
	"amount_cents" bigint NOT NULL,
	"frozen_delta_cents" bigint DEFAULT 0 NOT NULL,
	"source_key" text NOT NULL,
	"task_id" uuid,
	"application_id" uuid,
	"ref_id" uuid,
	"calculation_micros" bigint,
	"rounding_micros" bigint,
	"detail" json DEFAULT '{}'::json NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "ledger_sourceKey_unique" UNIQUE("source_key"),
	CONSTRAINT "ledger_wallet_values" CHECK ("ledger"."wallet" in ('income', 'bounty'))
);
--> statement-breakpoint
CREATE TABLE "memberships" (
	"user_id" uuid PRIMARY KEY NOT NULL,
	"plan_id" text DEFAULT 'free' NOT NULL,
	"product_id" text,
	"starts_at" timestamp (3) with time zone,
	"expires_at" timestamp (3) with time zone,
	"benefits" jsonb,
	"revision" integer DEFAULT 0 NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL
);
--> statement-breakpoint
CREATE TABLE "payments" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"amount_cents" bigint NOT NULL,
	"order_id" uuid,
	"provider" text NOT NULL,
	"provider_order_id" text,
	"status" text DEFAULT 'created' NOT NULL,
	"expires_at" timestamp (3) with time zone NOT NULL,
	"paid_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "payments_provider_providerOrderId_unique" UNIQUE("provider","provider_order_id"),
	CONSTRAINT "payments_type_values" CHECK ("payments"."type" in ('wallet_topup', 'product_purchase')),
	CONSTRAINT "payments_status_values" CHECK ("payments"."status" in ('created', 'pending', 'paid', 'failed', 'closed', 'refunded'))
);
--> statement-breakpoint
CREATE TABLE "product_orders" (
	"id" uuid PRIMARY KEY NOT NULL,
	"order_no" text NOT NULL,
	"user_id" uuid NOT NULL,
	"product_id" text NOT NULL,
	"product" jsonb NOT NULL,
	"benefits" jsonb,
	"amount_cents" bigint NOT NULL,
	"payment_method" text NOT NULL,
	"status" text DEFAULT 'pending' NOT NULL,
	"paid_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "product_orders_orderNo_unique" UNIQUE("order_no"),
	CONSTRAINT "product_orders_payment_method_values" CHECK ("product_orders"."payment_method" in ('wallet', 'external')),
	CONSTRAINT "product_orders_status_values" CHECK ("product_orders"."status" in ('pending', 'paid', 'failed', 'refunded'))
);
--> statement-breakpoint
CREATE TABLE "revenue" (
	"id" uuid PRIMARY KEY NOT NULL,
	"kind" text NOT NULL,
	"source_id" uuid NOT NULL,
	"task_id" uuid,
	"gross_micros" bigint NOT NULL,
	"commission_micros" bigint NOT NULL,
	"rounding_micros" bigint DEFAULT 0 NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "revenue_kind_sourceId_unique" UNIQUE("kind","source_id"),
	CONSTRAINT "revenue_kind_values" CHECK ("revenue"."kind" in ('task_commission', 'task_service_fee', 'withdrawal_fee'))
);
--> statement-breakpoint
CREATE TABLE "stock" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"quantity" bigint NOT NULL,
	"expires_at" timestamp (3) with time zone,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "stock_type_values" CHECK ("stock"."type" in ('refresh', 'top', 'expedite', 'recommend')),
	CONSTRAINT "stock_covered" CHECK ("stock"."quantity" >= 0)
);
--> statement-breakpoint
CREATE TABLE "stock_moves" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"delta" bigint NOT NULL,
	"reason" text NOT NULL,
	"task_id" uuid,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "stock_moves_type_values" CHECK ("stock_moves"."type" in ('refresh', 'top', 'expedite', 'recommend')),
	CONSTRAINT "stock_moves_reason_values" CHECK ("stock_moves"."reason" in ('purchase', 'gift', 'correction', 'use', 'free', 'return', 'lapse'))
);
--> statement-breakpoint
CREATE TABLE "wallets" (
	"user_id" uuid PRIMARY KEY NOT NULL,
	"income_cents" bigint DEFAULT 0 NOT NULL,
	"bounty_cents" bigint DEFAULT 0 NOT NULL,
	"frozen_cents" bigint DEFAULT 0 NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "wallets_covered" CHECK ("wallets"."income_cents" >= 0 and "wallets"."bounty_cents" >= 0 and "wallets"."frozen_cents" >= 0)
);
--> statement-breakpoint
CREATE TABLE "withdrawals" (
	"id" uuid PRIMARY KEY NOT NULL,
	"user_id" uuid NOT NULL,
	"wallet" text NOT NULL,
	"amount_cents" bigint NOT NULL,
	"fee_cents" bigint DEFAULT 0 NOT NULL,
	"status" text DEFAULT 'pending' NOT NULL,
	"binding_id" uuid NOT NULL,
	"payee_enc" "bytea" NOT NULL,
	"provider_reference" text,
	"reason" text DEFAULT '' NOT NULL,
	"decided_by" uuid,
	"decided_at" timestamp (3) with time zone,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "withdrawals_wallet_values" CHECK ("withdrawals"."wallet" in ('income', 'bounty')),
	CONSTRAINT "withdrawals_status_values" CHECK ("withdrawals"."status" in ('pending', 'paid', 'rejected')),
	CONSTRAINT "withdrawals_fee" CHECK ("withdrawals"."fee_cents" < "withdrawals"."amount_cents")
);
--> statement-breakpoint
CREATE TABLE "applications" (
	"id" uuid PRIMARY KEY NOT NULL,
	"order_no" text NOT NULL,
	"task_id" uuid NOT NULL,
	"member_id" uuid NOT NULL,
	"status" text DEFAULT 'doing' NOT NULL,
	"revision" integer DEFAULT 0 NOT NULL,
	"task_version" integer NOT NULL,
	"task_snapshot" jsonb NOT NULL,
	"unit_reward_micros" bigint NOT NULL,
	"quick_review" boolean NOT NULL,
	"review_minutes" integer NOT NULL,
	"payout_bps" integer NOT NULL,
	"member_benefits" jsonb NOT NULL,
	"occurrence" integer DEFAULT 1 NOT NULL,
	"featured" boolean DEFAULT false NOT NULL,
	"submit_deadline" timestamp (3) with time zone NOT NULL,
	"submitted_at" timestamp (3) with time zone,
	"reviewed_at" timestamp (3) with time zone,
	"due_at" timestamp (3) with time zone,
	"rejection_count" integer DEFAULT 0 NOT NULL,
	"rejection_reason" text DEFAULT '' NOT NULL,
	"rejection_evidence" jsonb DEFAULT '[]'::jsonb NOT NULL,
	"locked" boolean DEFAULT false NOT NULL,
	"auto_approved" boolean DEFAULT false NOT NULL,
	"payout_cents" bigint,
	"rating" integer,
	"rating_tags" text[],
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "applications_orderNo_unique" UNIQUE("order_no"),
	CONSTRAINT "applications_status_values" CHECK ("applications"."status" in ('doing', 'pending', 'approved', 'member_rejected', 'appealed', 'cancelled', 'expired', 'resubmit_expired', 'final_rejected', 'appeal_rejected'))
);
--> statement-breakpoint
CREATE TABLE "marks" (
	"user_id" uuid NOT NULL,
	"type" text NOT NULL,
	"target_id" uuid NOT NULL,
	"detail" text DEFAULT '' NOT NULL,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "marks_user_id_type_target_id_pk" PRIMARY KEY("user_id","type","target_id"),
	CONSTRAINT "marks_type_values" CHECK ("marks"."type" in ('view', 'favorite', 'block', 'follow', 'blacklist', 'like'))
);
--> statement-breakpoint
CREATE TABLE "project_names" (
	"id" uuid PRIMARY KEY NOT NULL,
	"name" text NOT NULL,
	"name_key" text NOT NULL,
	"status" text DEFAULT 'pending' NOT NULL,
	"task_id" uuid,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "project_names_nameKey_unique" UNIQUE("name_key"),
	CONSTRAINT "project_names_status_values" CHECK ("project_names"."status" in ('pending', 'approved'))
);
--> statement-breakpoint
CREATE TABLE "schedule_plans" (
	"id" uuid PRIMARY KEY NOT NULL,
	"task_id" uuid NOT NULL,
	"version" integer DEFAULT 1 NOT NULL,
	"type" text NOT NULL,
	"starts_at" timestamp (3) with time zone NOT NULL,
	"next_run_at" timestamp (3) with time zone NOT NULL,
	"ends_at" timestamp (3) with time zone,
	"duration_hours" integer,
	"interval_minutes" integer,
	"repeat_mode" text DEFAULT 'once' NOT NULL,
	"enabled" boolean DEFAULT true NOT NULL,
	"last_status" text DEFAULT 'scheduled' NOT NULL,
	"last_message" text DEFAULT '' NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "schedule_plans_type_values" CHECK ("schedule_plans"."type" in ('top', 'refresh')),
	CONSTRAINT "schedule_plans_repeat_mode_values" CHECK ("schedule_plans"."repeat_mode" in ('once', 'daily'))
);
--> statement-breakpoint
CREATE TABLE "submissions" (
	"application_id" uuid NOT NULL,
	"revision" integer NOT NULL,
	"note" text DEFAULT '' NOT NULL,
	"step_values" jsonb DEFAULT '[]'::jsonb NOT NULL,
	"proof_files" uuid[] DEFAULT '{}' NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "submissions_application_id_revision_pk" PRIMARY KEY("application_id","revision")
);
--> statement-breakpoint
CREATE TABLE "tasks" (
	"id" uuid PRIMARY KEY NOT NULL,
	"publisher_id" uuid NOT NULL,
	"version" integer DEFAULT 1 NOT NULL,
	"terms_version" integer DEFAULT 1 NOT NULL,
	"status" text DEFAULT 'draft' NOT NULL,
	"status_before" text,
	"title" text NOT NULL,
	"category" text NOT NULL,
	"bounty_name" text NOT NULL,
	"project_key" text NOT NULL,
	"content" jsonb NOT NULL,
	"unit_reward_micros" bigint NOT NULL,
	"total_slots" integer NOT NULL,
	"available_slots" integer DEFAULT 0 NOT NULL,
	"completed_count" integer DEFAULT 0 NOT NULL,
	"submit_limit_minutes" integer NOT NULL,
	"review_limit_minutes" integer NOT NULL,
	"quick_review" boolean DEFAULT false NOT NULL,
	"quick_limit_minutes" integer DEFAULT 60 NOT NULL,
	"repeat_mode" text DEFAULT 'once' NOT NULL,
	"repeat_max" integer DEFAULT 1 NOT NULL,
	"hide_same_project" boolean DEFAULT false NOT NULL,
	"reward_budget_cents" bigint DEFAULT 0 NOT NULL,
	"service_fee_cents" bigint DEFAULT 0 NOT NULL,
	"used_reward_cents" bigint DEFAULT 0 NOT NULL,
	"refunded_cents" bigint DEFAULT 0 NOT NULL,
	"fee_bps" integer,
	"benefits" jsonb,
	"priority" boolean DEFAULT false NOT NULL,
	"platform_reason" text DEFAULT '' NOT NULL,
	"submitted_at" timestamp (3) with time zone,
	"approved_at" timestamp (3) with time zone,
	"refreshed_at" timestamp (3) with time zone,
	"topped_until" timestamp (3) with time zone,
	"top_batches" jsonb DEFAULT '[]'::jsonb NOT NULL,
	"recommendation_until" timestamp (3) with time zone,
	"paused_at" timestamp (3) with time zone,
	"expiry_pause_at" timestamp (3) with time zone,
	"ended_at" timestamp (3) with time zone,
	"removed_at" timestamp (3) with time zone,
	"settings" jsonb DEFAULT '{"privateNote":"","quickReplies":[],"autoReply":{"enabled":false,"message":""},"displaySchedule":{"enabled":false,"mode":"daily","start":"00:00","end":"23:59"}}'::jsonb NOT NULL,
	"display_from" time,
	"display_to" time,
	"display_once_at" timestamp (3) with time zone,
	"view_count" integer DEFAULT 0 NOT NULL,
	"updated_at" timestamp (3) with time zone NOT NULL,
	"created_at" timestamp (3) with time zone NOT NULL,
	CONSTRAINT "tasks_status_values" CHECK ("tasks"."status" in ('draft', 'platform_review', 'rejected', 'active', 'paused', 'ended', 'violated')),
	CONSTRAINT "tasks_repeat_mode_values" CHECK ("tasks"."repeat_mode" in ('once', 'daily', 'unlimited')),
	CONSTRAINT "tasks_slots" CHECK ("tasks"."available_slots" >= 0 and "tasks"."available_slots" + "tasks"."completed_count" <= "tasks"."total_slots"),
	CONSTRAINT "tasks_refund" CHECK ("tasks"."refunded_cents" <= "tasks"."reward_budget_cents" + "tasks"."service_fee_cents")
);
--> statement-breakpoint
ALTER TABLE "agreements" ADD CONSTRAINT "agreements_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "challenges" ADD CONSTRAINT "challenges_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "exports" ADD CONSTRAINT "exports_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "exports" ADD CONSTRAINT "exports_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "exports" ADD CONSTRAINT "exports_file_id_files_id_fk" FOREIGN KEY ("file_id") REFERENCES "public"."files"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "deletions" ADD CONSTRAINT "deletions_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "download_tokens" ADD CONSTRAINT "download_tokens_file_id_files_id_fk" FOREIGN KEY ("file_id") REFERENCES "public"."files"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "files" ADD CONSTRAINT "files_owner_id_users_id_fk" FOREIGN KEY ("owner_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "identity_checks" ADD CONSTRAINT "identity_checks_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "identity_checks" ADD CONSTRAINT "identity_checks_decided_by_users_id_fk" FOREIGN KEY ("decided_by") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "payout_bindings" ADD CONSTRAINT "payout_bindings_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "payout_bindings" ADD CONSTRAINT "payout_bindings_avatar_id_files_id_fk" FOREIGN KEY ("avatar_id") REFERENCES "public"."files"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "sessions" ADD CONSTRAINT "sessions_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "users" ADD CONSTRAINT "users_avatar_id_files_id_fk" FOREIGN KEY ("avatar_id") REFERENCES "public"."files"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "case_statements" ADD CONSTRAINT "case_statements_case_id_cases_id_fk" FOREIGN KEY ("case_id") REFERENCES "public"."cases"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "cases" ADD CONSTRAINT "cases_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "cases" ADD CONSTRAINT "cases_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "cases" ADD CONSTRAINT "cases_application_id_applications_id_fk" FOREIGN KEY ("application_id") REFERENCES "public"."applications"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "cases" ADD CONSTRAINT "cases_decided_by_users_id_fk" FOREIGN KEY ("decided_by") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "invite_relations" ADD CONSTRAINT "invite_relations_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "invite_relations" ADD CONSTRAINT "invite_relations_inviter_id_users_id_fk" FOREIGN KEY ("inviter_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "leader_applications" ADD CONSTRAINT "leader_applications_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "rankings" ADD CONSTRAINT "rankings_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "rewards" ADD CONSTRAINT "rewards_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "rewards" ADD CONSTRAINT "rewards_friend_id_users_id_fk" FOREIGN KEY ("friend_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "audit" ADD CONSTRAINT "audit_actor_id_users_id_fk" FOREIGN KEY ("actor_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "idempotency" ADD CONSTRAINT "idempotency_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "versions" ADD CONSTRAINT "versions_actor_id_users_id_fk" FOREIGN KEY ("actor_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "conversations" ADD CONSTRAINT "conversations_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "conversations" ADD CONSTRAINT "conversations_member_id_users_id_fk" FOREIGN KEY ("member_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "conversations" ADD CONSTRAINT "conversations_publisher_id_users_id_fk" FOREIGN KEY ("publisher_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "discover_posts" ADD CONSTRAINT "discover_posts_author_id_users_id_fk" FOREIGN KEY ("author_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "discover_posts" ADD CONSTRAINT "discover_posts_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "messages" ADD CONSTRAINT "messages_author_id_users_id_fk" FOREIGN KEY ("author_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "messages" ADD CONSTRAINT "messages_file_id_files_id_fk" FOREIGN KEY ("file_id") REFERENCES "public"."files"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "notices" ADD CONSTRAINT "notices_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "tickets" ADD CONSTRAINT "tickets_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "tickets" ADD CONSTRAINT "tickets_assignee_id_users_id_fk" FOREIGN KEY ("assignee_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "ledger" ADD CONSTRAINT "ledger_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "ledger" ADD CONSTRAINT "ledger_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "ledger" ADD CONSTRAINT "ledger_application_id_applications_id_fk" FOREIGN KEY ("application_id") REFERENCES "public"."applications"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "memberships" ADD CONSTRAINT "memberships_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "payments" ADD CONSTRAINT "payments_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "payments" ADD CONSTRAINT "payments_order_id_product_orders_id_fk" FOREIGN KEY ("order_id") REFERENCES "public"."product_orders"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "product_orders" ADD CONSTRAINT "product_orders_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "revenue" ADD CONSTRAINT "revenue_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "stock" ADD CONSTRAINT "stock_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "stock_moves" ADD CONSTRAINT "stock_moves_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "stock_moves" ADD CONSTRAINT "stock_moves_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "wallets" ADD CONSTRAINT "wallets_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "withdrawals" ADD CONSTRAINT "withdrawals_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "withdrawals" ADD CONSTRAINT "withdrawals_decided_by_users_id_fk" FOREIGN KEY ("decided_by") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "applications" ADD CONSTRAINT "applications_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "applications" ADD CONSTRAINT "applications_member_id_users_id_fk" FOREIGN KEY ("member_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "marks" ADD CONSTRAINT "marks_user_id_users_id_fk" FOREIGN KEY ("user_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "project_names" ADD CONSTRAINT "project_names_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "schedule_plans" ADD CONSTRAINT "schedule_plans_task_id_tasks_id_fk" FOREIGN KEY ("task_id") REFERENCES "public"."tasks"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "submissions" ADD CONSTRAINT "submissions_application_id_applications_id_fk" FOREIGN KEY ("application_id") REFERENCES "public"."applications"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
ALTER TABLE "tasks" ADD CONSTRAINT "tasks_publisher_id_users_id_fk" FOREIGN KEY ("publisher_id") REFERENCES "public"."users"("id") ON DELETE no action ON UPDATE no action;--> statement-breakpoint
CREATE INDEX "agreements_user_id_index" ON "agreements" USING btree ("user_id");--> statement-breakpoint
CREATE INDEX "challenges_phone_created_at_index" ON "challenges" USING btree ("phone","created_at");--> statement-breakpoint
CREATE INDEX "challenges_device_id_created_at_index" ON "challenges" USING btree ("device_id","created_at");--> statement-breakpoint
CREATE INDEX "exports_user_id_id_index" ON "exports" USING btree ("user_id","id");--> statement-breakpoint
CREATE UNIQUE INDEX "deletions_one_open" ON "deletions" USING btree ("user_id") WHERE "deletions"."status" in ('pending', 'blocked');--> statement-breakpoint
CREATE INDEX "deletions_due_at_index" ON "deletions" USING btree ("due_at");--> statement-breakpoint
CREATE INDEX "files_unused" ON "files" USING btree ("created_at") WHERE "files"."used_by" is null;--> statement-breakpoint
CREATE UNIQUE INDEX "identity_checks_one_pending" ON "identity_checks" USING btree ("user_id") WHERE "identity_checks"."status" = 'pending';--> statement-breakpoint
CREATE UNIQUE INDEX "payout_bindings_one_owner" ON "payout_bindings" USING btree ("type","account_digest") WHERE "payout_bindings"."status" <> 'rejected';--> statement-breakpoint
CREATE INDEX "sessions_user_id_index" ON "sessions" USING btree ("user_id");--> statement-breakpoint
CREATE INDEX "users_device_id_index" ON "users" USING btree ("device_id");--> statement-breakpoint
CREATE UNIQUE INDEX "case_statements_one_pending" ON "case_statements" USING btree ("case_id","type") WHERE "case_statements"."status" = 'pending';--> statement-breakpoint
CREATE UNIQUE INDEX "cases_one_open_dispute" ON "cases" USING btree ("application_id") WHERE "cases"."type" = 'order_dispute' and "cases"."decided_at" is null;--> statement-breakpoint
CREATE UNIQUE INDEX "cases_one_open_violation" ON "cases" USING btree ("task_id") WHERE "cases"."type" = 'task_violation' and "cases"."decided_at" is null;--> statement-breakpoint
CREATE UNIQUE INDEX "cases_one_open_device" ON "cases" USING btree ("user_id") WHERE "cases"."type" = 'device' and "cases"."decided_at" is null;--> statement-breakpoint
CREATE INDEX "cases_type_status_id_index" ON "cases" USING btree ("type","status","id");--> statement-breakpoint
CREATE INDEX "cases_user_id_type_index" ON "cases" USING btree ("user_id","type");--> statement-breakpoint
CREATE INDEX "cases_due" ON "cases" USING btree ("deadline") WHERE "cases"."decided_at" is null;--> statement-breakpoint
CREATE INDEX "invite_relations_inviter_id_bound_at_index" ON "invite_relations" USING btree ("inviter_id","bound_at");--> statement-breakpoint
CREATE UNIQUE INDEX "leader_applications_one_open" ON "leader_applications" USING btree ("user_id") WHERE "leader_applications"."status" <> 'expired';--> statement-breakpoint
CREATE INDEX "rewards_user_id_type_id_index" ON "rewards" USING btree ("user_id","type","id");--> statement-breakpoint
CREATE INDEX "rewards_friend_id_index" ON "rewards" USING btree ("friend_id");--> statement-breakpoint
CREATE INDEX "audit_entity_type_entity_id_id_index" ON "audit" USING btree ("entity_type","entity_id","id");--> statement-breakpoint
CREATE INDEX "audit_source_id_index" ON "audit" USING btree ("source","id");--> statement-breakpoint
CREATE INDEX "audit_actor_id_id_index" ON "audit" USING btree ("actor_id","id");--> statement-breakpoint
CREATE INDEX "idempotency_created_at_index" ON "idempotency" USING btree ("created_at");--> statement-breakpoint
CREATE INDEX "content_items_type_sort_order_index" ON "content_items" USING btree ("type","sort_order");--> statement-breakpoint
CREATE INDEX "conversations_member_id_index" ON "conversations" USING btree ("member_id");--> statement-breakpoint
CREATE INDEX "conversations_publisher_id_index" ON "conversations" USING btree ("publisher_id");--> statement-breakpoint
CREATE INDEX "messages_thread_id_id_index" ON "messages" USING btree ("thread_id","id");--> statement-breakpoint
CREATE INDEX "notices_user_id_channel_id_index" ON "notices" USING btree ("user_id","channel","id");--> statement-breakpoint
CREATE INDEX "notices_unread" ON "notices" USING btree ("user_id","channel") WHERE "notices"."read_at" is null;--> statement-breakpoint
CREATE INDEX "tickets_user_id_latest_message_at_index" ON "tickets" USING btree ("user_id","latest_message_at");--> statement-breakpoint
CREATE INDEX "tickets_status_latest_message_at_index" ON "tickets" USING btree ("status","latest_message_at");--> statement-breakpoint
CREATE INDEX "ledger_user_id_id_index" ON "ledger" USING btree ("user_id","id");--> statement-breakpoint
CREATE INDEX "ledger_kind_id_index" ON "ledger" USING btree ("kind","id");--> statement-breakpoint
CREATE INDEX "ledger_task_id_index" ON "ledger" USING btree ("task_id");--> statement-breakpoint
CREATE INDEX "memberships_expires_at_index" ON "memberships" USING btree ("expires_at");--> statement-breakpoint
CREATE INDEX "payments_user_id_id_index" ON "payments" USING btree ("user_id","id");--> statement-breakpoint
CREATE INDEX "payments_open" ON "payments" USING btree ("expires_at") WHERE "payments"."status" in ('created', 'pending');--> statement-breakpoint
CREATE INDEX "product_orders_user_id_id_index" ON "product_orders" USING btree ("user_id","id");--> statement-breakpoint
CREATE INDEX "revenue_task_id_index" ON "revenue" USING btree ("task_id");--> statement-breakpoint
CREATE INDEX "stock_user_id_type_expires_at_index" ON "stock" USING btree ("user_id","type","expires_at");--> statement-breakpoint
CREATE INDEX "stock_moves_user_id_type_id_index" ON "stock_moves" USING btree ("user_id","type","id");--> statement-breakpoint
CREATE INDEX "withdrawals_status_id_index" ON "withdrawals" USING btree ("status","id");--> statement-breakpoint
CREATE INDEX "withdrawals_user_id_id_index" ON "withdrawals" USING btree ("user_id","id");--> statement-breakpoint
CREATE UNIQUE INDEX "applications_one_open" ON "applications" USING btree ("task_id","member_id") WHERE "applications"."status" in ('doing', 'pending', 'member_rejected', 'appealed');--> statement-breakpoint
CREATE INDEX "applications_member_id_id_index" ON "applications" USING btree ("member_id","id");--> statement-breakpoint
CREATE INDEX "applications_task_id_status_index" ON "applications" USING btree ("task_id","status");--> statement-breakpoint
CREATE INDEX "applications_due" ON "applications" USING btree ("due_at") WHERE "applications"."due_at" is not null;--> statement-breakpoint
CREATE INDEX "marks_type_target_id_index" ON "marks" USING btree ("type","target_id");--> statement-breakpoint
CREATE INDEX "schedule_plans_task_id_index" ON "schedule_plans" USING btree ("task_id");--> statement-breakpoint
CREATE INDEX "schedule_plans_due" ON "schedule_plans" USING btree ("next_run_at") WHERE "schedule_plans"."enabled";--> statement-breakpoint
CREATE INDEX "tasks_publisher_id_id_index" ON "tasks" USING btree ("publisher_id","id");--> statement-breakpoint
CREATE INDEX "tasks_status_submitted_at_index" ON "tasks" USING btree ("status","submitted_at");--> statement-breakpoint
CREATE INDEX "tasks_hall" ON "tasks" USING btree ("approved_at") WHERE "tasks"."status" = 'active' and "tasks"."available_slots" > 0;--> statement-breakpoint
CREATE INDEX "tasks_expiring" ON "tasks" USING btree ("expiry_pause_at") WHERE "tasks"."status" = 'active';