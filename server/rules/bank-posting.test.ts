/*
 * Runs two simulated pages of different users against one demo server, to see what becomes of bank
 * work that both do before hearing of each other. A page works on its own copy of the state
 * through `on`, and `exchange` is the step at which pages learn of each other's work, so the order
 * of the exchanges decides whose changes stand. What the server turns down appears in `lost`. Both
 * tests share the server, so the second finds its lines and its request from the end of the lists.
 */
import { expect, test } from 'vitest';
import type { BankLine } from '../../src/intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../src/intake/bank/bank-import.ts';
import { storeSuggestions, suggestionsFor } from '../../src/intake/bank/bank-matching.ts';
import { bPost, install } from '../../src/intake/bank/bank-posting.ts';
import { separateCards } from '../../src/intake/bank/card-account.ts';
import { keep } from '../../src/kernel/atomic.ts';
import { S, type User } from '../../src/kernel/state.ts';
import { completed } from '../../src/kernel/steps.ts';
import { bal } from '../../src/ledger/balances/balances.ts';
import { addDays, todayISO } from '../../src/ledger/dates.ts';
import { cancelVoucher } from '../../src/ledger/documents/vouchers.ts';
import { acc, role } from '../../src/ledger/lookups.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { newUser } from '../../src/ledger/testing/testing.ts';
import { approveRequest } from '../../src/tenancy/approvals/approvals.ts';
import { defaultRoles, defaultRules } from '../../src/tenancy/roles.rules.ts';
import { posSell } from '../../src/trading/till/till.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

install();
const server = await demo();
const BANK = '1102';

async function open(name: 'admin' | 'cfo' | 'accountant'): Promise<SyncedPage> {
  const somebody = await server.as(name);
  return new SyncedPage(somebody, (await somebody.call('GET /api/bootstrap')).me as User).load();
}

/** Works on a page, with what it has from the subscriber's own store. */
const on = <T>(page: SyncedPage, run: () => T): T =>
  page.work(() => {
    const roles = defaultRoles();
    // Set again on each call, before the work runs, because the work may look up roles, approval
    // rules or users.
    Object.assign(S, { roles, approvalRules: defaultRules(), users: roles.map(({ id }) => newUser(id)) });
    return run();
  });

test('card sales of one day are moved once, and their payments need no approval', async () => {
  const [first, second] = [await open('admin'), await open('cfo')];
  // Both balances are read before the sale, so that later checks can look at differences.
  const [before, charges] = on(first, () => {
    // As earlier releases have opened it for shops.
    const cards = { code: '1121', ar: 'مدفوعات الشبكة تحت التسوية', en: 'Card payments in settlement', role: null };
    S.accounts.push({ ...cards, parent: '11', type: 'asset', postable: true, active: true });
    const balances = [bal(BANK), bal(role('bank_chg'))];
    const cart = [{ item: '', desc: 'Sofa', qty: 1, price: 20_000, disc: 0, tax: 'Z', acc: '4101' }];
    posSell({ cart, ct: '', pay: 'card', disc: 0 });
    // The bank pays out 19,800 for the sale of 20,000 a day later, which leaves 200 as its charge.
    addStatement(newLines(BANK, [{ date: addDays(todayISO(), 1), desc: 'MADA POS', ref: '', amt: 19_800 }]), { name: 'x' });
    return balances;
  }) as [number, number];
  // The first page goes first, so the second has the sale before both move it.
  for (const page of [first, second]) await page.exchange();
  expect(first.lost).toEqual([]);

  // Both pages move the same sale before either exchanges. The first to upload wins, and the
  // second loses its changes, all for one reason, hence the set.
  for (const page of [first, second]) on(page, () => separateCards(BANK));
  for (const page of [first, second, first]) await page.exchange();
  expect([first.lost, new Set(second.lost.map(({ reason }) => reason?.en))]).toEqual([
    [],
    new Set(['These card sales have already been moved']),
  ]);
  // The second page ends with the result of the first: 20,000 in the account, not 40,000 from two
  // moves.
  expect(on(second, () => [bal('1121'), acc('1121')?.cash, S.settings.pos?.card])).toEqual([20_000, true, '1121']);

  on(first, () => {
    storeSuggestions(completed(suggestionsFor(S.bankLines)));
    bPost(S.bankLines.at(-1) as BankLine);
  });
  await first.exchange();
  // The payment empties the settlement account: 20,000 = 19,800 in the bank + 200 of charges.
  expect([first.lost, on(first, () => [bal('1121'), bal(BANK) - before, bal(role('bank_chg')) - charges])]).toEqual([
    [],
    [0, 19_800, 200],
  ]);

  // What a customer gets back is taken off a later payment.
  on(first, () => cancelVoucher(S.vouchers.findLast(({ pos }) => pos === 'card')?.id ?? ''));
  await first.exchange();
  expect([first.lost, on(first, () => [bal('1121'), bal(BANK) - before])]).toEqual([[], [-20_000, 19_800]]);
  expect(checkBooks(first.books)).toEqual([]);
});

test('no line waits for the approval of a transfer that a colleague decides at the same moment', async () => {
  for (const isFirst of [true, false]) {
    const [asks, decides] = [await open('accountant'), await open('cfo')];
    on(asks, () => {
      // The two sides of one transfer. The reference differs between the rounds, so their lines
      // aren't identical.
      for (const [acc, amt, ref] of [
        ['1101', 30_000, isFirst],
        [BANK, -30_000, isFirst],
      ] as const)
        addStatement(newLines(acc, [{ date: todayISO(), desc: 'TRANSFER', ref: String(ref), amt }]), { name: 'x' });
      // The last line is the one that pays out of the bank. Posting it as the accountant leaves a
      // request, which the other page receives in the next exchange.
      const paid = S.bankLines.at(-1) as BankLine;
      keep(paid).sug = { src: 'user', conf: 1, kind: 'transfer', acc: '1101' };
      bPost(paid);
    });
    for (const page of [asks, decides]) await page.exchange();
    // Neither page knows what the other does here: one posts the receiving side while the other
    // approves the request.
    on(asks, () => bPost(S.bankLines.at(-2) as BankLine));
    on(decides, () => approveRequest(S.requests.at(-1)?.id ?? ''));
    const pages = isFirst ? [asks, decides] : [decides, asks];
    // The second round brings each page what the other uploaded after its first turn.
    for (const page of [...pages, ...pages]) await page.exchange();
    expect(pages.map(({ lost }) => lost.length)).toEqual([0, 1]);
    // If the posting arrives first, the approval is lost and both lines wait. If the approval
    // arrives first, the paying line is done and the receiving line is open again.
    expect(on(asks, () => S.bankLines.slice(-2).map(({ status }) => status))).toEqual(
      isFirst ? ['pending', 'pending'] : ['open', 'done'],
    );
  }
});
