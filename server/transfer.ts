import { type Database, openDatabase, type Queries, type Value } from './database.ts';
import { refuse, settingsFrom } from './settings.ts';

/** The tables with their keys. Rows that others refer to come first. */
const TABLES = {
  platform: [],
  tenant: ['id'],
  account: ['id'],
  token: ['hash'],
  company: ['id'],
  record: ['company', 'member', 'key'],
  total: ['company', 'name', 'key'],
  history: ['company', 'member', 'key', 'until'],
  earlier: ['doc', 'member', 'until'],
  upload: ['company', 'id'],
  file: ['id'],
  pay_key: ['company'],
  pay_link: ['company', 'sale'],
  api_key: ['id'],
  webhook: ['id'],
  webhook_event: ['webhook', 'version', 'n'],
  error: ['id'],
};
/** Rows that are held in memory at a time; files are large. */
const rowsAtOnce = (table: string): number => (table === 'file' ? 20 : 1000);

type Row = Record<string, Value>;

/** A statement whose texts are put together from the names of tables and columns. */
const textOf = (texts: readonly string[]): TemplateStringsArray => Object.assign([...texts], { raw: texts });
/** The texts around a list of values in brackets. */
const aroundValues = (before: string, count: number, after: string): TemplateStringsArray =>
  textOf([`${before} (`, ...Array<string>(count - 1).fill(', '), `)${after}`]);

async function copyTable(from: Queries, to: Queries, table: string, key: readonly string[]): Promise<void> {
  const most = rowsAtOnce(table);
  const order = key.length ? ` ORDER BY ${key} LIMIT ${most}` : '';
  let rows = await from.all<Row>(textOf([`SELECT * FROM ${table}${order}`]));
  for (let last = rows.at(-1); last; last = rows.at(-1)) {
    const columns = Object.keys(last);
    const insert = aroundValues(`INSERT INTO ${table} (${columns}) VALUES`, columns.length, '');
    await Promise.all(rows.map((row) => to.run(insert, ...Object.values(row))));
    if (rows.length < most) return;
    const after = key.map((column) => last?.[column] as Value);
    rows = await from.all<Row>(aroundValues(`SELECT * FROM ${table} WHERE (${key}) >`, key.length, order), ...after);
  }
}

/** Copies everything into an empty database. Tells whether it was empty. */
export const copyDatabase = (from: Database, to: Database): Promise<boolean> =>
  from.atomic((source) =>
    to.atomic(async (target) => {
      if (await target.get`SELECT 1 FROM account`) return false;
      await target.run`DELETE FROM platform`;
      for (const [table, key] of Object.entries(TABLES)) await copyTable(source, target, table, key);
      return true;
    }),
  );

/** Copies the data folder into the PostgreSQL database, or back. */
export async function copyData(direction: 'to-postgres' | 'from-postgres'): Promise<void> {
  const { data, database } = settingsFrom(process.env);
  if (!database) refuse('Set DATABASE_URL to the PostgreSQL database.');
  const [folder, postgres] = [await openDatabase(data), await openDatabase(data, database)];
  const done = await (direction === 'to-postgres' ? copyDatabase(folder, postgres) : copyDatabase(postgres, folder));
  await folder.close();
  await postgres.close();
  const target = direction === 'to-postgres' ? 'The PostgreSQL database' : `The data folder ${data}`;
  if (!done) refuse(`${target} already has accounts: data is only copied into an empty one.`);
  console.log(`${target} has everything now.`);
}
