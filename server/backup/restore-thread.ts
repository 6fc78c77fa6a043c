import { parentPort, workerData } from 'node:worker_threads';
import type { RestoreResult } from '../../src/cloud/contract.ts';
import { openDatabase } from '../database/open-database.ts';
import { Refusal } from '../refusals.ts';
import type { AppOptions } from '../settings.ts';
import { restoreArchive } from './restore-archive.ts';

/** Restores an archive in a worker thread, so that the server keeps answering. */

export interface RestoreWork extends Pick<AppOptions, 'data' | 'database'> {
  path: string;
  /** Who restores it. */
  username: string;
}

/** Errors lose their class on the way to another thread. */
export type RestoreAnswer = RestoreResult | { refused: Pick<Refusal, 'ar' | 'en'> };

const { data, database, path, username } = workerData as RestoreWork;
const db = await openDatabase(data, database);
const result = await restoreArchive(db, path, username).catch((error): RestoreAnswer => {
  if (error instanceof Refusal) return { refused: { ar: error.ar, en: error.en } };
  throw error;
});
await db.close();
parentPort?.postMessage(result satisfies RestoreAnswer);
