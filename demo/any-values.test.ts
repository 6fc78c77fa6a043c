import { afterAll, beforeAll, expect, test } from 'vitest';
import { installAllModules } from '../src/app/testing/all-modules.ts';
import { openWholeCompany } from '../src/app/testing/random-work.ts';
import { summary } from '../src/bookkeeping/records/summary.rules.ts';
import * as HC from '../src/hr/hc.rules.ts';
import { setClock } from '../src/kernel/clock.ts';
import { seeded } from '../src/kernel/random.ts';
import { readingOnce } from '../src/kernel/read-once.ts';
import { type CompanyData, listOf, S, setS, UI } from '../src/kernel/state.ts';
import { type AnyRecord, keyIn } from '../src/ledger/books.ts';
import { checkBooks } from '../src/ledger/rules/check-books.ts';
import { ABOVE } from '../src/ledger/rules/hierarchy-rules.ts';
import { REP, repDates } from '../src/reports/catalogue.ts';
import { openModal } from '../src/shell/dialog.ts';
import { refresh, render } from '../src/shell/frame.ts';
import { loadAllScreens } from '../src/shell/on-demand.ts';
import { ACT, VIEWS } from '../src/shell/registries.ts';
import { ROUTES } from '../src/shell/routes.ts';
import { demoClub } from './fitness-club.ts';
import { demoGroup } from './subsidiary.ts';

/**
 * Books can hold any date and any number, and records that stand above themselves, also those that are refused today. Whatever they hold, each screen, dialog and
 * report is drawn with a limited amount of work, and so are the rules and summaries that the server computes.
 */

interface Values {
  day: readonly string[];
  month: readonly string[];
  number: readonly number[];
}

const ALLOWED: Values = {
  day: ['1900-01-01', '2199-12-31', '9999-12-31'],
  month: ['1900-01', '2199-12'],
  number: [1e12, 1200, 1, 0],
};
const STORED: Values = {
  day: ['0001-01-01', '1447-05-05', '9999-12-31', '99999-01-01', '2026-13-45', 'x', ''],
  month: ['0001-01', '9999-12', '10000-01', 'x', ''],
  number: [1e300, 2 ** 53, 1e12, 1e9, 0.5, 0, -1],
};

/** Loops over dates, months and records all call some of these. */
const COUNTED: readonly (readonly [object, ...string[]])[] = [
  [String.prototype, 'slice', 'padStart'],
  [Array.prototype, 'push'],
  [Map.prototype, 'get'],
  [Date.prototype, 'toISOString'],
];
/** Ten times what a screen needs with ordinary values. */
const MOST_CALLS = 300_000;

/** For other values: `SEED=7`. */
const SEED = Number(process.env['SEED'] ?? 1);

let calls = 0;
/** Why the present step fails. Screens may catch it and draw the rest. */
let fault: unknown;

/** Replaces the functions by ones that count their calls, and gives back what restores them. */
function countCalls(): () => void {
  const restored = COUNTED.flatMap(([owner, ...names]) =>
    names.map((name) => {
      const own = Reflect.get(owner, name);
      Reflect.set(owner, name, function (this: unknown, ...values: unknown[]) {
        if (++calls > MOST_CALLS) {
          calls = 0;
          fault = new Error('Too much work');
          throw fault;
        }
        return Reflect.apply(own, this, values);
      });
      return () => Reflect.set(owner, name, own);
    }),
  );
  return () => {
    for (const restore of restored) restore();
  };
}

/** Changes some of the dates, months and numbers of all records. */
function change(record: object, values: Values, random: () => number): void {
  const any = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
  for (const [name, value] of Object.entries(record)) {
    if (value && typeof value === 'object') change(value, values, random);
    else if (random() > 0.4) continue;
    else if (typeof value === 'number') Reflect.set(record, name, any(values.number));
    else if (/^\d{4}-\d\d-\d\d$/.test(value)) Reflect.set(record, name, any(values.day));
    else if (/^\d{4}-\d\d$/.test(value)) Reflect.set(record, name, any(values.month));
  }
}

/** Puts a record of each tree above itself, such as a header account below one of its own. */
function closeLoops(books: CompanyData): void {
  for (const [list, field = ''] of Object.entries(ABOVE)) {
    const records = listOf<AnyRecord>(books, list);
    const below = records.find((record) => record[field]);
    const above = records.find((record) => keyIn(list, record) === below?.[field]);
    if (below && above) Reflect.set(above, field, keyIn(list, below));
  }
}

/** An element of a page in which nothing is found or shown. */
const blank = (own: Record<PropertyKey, unknown> = {}): unknown =>
  new Proxy(() => {}, {
    apply: () => blank(),
    set: (_, name, value) => Reflect.set(own, name, value),
    get(_, name) {
      if (name in own) return own[name];
      if (name === Symbol.toPrimitive) return () => '';
      if (name === Symbol.iterator) return [][Symbol.iterator];
      if (/^(closest|querySelector|getElementById)$/.test(String(name))) return () => null;
      if (/^(then|parent|next|previous|first)/.test(String(name))) return null;
      return /^(value|textContent|id)$/.test(String(name)) ? '' : blank();
    },
  });

const companies: Record<string, CompanyData> = {};
let shown = '';

beforeAll(async () => {
  await installAllModules();
  await loadAllScreens();
  const page = {
    document: blank(),
    location: { hash: '' },
    matchMedia: blank(),
    addEventListener() {},
    getComputedStyle: blank(),
  };
  Object.assign(globalThis, page, {
    HTMLElement: class {},
    HTMLInputElement: class {},
    HTMLSelectElement: class {},
    Worker: blank(),
  });
  const draw = (): void => {
    const view = VIEWS.get(UI.route)?.();
    shown += view && 'body' in view ? `${view.body}${view.acts ?? ''}` : `${view ?? ''}`;
  };
  render.wrap('test', () => draw);
  refresh.wrap('test', () => draw);
  openModal.wrap('test', () => ({ body, foot }) => {
    shown += `${body}${foot ?? ''}`;
  });

  openWholeCompany();
  const { users, roles, approvalRules } = S;
  setClock(() => Date.parse('2026-12-24T09:00:00Z'));
  for (const [name, books] of Object.entries({ company: demoGroup('C2').parent, club: demoClub() }))
    companies[name] = Object.assign(books, { users, roles, approvalRules });
});
afterAll(() => setClock());

/** Buttons that open something, or post what is due. */
const OPENS = /^tab$|(card|view|open|new|edit|prof|row|run|runall|post)$/;

/** Draws a screen, then clicks on one button of each kind, also of those in dialogs and screens that open. */
function* steps(): Generator<[string, () => unknown]> {
  const clicked = new Set<string>();
  for (const route of ROUTES.keys()) {
    UI.route = route;
    yield [route, render];
    for (let markup = shown; markup; markup = shown) {
      shown = '';
      for (const [button, name = ''] of markup.matchAll(/<\w+ [^>]*?data-a="(\w+)"[^>]*>/g)) {
        const data = [...button.matchAll(/data-([\w-]+)="([^"]*)"/g)].map(([, key = '', value]) => [key, value]);
        const dataset: Record<string, string> = Object.fromEntries(data);
        const kind = [name, dataset['k'], name === 'tab' && dataset['v']].join(' ');
        if (clicked.has(kind) || !OPENS.test(name)) continue;
        clicked.add(kind);
        location.hash = '';
        if (name === 'tab') UI.tab[dataset['k'] ?? ''] = dataset['v'] ?? '';
        yield [`${route}: ${kind}`, name === 'tab' ? render : () => ACT.get(name)?.(blank({ dataset }) as HTMLElement)];
        const opened = location.hash.slice(1);
        if (!opened) continue;
        UI.route = opened;
        yield [`${route}: ${kind}: ${opened}`, render];
        UI.route = route;
      }
    }
  }
  for (const [name, report] of Object.entries(REP)) yield [name, () => report(repDates({}))];
  yield ['rules', () => checkBooks(S)];
  yield ['bookkeeping', () => summary(S, ['vat', 'zakat', 'payroll', 'entry'])];
  for (const { id } of S.employees) yield ['portal', () => HC.essView(S, id)];
}

test.each([
  ['company', 'forms allow', ALLOWED],
  ['company', 'were stored once', STORED],
  ['club', 'were stored once', STORED],
])('a %s with any values that %s', (name, _, values) => {
  const { users, roles, approvalRules, ...books } = structuredClone(companies[name] as CompanyData);
  change(books, values, seeded(SEED));
  setS({ ...books, users, roles, approvalRules, v: 2 });
  if (values === STORED) closeLoops(S);
  const stop = countCalls();
  const failed: string[] = [];
  let drawn = 0;
  try {
    for (const [step, run] of steps()) {
      drawn++;
      calls = 0;
      fault = undefined;
      try {
        // Of what goes on in slices, the first one counts.
        Promise.resolve(readingOnce(run)).catch(() => {});
      } catch (error) {
        // What a button does may be refused, or need a page.
        if (run === render) fault ??= error;
      }
      if (fault) failed.push(`${step}: ${(fault as Error).stack}`);
    }
  } finally {
    stop();
  }
  expect(failed).toEqual([]);
  expect(drawn).toBeGreaterThan(200);
});
