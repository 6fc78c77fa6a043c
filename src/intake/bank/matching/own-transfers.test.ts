/*
 * Puts lines of two of the company's accounts through import, suggestion and posting, and checks
 * that money moved between them enters the books once. The suggestion of one line is replaced by
 * the user's choice, and posting it changes what is proposed to the line of the other account. The
 * books are opened anew before each test, so balances and requests start from nothing. Both lines
 * have to be imported before the first is posted where the test reads what the second is offered.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { S } from '../../../kernel/state.ts';
import { completed } from '../../../kernel/steps.ts';
import { bal } from '../../../ledger/balances/balances.ts';
import { checkBooks } from '../../../ledger/rules/check-books.ts';
import { as, newUser, openCompany } from '../../../ledger/testing/testing.ts';
import { approveRequest, rejectRequest } from '../../../tenancy/approvals/approvals.ts';
import { defaultRoles, defaultRules } from '../../../tenancy/roles.rules.ts';
import type { BankLine } from '../bank.rules.ts';
import { addStatement, newLines } from '../bank-import.ts';
import { storeSuggestions, suggestionsFor } from '../bank-matching.ts';
import { approveConfident, bPost, install } from '../bank-posting.ts';
import { saveRule } from '../bank-saved-rules.ts';

const [CASH, BANK] = ['1101', '1102'];

beforeAll(install);
beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.approvalRules = defaultRules();
    d.requests = [];
    d.users = ['admin', 'cfo'].map((role) => newUser(role));
  });
  as('admin');
});

/**
 * Suggestions are made for the added line alone. The result is the last line in the state, so it
 * can be posted or changed in place.
 */
function imported(acc: string, amt: number, date = '2026-07-01', desc = 'TRANSFER 88'): BankLine {
  const added = newLines(acc, [{ date, desc, ref: '', amt }]);
  addStatement(added, { name: 'x' });
  storeSuggestions(completed(suggestionsFor(added)));
  return S.bankLines.at(-1) as BankLine;
}

/** Lets the user say that a line is a transfer. */
function transfer(line: BankLine, acc: string): void {
  line.sug = { src: 'user', conf: 1, kind: 'transfer', acc };
  bPost(line);
}

test('a transfer is posted once, also when both statements were imported before', () => {
  const [paid, received, other] = [imported(BANK, -900), imported(CASH, 900, '2026-07-02'), imported(CASH, 900, '2026-07-20')];
  transfer(paid, CASH);
  // Nothing but the amount tells that it is the same money.
  expect([received.sug?.kind, received.sug?.conf, other.sug]).toEqual(['match', 0.75, null]);
  bPost(received);
  // Posting the received line leaves the balances at 900 and -900, because it is matched with the
  // existing entry.
  expect([bal(CASH), bal(BANK), received.how]).toMatchObject([900, -900, { t: 'match' }]);
  transfer(other, BANK);
  // The line of 20 July is a transfer of its own: 900 + 900 = 1800.
  expect(bal(CASH)).toBe(1800);
});

test('a saved rule or the user can name the other account', () => {
  const known = imported(CASH, 5);
  saveRule(known, 'transfer', { kind: 'transfer', acc: BANK });
  const [ruled, paid] = [imported(CASH, 70), imported(BANK, -70)];
  // The line of 5 was imported before the rule was saved and stays open, so only the 70 is posted.
  expect(completed(approveConfident(CASH))).toMatchObject({ posted: 1 });
  transfer(paid, CASH);
  expect([bal(CASH), ruled.how?.t, paid.how?.t]).toEqual([70, 'voucher', 'match']);
});

test('both lines wait for the approval of a transfer', () => {
  const [paid, received] = [imported(BANK, -20_000), imported(CASH, 20_000)];
  // Rejecting comes first because it opens both lines again, and the second round can then use the
  // same two.
  for (const decide of [rejectRequest, approveRequest]) {
    as('admin');
    transfer(paid, CASH);
    const request = S.requests.at(-1);
    expect(received.sug?.whyEn).toBe(`The transfer awaits approval as ${request?.no}`);
    // A customer may pay the same amount.
    expect(imported(CASH, 20_000, '2026-07-02', `CUSTOMER ${request?.no}`).sug?.ct).toBe('cust');
    bPost(received);
    // Posting the second line asks for no second approval: it waits for the same request.
    expect([S.requests.at(-1), received.status]).toEqual([request, 'pending']);
    as('cfo');
    decide(request?.id ?? '', 'x');
    expect([paid.status, received.status]).toEqual(decide === approveRequest ? ['done', 'done'] : ['open', 'open']);
  }
  expect([bal(CASH), checkBooks(S)]).toEqual([20_000, []]);
});
