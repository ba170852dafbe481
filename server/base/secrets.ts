import { createCipheriv, createDecipheriv, createHmac, randomBytes } from "node:crypto";
import { PIECE, restIfLong } from "./long-texts";
import type { Settings } from "./settings";

export type Keys = Pick<Settings, "encryptionKey" | "digestKey">;

/** For `…Enc` columns: names, identity numbers and accounts rest encrypted. */
export function encrypt(content: string | Buffer, { encryptionKey }: Keys): Buffer {
  const nonce = randomBytes(12);
  const cipher = createCipheriv("aes-256-gcm", encryptionKey, nonce);
  const encrypted = Buffer.concat([cipher.update(content), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), encrypted]);
}

export function decrypt(stored: Buffer, keys: Keys): string {
  return decryptBytes(stored, keys).toString("utf8");
}

export function decryptBytes(stored: Buffer, { encryptionKey }: Keys): Buffer {
  const decipher = createDecipheriv("aes-256-gcm", encryptionKey, stored.subarray(0, 12));
  decipher.setAuthTag(stored.subarray(12, 28));
  return Buffer.concat([decipher.update(stored.subarray(28)), decipher.final()]);
}

/** For `…Digest` columns: finds equal values without keeping them. */
export function digest(text: string, { digestKey }: Keys): Buffer {
  return createHmac("sha256", digestKey).update(text).digest();
}

/** The same of a text that may have megabytes. */
export async function digestInPieces(text: string, { digestKey }: Keys): Promise<Buffer> {
  const hmac = createHmac("sha256", digestKey);
  for (let at = 0; at < text.length; at += PIECE) {
    await restIfLong(text);
    hmac.update(text.slice(at, at + PIECE));
  }
  return hmac.digest();
}
