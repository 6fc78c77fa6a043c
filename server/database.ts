import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';

/** The only file that knows which SQLite package is used; its calls are those of `node:sqlite`. */
export type Database = InstanceType<typeof DatabaseSync>;

/** Opens the database in the data folder. A committed transaction has reached the disk. */
export function openDatabase(folder: string): Database {
  const database = new DatabaseSync(join(folder, 'tarqel.db'), { timeout: 5000 });
  database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
  return database;
}
