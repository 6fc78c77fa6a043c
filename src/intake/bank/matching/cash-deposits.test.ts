import { beforeEach, expect, test } from 'vitest';
import { completed } from '../../../kernel/steps.ts';
import { openCompany, post } from '../../../ledger/testing/testing.ts';
import { newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';

const [CASH, BANK] = ['1101', '1102'];

beforeEach(() => {
  openCompany();
  post('2026-07-01', CASH, '4101', 500);
  post('2026-07-05', CASH, '4101', 300);
});

test.each<[text: string, deposits: [day: number, amount: number][], accounts: (string | undefined)[]]>([
  ['CASH DEPOSIT 0417', [[2, 600]], [undefined]],
  [
    'إيداع نقدي',
    [
      [6, 300],
      [2, 500],
      [7, 1],
    ],
    [CASH, CASH, undefined],
  ],
  ['CDM DEPOSIT', [[2, -500]], [undefined]],
  ['CASHBACK REWARD', [[2, 20]], [undefined]],
  ['CASH MARGIN REFUND', [[2, 20]], [undefined]],
])('%s comes from the cash box that holds as much on its day', (desc, deposits, accounts) => {
  const lines = newLines(
    BANK,
    deposits.map(([day, amt]) => ({ date: `2026-07-0${day}`, desc, ref: '', amt })),
  );
  const found = completed(suggestionsFor(lines));
  expect(lines.map(({ id }) => found.get(id)?.acc)).toEqual(accounts);
});
