/*
 * Sends bank lines through the whole matcher and checks which account is proposed for a cash
 * deposit. Each test starts with 500 in the cash box from 1 July and 300 more from 5 July, and the
 * expected results rest on these sums and dates. Lines of one case are matched together, so what
 * one takes from the box is gone for the others.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { openCompany, post } from '../../../ledger/testing/testing.ts';
import { accountHints } from '../account-hints.ts';
import type { BankLine } from '../bank.rules.ts';
import { newLines } from '../bank-import.ts';
import { suggestionsFor } from '../bank-matching.ts';
import { entryChoices } from '../bank-routing.ts';

const [CASH, BANK] = ['1101', '1102'];

beforeEach(() => {
  openCompany();
  post('2026-07-01', CASH, '4101', 500);
  post('2026-07-05', CASH, '4101', 300);
});

// On 2 July the box holds 500, too little for 600. The 300 and the 500 use up all 800, so nothing
// is left for the 1. Money out, cashback and a margin refund are no deposits, however much the box
// holds.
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

test.each<[others: string[], account: string | undefined]>([
  [['Cash at bank', 'Petty cash', 'عهدة نقدية'], CASH],
  [['Olaya shop - till'], undefined],
  [['صندوق فرع العليا'], undefined],
])('where %s hold as much, a deposit comes from %s', (others, account) => {
  for (const [at, en] of others.entries()) {
    const code = `111${at}`;
    // Without a role, the name alone decides: "bank", "petty" or "عهدة" rules an account out,
    // while "till" or "صندوق" makes it a second box, and two boxes with enough give no suggestion.
    S.accounts.push({ code, parent: '11', type: 'asset', ar: '', en, postable: true, active: true, role: null, cash: true });
    post('2026-07-01', code, '4101', 400);
  }
  const [line] = newLines(BANK, [{ date: '2026-07-02', desc: 'CASH DEPOSIT', ref: '', amt: 400 }]) as [BankLine];
  expect(completed(suggestionsFor([line])).get(line.id)?.acc).toBe(account);
  const warning = String(accountHints(line, '4101'));
  // The hint finds enough cash in either case, but names the added account only when that counts
  // as a box.
  expect([warning.includes('holds enough'), warning.includes(others[0] ?? '')]).toEqual([true, !account]);
});

test('notes that the machine has given back are no fee', () => {
  const { id: je } = post('2026-07-02', BANK, CASH, 500);
  const [line] = newLines(BANK, [{ date: '2026-07-02', desc: 'CASH DEPOSIT', ref: '', amt: 490 }]) as [BankLine];
  // The entry is still offered, with 490 of its 500 used.
  expect(entryChoices(line)).toEqual([[{ je, amt: 490, of: 500 }]]);
});
