import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { nowMs } from '../../src/kernel/clock.ts';
import type { Server } from '../endpoint.ts';
import { notHereYet, notYours } from '../refusals.ts';
import { CONTENTS, type ContentRow, readContent } from './backup-contents.ts';
import type { Offsite } from './offsite.ts';

const HOUR = 3_600_000;
/** The number of contents that are fetched from the off-site store at the same time. */
const AT_ONCE = 8;
export const RESTORED_FILES = 'restored files';

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * Restoring a backup adds attachments without their contents. A job fetches these from the backup folder, where somebody
 * may still be copying them, and from the off-site store. Returns a function that reads the content of any stored file.
 */
export function createContents(
  { db, schedule }: Pick<Server, 'db' | 'schedule'>,
  folder: string,
  offsite: Offsite | undefined,
): Server['contentOf'] {
  /** When to ask the off-site store again for contents that it didn't have. */
  const askAgain = new Map<string, number>();

  async function readOffsite(content: string): Promise<Uint8Array | undefined> {
    if (!offsite || (askAgain.get(content) ?? 0) > nowMs()) return undefined;
    const bytes = await offsite.read(`${CONTENTS}/${content}`);
    if (!bytes) askAgain.set(content, nowMs() + HOUR);
    return bytes;
  }

  async function fetch({ source, id, content }: Omit<ContentRow, 'awaited'>): Promise<Uint8Array | undefined> {
    const bytes = (await readContent(join(folder, CONTENTS), content)) ?? (await readOffsite(content));
    if (!bytes) return undefined;
    if (source === 'file') await db.run`UPDATE file SET bytes = ${bytes}, awaited = 0 WHERE id = ${id} AND awaited = 1`;
    else await db.run`UPDATE applicant SET bytes = ${bytes}, awaited = 0 WHERE id = ${id} AND awaited = 1`;
    return bytes;
  }

  schedule.add(RESTORED_FILES, async (signal) => {
    const awaited = await db.all<ContentRow>`
      SELECT 'file' AS source, id, content FROM file WHERE awaited = 1
      UNION ALL SELECT 'applicant', id, content FROM applicant WHERE awaited = 1`;
    if (!awaited.length) return nowMs();
    const present = new Set(await readdir(join(folder, CONTENTS)).catch(() => []));
    const isPresent = ({ content }: ContentRow): boolean => present.has(content);
    const rows = [...awaited.filter(isPresent), ...awaited.filter((row) => !isPresent(row))];
    for (let from = 0; from < rows.length; from += AT_ONCE) {
      signal.throwIfAborted();
      await Promise.all(rows.slice(from, from + AT_ONCE).map(fetch));
    }
    return nowMs();
  });

  return async (source, id) => {
    const row = await (source === 'file'
      ? db.get<{ bytes: Bytes; content: string; awaited: 0 | 1 }>`SELECT bytes, content, awaited FROM file WHERE id = ${id}`
      : db.get<{
          bytes: Bytes;
          content: string;
          awaited: 0 | 1;
        }>`SELECT bytes, content, awaited FROM applicant WHERE id = ${id}`);
    if (!row) throw notYours();
    if (!row.awaited) return row.bytes;
    const bytes = await fetch({ source, id, content: row.content });
    if (!bytes) throw notHereYet();
    return bytes as Bytes;
  };
}

declare module '../endpoint.ts' {
  interface Server {
    /** The content of a stored file. Refuses one of a restored backup that has not arrived yet. */
    contentOf: (source: ContentRow['source'], id: string) => Promise<Uint8Array<ArrayBuffer>>;
  }
}
