import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Queries } from '../database/database.ts';
import { contentsIn } from './archive.ts';

/**
 * The contents of attachments and CVs, which backups keep in a folder beside the archives. Each content has a name of
 * its own and never changes, so all archives that name it share one file.
 */

/** The folder of the contents within that of the backups. */
export const CONTENTS = 'files';
/** The extension of files that are still being written. */
export const PART = '.part';
/** A file that has changed within this time may still be growing. */
const SETTLED = 10_000;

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

/** Writes the contents that the folder doesn't have yet. */
export async function keepContents(snapshot: Queries, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const present = new Set(await readdir(folder));
  for (const row of await contentRows(snapshot)) {
    // After a restore, the content may not have been fetched yet.
    if (present.has(row.content) || row.awaited) continue;
    // Another backup may write the same content now. The disk has it before its name says that it is complete.
    const part = join(folder, randomUUID() + PART);
    try {
      await writeFile(part, await bytesOf(snapshot, row), { mode: 0o600, flush: true });
      await rename(part, join(folder, row.content));
    } catch (error) {
      await rm(part, { force: true });
      throw error;
    }
  }
}

/**
 * Deletes the contents that some archives name and the `kept` ones don't. Contents that no archive names stay: they may
 * have been copied here for a backup that is still to be restored.
 */
export async function dropContents(folder: string, archives: readonly string[], kept: readonly string[]): Promise<void> {
  const unneeded = new Set<string>();
  // An archive that can't be read any more: keep its contents.
  for (const path of archives) for (const name of await contentsIn(path).catch(() => [])) unneeded.add(name);
  for (const path of kept) {
    if (!unneeded.size) return;
    for (const name of await contentsIn(path).catch(() => unneeded)) unneeded.delete(name);
  }
  for (const name of unneeded) await rm(join(folder, name), { force: true });
}

/** Reads a content; undefined if the folder doesn't have it, or if somebody is still copying it there. */
export async function readContent(folder: string, content: string): Promise<Buffer | undefined> {
  const path = join(folder, content);
  try {
    const age = Date.now() - (await stat(path)).mtimeMs;
    return age >= 0 && age < SETTLED ? undefined : await readFile(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}
