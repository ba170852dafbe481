import { randomBytes, randomUUID } from "node:crypto";
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { isIP } from "node:net";
import { availableParallelism } from "node:os";
import { isAbsolute, join, resolve } from "node:path";
import { CannotStart } from "./cannot-start";
import { noAccounts, type OutsideAccounts, readOutsideAccounts } from "./outside-settings";

export type Settings = {
  production: boolean;
  port: number;
  host: string;
  /** How many processes answer requests. */
  processes: number;
  /** Without one, the server starts a PostgreSQL of its own below `dataDir`. */
  databaseUrl: string | undefined;
  dataDir: string;
  /** Where users reach the server, without a slash at the end. */
  publicUrl: string | undefined;
  /** The proxies, as addresses or ranges, whose `X-Forwarded-*` headers are trusted. */
  trustProxy: string | false;
  encryptionKey: Buffer;
  digestKey: Buffer;
  /** Made at the start when there is no administrator yet. */
  firstAdministrator: { phone: string; password: string } | null;
  outside: OutsideAccounts;
  /** Whether the operator can pay a WeChat account by hand: no company has been given that right since 2025. */
  wechatPayouts: boolean;
  /** Who runs the platform and how he is reached, and its number in the register of websites: the first page must tell both. */
  company: string;
  icpNumber: string;
};

/** More would leave each of them fewer than two database connections. */
const MOST_PROCESSES = 20;

type Environment = Record<string, string | undefined>;

export function readSettings(env: Environment = process.env): Settings {
  const production = isProduction(env.NODE_ENV);
  // systemd reads "~/data" as it stands, which would begin a new database below the checkout.
  if (production && env.DATA_DIR && !isAbsolute(env.DATA_DIR))
    throw new CannotStart(`DATA_DIR must be an absolute path, as in /srv/rongfanji-data: ${env.DATA_DIR}`);
  const dataDir = resolve(env.DATA_DIR || ".data");
  const keys = production ? env : { ...developmentKeys(dataDir), ...withoutEmpty(env) };
  return {
    production,
    port: readWhole("PORT", env.PORT ?? "3100", 65_535),
    // A development server listens on loopback only: its stand-ins would let anybody pay.
    host: env.HOST || (production ? "0.0.0.0" : "127.0.0.1"),
    processes: env.PROCESSES
      ? readWhole("PROCESSES", env.PROCESSES, MOST_PROCESSES)
      : Math.min(4, Math.ceil(availableParallelism() / 2)),
    databaseUrl: env.DATABASE_URL ? readDatabaseUrl(env.DATABASE_URL) : undefined,
    dataDir,
    publicUrl: env.PUBLIC_URL ? readAddress(env.PUBLIC_URL) : undefined,
    trustProxy: env.TRUST_PROXY ? readProxies(env.TRUST_PROXY) : false,
    encryptionKey: readKey(keys, "ENCRYPTION_KEY"),
    digestKey: readKey(keys, "DIGEST_KEY"),
    firstAdministrator: readAdministrator(env),
    outside: production ? readOutsideAccounts(env) : noAccounts,
    wechatPayouts: !production || readYes("WECHAT_PAYOUTS", env.WECHAT_PAYOUTS),
    company: env.COMPANY?.trim() ?? "",
    icpNumber: env.ICP_NUMBER?.trim() ?? "",
  };
}

/** With a word that only resembles "production", the stand-ins would let anybody pay with nothing. */
function isProduction(word = "") {
  if (!["", "development", "test", "production"].includes(word))
    throw new CannotStart(
      `NODE_ENV must be "production", or "development" or nothing to try it out: ${word}`,
    );
  return word === "production";
}

function readYes(name: string, word = "") {
  if (!["", "yes", "no"].includes(word))
    throw new CannotStart(`${name} must be "yes", "no" or nothing: ${word}`);
  return word === "yes";
}

function readWhole(name: string, text: string, most: number) {
  const number = Number(text);
  if (!/^\d+$/.test(text) || number < 1 || number > most)
    throw new CannotStart(`${name} must be a whole number from 1 to ${most}: "${text}"`);
  return number;
}

/** Not repeated in the message: there may be a password in it. */
function readDatabaseUrl(text: string) {
  if (URL.canParse(text) && /^postgres(ql)?:\/\//.test(text)) return text;
  throw new CannotStart("DATABASE_URL must have the form postgres://user:password@host:port/name");
}

function readAddress(text: string) {
  if (!URL.canParse(text) || !/^https?:[^?#]+$/.test(text))
    throw new CannotStart(`PUBLIC_URL must be a web address without "?" and "#": ${text}`);
  const address = text.replace(/\/+$/, "");
  // With "/register?inviteCode=" and a user number it has to fit into the 84 bytes of a poster's QR code.
  if (Buffer.byteLength(address) > 57)
    throw new CannotStart(`PUBLIC_URL must not be longer than 57 bytes: ${text}`);
  return address;
}

/** A number of hops or "true" would pass as an address that no proxy has, and all users would share one limit. */
function readProxies(text: string) {
  const isProxy = (entry: string) => {
    const [, address = "", bits = "1"] = /^([^/]+)(?:\/([1-9]\d*))?$/.exec(entry.trim()) ?? [];
    return address === "loopback" || Number(bits) <= ({ 4: 32, 6: 128 }[isIP(address)] ?? 0);
  };
  if (text.split(",").every(isProxy)) return text;
  throw new CannotStart(
    `TRUST_PROXY must list the proxies' addresses or ranges, as in "127.0.0.1,10.0.0.0/8": ${text}`,
  );
}

function readAdministrator({ ADMIN_PHONE: phone, ADMIN_PASSWORD: password = "" }: Environment) {
  if (!phone) return null;
  if (!/^1\d{10}$/.test(phone)) throw new CannotStart(`ADMIN_PHONE is not a mobile number: ${phone}`);
  return { phone, password };
}

function readKey(env: Environment, name: string) {
  const text = env[name] ?? "";
  const key = Buffer.from(text, /^[0-9a-f]{64}$/i.test(text) ? "hex" : "base64");
  if (key.length !== 32) throw new CannotStart(`${name} must hold 32 bytes, written in hex or base64`);
  return key;
}

function withoutEmpty(env: Environment) {
  return Object.fromEntries(Object.entries(env).filter(([, value]) => value));
}

/** Made once for each data folder, because stored data can only be read with the same keys. */
function developmentKeys(dataDir: string): Environment {
  const file = join(dataDir, "development-keys.json");
  if (!existsSync(file)) {
    mkdirSync(dataDir, { recursive: true });
    const newKey = () => randomBytes(32).toString("hex");
    const own = `${file}.${randomUUID()}.part`;
    try {
      const keys = { ENCRYPTION_KEY: newKey(), DIGEST_KEY: newKey() };
      writeFileSync(own, JSON.stringify(keys), { mode: 0o600, flush: true });
      // Not renamed: that would replace the keys of another server that starts at the same time.
      linkSync(own, file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    } finally {
      rmSync(own, { force: true });
    }
  }
  const text = readFileSync(file, "utf8");
  // Earlier releases could leave it empty on a full disk.
  if (!text)
    throw new CannotStart(`${file} is empty: restore it from a backup, or remove it to get new keys`);
  return JSON.parse(text);
}
