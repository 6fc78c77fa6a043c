import { beforeAll, expect, test } from 'vitest';
import { consolidate } from '../extensions/consolidation/consolidation.ts';
import { seeded } from '../kernel/random.ts';
import { S } from '../kernel/state.ts';
import { ccActuals } from '../ledger/balances/centre-actuals.ts';
import { projectMap } from '../ledger/balances/projects.ts';
import { vatReturn } from '../ledger/vat/vat.ts';
import { REP, type ReportOptions } from '../reports/catalogue.ts';
import { assetRegister } from '../reports/reports/asset-register.ts';
import { installAllModules } from './testing/all-modules.ts';
import { openWholeCompany, workThrough } from './testing/random-work.ts';

/**
 * Whatever happens after a period is locked, its reports stay as they were printed. For a long run, the variables are those
 * of the random companies.
 */

const COMPANIES = Number(process.env['COMPANIES'] ?? 2);
const FIRST = Number(process.env['FIRST'] ?? 1);
const STEPS = Number(process.env['STEPS'] ?? 300);

const LOCKED = { from: '2026-01-01', to: '2026-05-31' };

beforeAll(installAllModules);

/** The reports that are asked for one account, party or item at a time. */
const OPTIONS: Readonly<Record<string, readonly ReportOptions[]>> = {
  gl: ['1102', '1103', '1108', '2101', '2107'].map((acc) => ({ acc })),
  stmt: ['cust', 'sup'].map((ct) => ({ ct })),
  aging: ['ar', 'ap'].map((kind) => ({ kind })),
  card: ['PIPE', 'BOLT', 'RACK'].map((item) => ({ item })),
};

/** The list of representatives has present balances. Assets without an entry can be removed from the register at any time. */
const LEFT_OUT = ['reps', 'far'];

/** What all reports say about the locked period, by their names. */
function printed(): Map<string, string> {
  const { from, to } = LOCKED;
  const found = new Map<string, string>();
  for (const [id, report] of Object.entries(REP))
    for (const options of LEFT_OUT.includes(id) ? [] : (OPTIONS[id] ?? [{}])) {
      const { figures, body } = report({ ...LOCKED, ...options });
      found.set([id, ...Object.values(options)].join(' '), `${figures ?? ''} ${body}`.replace(/<[^>]*>|\s+/g, ' '));
    }
  const owned = assetRegister(to).filter(({ asset }) => asset.funding !== 'none');
  found.set('assets', JSON.stringify(owned.map(({ asset: { code, cost }, book }) => [code, cost, book])));
  found.set('VAT', JSON.stringify(vatReturn(from, to)));
  found.set('projects', JSON.stringify([...projectMap(LOCKED)]));
  found.set('cost centres', JSON.stringify([...ccActuals(LOCKED)]));
  found.set('consolidation', JSON.stringify([...consolidate(from, to).T]));
  return found;
}

/** Takes back later changes of these fields. */
function keeping<T extends object>(record: T, ...fields: (keyof T)[]): () => void {
  const values = structuredClone(fields.map((field) => [field, record[field]]));
  return () => Object.assign(record, structuredClone(Object.fromEntries(values)));
}

/** The words that a text has got, for the message of a failed test. */
const newWords = (before: string, now = ''): string[] => now.split(' ').filter((word) => !before.includes(word));

test.each(Array.from({ length: COMPANIES }, (_, n) => n + FIRST))(
  'reports of a locked period stay as they are (company %i)',
  { timeout: 60_000 + STEPS * 200 },
  (seed) => {
    openWholeCompany((d) => void Object.assign(d.settings, { costing: seed % 2 ? 'avg' : 'fifo' }));
    const work = workThrough(seeded(seed), STEPS);
    for (let step = 0; step < STEPS * 0.6; step++) work.next();
    const before = printed();
    S.settings.lockDate = LOCKED.to;
    // Reports show master data as it is now.
    const kept = [
      keeping(S.settings, 'lockDate', 'taxes'),
      ...S.items.map((item) => keeping(item, 'cat')),
      ...S.accounts.map((account) => keeping(account, 'ar', 'en')),
    ];
    let step = 0;
    for (const done of work) {
      for (const restore of kept) restore();
      if (!done || ++step % 20) continue;
      const now = printed();
      expect(
        [...before].flatMap(([name, text]) => (text === now.get(name) ? [] : [name, ...newWords(text, now.get(name))])),
      ).toEqual([]);
    }
  },
);
