/*
 * Builds the books of a parent and one or two other companies in memory, consolidates them, mostly
 * for 2026, and compares the columns with figures worked out by hand. The helpers share global
 * state: work on a company's books goes through S, the group is listed in TREC, and the books
 * beside the parent's lie in CONSOL.docs. So the books are made first, openGroup then puts the
 * parent's back into S, and settings or adjustments follow, because they are stored in the books
 * that S holds. The last test replaces the storage and the clock to check how loading is repeated.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { nowMs, setClock } from '../../kernel/clock.ts';
import { type CompanyData, S, setCO_ID, setS, setTREC, type TenantRecord } from '../../kernel/state.ts';
import { approveBill, saveBill, voidBill } from '../../ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { role } from '../../ledger/lookups.ts';
import type { CompanyIdentity } from '../../ledger/records.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany, post, refusal } from '../../ledger/testing/testing.ts';
import { type Edition, setEdition } from '../../tenancy/edition.ts';
import { consolidatedStatements } from './consolidated-statements.ts';
import type { GroupCompany } from './consolidation.rules.ts';
import { type Column, cnIC, consolidate, withoutRate } from './consolidation.ts';
import { CONSOL, cnCfg, loadMissing, reloadGroup, saveAdjustment, setGroupCompany } from './group-companies.ts';

const PERIOD = ['2026-01-01', '2026-12-31'] as const;
/**
 * The order matters: openGroup takes the first as the parent and gives the next ids to the other
 * books in the order they are passed.
 */
const NAMES = ['PARENT', 'SELLER', 'BUYER'];

/** The books of a company after some work; its customer and supplier are the named partner. */
function booksOf(name: string, currency: string, partner: string, work: () => void = () => {}): CompanyData {
  openCompany((d) => {
    d.settings.currency = currency;
    Object.assign(d.settings.company, { ar: name, en: name, vat: `VAT ${name}` } satisfies Partial<CompanyIdentity>);
    // Contacts are matched by VAT number here. The partner NOBODY fits no company, so such books
    // have nothing to eliminate.
    for (const contact of d.contacts) Object.assign(contact, { vat: `VAT ${partner}` });
  });
  work();
  return S;
}

/** Opens the parent, whose books are in riyals, with the others beside it. */
function openGroup(parent: CompanyData, ...others: CompanyData[]): void {
  setS(parent);
  setCO_ID('PARENT');
  const companies = NAMES.slice(0, others.length + 1).map((id) => ({ id, ar: id, en: id, created: '' }));
  setTREC({ companies } as TenantRecord);
  // The index is shifted by one because the parent has no entry here: its books are read from S.
  CONSOL.docs = new Map(others.map((books, at) => [NAMES[at + 1] as string, books]));
}

/**
 * Zero amounts are dropped, since a column keeps the key of an account whose amounts cancel out.
 */
const amounts = (column: Column) => Object.fromEntries([...column].filter(([, amount]) => amount).sort());

beforeEach(() => {
  Object.assign(CONSOL, { loading: false, err: '', retryAt: 0 });
});

describe('two of three companies trade with each other, in dollars and dinars', () => {
  const sell = () => {
    // Ten at 100 less 10 % are 900, and the credit note takes back 90, which leaves 810 dollars,
    // or 931.50 with VAT.
    const line = { desc: 'x', qty: 10, price: 100, tax: 'S', acc: '4101' };
    const invoice = issueSale(saveSale({ ct: 'cust', date: '2026-03-01', lines: [{ ...line, disc: 10 }] }).id);
    // One of the ten comes back.
    issueSale(saveSale({ ...newCreditNoteFrom(invoice.id), date: '2026-03-05', lines: [{ ...line, qty: 1, disc: 10 }] }).id);
  };
  // 810 dollars at 3.75 are 243 dinars at 12.50.
  const buy = (price: number) => () => {
    // The receipt always costs 27 a piece, while the billed price varies. The bill line is booked
    // on the account that the receipt used, so its elimination must be redirected to cost of
    // sales.
    const lines = [{ item: 'PIPE', qty: 9, cost: 27 }];
    const receipt = postStockDoc({ kind: 'grn', date: '2026-03-02', wh: 'WH-01', ct: 'sup', lines });
    const billed = { desc: 'x', qty: 9, price, tax: 'S', acc: role('grni') };
    approveBill(saveBill({ ct: 'sup', date: '2026-03-02', grn: receipt.id, lines: [billed] }).id);
  };
  const open = (price: number) => {
    const seller = booksOf('SELLER', 'USD', 'BUYER', sell);
    const buyer = booksOf('BUYER', 'KWD', 'SELLER', buy(price));
    openGroup(booksOf('PARENT', 'SAR', 'NOBODY'), seller, buyer);
    // This must follow openGroup, as the rates are stored in the parent's books. No average rate
    // is given, so the closing rate also translates sales and purchases.
    setGroupCompany('SELLER', { cr: 3.75 });
    setGroupCompany('BUYER', { cr: 12.5 });
  };

  test('the eliminations balance', () => {
    open(27);
    const result = consolidate(...PERIOD);
    // 810 × 3.75 without VAT, 931.50 × 3.75 with it.
    expect(amounts(result.elim)).toEqual({
      [role('ar')]: -3493.13,
      [role('ap')]: 3493.13,
      4101: 3037.5,
      [role('cogs')]: -3037.5,
    });
    // The list holds the balances as recorded, a receivable positive and a payable negative; the
    // eliminations carry the opposite signs. Both sides come to 3,493.125 and are rounded by their
    // absolute value, so they still cancel out.
    expect(result.recon.map(({ company, code, v }) => [company.id, code, v])).toEqual([
      ['SELLER', role('ar'), 3493.13],
      ['BUYER', role('ap'), -3493.13],
    ]);
    expect([result.T.get(role('ar')), result.T.get('4101'), consolidatedStatements(result).isBalanced]).toEqual([0, 0, true]);
  });

  test('what they have recorded differently is shown as a difference', () => {
    // At 26, the buyer has 234 dinars of cost, or 2,925 riyals, and owes 269.10 dinars, or
    // 3,363.75. The eliminations then add up to -3,493.13 + 3,363.75 + 3,037.50 - 2,925 = -16.88,
    // and the difference line takes the opposite.
    open(26);
    // The buyer lacks 9 dinars of cost, and 10.35 of what it owes.
    expect(consolidate(...PERIOD).elim.get('_icd')).toBe(16.88);
  });

  test('a bill that is cancelled after the period is still eliminated in it', () => {
    open(27);
    const eliminated = amounts(consolidate(...PERIOD).elim);
    const parent = S;
    // The bill is cancelled in the buyer's own books, so these have to be in S for that step; the
    // parent must be back before consolidating.
    setS(CONSOL.docs.get('BUYER') ?? null);
    voidBill(S.bills[0]?.id ?? '', '2027-01-15');
    setS(parent);
    expect(amounts(consolidate(...PERIOD).elim)).toEqual(eliminated);
    // In January the cancellation counts the bill as -1, which turns its usual credit to cost of
    // sales into a debit.
    expect(consolidate('2027-01-01', '2027-01-31').elim.get(role('cogs'))).toBe(3037.5);
  });

  test('a company without rates is named, one that is left out is no partner', () => {
    open(27);
    // The parent is never named, because its currency is the presentation currency and its rate is
    // 1. A company left out isn't translated at all, and contacts no longer match it, so the
    // seller's balance stays too.
    const missing = () => withoutRate(consolidate(...PERIOD)).map(({ company }) => company.id);
    expect(missing()).toEqual([]);
    setGroupCompany('BUYER', { cr: '' });
    expect(missing()).toEqual(['BUYER']);
    setGroupCompany('BUYER', { on: false });
    expect([missing(), amounts(consolidate(...PERIOD).elim)]).toEqual([[], {}]);
  });
});

describe('a subsidiary', () => {
  const open = (currency: string, settings: GroupCompany) => {
    const work = () => {
      // Capital of 500, an earlier profit of 40 and this year's 100 make 640 in money. The 999
      // lies after the period and must not appear.
      post('2025-06-01', '1102', '3101', 500);
      post('2025-12-31', '1102', '4101', 40);
      post('2026-05-01', '1102', '4101', 100);
      post('2027-01-01', '1102', '4101', 999);
    };
    const subsidiary = booksOf('SELLER', currency, 'NOBODY', work);
    openGroup(booksOf('PARENT', 'SAR', 'NOBODY'), subsidiary);
    setGroupCompany('SELLER', settings);
    return consolidate(...PERIOD);
  };

  // In the last case, 704 - 550 - 100 - 44 leaves 10 open, so the translation reserve is -10 and
  // the column adds up to zero. In the parent's own currency no rates are needed.
  test.each<[string, GroupCompany, Record<string, number>]>([
    ['SAR', {}, { 1102: 640, 3101: -500, 4101: -100, _ret: -40 }],
    ['USD', { cr: 1.1 }, { 1102: 704, 3101: -550, 4101: -110, _ret: -44 }],
    // The profit of 100 is translated at the average rate, the money at the closing rate.
    ['USD', { cr: 1.1, ar: 1 }, { 1102: 704, 3101: -550, 4101: -100, _ret: -44, _cta: -10 }],
  ])('in %s with %o', (currency, settings, column) => {
    expect(amounts(open(currency, settings).A)).toEqual(amounts(new Map(Object.entries(column))));
  });

  test('belongs to others in part', () => {
    const result = open('SAR', { own: 60 });
    // Others own 40 %: 40 of the profit of 100, and 256 of the equity of 500 + 40 + 100 = 640.
    expect([result.nciPL, result.nciEq]).toEqual([40, 256]);
    const statements = consolidatedStatements(result);
    expect(statements).toMatchObject({ profit: 100, parentProfit: 60, funding: 640, isBalanced: true });
    // The subsidiary closes its year.
    const parent = S;
    setS(CONSOL.docs.get('SELLER') ?? null);
    // Closing moves 140 from revenue to account 3103. The statements must not change: the period's
    // results are read without closing entries, and the same 140 is taken out of retained earnings
    // again.
    post('2026-12-31', '4101', '3103', 140).closes = '2026-12-31';
    setS(parent);
    expect(consolidatedStatements(consolidate(...PERIOD))).toEqual(statements);
    expect(refusal(() => setGroupCompany('SELLER', { own: 101 }))).toBe('Ownership must be between 0 and 100 %');
    expect(refusal(() => setGroupCompany('SELLER', { cr: -1 }))).toBe('The exchange rate must be above zero');
    // An emptied share counts as 100 %, so nothing belongs to others. The refused values before it
    // were not stored.
    setGroupCompany('SELLER', { own: '' });
    expect(consolidate(...PERIOD).nciPL).toBe(0);
  });
});

test('partners are recognised by VAT number or name', () => {
  openGroup(booksOf('PARENT', 'SAR', 'NOBODY'), booksOf('SELLER', 'SAR', 'NOBODY'));
  // The stored name has two spaces in a row, which the comparison reduces to one. The empty
  // English name is replaced by the one in the company list.
  Object.assign(CONSOL.docs.get('SELLER')?.settings.company ?? {}, { ar: 'شركة الأمل  الحديثة', en: '' });
  const cases: [ar: string, en: string, vat: string, found: boolean][] = [
    ['شركه الامل الحديثه ', '', '', true],
    ['شركة أخرى', '', '', false],
    ['', '', 'VAT SELLER', true],
    // The company's own name is no partner.
    ['parent', '', '', false],
  ];
  // The position serves as the contact's id, so that each result can be traced back to its case.
  S.contacts = cases.map(([ar, en, vat], at) => ({ id: String(at), kind: 'customer', code: '', ar, en, vat }));
  const found = cnIC(S, ['PARENT', 'SELLER']);
  expect(cases.map((_, at) => found.has(String(at)))).toEqual(cases.map(([, , , expected]) => expected));
});

test('an adjustment has one side; what it leaves open is shown', () => {
  openGroup(booksOf('PARENT', 'SAR', 'NOBODY'), booksOf('SELLER', 'SAR', 'NOBODY'));
  const line = { note: '', code: '3101', dr: 500, cr: 0 };
  // Refused are a line without an account, one with neither side and one with both.
  for (const wrong of [{ code: '' }, { dr: 0 }, { cr: 5 }])
    expect(refusal(() => saveAdjustment({ ...line, ...wrong }))).toBe('Choose an account and enter a debit or a credit');
  saveAdjustment(line);
  expect(amounts(consolidate(...PERIOD).elim)).toEqual({ 3101: 500, _icd: -500 });
  // With a known id the line is replaced, not added: one adjustment of 20 remains.
  saveAdjustment({ ...line, dr: 20 }, cnCfg().adj[0]?.id);
  expect(cnCfg().adj).toMatchObject([{ code: '3101', dr: 20 }]);
});

test('a few thousandths of a dinar count like any other amount', () => {
  openGroup(booksOf('PARENT', 'KWD', 'NOBODY'), booksOf('SELLER', 'KWD', 'NOBODY'));
  // Rounded to two decimals, 0.004 would be zero and the line would be refused for having no
  // amount.
  saveAdjustment({ note: '', code: '3101', dr: 0.004, cr: 0 });
  expect(amounts(consolidate(...PERIOD).elim)).toEqual({ 3101: 0.004, _icd: -0.004 });
});

test('a company that cannot be loaded is asked for again after a pause, not at every drawing', async () => {
  vi.useFakeTimers();
  openGroup(booksOf('PARENT', 'SAR', 'NOBODY'), booksOf('SELLER', 'SAR', 'NOBODY'));
  CONSOL.docs.clear();
  const fetch = vi.fn(async () => {
    throw new Error('offline');
  });
  setEdition({ storage: { fetch, look: () => null } } as unknown as Edition);
  const draw = async () => {
    // loadMissing returns before the load has ended. Advancing the timers by zero lets the failed
    // fetch settle, so that the error and the time of the next try are set.
    loadMissing();
    await vi.advanceTimersByTimeAsync(0);
  };
  await draw();
  await draw();
  expect([fetch.mock.calls.length, CONSOL.err]).toEqual([1, 'offline']);
  // The clock is moved by exactly the length of the pause, after which loading is allowed again.
  setClock(
    (
      (now) => () =>
        now + 15_000
    )(nowMs()),
  );
  await draw();
  expect(fetch).toHaveBeenCalledTimes(2);
  // Reloading by hand ignores the pause that the second failure has started, and calls fetch
  // before it returns.
  reloadGroup();
  expect(fetch).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});
