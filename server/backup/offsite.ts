import { createHash } from 'node:crypto';
import { createReadStream, openAsBlob } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { AwsClient } from 'aws4fetch';
import type { Database } from '../database/database.ts';

/** Copies backups to an external store that speaks the S3 protocol. */

export interface OffsiteSettings {
  /** The address of the bucket, with a folder in it if there is one. */
  url: string;
  key: string;
  secret: string;
  region: string | undefined;
}

/** How often a request is repeated while the store is busy, with growing pauses. */
const RETRIES = 4;

/** Required by stores that protect files from deletion. */
async function checksumOf(path: string): Promise<string> {
  const hash = createHash('md5');
  await pipeline(createReadStream(path), hash);
  return hash.digest('base64');
}

export function createOffsite(db: Database, { url, key, secret, region }: OffsiteSettings) {
  const store = url.replace(/\/+$/, '');
  const client = new AwsClient({
    accessKeyId: key,
    secretAccessKey: secret,
    service: 's3',
    retries: RETRIES,
    ...(region && { region }),
  });

  async function request(method: 'GET' | 'PUT', name: string, init: RequestInit = {}): Promise<Response> {
    const response = await client.fetch(`${store}/${name}`, { method, ...init });
    if (response.ok || (method === 'GET' && response.status === 404)) return response;
    const [, reason] = /<Message>([^<]*)/.exec(await response.text()) ?? [];
    throw new Error(`${response.status} ${reason ?? response.statusText}`);
  }

  const sentNames = async (): Promise<Set<string>> =>
    new Set((await db.all<{ name: string }>`SELECT name FROM offsite WHERE store = ${store}`).map(({ name }) => name));

  return {
    sentNames,
    /**
     * Sends the files of a folder that the store doesn't have, and returns how many are left. `stop` also interrupts the
     * file that is being sent; `enough` only keeps further ones from starting.
     */
    async send(folder: string, names: readonly string[], stop: AbortSignal, enough = stop): Promise<number> {
      const sent = await sentNames();
      const missing = names.filter((name) => !sent.has(name));
      for (const [n, name] of missing.entries()) {
        if (enough.aborted) return missing.length - n;
        const path = join(folder, name);
        const headers = { 'Content-MD5': await checksumOf(path) };
        await request('PUT', name, { body: await openAsBlob(path), headers, signal: stop });
        await db.run`INSERT INTO offsite (store, name) VALUES (${store}, ${name}) ON CONFLICT DO NOTHING`;
      }
      return 0;
    },
    async read(name: string): Promise<Uint8Array | undefined> {
      const response = await request('GET', name);
      return response.ok ? new Uint8Array(await response.arrayBuffer()) : undefined;
    },
  };
}

export type Offsite = ReturnType<typeof createOffsite>;
