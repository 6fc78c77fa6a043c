import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { refuse, settingsFrom } from '../settings.ts';
import type { Database, Queries, Value } from './database.ts';
import { openDatabase, textOf } from './open-database.ts';

/** The tables with their keys, ordered so that rows are copied before others refer to them. */
export const TABLES = {
  platform: [],
  billing: ['kind', 'id'],
  tenant: ['id'],
  account: ['id'],
  token: ['hash'],
  company: ['id'],
  record: ['company', 'member', 'key'],
  total: ['company', 'name', 'key'],
  trail_note: ['company', 'version'],
  history: ['company', 'member', 'key', 'until'],
  earlier: ['doc', 'member', 'until'],
  upload: ['company', 'id'],
  file: ['id'],
  pay_key: ['company'],
  pay_link: ['company', 'sale'],
  portal_link: ['company', 'contact'],
  api_key: ['id'],
  webhook: ['id'],
  webhook_event: ['webhook', 'version', 'n'],
  lead: ['id'],
  applicant: ['id'],
  visit: ['day', 'kind', 'key'],
  chat_event: ['id'],
  offsite: ['store', 'name'],
  error: ['id'],
};
export type Table = keyof typeof TABLES;
/** The number of rows that are in memory at the same time. Files are large. */
const rowsAtOnce = (table: Table): number => (['file', 'applicant'].includes(table) ? 20 : 1000);

export type Row = Record<string, Value>;

/** Reads the rows of a table in pages. */
export async function* pagesOf(from: Queries, table: Table, most: number, columns = '*'): AsyncGenerator<Row[]> {
  const key: readonly string[] = TABLES[table];
  const select = `SELECT ${columns} FROM ${table}`;
  const order = key.length ? ` ORDER BY ${key} LIMIT ${most}` : '';
  let rows = await from.all<Row>(textOf([`${select}${order}`]));
  for (let last = rows.at(-1); last; last = rows.at(-1)) {
    yield rows;
    if (rows.length < most) return;
    const after = key.map((column) => last?.[column] as Value);
    rows = await from.all<Row>(textOf([`${select} WHERE (${key}) > `, order]), [after]);
  }
}

const insert = (to: Queries, table: Table, row: Row, onConflict = ''): Promise<number> =>
  to.run(textOf([`INSERT INTO ${table} (${Object.keys(row)}) VALUES `, onConflict]), [Object.values(row)]);

/** Adds a row, unless its key exists. */
export const addRow = (to: Queries, table: Table, row: Row): Promise<number> => insert(to, table, row, ' ON CONFLICT DO NOTHING');

/** Adds a row, or replaces the one with the same key. */
export function putRow(to: Queries, table: Table, row: Row): Promise<number> {
  const key: readonly string[] = TABLES[table];
  const others = Object.keys(row).filter((column) => !key.includes(column));
  return insert(
    to,
    table,
    row,
    ` ON CONFLICT (${key}) DO UPDATE SET ${others.map((column) => `${column} = excluded.${column}`)}`,
  );
}

/** Deletes the rows with this value. */
export const dropRows = (from: Queries, table: Table, column: string, value: Value): Promise<number> =>
  from.run(textOf([`DELETE FROM ${table} WHERE ${column} = `, '']), value);

async function copyTable(from: Queries, to: Queries, table: Table): Promise<void> {
  for await (const rows of pagesOf(from, table, rowsAtOnce(table))) await Promise.all(rows.map((row) => insert(to, table, row)));
}

/** Copies everything into an empty database. Returns false, without copying, if it isn't empty. */
export const copyDatabase = (from: Database, to: Database): Promise<boolean> =>
  from.atomic((source) =>
    to.atomic(async (target) => {
      if (await target.get`SELECT 1 FROM account`) return false;
      await target.run`DELETE FROM platform`;
      for (const table of Object.keys(TABLES) as Table[]) await copyTable(source, target, table);
      return true;
    }),
  );

/** Copies the data folder into the PostgreSQL database, or back. */
export async function copyData(direction: 'to-postgres' | 'from-postgres'): Promise<void> {
  const isFromFolder = direction === 'to-postgres';
  const folder = resolve(process.env['DATA'] || 'data');
  // Opening the folder would create both.
  if (isFromFolder && !existsSync(join(folder, 'tarqel.db')))
    refuse(`There is no database in ${folder}. Set DATA to the data folder to copy.`);
  const { data, database } = settingsFrom(process.env);
  if (!database) refuse('Set DATABASE_URL to the PostgreSQL database.');

  const places = [`The data folder ${data}`, 'The PostgreSQL database'];
  const [source, target] = isFromFolder ? places : places.reverse();
  const from = await openDatabase(data, isFromFolder ? undefined : database);
  if (!(await from.get`SELECT 1 FROM account`)) refuse(`${source} has no accounts: there is nothing to copy.`);
  const to = await openDatabase(data, isFromFolder ? database : undefined);
  const done = await copyDatabase(from, to);
  await from.close();
  await to.close();
  if (!done) refuse(`${target} already has accounts: data is only copied into an empty one.`);
  console.log(`${target} has everything now.`);
}
