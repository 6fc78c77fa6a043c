import { parentPort, workerData } from 'node:worker_threads';
import { openDatabase } from '../database/open-database.ts';
import { packPlatform } from './archive.ts';
import { keepContents } from './backup-contents.ts';
import type { ArchiveWork } from './write-archive.ts';

/** Writes an archive in a thread, see `writeArchive`. The database is only read: its connections end with the thread. */

const { data, database, path, contents, head } = workerData as ArchiveWork;
const db = await openDatabase(data, database);
await db.snapshot(async (snapshot) => {
  await packPlatform(snapshot, path, head);
  if (contents) await keepContents(snapshot, contents);
});
parentPort?.postMessage('written');
