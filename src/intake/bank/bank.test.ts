/*
 * Follows a bank line from the imported statement to the reconciliation: drafts are sorted out and
 * stored, suggestions are looked for, lines are posted, and the books are checked. Each test
 * starts with a company that beforeEach has just opened, and everything is kept in the shared
 * state S. Suggestions depend on what S holds at that moment, so the order of the steps inside a
 * test matters. Many tests end with checkBooks, which must find no broken rule. The last group
 * replays the work of two users on copies of one state.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { atomic } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { booksOf, type Change } from '../../ledger/books.ts';
import { approveBill, billBalance, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, saleBalance, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, editVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { bill, entry, role, sale, voucher } from '../../ledger/lookups.ts';
import { reverseEntry } from '../../ledger/posting/posting.ts';
import type { Bill, Voucher } from '../../ledger/records.ts';
import { judge } from '../../ledger/rules/book-rules.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { as, ledgerOf, newUser, openCompany, post, refusal } from '../../ledger/testing/testing.ts';
import { bCSV } from '../../output/workbooks/table-file.ts';
import { approveRequest, rejectRequest, withdrawRequest } from '../../tenancy/approvals/approvals.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import { firstBreak } from '../statements/running-balance.ts';
import type { StatementLineDraft } from '../statements/statement.rules.ts';
import { bDetect } from '../statements/statement-columns.ts';
import { bBuild } from '../statements/statement-lines.ts';
import { accountHints } from './account-hints.ts';
import { type BankLine, type BankPart, type BankSuggestion, takenBy } from './bank.rules.ts';
import { addStatement, earlierAnswers, newLines, sortOut, withOwnFees } from './bank-import.ts';
import { bKw } from './bank-keywords.ts';
import { storeSuggestions, suggestionsFor } from './bank-matching.ts';
import { approveConfident, bPost, install, setIgnored } from './bank-posting.ts';
import { bRecData } from './bank-reconciliation.ts';
import { candidatesFor, choiceKey, draftOf, entryChoices, routingOf } from './bank-routing.ts';
import { saveRule, usesOfRules } from './bank-saved-rules.ts';
import { isConfident } from './bank-suggestion.ts';
import { balanceGap, otherNumbers, type StatedAccount, statedAccount } from './statement-account.ts';

/**
 * The two cash accounts of the tests. Helpers use 1102 unless told otherwise; 1101 is the other
 * side of transfers and an account without statements.
 */
const BANK = '1102';
const CASH = '1101';

beforeAll(install);

beforeEach(() => {
  // The customers smile and noor and the supplier nasma are there for matching by name; nasma has
  // no English name, so only Arabic texts can name it. The parties cust and sup that tests also
  // use come with openCompany. Users are made from role names, so that as('accountant') files what
  // as('cfo') approves.
  openCompany((d) => {
    d.roles = defaultRoles();
    d.approvalRules = defaultRules();
    d.requests = [];
    d.users = ['admin', 'cfo', 'accountant'].map((role) => newUser(role));
    d.contacts.push(
      { id: 'smile', kind: 'customer', code: 'C-002', ar: 'عيادات ابتسامة الشرق', en: 'East Smile Clinics' },
      { id: 'noor', kind: 'customer', code: 'C-003', ar: 'نور', en: 'Noor Restaurants and Catering' },
      { id: 'nasma', kind: 'supplier', code: 'S-002', ar: 'شركة نسمة للتبريد', en: '' },
    );
  });
  as('admin');
});

/**
 * With one piece, no discount and this tax code, the open balance equals the price, so tests can
 * state amounts directly. Tests that need a certain order of payment pass different dates, as
 * older invoices are paid first.
 */
const invoice = (price: number, ct = 'smile', date = '2026-06-01'): string =>
  issueSale(saveSale({ ct, date, lines: [{ desc: 'x', qty: 1, price, disc: 0, tax: 'Z', acc: '4101' }] }).id).id;

/**
 * The bill always belongs to nasma. What matters to the tests is supRef, the supplier's own
 * number, because that is what a bank text can quote.
 */
const billOf = (price: number, supRef: string): string =>
  approveBill(
    saveBill({ ct: 'nasma', supRef, date: '2026-06-01', lines: [{ desc: 'x', qty: 1, price, disc: 0, tax: 'Z', acc: '5202' }] })
      .id,
  ).id;

/** Imports lines and looks for suggestions, as the dialog does. */
function imported(lines: (Partial<StatementLineDraft> & { amt: number })[], account = BANK): Readonly<BankLine>[] {
  // References go on from the number of lines in S: with two lines stored, the next drafts get R2
  // and R3. Without that, lines of equal amount and empty text would pass for one transaction. A
  // draft's own fields are spread last and win, so tests about duplicates pass their own ref.
  const added = newLines(
    account,
    lines.map((line, at) => ({ date: '2026-07-01', desc: '', ref: `R${S.bankLines.length + at}`, ...line })),
  );
  // Suggestions are looked for before the lines are stored. The returned objects are the ones that
  // S holds afterwards, and tests rely on it when they read status and sug from them after a
  // posting or a cancellation.
  const found = completed(suggestionsFor(added));
  for (const line of added) line.sug = found.get(line.id) ?? null;
  addStatement(added, { name: 'statement.csv' });
  return added;
}

/**
 * The line stays in S and open. A later call in the same test therefore finds invoices that this
 * line was given already taken.
 */
const suggested = (amt: number, desc: string, date = '2026-07-01'): BankSuggestion | null | undefined =>
  imported([{ amt, desc, date }])[0]?.sug;

/** Lets a line be routed by its user. */
function route(line: Readonly<BankLine> | undefined, suggestion: BankSuggestion): Readonly<BankLine> {
  // The suggestion is replaced as a whole, so an earlier allocation or rule does not linger.
  // Source and confidence come first and can be overridden; with 1 the line counts as confident
  // and is posted by bulk approval, too.
  const routed = line as BankLine;
  routed.sug = { src: 'user', conf: 1, ...suggestion };
  return routed;
}

describe('import', () => {
  // The balance is the one after the line, so the account stood at 105.75 before it. Several tests
  // below reckon from that.
  const draft = { date: '2026-07-01', desc: 'TRF FEE', ref: '', amt: -5.75, bal: 100 };

  test('a line is imported once for each account, also when a file repeats it', () => {
    // The second draft differs in case and spacing only, which must not make it another
    // transaction. Another amount does, and so does another account: nothing was imported to CASH
    // yet, so the same draft is fresh there.
    expect(imported([draft, { ...draft, desc: 'trf  fee' }]).length).toBe(1);
    expect(sortOut(BANK, [draft, { ...draft, amt: -5 }])).toMatchObject({ fresh: [{ ...draft, amt: -5 }], known: [draft] });
    expect(sortOut(CASH, [draft]).fresh.length).toBe(1);
    expect(S.bankStmts).toMatchObject([{ acc: BANK, n: 1, from: '2026-07-01', to: '2026-07-01' }]);
  });

  test('equal lines behind which the balance differs are several transactions, also in the next statement', () => {
    // Two fees of 5.75 leave 100 and then 94.25, so they are two transactions. The next statement
    // repeats both and adds a third that leaves 88.50; only that one is fresh.
    const fees = [draft, { ...draft, bal: 94.25 }];
    expect(imported(fees).length).toBe(2);
    const more = [...fees, { ...draft, bal: 88.5 }];
    expect([sortOut(BANK, fees).fresh, sortOut(BANK, more).fresh]).toEqual([[], [more[2]]]);
  });

  test('a transfer that came back and was sent again counts, but not a line that stands in the file twice', () => {
    // The third line equals the first even in its balance, yet the balances run on through all
    // three: 100, then 105.75 after the return, then 100 again. So it is a transaction of its own.
    const [sent, back] = [draft, { ...draft, amt: 5.75, bal: 105.75 }];
    expect(sortOut(BANK, [sent, back, sent]).fresh).toEqual([sent, back, sent]);
    // These two leave 99 and 97. When the pair is repeated, 97 less 1 would have to give 96 and
    // not 99, so the repeated lines do not continue the balance and are dropped as copies.
    const [next, last] = [1, 2].map((at) => ({ ...draft, amt: -at, bal: 100 - at - (at > 1 ? 1 : 0) })) as [
      typeof draft,
      typeof draft,
    ];
    expect(sortOut(BANK, [sent, next, last, next, last]).fresh).toEqual([sent, next, last]);
  });

  test('a corrected line is named, but not lines before those with which a statement goes on', () => {
    // The stored lines end at 120. In the new file the first payment is 9 instead of 5.75, which
    // moves the balances to 96.75 and 116.75. The line of 20 is still recognised with its other
    // balance, so only the first line is reported as gone.
    imported([draft, { ...draft, ref: 'x', amt: 20, bal: 120 }]);
    const corrected = { ...draft, amt: -9, bal: 96.75 };
    expect(sortOut(BANK, [corrected, { ...draft, ref: 'x', amt: 20, bal: 116.75 }]).gone).toMatchObject([draft]);
    // A line of -1 that leaves 119 goes on from the stored 120, so it says nothing about the lines
    // before it.
    expect(sortOut(BANK, [{ ...draft, amt: -1, bal: 119 }]).gone).toEqual([]);
    // The same draft without its balance, passed as the third argument: the file still has the
    // transaction, so it is not gone.
    const { bal: _, ...pending } = draft;
    expect(sortOut(BANK, [corrected, { ...draft, ref: 'x', amt: 20, bal: 116.75 }], [pending]).gone).toEqual([]);
  });

  test('a statement that does not begin with a balance of the account is told', () => {
    imported([draft, { ...draft, date: '2026-07-02', amt: 20, bal: 120 }]);
    // Taking the line's amount from its balance gives where the statement begins: 119 plus 1 is
    // 120, the last stored balance. With 500 it would begin at 501, which is told together with
    // the line it should follow. CASH has no lines to compare with.
    const next = { ...draft, date: '2026-07-09', amt: -1, bal: 119 };
    expect(balanceGap(BANK, [next])).toBeUndefined();
    expect(balanceGap(BANK, [{ ...next, bal: 500 }])).toMatchObject({ opening: 501, last: { bal: 120 } });
    expect(balanceGap(CASH, [next])).toBeUndefined();
  });

  test('headings tell when a statement is of another account', () => {
    const stated = (...above: string[]): StatedAccount => {
      // The account numbers inside the table belong to other parties. One stands in the text of a
      // payment and one in a row that only continues it, so neither may count as the number of the
      // statement's account.
      const rows = bCSV(
        [...above, 'Date,Details,Debit,Credit', '2026-07-01,IBAN: SA44 0000 9999,5,', ',IBAN: SA44 0000 8888,,'].join('\n'),
      );
      return statedAccount(rows, bDetect(rows), []);
    };
    // Account number and IBAN end in the same four digits and are taken for one account. Riyals
    // are not reported, as only currencies other than the company's own are of interest.
    const own = stated('Account Number,1234567890', 'IBAN: SA0380000000001234567890', 'Currency,SAR');
    expect(own).toEqual({ ends: ['7890'], isOfSeveral: false, currencies: [] });
    addStatement(newLines(BANK, [draft]), { name: 'july.csv', ends: own.ends });
    expect(otherNumbers(BANK, own)).toBeUndefined();
    // A masked number is enough, because only last digits are compared. The result holds what BANK
    // is known by, 7890; CASH has no known digits, so nothing can be said against it.
    const other = stated('رقم الحساب,****4321', 'العملة: دولار أمريكي');
    expect([otherNumbers(BANK, other), otherNumbers(CASH, other), other.currencies]).toEqual([['7890'], undefined, ['USD']]);
    // The endings 7890 and 7891 differ, so the headings speak of two accounts.
    expect(stated('Account: 1234567890', 'Account: 1234567891').isOfSeveral).toBe(true);
  });

  test.each([
    ['several accounts', 'Account No', '01010110', [500, 90, 600, 80, 700, 70, 60, 800], true],
    ['customers, who share a balance', 'رقم الحساب', '01010110', [1, 2, 3, 4, 5, 6, 7, 8], false],
    ['customers, who rarely return', 'IBAN', '0123012', [], false],
  ])('a column may tell the account of each line: %s', (_, title, accounts, balances, isOfSeveral) => {
    // Each digit becomes an account number such as 40-1000 or 40-1100. In the first case each
    // number has a balance of its own, one rising from 500 to 800 and one falling from 90 to 60.
    // In the second, one balance grows by the credit of 1 on every line, whoever the number
    // belongs to. The third has no balances, and its four numbers hardly repeat.
    const lines = [...accounts].map((account, at) => `2026-07-0${at + 1},40-1${account}00,1,${balances[at] ?? ''}`);
    const rows = bCSV([`Date,${title},Credit,Balance`, ...lines].join('\n'));
    const table = { rows, ...bDetect(rows) };
    const { ends, isOfSeveral: isTold } = statedAccount(rows, table, bBuild(table).lines);
    expect([isTold, ends]).toEqual([isOfSeveral, isOfSeveral ? ['1000', '1100'] : []]);
  });

  test.each([
    ['Amount,Currency,Fee (SAR)', '-100,USD,-1', ['USD']],
    ['Amount,Currency,Billing Amount', '-100,USD,-375', []],
    ['Amount,Currency,Billing Amount,Billing Currency', '-100,EUR,-115,USD', ['USD']],
  ])('only other currencies of the amounts that are read are named: %s', (titles, cells, currencies) => {
    // What counts is the column that the amount is read from. Next to a billing amount, the
    // currency of the purchase is of no concern, and a billing currency of its own takes its
    // place. The riyals in the title of the fee column are not reported either.
    const rows = bCSV(`Date,Details,${titles}\n2026-07-01,A,${cells}`);
    expect(statedAccount(rows, bDetect(rows), []).currencies).toEqual(currencies);
  });

  test('a line is known when its texts or its day were read from other columns before', () => {
    // The first stored line has a balance and the second has none, so they are recognised in
    // different ways below.
    const { bal: _, ...older } = draft;
    imported([draft, { ...older, desc: 'Transfer', amt: 7 }]);
    const details = { ...older, desc: 'Transfer Nasma', ref: 'FT1', amt: 7 };
    // The first draft has another date, text and reference, but its value date is the stored day,
    // and amount and balance agree. The second has no balance; its text contains the stored
    // "Transfer", and the stored line had no reference that could contradict it.
    const again = [{ ...draft, date: '2026-07-02', value: draft.date, desc: 'Fee', ref: 'FT2' }, details];
    expect(sortOut(BANK, again).fresh).toEqual([]);
    // One stored line can explain only one of two drafts with different references, so the second
    // is fresh.
    expect(sortOut(BANK, [details, { ...details, ref: 'FT3' }]).fresh).toMatchObject([{ ref: 'FT3' }]);
  });

  test('a fee is a line of its own where the books know its payment without it', () => {
    const paid = (amt: number, fee: number, bal: number, ref: string): StatementLineDraft => ({ ...draft, amt, fee, bal, ref });
    // The first three amounts include a fee. Without it they are payments that can be found: 300
    // in the books, 40 among the imported lines and 200 as an open invoice. Balances run on from
    // 1000 to 959.50 and 1154.50.
    const file = [paid(-301.5, 1.5, 1000, 'entered'), paid(-40.5, 0.5, 959.5, 'imported'), paid(195, 5, 1154.5, 'invoiced')];
    post('2026-07-02', '5202', BANK, 300);
    imported([{ ...draft, amt: -40, bal: 959.5, ref: 'imported' }]);
    invoice(200);
    const amounts = (drafts: readonly StatementLineDraft[]): number[] => drafts.map(({ amt }) => amt);
    // The last draft has a fee as well, but nothing of 70 is known, so it stays whole at -71.
    const lines = withOwnFees(BANK, [...file, paid(-71, 1, 1083.5, 'unknown')]);
    expect(amounts(lines)).toEqual([-300, -1.5, -40, -0.5, 200, -5, -71]);
    // Splitting must leave the running balance intact, or the import would report a break that the
    // bank's file does not have.
    expect(firstBreak(lines)).toBeUndefined();
    // The payment of 40 was imported before and drops out, while its fee of 0.50 is new and stays.
    expect(amounts(imported([...lines]))).toEqual([-300, -1.5, -0.5, 200, -5, -71]);
    // The same file again.
    expect(sortOut(BANK, withOwnFees(BANK, [...file, paid(-71, 1, 1083.5, 'unknown')])).fresh).toEqual([]);
  });

  test('answers about a file are kept for the next one of the account with the same titles', () => {
    // Answers are found by the account together with the whole list of titles. Another account
    // gets none, nor does a file that has only one of the two titles.
    const read = { titles: ['Date', 'Foo'], columns: { debit: 1 }, order: 'mdy' as const };
    addStatement(newLines(BANK, [draft]), { name: 'june.csv', read });
    expect(earlierAnswers(BANK, read.titles)).toMatchObject({ columns: { debit: 1 }, order: 'mdy' });
    expect([earlierAnswers(CASH, read.titles), earlierAnswers(BANK, ['Date'])]).toEqual([undefined, undefined]);
  });

  test('what another user has imported meanwhile is left out', () => {
    // Both users prepare their lines before either stores them, so each list has the shared draft.
    // Storing has to look again: of the second list only the line with reference x is left. Adding
    // that list once more leaves nothing, which is refused instead of storing an empty statement.
    const [mine, theirs] = [newLines(BANK, [draft, { ...draft, ref: 'x' }]), newLines(BANK, [draft])];
    addStatement(theirs, { name: 'theirs' });
    addStatement(mine, { name: 'mine' });
    expect(S.bankLines.map((line) => line.ref)).toEqual(['', 'x']);
    expect(refusal(() => addStatement(mine, { name: 'again' }))).toBe('All lines have already been imported');
  });
});

describe('suggestions', () => {
  test('give their reason in both languages, as accountant and owner may read different ones', () => {
    // Both texts are written when the line is matched, each with the party's name in its own
    // language, so that whyText only has to pick one when the suggestion is shown.
    expect(suggested(700, 'TRF IN EAST SMILE CLINICS')).toMatchObject({
      why: 'اسم عيادات ابتسامة الشرق في البيان',
      whyEn: 'Name of East Smile Clinics in the narrative',
    });
  });

  test('an entry of the same amount, by its distance in days, once', () => {
    // The lines are dated 2026-07-01. The entry of that day gets 0.97 and the one three days
    // earlier 0.9, while the one from 20 June, eleven days away, is not proposed on its amount
    // alone.
    const at = (date: string) => post(date, BANK, '4101', 100).id;
    const [far, near] = [at('2026-06-28'), at('2026-07-01')];
    at('2026-06-20');
    const found = (...amounts: number[]) => imported(amounts.map((amt) => ({ amt }))).map(({ sug }) => [sug?.je, sug?.conf]);
    // The third line has the same amount in the other direction, so no entry suits it. When all
    // three lines are receipts instead, they compete for two entries and the confidence falls to
    // 0.75, below what is approved in bulk.
    expect(found(100, 100, -100)).toEqual([
      [near, 0.97],
      [far, 0.9],
      [undefined, undefined],
    ]);
    // Which of three the two entries are can't be told.
    expect(found(100, 100, 100)).toEqual([
      [near, 0.75],
      [far, 0.75],
      [undefined, undefined],
    ]);
  });

  test('of payments with the same amount, the text names the one that a line is', () => {
    // Each receipt settles an invoice made for it, so no open invoice of 300 is left to be
    // proposed in place of the entry.
    const paid = (ct: string, ref: string, date: string): string =>
      postVoucher({ kind: 'rcpt', date, method: BANK, amount: 300, ct, alloc: [{ doc: invoice(300, ct), amt: 300 }], ref }).je;
    const [noor, smile, cheque] = [
      paid('noor', '', '2026-07-01'),
      paid('smile', '', '2026-06-29'),
      paid('smile', '000417', '2026-06-28'),
    ];
    const found = (...texts: string[]) =>
      imported(texts.map((desc) => ({ amt: 300, desc }))).map(({ sug }) => [sug?.je ?? sug?.ct, sug?.conf]);
    // "CHEQUE 417" takes the receipt with reference 000417 although it is the oldest, as leading
    // zeros do not count. The customer's name takes the other receipt from smile. The text that
    // tells nothing gets what remains, the entry of the same day.
    expect(found('TRF', 'CHEQUE 417', 'TRF IN EAST SMILE CLINICS')).toEqual([
      [noor, 0.97],
      [cheque, 0.9],
      [smile, 0.9],
    ]);
    // The second payment may be another one of Noor, and nobody else's entry is proposed for the third.
    expect(found('حوالة من مطاعم نور', 'حوالة من مطاعم نور', 'نسمه')).toEqual([
      [noor, 0.75],
      ['noor', 0.75],
      [smile, 0.75],
    ]);
  });

  test('a cheque is known by its number for a month, also by the short one of a new account', () => {
    // The entry is 21 days older than the line, too far for a match by amount alone. The number
    // makes the link, although the bank writes 231 and the voucher 000231.
    const { je } = postVoucher({ kind: 'pay', date: '2026-06-10', method: BANK, amount: 300, ct: 'sup', ref: '000231' });
    expect(suggested(-300, 'CHEQUE PAID 231')).toMatchObject({ kind: 'match', je });
  });

  test('a later entry needs a look until the bank has shown its day', () => {
    // The entry is dated two days after the line, so the payment may still turn up on a later
    // line. Once a line of 3 July is imported, the statement has reached that day without another
    // payment of 300, and the same suggestion rises from 0.75 to 0.9.
    const { je } = postVoucher({ kind: 'pay', date: '2026-07-03', method: BANK, amount: 300, ct: 'sup' });
    const [early] = imported([{ amt: -300, desc: 'ATM' }]);
    expect(early?.sug).toMatchObject({ kind: 'match', je, conf: 0.75 });
    imported([{ amt: -7, desc: 'SHOP', date: '2026-07-03' }]);
    expect(completed(suggestionsFor([early as BankLine])).get(early?.id ?? '')).toMatchObject({ je, conf: 0.9 });
  });

  test.each([
    ['CHEQUE PAID', 0.9],
    ['CHEQUE PAID 000231', 0.9],
    ['CHEQUE PAID 000232', 0.75],
    ['CHEQUE PAID BRANCH 14', 0.9],
  ])('the number of another cheque needs a look: "%s"', (narrative, confidence) => {
    // Amount and a distance of two days give 0.9 when the text has no number or the right one.
    // Number 232 contradicts the voucher's 231 and lowers it to 0.75, so it is left out of bulk
    // approval. The 14 of a branch is not read as a cheque number.
    const { je } = postVoucher({ kind: 'pay', date: '2026-06-29', method: BANK, amount: 300, ct: 'sup', ref: '000231' });
    expect(suggested(-300, narrative)).toMatchObject({ kind: 'match', je, conf: confidence });
  });

  test('a payment that may have been entered for another document or party waits for a look', () => {
    // All three invoices are of 300, and the receipt was entered for the oldest one.
    const [oldest, named] = [invoice(300), invoice(300, 'smile', '2026-06-02')];
    invoice(300, 'noor');
    const alloc = [{ doc: oldest, amt: 300 }];
    const { je } = postVoucher({ kind: 'rcpt', date: '2026-07-01', method: BANK, amount: 300, ct: 'smile', alloc });
    // The text names the second invoice while the entry paid the first, so the match is kept but
    // needs a look. The next text names noor, whose own open invoice is proposed instead of an
    // entry of smile; with the full name and amount this would otherwise give 0.9.
    expect(suggested(300, `TRF ${sale(named)?.no}`)).toMatchObject({ kind: 'match', je, conf: 0.75 });
    expect(suggested(300, 'حوالة من مطاعم نور')).toMatchObject({ ct: 'noor', conf: 0.75 });
  });

  test('the number of an invoice or what the supplier calls a bill, as a number of its own', () => {
    // The line of 1500 quotes the second invoice, so its 800 come first and the other 700 go to
    // the older one. Without the number the older invoice would be paid first.
    const [first, second] = [invoice(1000), invoice(800, 'smile', '2026-06-02')];
    expect(suggested(1500, `TRF ${sale(second)?.no}`)).toMatchObject({
      kind: 'customer_receipt',
      ct: 'smile',
      conf: 0.93,
      alloc: [
        { doc: second, amt: 800 },
        { doc: first, amt: 700 },
      ],
    });
    // Here the number has other characters directly before and after it, so it is part of a longer
    // reference and names nothing. The same holds for N-44170 below, which only begins with the
    // number of the bill.
    expect(suggested(1, `FT${sale(second)?.no}99`)?.src).toBeUndefined();
    billOf(300, 'N-4417');
    // A part payment is enough: 200 of a bill of 300 still gets 0.93, because the reference and
    // not the amount makes the link.
    expect(suggested(-200, 'N-4417')).toMatchObject({ kind: 'supplier_payment', ct: 'nasma', conf: 0.93 });
    expect(suggested(-200, 'N-44170')).toBeNull();
  });

  test.each<[reference: string, amount: number, narrative: string, isNamed: boolean]>([
    ['1024', -120, 'POS PURCHASE 1024', false],
    ['11/2026', -120, 'GOSI 11/2026', false],
    ['1024', -500, 'POS PURCHASE 1024', true],
    ['1024', -120, 'نسمة للتبريد 1024', true],
    ['1024', -120, 'INVOICES NO. 1023 AND 1024', true],
    ['2231', -120, 'سداد فاتورتكم رقم 2231', true],
    ['100245', -120, 'TRF 100245', true],
  ])('the number %s in %d, "%s" is that of a bill of 500: %s', (reference, amount, narrative, isNamed) => {
    // The value 0.93 is that of a named document. A short number such as 1024 needs support: the
    // exact amount of 500, the supplier's name, or a word for invoice beside it. The six digits of
    // 100245 stand on their own, and 11/2026 is read as a period.
    billOf(500, reference);
    expect(suggested(amount, narrative)?.conf === 0.93).toBe(isNamed);
  });

  test('a payment of the amount of an invoice gets it, also after a deposit of the same customer', () => {
    const doc = invoice(1000);
    // If lines were served strictly in order, the deposit of 300 would leave 700 of the invoice
    // and the second line would no longer fit. So the line with the exact amount gets the invoice,
    // although its text names nobody, and the deposit stays on account.
    const lines = imported([
      { amt: 300, desc: 'TRF IN EAST SMILE CLINICS' },
      { amt: 1000, desc: 'TRF 88123' },
    ]);
    expect(lines.map(({ sug }) => sug?.alloc)).toEqual([[], [{ doc, amt: 1000 }]]);
  });

  test('all invoices that a text names are paid before older ones', () => {
    // The invoices are 1000, 800 and 600, from oldest to newest. The text names the last two,
    // which take 1400 of the 1500, and the remaining 100 go to the first. Among those named, the
    // older one comes first, whatever their order in the text.
    const [first, second, third] = [1000, 800, 600].map((amount, at) => invoice(amount, 'smile', `2026-06-0${at + 1}`));
    expect(suggested(1500, `TRF ${sale(third)?.no} ${sale(second)?.no}`)?.alloc).toEqual([
      { doc: second, amt: 800 },
      { doc: third, amt: 600 },
      { doc: first, amt: 100 },
    ]);
  });

  // The supplier has three words in one language, one of which does not count.
  test.each<[amount: number, narrative: string, party: string | undefined, confidence: number | undefined]>([
    [400, 'TRF IN EAST SMILE CLINICS', 'smile', 0.9],
    [399, 'TRF IN EAST SMILE CLINICS', 'smile', 0.75],
    [400, 'TRF IN SMILE', 'smile', 0.72],
    [399, 'TRF IN SMILE', undefined, undefined],
    [-399, 'نسمه للتبريد', 'nasma', 0.75],
    [-399, 'نسمه', undefined, undefined],
    // A complete name in one language, also when it is a single word; but not as a part of another word.
    [399, 'حوالة من مطاعم نور', 'noor', 0.75],
    [399, 'TRF ALNOORI', undefined, undefined],
  ])('%d, "%s": %s with %s', (amount, narrative, party, confidence) => {
    // Only smile has something open, and it is 400. The full name gives 0.75 and the exact amount
    // lifts it to 0.9. One word of the name counts only together with the amount, as 0.72; with
    // 399 it gives nothing. None but the first case reaches the 0.85 of isConfident.
    invoice(400);
    const found = suggested(amount, narrative);
    expect([found?.ct, found?.conf]).toEqual([party, confidence]);
  });

  test.each<[narrative: string, party: string, confidence: number]>([
    ['TRF BLUE PALM CATERING', 'catering', 0.75],
    ['TRF BLUE PALM TRADING', 'trading', 0.75],
    ['TRF AMBER COAST LLC', 'coast', 0.75],
    ['TRF AMBER COAST', 'coast', 0.75],
    ['TRF GULF STAR W L L', 'star', 0.75],
    ['TRF AMBER TRADING EST', 'amber', 0.75],
    ['TRF SAID RASHID STORES', 'said', 0.6],
    ['TRF RASHID SAID STORES', 'rashid', 0.6],
  ])('of customers whose names begin alike, "%s" is %s', (narrative, party, confidence) => {
    // Most names share a word with another one, so a party must be told by all the words that
    // count. Forms such as LLC or W.L.L. do not, which is why "AMBER COAST" still finds its
    // customer.
    for (const [id, en] of [
      ['trading', 'Blue Palm Trading'],
      ['catering', 'Blue Palm Catering'],
      ['amber', 'Amber Trading Est'],
      ['coast', 'Amber Coast LLC'],
      ['star', 'Gulf Star (W.L.L.)'],
      ['rashid', 'Rashid Said Stores'],
      ['said', 'Said Rashid Stores'],
    ] as const)
      S.contacts.push({ id, kind: 'customer', code: id, ar: '', en });
    // The last two customers have the same words in another order. Order decides between them, but
    // only with 0.6, which is below the 0.7 of isUnknown, so the AI model can still be asked.
    expect(suggested(10, narrative)).toMatchObject({ ct: party, conf: confidence });
  });

  // The size of a fee limits how certain it is: 499.99 gives 0.88, 500 gives 0.7, and 1000.01 gets
  // no suggestion. A small amount stays at 0.7 when the text speaks of something else as well,
  // such as a school.
  test.each<[amount: number, narrative: string, kind: string | undefined, confidence?: number]>([
    [-499.99, 'TRF FEE', 'bank_fee', 0.88],
    [-500, 'رسوم حوالة', 'bank_fee', 0.7],
    [-1000.01, 'رسوم حوالة', undefined],
    [-20, 'COFFEE SHOP', undefined],
    [-20, 'MOBILE RECHARGE', undefined],
    [-20, 'رسوم حكومية', 'expense', 0.7],
    [-9000, 'WPS 07', 'payroll', 0.7],
    [20, 'TRF FEE', undefined],
    [-25, 'WPS FEE', 'bank_fee', 0.88],
    [-650, 'راتب وعمولة', 'payroll', 0.7],
    [-0.75, 'ضريبة القيمة المضافة', 'bank_fee', 0.88],
    [-88, 'هيئة الزكاة والضريبة والجمارك ضريبة القيمة المضافة', 'vat', 0.7],
    [-9000, 'فاتورة الزكاة - ضريبة القيمة المضافة', 'vat', 0.7],
    [-9000, 'هيئة الزكاة والضريبة والجمارك - زكاة 1446', undefined],
    [-9000, 'TRANSFER TO CURRENT ACCOUNT', undefined],
    [-9000, 'SHOP RENTAL', 'expense', 0.7],
    [-400, 'زينة السيارات', undefined],
    [-400, 'للكهرباء والمياه', 'expense', 0.7],
    [-400, 'ELECTRICITY CHARGES', 'expense', 0.7],
    [-400, 'TRF SCHOOL FEES', 'bank_fee', 0.7],
    [-400, 'تحويل رسوم مدرسة', 'bank_fee', 0.7],
    [-21, 'OUTWARD REMITTANCE CHARGES GULF TRADING', 'bank_fee', 0.88],
    [-30, 'رسوم الخدمات المصرفية', 'bank_fee', 0.88],
  ])('the narrative: %d, "%s" is %s', (amount, narrative, kind, confidence) => {
    // Where a text has words of two kinds, one has to win: "WPS FEE" is a fee and not payroll, and
    // VAT of 0.75 is what the bank adds to a charge, while VAT with the name of the tax authority
    // is a tax payment. Only whole words count, so "COFFEE" contains no fee, and money in is never
    // a fee.
    const found = suggested(amount, narrative);
    expect([found?.kind, found?.conf]).toEqual([kind, confidence]);
  });

  test('small amounts are smaller in dinars', () => {
    // The limits follow the value of the currency. In the company's usual currency a transfer fee
    // of 60 gets 0.88, but 60 dinars are no longer small, so the fee falls to 0.7 and VAT of 60 is
    // taken for a tax payment.
    S.settings.currency = 'BHD';
    expect([suggested(-60, 'ضريبة القيمة المضافة')?.kind, suggested(-0.6, 'ضريبة القيمة المضافة')?.kind]).toEqual([
      'vat',
      'bank_fee',
    ]);
    expect(suggested(-60, 'TRF FEE')?.conf).toBe(0.7);
  });

  test('salaries and social insurance are a cost when they are paid, unless the books owe them', () => {
    // Each call imports two new lines, a salary and a social insurance payment, and gives the
    // accounts proposed for them. The first account in post is the debit.
    const accounts = () => [suggested(-9000, 'WPS 07')?.acc, suggested(-900, 'GOSI 07/26')?.acc];
    // A payment says nothing about what is owed.
    post('2026-05-31', '2104', BANK, 9000);
    // The payment has only debited 2104, so nothing is owed there and the cost accounts are
    // proposed.
    expect(accounts()).toEqual(['5201', '5208']);
    // What an earlier program owed.
    post('2026-06-01', '3102', '2104', 18_000);
    expect(accounts()).toEqual(['2104', '5208']);
    // The 18,000 owed less the payment of 9000 in May left 9000, which this payment clears. At
    // zero the salary is a cost again.
    post('2026-06-02', '2104', BANK, 9000);
    expect(accounts()).toEqual(['5201', '5208']);
    // An accountant who books them every month, before or after they are paid.
    post('2026-06-30', '5201', '2104', 1);
    expect(accounts()).toEqual(['2104', '5208']);
    // With an employee on record, social insurance moves from the cost account 5208 to the
    // liability 2106, even though nothing was posted there.
    S.employees.push({ id: 'e', code: 'E', ar: '', en: 'E', basic: 100 });
    expect(accounts()).toEqual(['2104', '2106']);
  });

  test('a saved rule: the longest keyword, in its direction, also when figures stand between its words', () => {
    // The line only lends its direction to the rules: its amount is negative, so they are all for
    // money out.
    const [line] = imported([{ amt: -10, desc: 'x' }]) as [BankLine];
    saveRule(line, 'stc', { kind: 'expense', acc: '5206' });
    // Typed with other case and spaces, but the same as the next keyword once normalised. So the
    // next rule replaces this one, and two rules are left instead of three.
    saveRule(line, ' STC Pay ', { kind: 'expense', acc: '5202' });
    saveRule(line, 'stc pay', { kind: 'expense', acc: '5201' });
    expect(S.bankRules.map(({ kw, dir, acc }) => [kw, dir, acc])).toEqual([
      ['stc', 'out', '5206'],
      ['stc pay', 'out', '5201'],
    ]);
    // The longer keyword wins for "STC PAY 123". A keyword is looked for anywhere in the text, so
    // "COSTCO" follows the rule for stc. The same text on money in finds no rule.
    expect([suggested(-10, 'STC PAY 123')?.acc, suggested(-10, 'COSTCO')?.acc, suggested(10, 'STC')?.acc]).toEqual([
      '5201',
      '5206',
      undefined,
    ]);
    // The proposed keyword leaves out the 12, the slash and general words of the bank. It must
    // still find the text it was taken from, although these stand between its words there.
    const narrative = 'TRF TO AHMED-12 SALEH / RIYADH BRANCH';
    expect(bKw(narrative)).toBe('ahmed saleh riyadh');
    saveRule(line, bKw(narrative), { kind: 'expense', acc: '5207' });
    expect(suggested(-11, narrative)?.acc).toBe('5207');
    // Three characters were typed, but the length is checked after bNorm, which leaves fewer than
    // three of them.
    expect(refusal(() => saveRule(line, 'ـــ', {}))).toBe('The keyword needs at least 3 characters');
  });

  test('a rule for one customer leaves the lines of others alone', () => {
    const [line] = imported([{ amt: 10, desc: 'x' }]) as [BankLine];
    // The first rule has a general keyword that fits transfers from anyone. The second has the
    // full English name of noor but deliberately sends the money to cust.
    saveRule(line, 'LOCAL TRF', { kind: 'customer_receipt', ct: 'smile' });
    saveRule(line, 'Noor Restaurants and Catering', { kind: 'customer_receipt', ct: 'cust' });
    invoice(400, 'noor');
    const found = (amt: number, narrative: string) => {
      const { ct, conf } = suggested(amt, narrative) ?? {};
      return `${ct} ${conf}`;
    };
    // A rule gives 0.92 as long as the text names nobody else. When it names noor or a stranger,
    // the rule stays at 0.75, and an open invoice of noor with the exact amount beats it. Where
    // the keyword is the name itself, the user has decided about that name, so the rule keeps
    // 0.92.
    expect(found(30, 'LOCAL TRF 0417')).toBe('smile 0.92');
    expect(found(31, 'LOCAL TRF نور')).toBe('smile 0.75');
    expect(found(400, 'LOCAL TRF نور')).toBe('noor 0.9');
    expect(found(33, 'LOCAL TRF FROM SALEM FAHAD')).toBe('smile 0.75');
    expect(found(32, 'TRF NOOR RESTAURANTS AND CATERING')).toBe('cust 0.92');
  });

  test.each([
    ['local transfer', 'LOCAL TRANSFER 0417', 0.92],
    ['local transfer', 'LOCAL TRANSFER TO SALEM FAHAD', 0.75],
    ['شراء', 'عملية شراء محطة الزاوية', 0.92],
    ['salem', 'LOCAL TRANSFER TO SALEM FAHAD', 0.92],
    ['outward remittance', 'OUTWARD REMITTANCE CHARGES', 0.92],
  ])('a rule "%s" for a cost and the text "%s": %d', (keyword, narrative, conf) => {
    const [line] = imported([{ amt: -10, desc: 'x' }]) as [BankLine];
    // A general keyword such as "local transfer" says nothing of the payee, so a person in the
    // text lowers it to 0.75. The keyword "salem" is that person, and charges for a remittance
    // name nobody, so both stay at 0.92.
    const acc = role('bank_chg');
    saveRule(line, keyword, { kind: 'expense', acc });
    expect(suggested(-11, narrative)).toMatchObject({ acc, conf });
  });

  test.each([
    ['حوالة محلية واردة', ''],
    ['حوالة واردة رقم المرجع 70863363', ''],
    ['INWARD TRANSFER REFERENCE 70863363', ''],
    ['حوالة محلية واردة من فهد زامل 0417', 'فهد زامل'],
    ['CHEQUE DEPOSIT 000417 AMBER COAST LLC', 'amber coast llc'],
    ['POS PURCHASE 12 CORNER FUEL', 'corner fuel'],
    ['مشتريات نقاط بيع 12 محطة الزاوية', 'محطه الزاويه'],
    ['CREDIT TRANSFER 0417', ''],
    ['POS SETTLEMENT 12', 'pos settlement'],
    ['رسوم حوالة', 'رسوم حواله'],
    ['ATM WDL 0442', 'atm wdl'],
    ['SADAD BILL PAYMENT 0417', ''],
    ['سداد فواتير 0417', ''],
    ['DIRECT DEBIT 0417', ''],
    ['STANDING ORDER 0417', ''],
    ['SADAD 0417 STC', 'sadad stc'],
    ['SALARY FOR KARIM AHMED HASSAN', ''],
    ['TRF KARIM STORES', 'karim stores'],
    ['POS PURCHASE RAJESH', 'rajesh'],
    ['TRF RAJESH', ''],
  ])('the keyword proposed for "%s" tells who it was: "%s"', (narrative, keyword) => {
    // Names of employees are left out where the text is about a salary or transfer, since a rule
    // for one person's pay would be of little use. Sharing one word is not enough, so "karim
    // stores" stays, and a purchase at "RAJESH" is taken for a shop.
    for (const en of ['Karim Hassan', 'Rajesh']) S.employees.push({ id: en, code: en, ar: '', en, basic: 100 });
    // Keywords come out normalised, in small letters and with Arabic endings unified. Texts that
    // only say how money moved give an empty keyword, while "atm wdl" and "pos settlement" remain,
    // because they tell what the line is.
    expect(bKw(narrative)).toBe(keyword);
  });

  test('each line takes what the lines before it leave, also those that wait or were routed by the user', () => {
    // Four invoices of 400, from oldest to newest, so that each allocation shows which ones were
    // free.
    const [first, second, third, last] = [1, 2, 3, 4].map((day) => invoice(400, 'smile', `2026-06-0${day}`));
    const desc = 'TRF IN EAST SMILE CLINICS';
    const documents = (lines: readonly Readonly<BankLine>[]) => lines.map(({ sug }) => sug?.alloc?.map(({ doc }) => doc));
    const lines = imported([400, 400].map((amt) => ({ amt, desc })));
    expect(documents(lines)).toEqual([[first], [second]]);
    // Moving this line from the first invoice to the third frees the first. The next line gets it,
    // while the second and third are held by lines that are not yet posted. The line of 500 then
    // finds only the fourth.
    route(lines[0], { kind: 'customer_receipt', ct: 'smile', alloc: [{ doc: third as string, amt: 400 }] });
    expect(documents(imported([{ amt: 400, desc }]))).toEqual([[first]]);
    expect(documents(imported([{ amt: 500, desc }]))).toEqual([[last]]);
  });

  test('after a posting is cancelled, matching again proposes the line anew, but never for bulk approval what was cancelled', () => {
    const lines = imported([
      { amt: -90, desc: 'TRF FEE 1' },
      { amt: -80, desc: 'TRF FEE 2' },
    ]) as BankLine[];
    const wrong = { kind: 'expense', acc: '5202' };
    // The first line is posted with a wrong routing of the user, the second as it was suggested,
    // and the wrong routing is saved as a rule besides.
    bPost(route(lines[0], { ...wrong, src: 'user' }));
    bPost(lines[1] as BankLine);
    saveRule(lines[0] as BankLine, 'trf fee 1', wrong);
    for (const { id, date } of [...S.vouchers]) cancelVoucher(id, date);
    expect([lines[0]?.sug, S.bankLines.filter(isConfident)]).toEqual([null, []]);
    storeSuggestions(completed(suggestionsFor(S.bankLines)));
    // For the first line the rule would repeat what was cancelled, so the text decides and gives a
    // fee at its usual 0.88. For the second line the fee is exactly what was cancelled; it is
    // proposed again, but with 0.75 it stays out of bulk approval.
    expect(S.bankLines.map(({ sug }) => [sug?.kind, sug?.conf])).toEqual([
      ['bank_fee', 0.88],
      ['bank_fee', 0.75],
    ]);
  });

  test("matching again keeps the user's routing and what the AI said", () => {
    const lines = imported([{ amt: 1 }, { amt: 2 }, { amt: 3 }]) as BankLine[];
    // Three sources are put on three lines by hand. The entry of 1 posted next would match the
    // first line, but the user's routing stands. The third line's old match has nothing behind it
    // any more and is removed instead of kept.
    for (const [at, src] of ['user', 'ai', 'match'].entries()) (lines[at] as BankLine).sug = { src, ct: 'cust' };
    post('2026-07-01', BANK, '4101', 1);
    storeSuggestions(completed(suggestionsFor(S.bankLines)));
    expect(lines.map(({ sug }) => sug?.src)).toEqual(['user', 'ai', undefined]);
  });
});

describe('posting', () => {
  test('a receipt for open invoices, with the rest on account', () => {
    // The invoice takes 600 of the 1000. The other 400 stay on the customer's account, so the
    // entry credits receivables with the whole amount and no other account is needed.
    const id = invoice(600);
    const [line] = imported([{ amt: 1000, desc: 'TRF IN EAST SMILE CLINICS', ref: 'FT1' }]);
    bPost(line as BankLine);
    const posted = S.vouchers[0];
    expect(line).toMatchObject({ status: 'done', how: { t: 'voucher', id: posted?.id, no: posted?.no, je: posted?.je } });
    // The voucher takes its date, reference and text from the line. The field bankLine leads back
    // to it and is the key by which the books refuse a second voucher for the same line.
    expect(posted).toMatchObject({ date: '2026-07-01', ref: 'FT1', memo: 'TRF IN EAST SMILE CLINICS', bankLine: line?.id });
    expect(ledgerOf(posted?.je)).toEqual(['Dr Bank - current account 1,000.00', 'Cr Accounts receivable 1,000.00 · smile']);
    expect(saleBalance(sale(id) as never)).toBe(0);
    expect(refusal(() => bPost(line as BankLine))).toBe('The line is already done');
    expect(checkBooks(S)).toEqual([]);
  });

  test.each<[amount: number, BankSuggestion, reason: string]>([
    [10, { kind: 'transfer', ct: 'cust' }, 'Choose how to post the line'],
    [10, { kind: 'customer_receipt', ct: 'gone' }, 'Party not found'],
    [10, { kind: 'customer_receipt', ct: 'sup' }, 'Money in: choose a customer or an account'],
    [-10, { kind: 'supplier_payment', ct: 'cust' }, 'Money out: choose a supplier or an account'],
    [-10, { kind: 'expense', acc: BANK }, 'The counter account is the bank account itself'],
    [10, { kind: 'match', je: 'gone' }, 'Entry not found'],
  ])('%d as %o is refused', (amount, suggestion, reason) => {
    // The first case fails although it has a party, since bReady wants an account for a transfer.
    // The id gone belongs to no party and no entry. Money in needs a customer and money out a
    // supplier, and the bank account can't stand on both sides of one voucher.
    const line = route(imported([{ amt: amount }])[0], suggestion);
    expect(refusal(() => bPost(line))).toBe(reason);
  });

  test('a bill in another currency is settled as a whole, with the exchange difference, also when it waited for an approval', () => {
    // The bill was entered at 3.75, so its 37,500 are 10,000 dollars. At the present rate of 3.70
    // these cost 37,000, which is exactly what the bank has paid.
    S.settings.fx = { at: '', list: [{ code: 'USD', ar: '', en: '', rate: 3.7, on: true }] };
    const lines = [{ desc: 'x', qty: 1, price: 37_500, tax: 'Z', acc: '5202' }];
    const fc = { cur: 'USD', rate: 3.75, lines: [] };
    const foreign = approveBill(saveBill({ ct: 'nasma', supRef: 'N-4417', date: '2026-06-01', lines, fc }).id);
    const other = billOf(500, 'N-4418');
    as('accountant');
    const [paid] = imported([{ amt: -37_000, desc: 'N-4417' }]);
    bPost(paid as BankLine);
    as('cfo');
    const request = S.requests[0];
    // The request is for the 37,500 that are settled, not for the 37,000 paid, so approval limits
    // see the full bill. The difference of 500 is posted as an exchange gain and must not be taken
    // for money that is left over or owed to the other bill of 500.
    expect([request?.amount, paid?.sug?.alloc]).toEqual([37_500, [{ doc: foreign.id, amt: 37_500 }]]);
    const { result: id } = approveRequest(request?.id ?? '');
    expect(ledgerOf(voucher(id)?.je)).toEqual([
      'Cr Bank - current account 37,000.00',
      'Dr Accounts payable 37,500.00 · nasma',
      'Cr Exchange gains and losses 500.00',
    ]);
    expect(billBalance(bill(other) as Bill)).toBe(500);

    // A little less than the next one is worth pays a part of it, unless the user applies the whole balance.
    S.approvalRules = [];
    const next = approveBill(saveBill({ ct: 'nasma', supRef: 'N-4419', date: '2026-06-02', lines, fc }).id);
    const [short] = imported([{ amt: -36_700, desc: 'N-4419' }]);
    // The 36,700 are converted by the two rates: 36,700 / 3.70 × 3.75 = 37,195.95 of the bill's
    // value. That leaves a little open.
    expect(short?.sug?.alloc).toEqual([{ doc: next.id, amt: 37_195.95 }]);
    bPost(route(short, { kind: 'supplier_payment', ct: 'nasma', alloc: [{ doc: next.id, amt: 37_500 }] }));
    // The user has applied all 37,500 instead, so the 800 that were not paid become an exchange
    // gain and the bill is closed.
    expect([billBalance(next), S.vouchers.at(-1)?.fxAdj]).toEqual([0, 800]);

    // So is more than that, when the user says that it is an exchange difference.
    const last = approveBill(saveBill({ ct: 'nasma', supRef: 'N-4420', date: '2026-06-03', lines, fc }).id);
    const parts = [{ doc: last.id, amt: 37_500 }];
    const [dear] = imported([{ amt: -39_000, desc: 'N-4420' }]);
    // Here 1500 more than the bill was paid. That is not taken for an exchange difference without
    // being asked, so the user has to say it with inFull. It is a loss and has the opposite sign.
    bPost(route(dear, { src: 'user', kind: 'supplier_payment', ct: 'nasma', alloc: parts, inFull: true }));
    expect([billBalance(last), S.vouchers.at(-1)?.fxAdj]).toEqual([0, -1500]);
    expect(checkBooks(S)).toEqual([]);
  });

  test.each<[paid: number, settles: string, adjusted: number | undefined]>([
    // The markup of a card.
    [3843.75, '3750', -93.75],
    [3862.5, '3750', -112.5],
    [3870, '3750', undefined],
    // The next bill, too.
    [4650, '3750 900', undefined],
    [2000, '2000', undefined],
  ])('%d for a bill of 1000 dollars settles %s, with an exchange difference of %s', (paid, settles, adjusted) => {
    S.settings.fx = { at: '', list: [{ code: 'USD', ar: '', en: '', rate: 3.75, on: true }] };
    const lines = [{ desc: 'x', qty: 1, price: 3750, tax: 'Z', acc: '5202' }];
    const fc = { cur: 'USD', rate: 3.75, lines: [] };
    // The bill is worth 3750. Paying 3843.75 is 2.5 % more and 3862.50 is 3 % more, and both are
    // taken for a markup. At 3870 it is 3.2 %, and the rest is left on account. For 4650 the
    // surplus of 900 is exactly the other bill, so that one is paid instead.
    approveBill(saveBill({ ct: 'nasma', supRef: 'N-4421', date: '2026-06-01', lines, fc }).id);
    billOf(900, 'N-4422');
    const [line] = imported([{ amt: -paid, desc: 'CARD N-4421' }]);
    bPost(line as BankLine);
    const [voucher] = S.vouchers;
    expect([voucher?.alloc?.map(({ amt }) => amt).join(' '), voucher?.fxAdj || undefined]).toEqual([settles, adjusted]);
    expect(checkBooks(S)).toEqual([]);
  });

  test('an entry is matched once for each account that it moves', () => {
    // The entry moves 50 on both accounts, and what is taken is counted for each account
    // separately. The first line uses up the side of the bank, so a second one there is refused,
    // while the line of CASH still finds its own side.
    const transfer = post('2026-07-01', BANK, CASH, 50).id;
    const [first, second] = imported([{ amt: 50 }, { amt: 50 }]);
    bPost(first as BankLine);
    const again = route(second, { kind: 'match', je: transfer });
    expect(refusal(() => bPost(again))).toBe('The entry is linked to another bank line');
    const [other] = imported([{ amt: -50 }], CASH);
    expect(other?.sug?.je).toBe(transfer);
    bPost(other as BankLine);
    expect(checkBooks(S)).toEqual([]);
  });

  test('a payment and its bank fee are two amounts of one entry', () => {
    // The voucher moves 90 and 15 on the bank account within one entry. As the amount is part of
    // the key, each line takes its own, no second voucher is made, and no payment remains
    // outstanding in the reconciliation.
    postVoucher({ kind: 'pay', date: '2026-07-01', method: BANK, amount: 90, fee: 15, counterAcc: '5202' });
    const lines = imported([{ amt: -90 }, { amt: -15, desc: 'TRF FEE' }]);
    for (const line of lines) bPost(line);
    expect([S.vouchers.length, bRecData(BANK).cheques]).toEqual([1, []]);
  });

  test('what needs an approval waits for it, and is open again when it is turned down', () => {
    const line = route(imported([{ amt: -60_000 }])[0], { kind: 'expense', acc: '5202' });
    // Files the line anew as the accountant and gives the id of the request. It can be called
    // three times only because withdrawing and rejecting open the line again; a pending line could
    // not be posted.
    const file = (): string => {
      as('accountant');
      atomic(() => bPost(line));
      expect(line).toMatchObject({ status: 'pending', how: { t: 'request' } });
      return S.requests.at(-1)?.id ?? '';
    };
    withdrawRequest(file());
    expect([line.status, line.how]).toEqual(['open', undefined]);
    const rejected = file();
    as('cfo');
    rejectRequest(rejected, 'why?');
    // A rejection keeps the routing, so that the user can correct it instead of choosing
    // everything again.
    expect([line.status, line.sug?.acc]).toEqual(['open', '5202']);
    // The third request is approved. The line then links to the voucher and no longer to the
    // request.
    const approved = file();
    as('cfo');
    approveRequest(approved);
    expect(line).toMatchObject({ status: 'done', how: { t: 'voucher', id: S.vouchers[0]?.id } });
  });

  test('documents are settled by the balances at the time of the approval', () => {
    // Three invoices of 30,000 and three payments of the same amount, so every invoice can be
    // closed if each payment finds another one.
    const invoices = [1, 2, 3].map((day) => invoice(30_000, 'smile', `2026-06-0${day}`));
    const balances = () => invoices.map((id) => saleBalance(sale(id) as never));
    const lines = imported([1, 2, 3].map(() => ({ amt: 30_000, desc: 'TRF IN EAST SMILE CLINICS' })));
    // Somebody has routed all of them to the first invoice.
    for (const line of lines)
      route(line, { kind: 'customer_receipt', ct: 'smile', alloc: [{ doc: invoices[0] as string, amt: 30_000 }] });
    as('accountant');
    // Every receipt of at least 1 waits for the cfo. The balances stay at 30,000 while the
    // requests are pending, as nothing has been posted.
    S.approvalRules = [{ type: 'rcpt', enabled: true, min: 1, roles: ['cfo'] }];
    expect(completed(approveConfident(BANK))).toEqual({ posted: 0, waiting: 3, refused: [] });
    expect(balances()).toEqual([30_000, 30_000, 30_000]);
    as('cfo');
    // The first approval closes the first invoice. The other two requests name it as well, but it
    // has no balance left by then, so their money goes to the invoices that are still open.
    for (const { id } of S.requests) approveRequest(id);
    expect(balances()).toEqual([0, 0, 0]);
    expect(checkBooks(S)).toEqual([]);
  });

  test('a line is open again when its voucher is cancelled or its entry reversed, and is not matched with what is gone', () => {
    const [fee] = imported([{ amt: -5, desc: 'TRF FEE' }]);
    bPost(fee as BankLine);
    cancelVoucher(S.vouchers[0]?.id ?? '');
    // The fee keeps its suggestion, because a voucher can be posted again from it.
    expect([fee?.status, fee?.how, fee?.sug?.kind]).toEqual(['open', undefined, 'bank_fee']);

    const typed = post('2026-07-01', BANK, '4101', 70).id;
    const [matched] = imported([{ amt: 70 }]);
    bPost(matched as BankLine);
    reverseEntry(typed);
    // A match is dropped instead, since the entry that it names has been reversed.
    expect([matched?.status, matched?.sug]).toEqual(['open', null]);
    storeSuggestions(completed(suggestionsFor(S.bankLines)));
    expect(S.bankLines.map(({ sug }) => sug?.src)).toEqual(['pattern', undefined]);

    // By hand, both can be chosen: first the entry that has replaced the reversed one.
    const typedAgain = post('2026-07-20', BANK, '4101', 70).id;
    // The line is of 1 July and the new entry of 20 July, so the reversed one is nearer. It still
    // comes second, because an entry that stands in the books is the more likely choice.
    expect(candidatesFor(matched as BankLine).map((item) => item.entry.id)).toEqual([typedAgain, typed]);
  });

  test('a corrected voucher stays matched while its amount is the same', () => {
    // Correcting a voucher puts a new entry in place of the old one. With another counter account
    // the bank side is still 90, so the line moves on to the new entry; with 91 it no longer fits,
    // and the line opens without a suggestion.
    const input = { kind: 'pay', date: '2026-07-01', method: BANK, amount: 90, counterAcc: '5202' } as const;
    const { id } = postVoucher(input);
    const [line] = imported([{ amt: -90 }]);
    bPost(line as BankLine);
    editVoucher(id, { ...input, counterAcc: '5206' });
    expect(line).toMatchObject({ status: 'done', how: { t: 'match', je: voucher(id)?.je } });
    editVoucher(id, { ...input, amount: 91 });
    expect([line?.status, line?.sug]).toEqual(['open', null]);
  });

  describe('a line for several entries, and an entry for several lines', () => {
    /** Receipts of a day for which the bank pays less. */
    const cardPayments = (...amounts: number[]) =>
      amounts.map((amount) => postVoucher({ kind: 'rcpt', date: '2026-07-01', method: BANK, amount, ct: 'smile' }));
    // As in a suggestion, je is the first of the parts. Going through route and bPost makes the
    // link in the same way as the dialog does.
    const match = (line: Readonly<BankLine> | undefined, ...parts: BankPart[]) =>
      bPost(route(line, { kind: 'match', je: parts[0]?.je ?? '', parts }));
    const whole = ({ je, amount }: Voucher): BankPart => ({ je, amt: amount });

    test('what the bank has kept is a voucher of the line, and is cancelled when the line reopens', () => {
      // The receipts come to 1000 and the bank has paid 980, so posting the line has to enter a
      // fee of 20 of its own.
      const [first, ...others] = cardPayments(500, 300, 200) as [Voucher, ...Voucher[]];
      const [line] = imported([{ amt: 980, bal: 980, date: '2026-07-02' }]);
      match(line, ...[first, ...others].map(whole));
      const fee = S.vouchers.at(-1);
      expect(ledgerOf(fee?.je)).toEqual(['Cr Bank - current account 20.00', 'Dr Bank charges 20.00']);
      expect([line?.status, bRecData(BANK)]).toMatchObject(['done', { deposits: [], cheques: [], diff: 0 }]);
      expect(checkBooks(S)).toEqual([]);

      // Without the 300 the parts no longer explain the line, so it opens. The voucher of 20 was
      // made only for this match and has to go with it, or the fee would remain in the books
      // alone.
      cancelVoucher(others[0]?.id ?? '', '2026-07-01');
      expect([line?.status, line?.sug, fee?.status]).toEqual(['open', null, 'cancelled']);
      // The second attempt uses 500 and 480, which are exactly 980, so no fee is posted this time.
      match(line, whole(first), { je: post('2026-07-02', BANK, '4101', 480).id, amt: 480 });
      expect(checkBooks(S)).toEqual([]);
    });

    test('a fee that needs an approval closes the line when it has it', () => {
      // The fee is a payment, and from now on all payments need an approval. The receipts of 800
      // less the line's 790 leave 10, so the line can't be closed until the fee is decided.
      S.approvalRules = [{ type: 'pay', enabled: true, min: 0, roles: ['cfo'] }];
      const parts = cardPayments(500, 300).map(whole);
      const [line] = imported([{ amt: 790 }]);
      as('accountant');
      match(line, ...parts);
      expect(line?.status).toBe('pending');
      // No other line is offered these receipts.
      expect(suggested(500, '')).toBeNull();
      as('cfo');
      approveRequest(S.requests[0]?.id ?? '');
      // The parts of the request are kept, and the fee of -10 joins them only when it is posted.
      expect(line).toMatchObject({ status: 'done', how: { t: 'match', parts: [...parts, { amt: -10 }] } });
    });

    test.each([
      ['all of it', [12, 8], [500, 300, -12, -8]],
      ['a part of it', [12], [500, 300, -12, -8]],
      ['more than the bank has kept', [12, 9], undefined],
    ])('a fee that was entered with its receipt counts once: %s', (_, fees, taken) => {
      // Both receipts come to 800 and the bank paid 780, so it has kept 20. With fees of 12 and 8
      // all of it is in the books and the line just takes these amounts. With 12 alone, posting
      // adds a voucher for the other 8. With 12 and 9 the books have 21, which no further fee can
      // correct, so the match is refused.
      const paid = [500, 300].map((amount, at) =>
        postVoucher({ kind: 'rcpt', date: '2026-07-01', method: BANK, amount, ct: 'smile', fee: fees[at] ?? 0 }),
      );
      const [line] = imported([{ amt: 780, bal: 780 }]);
      const routed = route(line, { kind: 'match', je: paid[0]?.je ?? '', parts: paid.map(whole) });
      const most = 'The fee entered with the receipt is more than the bank has kept. Correct the receipt first';
      expect(refusal(() => bPost(routed))).toBe(taken ? 'not refused' : most);
      expect(takenBy(line as BankLine).map(({ amt }) => amt)).toEqual(taken ?? []);
      if (taken) expect([bRecData(BANK), checkBooks(S)]).toMatchObject([{ book: 780, deposits: [], cheques: [], diff: 0 }, []]);
    });

    test('an entry that was cancelled or corrected since is not matched', () => {
      // The accountant's match waits for the approval of its fee of 10, while the other line is
      // only suggested the second receipt. Both refer to the entry that is replaced when the
      // receipt is corrected to 301.
      const [first, second] = cardPayments(500, 300) as [Voucher, Voucher];
      const gone = `Entry ${entry(second.je)?.no} was cancelled or corrected after it was chosen.`;
      const [asked, suggestedLine] = imported([{ amt: 790 }, { amt: 300 }]);
      expect(suggestedLine?.sug?.je).toBe(second.je);
      S.approvalRules = [{ type: 'pay', enabled: true, min: 0, roles: ['cfo'] }];
      as('accountant');
      match(asked, whole(first), whole(second));
      editVoucher(second.id, { kind: 'rcpt', date: second.date, method: BANK, ct: 'smile', amount: 301 });

      expect(refusal(() => bPost(suggestedLine as BankLine))).toBe(`${gone} Re-run matching or choose another entry`);
      as('cfo');
      const decision = refusal(() => approveRequest(S.requests[0]?.id ?? ''));
      expect(decision).toBe(`${gone} Reject the request and route the bank line again`);
      // A refusal leaves both lines as they were, so the request can still be rejected and the
      // open line matched again.
      expect([asked?.status, suggestedLine?.status]).toEqual(['pending', 'open']);
    });

    test('of money that was given back, a line may stand for a part', () => {
      // The reversal moves -900 on 2 July, and the bank returns only 600 of it that day. The
      // remaining 300 are still outstanding, and the earlier receipt of 900 is listed separately
      // because no line stands for it.
      const { id } = reverseEntry(post('2026-07-01', BANK, '4101', 900).id, '2026-07-02');
      const [, line] = imported([{ amt: 10 }, { amt: -600, date: '2026-07-02', bal: -600 }]);
      match(line, { je: id, amt: -600, of: -900 });
      expect(bRecData(BANK)).toMatchObject({ deposits: [{ amt: 900 }], cheques: [{ amt: -300 }], unposted: [{ amt: 10 }] });
    });

    test('lines take no more than an amount, and the next one finds what they have left', () => {
      // One payment of 900 leaves the bank in several lines. The parts name the whole amount in
      // of, so they are added up under one key.
      const { id: salaries } = post('2026-07-01', '2104', BANK, 900);
      const [first, second, third] = imported([{ amt: -600 }, { amt: -301 }, { amt: -300 }]);
      match(first, { je: salaries, amt: -600, of: -900 });
      expect(bRecData(BANK)).toMatchObject({ cheques: [{ amt: -300 }], unposted: [{ amt: -301 }, { amt: -300 }] });
      // The first line has taken 600, so 300 are left. Another 301 would make 901 of 900.
      const more = route(second, { kind: 'match', je: salaries, parts: [{ je: salaries, amt: -301, of: -900 }] });
      expect(refusal(() => bPost(more))).toBe('The entry is linked to another bank line');
      storeSuggestions(completed(suggestionsFor(S.bankLines)));
      const rest = [{ je: salaries, amt: -300, of: -900 }];
      // The suggestion for the third line is already a part, with the whole amount beside it, and
      // the dialog's draft must give the same routing back unchanged. After it the 900 are used up
      // and nothing is outstanding.
      expect([third?.sug?.parts, routingOf(third as BankLine, draftOf(third as BankLine)).parts]).toEqual([rest, rest]);
      bPost(third as BankLine);
      expect([checkBooks(S), bRecData(BANK).cheques]).toEqual([[], []]);
    });

    test('the dialog offers entries in a row that come to a line, and parts of larger payments', () => {
      // The two receipts in a row come to 800, a little more than the 790 received, as when a bank
      // keeps a fee. The payment of 900 is larger than the line of 600 and is offered as a part.
      const row = cardPayments(500, 300).map(whole);
      const { id: salaries } = post('2026-07-01', '2104', BANK, 900);
      const [received, paid] = imported([{ amt: 790, desc: 'TRF 0417' }, { amt: -600 }]) as [BankLine, BankLine];
      const part = { je: salaries, amt: -600, of: -900 };
      expect([entryChoices(received), entryChoices(paid)]).toEqual([[row], [[part]]]);
      // The dialog passes a choice as one key, and routingOf has to turn that key back into the
      // same parts.
      const chosen = { ...draftOf(received), mode: 'match', je: choiceKey(row) } as const;
      expect(routingOf(received, chosen)).toMatchObject({ kind: 'match', je: row[0]?.je, parts: row });
    });

    test.each([
      [0, [-1000, -17.25]],
      [15, [-1000, -15, -2.25]],
    ])('a payment was entered with a fee of %d: its line enters the rest of what the bank has added', (fee, taken) => {
      // The bank took 1017.25 for a payment of 1000. What it added is 17.25, of which the voucher
      // may have 15 already. The line then enters only the other 2.25, on the account for bank
      // charges.
      postVoucher({ kind: 'pay', date: '2026-07-01', method: BANK, amount: 1000, ct: 'nasma', fee });
      const [line] = imported([{ amt: -1017.25, desc: 'TRF 0417' }]) as [BankLine];
      expect(String(accountHints(line, '5202'))).toContain('may be in the books already');
      const [choice = []] = entryChoices(line);
      bPost(route(line, routingOf(line, { ...draftOf(line), mode: 'match', je: choiceKey(choice) })));
      expect([takenBy(line).map(({ amt }) => amt), checkBooks(S)]).toEqual([taken, []]);
      expect(S.vouchers.at(-1)).toMatchObject({ amount: 17.25 - fee, counterAcc: '5207' });
    });

    // An open line of the full amount is the better explanation of a payment, so its entry is not
    // offered in parts to others. Of the later lines only the one of 6 is offered a part of the
    // 800, as the text of the other one says that it is a fee.
    test('the dialog offers no part of a payment that has its own line, nor any to a fee', () => {
      post('2026-07-01', '2104', BANK, 900);
      const lines = imported([{ amt: -900 }, { amt: -17.25, desc: 'TT CHG' }]);
      expect(entryChoices(lines[1] as BankLine)).toEqual([]);
      post('2026-07-01', '2104', BANK, 800);
      const [fee, other] = imported([{ amt: -5, desc: 'TRF FEE' }, { amt: -6 }]) as [BankLine, BankLine];
      expect([entryChoices(fee).length, entryChoices(other).length]).toEqual([0, 1]);
    });

    test.each([
      [10, 1.5],
      [1.5, 10],
    ])('a fee that was entered with its VAT can be chosen for %d and for %d', (...amounts) => {
      // The books have one amount of 11.50 where the bank shows 10 and 1.50. Both lines must be
      // able to take their part in either order.
      post('2026-07-01', '5207', BANK, 11.5);
      for (const line of imported(amounts.map((amount) => ({ amt: -amount, desc: 'VAT ON TRF FEE' }))) as BankLine[]) {
        // As the review advises after the line has entered it once more.
        const { id } = bPost(line) as { id: string };
        // Cancelling opens the line again, which lets it be linked to the entry that was there
        // from the beginning. Otherwise the fee would stand in the books twice.
        cancelVoucher(id, line.date);
        const [choice = []] = entryChoices(line);
        bPost(route(line, routingOf(line, { ...draftOf(line), mode: 'match', je: choiceKey(choice) })));
      }
      expect([S.bankLines.map(({ status }) => status), bRecData(BANK).cheques, checkBooks(S)]).toEqual([
        ['done', 'done'],
        [],
        [],
      ]);
    });

    test('a corrected receipt stays matched with the others while its amount is the same', () => {
      // The receipts of 800 against 790 have led to a fee of 10, which is the last voucher posted.
      const [first, second] = cardPayments(500, 300) as [Voucher, Voucher];
      const [line] = imported([{ amt: 790 }]);
      match(line, whole(first), whole(second));
      const input = { kind: 'rcpt', date: second.date, method: BANK, ct: 'smile' } as const;
      // Only the text changes, yet the receipt gets a new entry. The line has to follow that one
      // part and keep the other two, including its own fee.
      editVoucher(second.id, { ...input, amount: 300, memo: 'x' });
      expect(checkBooks(S)).toEqual([]);
      expect(line).toMatchObject({
        status: 'done',
        how: { parts: [{ je: first.je }, { je: voucher(second.id)?.je }, { amt: -10 }] },
      });
      editVoucher(second.id, { ...input, amount: 301 });
      // At 301 the sum is wrong by 1, so the line opens and its fee voucher is cancelled as well.
      expect([line?.status, S.vouchers.at(-1)?.status]).toEqual(['open', 'cancelled']);
    });
  });

  test('confident lines are posted together; a refused one does not stop the others', () => {
    // The second fee lies on the lock date itself and is refused, while the third is still posted
    // after it. The salary has a confidence of only 0.7, so it is not tried at all and does not
    // appear among the refused ones.
    S.settings.lockDate = '2026-06-30';
    imported([
      { amt: -5, desc: 'TRF FEE' },
      { amt: -6, desc: 'TRF FEE', date: '2026-06-30' },
      { amt: -7, desc: 'TRF FEE' },
      { amt: -8, desc: 'WPS' },
    ]);
    expect(completed(approveConfident(BANK))).toEqual({
      posted: 2,
      waiting: 0,
      refused: ['2026-06-30 TRF FEE: The period is locked through 2026-06-30. Cannot post on 2026-06-30'],
    });
    expect(S.bankLines.map(({ status }) => status)).toEqual(['done', 'open', 'done', 'open']);
  });

  test('the uses of a rule are counted', () => {
    // The first line is there only to save the rule and stays open. The second follows the rule
    // and is posted, which is what counts, so the result is 1.
    const [first] = imported([{ amt: -10, desc: 'x' }]) as [BankLine];
    saveRule(first, 'stc', { kind: 'expense', acc: '5206' });
    const [second] = imported([{ amt: -12, desc: 'STC' }]) as [BankLine];
    bPost(second);
    expect(usesOfRules()).toEqual(new Map([[S.bankRules[0]?.id, 1]]));
  });
});

test.each<[amount: number, account: string, warning: string | undefined]>([
  [700, '4101', 'Customers owe 400.00'],
  [700, '2201', undefined],
  [700, '2108', undefined],
  [-700, '4101', 'A refund to a customer'],
  [-700, '2108', 'If this is an instalment of a loan'],
  [-700, '2104', undefined],
  [-700, '5202', undefined],
])('%d on account %s: "%s"', (amount, account, warning) => {
  // Customers owe 400 from here on, so entering 700 received as revenue would probably count a
  // sale twice. The other accounts show when money in or out needs no warning.
  invoice(400);
  // What another customer has paid in advance doesn't hide it.
  postVoucher({ kind: 'rcpt', date: '2026-06-01', method: BANK, amount: 400, ct: 'cust' });
  const [line] = imported([{ amt: amount }]) as [BankLine];
  // Figures are wrapped in span elements that would split the sentences. Only these are removed,
  // so the class of the warning can still be looked for.
  const shown = String(accountHints(line, account)).replace(/<\/?span[^>]*>/g, '');
  expect(shown.includes('class="warn"')).toBe(!!warning);
  expect(shown).toContain(warning ?? '');
  // For money in on 2108 there is a hint about customers who pay in advance. It is advice and not
  // a warning, so it is checked apart.
  expect(shown.includes('pays in advance')).toBe(amount > 0 && account === '2108');
});

test('the routing of a user', () => {
  const [line] = imported([{ amt: 1000 }]) as [BankLine];
  // Starts from the dialog's draft of the line and changes only what a user would choose.
  const chosen = (fields: object) => routingOf(line, { ...draftOf(line), ...fields });
  // Together 600 and 500 exceed the 1000 of the line. Less is allowed, as the rest stays on
  // account, and a document with 0 is left out of the allocation below.
  expect(refusal(() => chosen({ mode: 'party', ct: 'cust', alloc: { a: 600, b: 500 } }))).toBe(
    'The allocation exceeds the line amount',
  );
  expect(chosen({ mode: 'party', ct: 'cust', alloc: { a: 600, b: 0 } })).toMatchObject({
    kind: 'customer_receipt',
    alloc: [{ doc: 'a', amt: 600 }],
  });
  // The user picks just an account, and the kind follows from it: a second cash account makes a
  // transfer, an income account revenue.
  expect(chosen({ mode: 'acc', acc: CASH }).kind).toBe('transfer');
  expect(chosen({ mode: 'acc', acc: '4101' }).kind).toBe('revenue');
  for (const [mode, reason] of [
    ['party', 'Choose the party'],
    ['acc', 'Choose the account'],
    ['match', 'Choose the entry'],
  ])
    expect(refusal(() => chosen({ mode }))).toBe(reason);
});

describe('reconciliation', () => {
  test('explains the difference between books and statement, at any date', () => {
    // Each entry stands for one case: cleared before the statement, not yet at the bank, arrived
    // late, paid but not cleared, and reversed afterwards.
    post('2026-06-01', BANK, '4101', 1000);
    const deposit = post('2026-07-05', BANK, '4101', 300);
    const late = post('2026-07-02', BANK, '4101', 40);
    post('2026-07-03', '5202', BANK, 20);
    const undone = post('2026-07-03', '5202', BANK, 77);
    reverseEntry(undone.id, '2026-07-08');
    const lines = imported([
      { amt: -5, desc: 'TRF FEE', date: '2026-07-01', bal: 995 },
      { amt: 40, date: '2026-07-06', bal: 1035 },
      { amt: -3, date: '2026-07-06', bal: 1032 },
      { amt: -500, date: '2026-07-07', bal: 532 },
    ]);
    bPost(lines[0] as BankLine);
    bPost(lines[1] as BankLine);
    expect(entry(late.id)).toBeDefined();
    // The ignored line is the last one, so neither the date nor the balance of the report may come
    // from it: it ends at 6 July with 1032, not at 532.
    setIgnored(lines[3] as BankLine, true);

    // The books have 1000 + 300 + 40 − 20 − 77 − 5 = 1238 on 6 July. Less the deposit of 300, plus
    // the payments of 97 that the bank has not seen, less the 3 that only the bank has, this gives
    // 1032. The reversal of the 77 is dated two days later and does not count yet.
    expect(bRecData(BANK)).toMatchObject({
      asOf: '2026-07-06',
      start: '2026-07-01',
      stBal: 1032,
      deposits: [{ entry: { id: deposit.id }, amt: 300 }],
      cheques: [{ amt: -20 }, { amt: -77 }],
      unposted: [{ amt: -3 }],
      adjusted: 1032,
      diff: 0,
    });
    // The later statement lines have cleared nothing yet.
    expect(bRecData(BANK, '2026-07-02')).toMatchObject({ stBal: 995, deposits: [{ amt: 40 }], cheques: [], diff: 0 });
    // The cancelled payment is in neither list once it is reversed.
    expect(bRecData(BANK, '2026-07-08')).toMatchObject({ cheques: [{ amt: -20 }], diff: 0 });
    // Before the first line there is no statement balance to compare with. The difference is then
    // null and not 0, which would claim that the two agree.
    expect(bRecData(BANK, '2026-06-30')).toMatchObject({ book: 1000, adjusted: 1000, stBal: null, diff: null });
  });
});

test('a first balance of the day of the first line is no deposit on its way, also when it was typed as capital', () => {
  post('2026-07-01', BANK, '3101', 900);
  post('2026-07-01', BANK, '4101', 40);
  // Lines from before the books begin are set aside.
  const [old] = imported([{ amt: -3, date: '2026-06-20', bal: 900 }]);
  setIgnored(old as BankLine, true);
  // Before this line the bank had 895 + 5 = 900, just what was entered as capital on that day. So
  // the entry is the opening balance and no deposit. The books' 940 less the 40 on their way and
  // the 5 not yet posted give 895.
  imported([{ amt: -5, date: '2026-07-01', bal: 895 }]);
  expect(bRecData(BANK)).toMatchObject({ book: 940, deposits: [{ amt: 40 }], unposted: [{ amt: -5 }], diff: 0 });
});

test('a transfer between two accounts explains itself on both, before and after its second line is posted', () => {
  // The bank had 1000 before this line and 900 after it, which agrees with the entry of June.
  const [out] = imported([{ amt: -100, bal: 900 }]);
  post('2026-06-01', BANK, '4101', 1000);
  bPost(route(out, { kind: 'transfer', acc: CASH }));
  // CASH has the 100 from the transfer but no statement yet, so nothing can be said to be on its
  // way.
  expect([bRecData(BANK).diff, bRecData(CASH)]).toMatchObject([0, { deposits: [], adjusted: 100 }]);
  const [arrived] = imported([{ amt: 100, bal: 100 }], CASH);
  expect(bRecData(CASH).diff).toBe(0);
  // Setting the line aside must not take the 100 out of the report, as the transfer has already
  // brought them into the books.
  setIgnored(arrived as BankLine, true);
  expect(bRecData(CASH).adjusted).toBe(100);
  setIgnored(arrived as BankLine, false);
  bPost(arrived as BankLine);
  // The second line was matched with the entry of the first. A voucher of its own would have moved
  // the money twice.
  expect([bRecData(CASH).diff, S.vouchers.length]).toEqual([0, 1]);
});

test('a transfer that arrives some days later is on its way until then', () => {
  const [out] = imported([{ amt: -100 }]);
  // The line of 7 shows that the statement of CASH covers 1 July and that the transfer did not
  // arrive on that day.
  const [, arrived] = imported(
    [
      { amt: 7, bal: 7 },
      { amt: 100, bal: 107, date: '2026-07-04' },
    ],
    CASH,
  );
  bPost(route(out, { kind: 'transfer', acc: CASH }));
  const between = () => bRecData(CASH, '2026-07-02');
  // On 2 July the books of CASH have 100 and the bank 7. Less the 100 on their way and plus the 7
  // not yet posted, both come to 7.
  expect(between()).toMatchObject({ deposits: [{ amt: 100 }], diff: 0 });
  bPost(route(arrived, { kind: 'match', je: S.vouchers[0]?.je ?? '' }));
  // Matching the line of 4 July must not change the report for 2 July, when the money had not
  // arrived.
  expect([between().diff, bRecData(CASH)]).toMatchObject([0, { deposits: [], diff: 0 }]);
});

describe('two users at once', () => {
  /** The rules for bank lines that refuse the second user's work after the first one's. */
  function refusedAfter(first: () => unknown, second: () => unknown): string[] {
    // Both users start from this copy, so that neither sees what the other has done.
    const base = structuredClone(S);
    const lists = ['bankLines', 'entries', 'vouchers'] as const;
    const changes = (run: () => unknown): Change[] => {
      // S is filled with a fresh copy before each run. This replaces the objects in it, so the
      // operations have to look up their lines again and can't use objects from before.
      Object.assign(S, structuredClone(base));
      run();
      return lists.flatMap((list) =>
        S[list].flatMap((after): Change[] => {
          const before = base[list].find(({ id }) => id === after.id);
          // Only records that differ from the base count as changes, and new ones have no before.
          // This is what a second user's page would send.
          return JSON.stringify(before) === JSON.stringify(after)
            ? []
            : [{ list, ...(before && { before }), after: structuredClone(after) } as Change];
        }),
      );
    };
    // The second user's changes are recorded first. Running the first user's work after that
    // leaves S in the state that those changes meet when they arrive.
    const mine = changes(second);
    changes(first);
    // Other rules may refuse the same changes, too. Only those whose names begin with "bank" are
    // of interest here.
    const refused = judge(booksOf(S), mine).flatMap(({ rule }) => (rule.startsWith('bank') ? [rule] : []));
    // Puts the base back, so that one test can compare several pairs.
    Object.assign(S, base);
    return refused;
  }
  // Looks the line up at each call, because refusedAfter replaces the objects in S.
  const line = (at: number): BankLine => S.bankLines[at] as BankLine;

  test('a bank line is not matched with an entry that is reversed at the same moment, but with one reversed before', () => {
    const { id } = post('2026-07-01', BANK, '4101', 100);
    const [line] = imported([{ amt: 100 }]);
    const match = () => bPost(S.bankLines.find((found) => found.id === line?.id) as BankLine);
    const reverse = () => reverseEntry(id, '2026-07-08');
    // Each operation is fine alone. Together they leave a line that stands on a reversed entry,
    // and the rule has to refuse whichever comes second.
    expect(refusedAfter(reverse, match)).toEqual(['bank reversal']);
    expect(refusedAfter(match, reverse)).toEqual(['bank reversal']);
    reverse();
    // A match made after the reversal is marked as undone and no longer counts as standing on the
    // entry, so the books accept it.
    bPost(route(S.bankLines[0], { kind: 'match', je: id }));
    expect(checkBooks(S)).toEqual([]);
  });

  test.each<[title: string, amount: number, parts: [amount: number, whole?: number][], refused: string[]]>([
    ['all of it', 900, [[900]], []],
    ['a part', 600, [[600, 900]], []],
    ['more than it has', 901, [[901, 900]], ['bank amount', 'bank entry']],
    ['all of it twice', 1800, [[900], [900]], ['bank entry']],
    ['less than the line', 950, [[900]], ['bank amount']],
    ['a whole amount that it does not have', 600, [[600, 1000]], ['bank amount']],
    ['less a payment that is no voucher of the line', 500, [[900], [-400]], ['bank amount']],
  ])('a page may upload a line that takes of an entry: %s', (_, amount, taken, refused) => {
    // Two entries, one of 900 in and one of 400 out, are found by the sign of a part.
    const entries = new Map([900, -400].map((amt) => [amt > 0, post('2026-07-01', BANK, '4101', amt)]));
    imported([{ amt: amount }]);
    const link = () => {
      const parts = taken.map(([amt, of]) => ({
        je: entries.get(amt > 0)?.id ?? '',
        amt,
        ...(of && { of }),
        ...(amt < 0 && { own: true }),
      }));
      // The link is written directly, without bPost and its own checks, so that only the book
      // rules can refuse it. Taking 901 of 900 breaks two of them: the entry doesn't hold that
      // much, and more is taken than it has. Taking 900 twice adds up to the line's 1800, so only
      // the second rule objects.
      Object.assign(line(0), { status: 'done', how: { t: 'match', je: parts[0]?.je, no: '', parts } });
    };
    // The first user does nothing here, so each refusal comes from the uploaded line itself.
    expect(refusedAfter(() => undefined, link)).toEqual(refused);
  });

  test('neither post the same line, nor match the same entry, nor import the same transaction', () => {
    const typed = post('2026-07-01', BANK, '4101', 10).id;
    const salaries = post('2026-07-01', '2104', BANK, 900).id;
    // The later steps find the lines by their position: two receipts of 10, a fee, and three
    // payments that compete for the 900.
    imported([10, 10, -5, -600, -301, -300].map((amt) => ({ amt, desc: amt === -5 ? 'TRF FEE' : '' })));
    const match = (at: number) => bPost(route(line(at), { kind: 'match', je: typed }));
    const again = { date: '2026-07-09', desc: 'again', ref: '', amt: 1 };
    const add = () => addStatement(newLines(BANK, [again]), { name: '' });
    // Both postings make a voucher with the same bankLine, so the second one meets a key that is
    // taken.
    expect(
      refusedAfter(
        () => bPost(line(2)),
        () => bPost(line(2)),
      ),
    ).toEqual(['bank line']);
    expect(
      refusedAfter(
        () => match(0),
        () => match(1),
      ),
    ).toEqual(['bank entry']);
    // Each user's import finds the transaction new. Their lines have different ids but the same h,
    // which may exist only once.
    expect(refusedAfter(add, add)).toEqual(['bank import']);
    expect(
      refusedAfter(
        () => match(0),
        () => bPost(line(2)),
      ),
    ).toEqual([]);
    const part = (at: number, amt: number) => () =>
      bPost(route(line(at), { kind: 'match', je: salaries, parts: [{ je: salaries, amt, of: -900 }] }));
    // Parts of one entry may come from two users as long as they fit: 600 and 301 make 901 and are
    // refused, 600 and 300 make exactly 900 and pass.
    expect([refusedAfter(part(3, -600), part(4, -301)), refusedAfter(part(3, -600), part(5, -300))]).toEqual([
      ['bank entry'],
      [],
    ]);
  });
});
