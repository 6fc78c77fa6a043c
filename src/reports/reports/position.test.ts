import { describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import { ccActuals, NO_CENTRE } from '../../ledger/balances/centre-actuals.ts';
import { journalLine, postDraft, postEntry, reverseEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { finSnap } from '../snapshot.ts';
import { shown } from '../testing.ts';
import { financialPosition, install } from './position.ts';
import { profitStatement } from './profit.ts';
import { trialBalance } from './trial-balance.ts';

install();

const EMPTY = [
  'Line | Amount',
  'Current assets',
  'Total Current assets | 0.00',
  'Non-current assets',
  'Total Non-current assets | 0.00',
  'Total assets | 0.00',
  'Current liabilities',
  'Total Current liabilities | 0.00',
  'Non-current liabilities',
  'Total Non-current liabilities | 0.00',
  'Total liabilities | 0.00',
  'Equity',
  'Unclosed prior-year results | 0.00',
  'Current year profit | 0.00',
  'Total equity | 0.00',
  'Total liabilities and equity | 0.00',
  '✓ Balanced: assets = liabilities + equity',
];

test('balance sheet of a new company, after two years, and after closing the first', () => {
  openCompany();
  expect(shown('bs')).toEqual(EMPTY);
  post('2025-12-31', '1102', '4101', 700);
  post('2026-01-01', '1102', '4101', 20);
  const equity = (to: string): string[] => shown('bs', { to }).slice(-6, -1);
  expect(equity('2026-03-31')).toEqual([
    'Equity',
    'Unclosed prior-year results | 700.00',
    'Current year profit | 20.00',
    'Total equity | 720.00',
    'Total liabilities and equity | 720.00',
  ]);
  post('2025-12-31', '4101', '3103', 700);
  expect(equity('2026-03-31')).toEqual([
    '3103 Retained earnings | 700.00',
    'Unclosed prior-year results | 0.00',
    'Current year profit | 20.00',
    'Total equity | 720.00',
    'Total liabilities and equity | 720.00',
  ]);
});

test.each([
  ['on the last day of the year', '2025-12-31', 700, 0, 0],
  ['on the first of the next', '2026-01-01', 0, 700, 0],
])('a year that is closed %s keeps its profit in the statements of its period', (_, date, atClose, profit, unclosed) => {
  openCompany();
  post('2025-06-01', '1102', '4101', 1000);
  post('2025-06-01', '5202', '1102', 300);
  post('2026-02-01', '1102', '4101', 20);
  const { id } = postEntry({
    date,
    lines: [
      { acc: '4101', dr: 1000 },
      { acc: '5202', cr: 300 },
      { acc: '3103', cr: 700 },
    ],
  });
  const at = (to: string) => {
    const position = financialPosition(to);
    expect(position.totalAssets).toBe(position.totalEquity);
    return [position.profit, position.unclosed];
  };
  expect(at('2025-12-31')).toEqual([profit, unclosed]);
  expect(at('2026-03-31')).toEqual([20, 0]);
  const [year, next] = [
    { from: '2025-01-01', to: '2025-12-31' },
    { from: '2026-01-01', to: '2026-12-31' },
  ];
  expect(profitStatement(next, year).profit).toEqual({ now: 20, before: 700 });
  expect(finSnap(year.from, year.to).net).toBe(700);
  expect(ccActuals({}).get(NO_CENTRE)).toEqual({ rev: 1020, cost: 300 });
  // The ledger and the trial balance show the entry.
  expect(trialBalance(year).find(({ id }) => id === '3103')?.closeCr).toBe(atClose);
  reverseEntry(id, '2026-03-31');
  expect(at('2026-03-31')).toEqual([20, 700]);
});

/** Debits (positive) and credits (negative) by account. */
type Amounts = Record<string, number>;

const linesOf = (amounts: Amounts) =>
  Object.entries(amounts).map(([acc, amount]) => journalLine({ acc, [amount > 0 ? 'dr' : 'cr']: Math.abs(amount) }));
const move = (date: string, amounts: Amounts) => postEntry({ date, lines: linesOf(amounts) });

function openTwoYears(): void {
  openCompany();
  move('2025-05-01', { 1102: 500, 4101: -1000, 5202: 300, 5201: 200 });
  move('2026-01-10', { 1102: 15, 4101: -20, 5202: 5 });
}

function expectProfits(profits: readonly number[]): void {
  const years = ['2025', '2026'].map((year) => ({ from: `${year}-01-01`, to: `${year}-12-31` }));
  expect(years.map((year) => profitStatement(year).profit.now)).toEqual(profits);
  expect(years.map(({ from, to }) => finSnap(from, to).net)).toEqual(profits);
  for (const { to } of years) {
    const position = financialPosition(to);
    expect(position.totalAssets - position.totalLiabilities).toBe(position.totalEquity);
  }
}

const ALL = { 4101: 1000, 5202: -300, 5201: -200 };

describe('entries between results and equity', () => {
  test.each<[what: string, entries: [date: string, amounts: Amounts][], profit2025: number, profit2026: number]>([
    ['none', [], 500, 15],
    ['the year is closed', [['2025-12-31', { ...ALL, 3103: -500 }]], 500, 15],
    ['… and fills the statutory reserve', [['2025-12-31', { ...ALL, 3103: -450, 3101: -50 }]], 500, 15],
    ['… in favour of the partners alone', [['2025-12-31', { ...ALL, 3104: -500 }]], 500, 15],
    ['… in favour of partners who are creditors', [['2025-12-31', { ...ALL, 2108: -500 }]], 500, 15],
    ['… in the new year', [['2026-03-20', { ...ALL, 3103: -500 }]], 500, 15],
    ['… some days early', [['2025-12-28', { ...ALL, 3103: -500 }]], 500, 15],
    ['… and pays dividends', [['2025-12-31', { ...ALL, 3103: -100, 2108: -400 }]], 500, 15],
    ['… in whole amounts', [['2025-12-31', { ...ALL, 4101: 1000.4, 3103: -500.4 }]], 500, 15],
    [
      '… by an entry each for revenue and expenses',
      [
        ['2026-01-05', { 4101: 1000, 3103: -1000 }],
        ['2026-01-05', { 3103: 500, 5202: -300, 5201: -200 }],
      ],
      500,
      15,
    ],
    [
      '… month by month, by an entry each',
      [
        ['2025-05-31', { 4101: 1000, 3103: -1000 }],
        ['2025-05-31', { 3103: 500, 5202: -300, 5201: -200 }],
        ['2025-06-10', { 1102: 90, 4101: -100, 5202: 10 }],
        ['2025-06-30', { 4101: 100, 3103: -100 }],
        ['2025-06-30', { 3103: 10, 5202: -10 }],
      ],
      590,
      15,
    ],
    [
      '… by an entry each for trading and the other results',
      [
        ['2025-07-01', { 1102: 90, 4103: -100, 5203: 10 }],
        ['2025-12-31', { 4101: 1000, 5202: -300, 3103: -700 }],
        ['2025-12-31', { 4103: 100, 5203: -10, 5201: -200, 3103: 110 }],
      ],
      590,
      15,
    ],
    [
      '… by an entry each, after the salary of a partner was taken out',
      [
        ['2025-12-31', { 3104: 200, 5201: -200 }],
        ['2025-12-31', { 4101: 1000, 3103: -1000 }],
        ['2025-12-31', { 3103: 300, 5202: -300 }],
      ],
      700,
      15,
    ],
    [
      '… by an entry each, while a colleague posts',
      [
        ['2025-12-20', { 5203: 40, 1102: -40 }],
        ['2025-12-31', { 3103: 500, 5202: -300, 5201: -200 }],
        ['2025-12-31', { 4101: 1000, 3103: -1000 }],
      ],
      460,
      15,
    ],
    [
      '… by an entry for each account, after a correction',
      [
        ['2025-12-31', { 3103: 50, 5202: -50 }],
        ['2025-12-31', { 3103: 200, 5201: -200 }],
        ['2025-12-31', { 4101: 1000, 3103: -1000 }],
        ['2025-12-31', { 3103: 250, 5202: -250 }],
      ],
      550,
      15,
    ],
    [
      '… opened again by hand, and closed with what was missing',
      [
        ['2025-12-31', { ...ALL, 3103: -500 }],
        ['2026-02-01', { 4101: -1000, 5202: 300, 5201: 200, 3103: 500 }],
        ['2025-12-20', { 5203: 400, 1102: -400 }],
        ['2025-12-31', { ...ALL, 5203: -400, 3103: -100 }],
      ],
      100,
      15,
    ],
    [
      '… before somebody posts into it',
      [
        ['2025-12-31', { ...ALL, 3103: -500 }],
        ['2025-12-20', { 5203: 400, 1102: -400 }],
      ],
      100,
      15,
    ],
    [
      '… and again for what was posted since',
      [
        ['2025-12-31', { ...ALL, 3103: -500 }],
        ['2025-12-20', { 5203: 400, 1102: -400 }],
        ['2026-04-01', { 3103: 400, 5203: -400 }],
      ],
      100,
      15,
    ],
    [
      '… and again by an entry for each account, after their only bills were cancelled',
      [
        ['2025-06-01', { 5203: 300, 5204: 100, 1102: -400 }],
        ['2025-12-31', { ...ALL, 5203: -300, 5204: -100, 3103: -100 }],
        ['2025-06-01', { 5203: -300, 5204: -100, 1102: 400 }],
        ['2025-12-31', { 5203: 300, 3103: -300 }],
        ['2025-12-31', { 5204: 100, 3103: -100 }],
      ],
      500,
      15,
    ],
    [
      '… while a colleague posts a small bill',
      [
        ['2025-12-20', { 5203: 40, 1102: -40 }],
        ['2025-12-31', { ...ALL, 3103: -500 }],
      ],
      460,
      15,
    ],
    ['rent of last year is corrected', [['2026-03-01', { 3103: 50, 5202: -50 }]], 500, 65],
    ['… and it was as high as all of last year', [['2026-03-01', { 3103: 300, 5202: -300 }]], 500, 315],
    ['… with all other costs', [['2026-03-01', { 3103: 500, 5202: -300, 5201: -200 }]], 500, 515],
    [
      '… and nothing else was posted in the new year so far',
      [
        ['2026-01-02', { 5202: 50, 5201: 30, 1102: -80 }],
        ['2026-01-05', { 3103: 80, 5202: -50, 5201: -30 }],
      ],
      500,
      15,
    ],
    [
      '… after the year was closed',
      [
        ['2025-12-31', { ...ALL, 3103: -500 }],
        ['2026-03-01', { 3103: 5, 5202: -5 }],
      ],
      500,
      20,
    ],
    ['zakat of the year before is taken out of the year', [['2025-12-31', { 3103: 200, 5201: -200 }]], 700, 15],
    [
      'results so far are entered against retained earnings',
      [['2026-06-30', { 4101: -900, 5202: 200, 5210: 100, 3103: 600 }]],
      500,
      615,
    ],
    [
      '… and cancelled by hand',
      [
        ['2026-01-05', { 4101: -900, 5202: 200, 3103: 700 }],
        ['2026-01-05', { 4101: 900, 5202: -200, 3103: -700 }],
      ],
      500,
      15,
    ],
  ])('%s', (_, entries, ...profits) => {
    openTwoYears();
    for (const [date, amounts] of entries) move(date, amounts);
    expectProfits(profits);
  });

  test('a closing that was prepared before others posted, and corrected since', () => {
    openTwoYears();
    let minute = 0;
    setClock(() => Date.parse('2026-08-01') + ++minute * 60_000);
    const { id } = saveJournalDraft({ date: '2025-12-31', lines: linesOf({ ...ALL, 3103: -500 }) });
    move('2025-12-30', { 4101: -500, 5202: 100, 5201: 100, 5203: 100, 1102: 200 });
    saveJournalDraft({
      id,
      date: '2025-12-31',
      lines: linesOf({ 4101: 1500, 5202: -400, 5201: -300, 5203: -100, 3103: -700 }),
    });
    postDraft(id);
    expectProfits([700, 15]);
  });

  test('a closing that was posted twice, of which the first is reversed', () => {
    openTwoYears();
    const { id } = move('2025-12-31', { ...ALL, 3103: -500 });
    move('2025-12-31', { ...ALL, 3103: -500 });
    reverseEntry(id);
    expectProfits([500, 15]);
  });
});
