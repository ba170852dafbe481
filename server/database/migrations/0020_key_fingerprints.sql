CREATE TABLE "key_fingerprints" (
	"id" integer PRIMARY KEY DEFAULT 1 NOT NULL,
	"encryption" "bytea" NOT NULL,
	"digest" "bytea" NOT NULL
);
