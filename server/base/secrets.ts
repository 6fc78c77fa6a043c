import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Encrypts what the server has to read again, such as keys of other services, before it goes into the database. */

const METHOD = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** The key in the data folder, made when it is first needed. */
function keyInFolder(data: string): string {
  const path = join(data, 'secret.key');
  try {
    writeFileSync(path, randomBytes(32).toString('base64url'), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  return readFileSync(path, 'utf8');
}

/** `given` is the key that several servers share; without one, the data folder holds it. */
export function createSecrets(data: string, given?: string) {
  let held: Buffer | undefined;
  function key(): Buffer {
    held ??= createHash('sha256')
      .update(given ?? keyInFolder(data))
      .digest();
    return held;
  }

  return {
    /** `owner` is part of the encryption: copied to another owner's row, the text can't be read. */
    seal(text: string, owner: string): string {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(METHOD, key(), iv).setAAD(Buffer.from(owner));
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64url');
    },
    open(sealed: string, owner: string): string {
      const bytes = Buffer.from(sealed, 'base64url');
      const decipher = createDecipheriv(METHOD, key(), bytes.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES })
        .setAAD(Buffer.from(owner))
        .setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
      return Buffer.concat([decipher.update(bytes.subarray(IV_BYTES + TAG_BYTES)), decipher.final()]).toString('utf8');
    },
  };
}

declare module '../endpoint.ts' {
  interface Server {
    secrets: ReturnType<typeof createSecrets>;
  }
}
