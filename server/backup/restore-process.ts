import type { RestoreResult } from '../../src/cloud/contract.ts';
import { openDatabase } from '../database/open-database.ts';
import { answer } from '../own-process.ts';
import { Refusal } from '../refusals.ts';
import type { AppOptions } from '../settings.ts';
import { restoreArchive } from './restore-archive.ts';

/** Restores an archive in a process of its own, so that the server keeps answering. */

export interface RestoreWork extends Pick<AppOptions, 'data' | 'database'> {
  path: string;
  /** Who restores it. */
  username: string;
}

/** Errors lose their class on the way to another process. */
export type RestoreAnswer = RestoreResult | { refused: Pick<Refusal, 'ar' | 'en'> };

answer(async ({ data, database, path, username }: RestoreWork): Promise<RestoreAnswer> => {
  const db = await openDatabase(data, database);
  const result = await restoreArchive(db, path, username).catch((error): RestoreAnswer => {
    if (error instanceof Refusal) return { refused: { ar: error.ar, en: error.en } };
    throw error;
  });
  await db.close();
  return result;
});
