-- A server with other keys than the data were written with does not start.
CREATE TABLE "key_fingerprints" (
	"id" integer PRIMARY KEY DEFAULT 1 NOT NULL,
	"encryption" "bytea" NOT NULL,
	"digest" "bytea" NOT NULL
);
