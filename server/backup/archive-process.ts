import { openDatabase } from '../database/open-database.ts';
import { answer } from '../own-process.ts';
import type { AppOptions } from '../settings.ts';
import { type ArchiveHead, packPlatform } from './archive.ts';
import { keepContents } from './backup-contents.ts';

/** Writes an archive in a process of its own, so that the server keeps answering. */

export interface ArchiveWork extends Pick<AppOptions, 'data' | 'database'> {
  /** The file to write. */
  path: string;
  /** The folder for the contents of attachments; without it, they are left out. */
  contents?: string;
  head: Pick<ArchiveHead, 'exportedAt' | 'why'>;
}

// The database is only read: its connections end with the process.
answer(async ({ data, database, path, contents, head }: ArchiveWork) => {
  const db = await openDatabase(data, database);
  await db.snapshot(async (snapshot) => {
    await packPlatform(snapshot, path, head);
    if (contents) await keepContents(snapshot, contents);
  });
});
