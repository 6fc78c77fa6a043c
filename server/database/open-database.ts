import { AsyncLocalStorage } from 'node:async_hooks';
import { badRequest } from '../refusals.ts';
import type { Database, DatabaseUser, InTransaction, Queries, Rows, Statements, Value } from './database.ts';
import { openPostgres } from './postgres.ts';
import { openSqlite } from './sqlite.ts';

/** Refuses NUL characters: PostgreSQL can't store them, and some functions of SQLite end a text there. */
function checkValues(values: readonly Value[]): void {
  if (values.some((value) => typeof value === 'string' && value.includes('\0'))) throw badRequest();
}

/** Makes the text of a statement from its parts. A value goes between each two of them. */
export const textOf = (parts: readonly string[]): TemplateStringsArray => Object.assign([...parts], { raw: parts });

/** Expands the rows in a statement to single values. */
function withoutRows(text: TemplateStringsArray, values: readonly (Value | Rows)[]): [TemplateStringsArray, Value[]] {
  const isRows = (value: Value | Rows): value is Rows => Array.isArray(value);
  if (!values.some(isRows)) return [text, values as Value[]];
  const single: Value[] = [];
  const parts: string[] = [];
  let part = text[0] as string;
  const add = (value: Value, before = ''): void => {
    parts.push(part + before);
    single.push(value);
    part = '';
  };
  for (const [n, value] of values.entries()) {
    if (isRows(value)) {
      for (const [r, row] of value.entries()) for (const [c, cell] of row.entries()) add(cell, c ? ', ' : r ? '), (' : '(');
      part = ')';
    } else add(value);
    part += text[n + 1];
  }
  return [textOf([...parts, part]), single];
}

function checked({ all, get, run }: Statements, check: () => void = () => {}): Statements<Value | Rows> {
  const checking =
    <R>(statement: (text: TemplateStringsArray, ...values: Value[]) => Promise<R>) =>
    async (text: TemplateStringsArray, ...values: (Value | Rows)[]): Promise<R> => {
      check();
      const [written, single] = withoutRows(text, values);
      checkValues(single);
      return statement(written, ...single);
    };
  return { all: checking(all) as Queries['all'], get: checking(get) as Queries['get'], run: checking(run) };
}

/** Opens the PostgreSQL database at an address, or the SQLite file in the data folder. */
export async function openDatabase(folder: string, url?: string, user: DatabaseUser = 'tool'): Promise<Database> {
  const engine = await (url ? openPostgres(url, user) : openSqlite(folder, user));

  const isSource = import.meta.url.endsWith('.ts');
  /** The transaction of the running code. Only checked in tests, as it would slow the built server down by a tenth. */
  const current = isSource ? new AsyncLocalStorage<{ open: boolean }>() : undefined;
  function checkOutside(): void {
    if (current?.getStore()?.open) throw new Error('A statement within a transaction must go through its tx');
  }

  const { isRemote } = engine;
  const lock = (): Promise<never> => Promise.reject(new Error('Only a transaction can lock a row'));
  return {
    ...checked(engine, checkOutside),
    isRemote,
    lock,
    afterCommit: (work) => work(),
    snapshot: (work) => engine.snapshot((reading) => work({ ...checked(reading), isRemote, lock, afterCommit: () => {} })),
    async atomic(work, prepare) {
      checkOutside();
      let committed: (() => void)[] = [];
      const within =
        <R>(part: (queries: Queries) => Promise<R>): InTransaction<R> =>
        async (tx) => {
          committed = [];
          const state = { open: true };
          // Of statements that were sent together, some may start after another has failed. They must not write any more.
          const checkOpen = (): void => {
            if (!state.open) throw new Error('The transaction has ended');
          };
          const queries: Queries = {
            ...checked(tx, checkOpen),
            isRemote,
            lock: tx.lock,
            afterCommit: (done) => void committed.push(done),
          };
          try {
            return await (current ? current.run(state, () => part(queries)) : part(queries));
          } finally {
            state.open = false;
          }
        };
      const result = await engine.atomic(within(work), prepare && within(prepare));
      for (const done of committed) done();
      return result;
    },
    heldFor: engine.heldFor,
    close: engine.close,
  };
}
