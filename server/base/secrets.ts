import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { existsSync, linkSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Encrypts secrets that the server has to read again, such as keys of other services, for the database. */

const METHOD = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Said when a stored key can't be decrypted. */
export const LOST_KEY = {
  ar: 'مفاتيح بوابة الدفع والإشعارات مشفّرة بمفتاح خادم آخر. استخدم SECRET_KEY أو الملف secret.key من ذلك الخادم ثم أعد التشغيل، أو أدخل المفاتيح من جديد',
  en: 'Keys of payment gateways and webhooks are encrypted with the key of another server. Use its SECRET_KEY or its file secret.key and start again, or enter the keys anew',
};

/** The key in the data folder. It is created when it is first needed, by one of the server's processes. */
function keyInFolder(data: string): string {
  const path = join(data, 'secret.key');
  if (!existsSync(path)) {
    const own = `${path}.${process.pid}`;
    writeFileSync(own, randomBytes(32).toString('base64url'), { mode: 0o600 });
    try {
      // The link appears together with the content, so no other process can read half a key.
      linkSync(own, path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    } finally {
      rmSync(own);
    }
  }
  return readFileSync(path, 'utf8');
}

/** `given` is the secret from the settings, which several servers share; without it, the key in the data folder is used. */
export function createSecrets(data: string, given?: string) {
  let known: Buffer | undefined;
  let isReported = false;
  function key(): Buffer {
    known ??= createHash('sha256')
      .update(given ?? keyInFolder(data))
      .digest();
    return known;
  }

  return {
    /** Encrypts a text. It can only be decrypted with the same `owner`, so it is useless in another owner's row. */
    seal(text: string, owner: string): string {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(METHOD, key(), iv).setAAD(Buffer.from(owner));
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64url');
    },
    /** Decrypts a text; undefined if it was encrypted with another key, as after a restore without the old server's. */
    open(sealed: string, owner: string): string | undefined {
      const bytes = Buffer.from(sealed, 'base64url');
      const decipher = createDecipheriv(METHOD, key(), bytes.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES })
        .setAAD(Buffer.from(owner))
        .setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
      try {
        return Buffer.concat([decipher.update(bytes.subarray(IV_BYTES + TAG_BYTES)), decipher.final()]).toString('utf8');
      } catch {
        if (!isReported) console.error(`${LOST_KEY.en}.`);
        isReported = true;
        return undefined;
      }
    },
  };
}

declare module '../endpoint.ts' {
  interface Server {
    secrets: ReturnType<typeof createSecrets>;
  }
}
