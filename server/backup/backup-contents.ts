import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { nowMs } from '../../src/kernel/clock.ts';
import type { Queries } from '../database/database.ts';

/**
 * The contents of attachments and CVs, which backups keep in a folder beside the archives. Each content has a name of
 * its own and never changes, so all backups share one file. The file's time is that of the latest backup that needs it.
 */

/** The folder of the contents within that of the backups. */
export const CONTENTS = 'files';
/** The extension of files that are still being written. */
export const PART = '.part';

export interface ContentRow {
  source: 'file' | 'applicant';
  id: string;
  content: string;
  awaited: 0 | 1;
}

const contentRows = (queries: Queries): Promise<ContentRow[]> => queries.all<ContentRow>`
  SELECT 'file' AS source, id, coalesce(content, id) AS content, awaited FROM file
  UNION ALL SELECT 'applicant', id, coalesce(content, id), awaited FROM applicant`;

async function bytesOf(queries: Queries, { source, id }: ContentRow): Promise<Uint8Array> {
  const row = await (source === 'file'
    ? queries.get<{ bytes: Uint8Array }>`SELECT bytes FROM file WHERE id = ${id}`
    : queries.get<{ bytes: Uint8Array }>`SELECT bytes FROM applicant WHERE id = ${id}`);
  return row?.bytes ?? new Uint8Array();
}

/** Writes missing contents, and updates the time of all that are needed. */
export async function keepContents(snapshot: Queries, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const present = new Set(await readdir(folder));
  const now = new Date(nowMs());
  for (const row of await contentRows(snapshot)) {
    const path = join(folder, row.content);
    if (!present.has(row.content)) {
      // After a restore, the content may not have been fetched yet.
      if (row.awaited) continue;
      await writeFile(path + PART, await bytesOf(snapshot, row), { mode: 0o600 });
      await rename(path + PART, path);
    }
    await utimes(path, now, now);
  }
}

/** Deletes the contents that no backup since `oldest` has needed. */
export async function dropContents(folder: string, oldest: number): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if ((await stat(path)).mtimeMs < oldest) await rm(path, { force: true });
  }
}

export const readContent = (folder: string, content: string): Promise<Buffer | undefined> =>
  readFile(join(folder, content)).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return undefined;
    throw error;
  });
