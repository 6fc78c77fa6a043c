/*
 * Works out from documents, stock, the asset register and VAT what the ledger accounts should
 * hold, and returns each gap that doesn't round to zero under a name. Only the checks of customers
 * and suppliers stop at the given day; the others take the books as a whole. Everything is read
 * from the shared state `S`, and nothing here assigns to it.
 */
import { S } from '../../kernel/state.ts';
import { accumDep } from '../assets/assets.ts';
import { balMap, contactBal, eachLine, invGL, signed } from '../balances/balances.ts';
import { billBalAsOf, reversedOn, saleBalAsOf, settledAsOf } from '../balances/past-balances.ts';
import { billBalance } from '../documents/bills.ts';
import { saleBalance } from '../documents/sales.ts';
import { bill, entry, role, sale } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { isManual } from '../posting/collections.ts';
import { lineCalc } from '../posting/lines.ts';
import { isInForce, usedBy } from '../posting/on-account.ts';
import { inTransit } from '../stock/awaited-goods.ts';
import { stockMap } from '../stock/stock.ts';
import { vatReturn } from '../vat/vat.ts';
import { vatEntries } from '../vat/vat-entries.ts';

/** For tests: compares the accounts with the documents, as an accountant does at the end of a month. */

/** The balance of a party's account less its open documents and unallocated payments, at the end of a day. */
function partyDifference(id: string, kind: 'rcpt' | 'pay', asOf: string): number {
  const settled = settledAsOf(asOf);
  const open =
    kind === 'rcpt'
      ? sum(S.sales, (d) => (d.ct === id ? saleBalAsOf(d, asOf, settled) : 0))
      : sum(S.bills, (d) => (d.ct === id ? billBalAsOf(d, asOf, settled) : 0));
  // The `id` here is that of a document and hides the party's. A void document still counts until
  // the day of its reversal: one reversed on 3 August is there on 31 July. Without a reversal
  // date, '' sorts before any day, so it counts as cancelled throughout.
  const isThere = (id: string): boolean => {
    const d = kind === 'rcpt' ? sale(id) : bill(id);
    const cancelled = d?.status === 'void' && (reversedOn(d.je) ?? '') <= asOf;
    return !!d && d.date <= asOf && !cancelled;
  };
  // What is allocated to a document that isn't there yet stays unallocated: of 100, with 60 for a
  // July invoice and 40 for an August one, 40 is left on 31 July.
  const unallocated = S.vouchers
    .filter((voucher) => voucher.ct === id && voucher.date <= asOf)
    .filter((voucher) => voucher.status === 'posted' || (reversedOn(voucher.je) ?? '') > asOf)
    .map(
      (voucher) => voucher.amount + (voucher.fxAdj ?? 0) - sum(voucher.alloc ?? [], (part) => (isThere(part.doc) ? part.amt : 0)),
    );
  // Revaluations and other manual entries.
  const account = role(kind === 'rcpt' ? 'ar' : 'ap');
  let manual = 0;
  eachLine(
    ({ acc, dr, cr }, posted) => {
      // A reversal is judged by the entry that it reverses, so that both count as manual or
      // neither does.
      if (acc === account && isManual(entry(posted.reversalOf) ?? posted)) manual += kind === 'rcpt' ? dr - cr : cr - dr;
    },
    { ct: id, to: asOf },
  );
  const used = sum(S.offsets, (offset) =>
    offset.ct === id && isInForce(offset, asOf) && isThere(offset.doc) ? usedBy(offset) : 0,
  );
  // An invoice of 1,000 and a receipt of 100, of which 60 is allocated, give 900 - 940 + 40 = 0.
  return sum([contactBal(id, { to: asOf }), -open, -used, -manual, ...unallocated]);
}

/** The expected balance of the accounts for fixed assets, from the register. Leaves out assets without an entry. */
const registered = (): number =>
  sum(S.assets, (asset) => {
    if (asset.status === 'cancelled') return 0;
    // With a cost of 1,000, `accumDep` of 500 and `openAccum` of 200, an opening asset is expected
    // at 500, and one with funding 'none' at 0 - 300 = -300.
    const posted = accumDep(asset) - (asset.funding === 'opening' ? 0 : asset.openAccum);
    const inBooks = asset.funding === 'none' ? 0 : asset.cost;
    return asset.status === 'disposed' ? inBooks - asset.cost : inBooks - posted;
  });

/**
 * A set, as categories may share an account, whose balance would otherwise be added twice.
 */
const assetAccounts = (): Set<string> => {
  const categories = S.assetCats.flatMap((category) => [category.assetAcc, category.accAcc]);
  const own = S.accounts.filter((account) => account.fa || account.converted).map((account) => account.code);
  return new Set([...categories, ...own]);
};

/**
 * Days compare as text, so this one sorts after any day up to 2199.
 */
const AFTER_ALL = '2999-12-31';

/** Whether the open balances of documents, which follow each change, are those of a count from scratch. */
function openDifference(): number {
  const counted = settledAsOf(AFTER_ALL);
  // Absolute values keep a gap of 5 on one document from hiding one of -5 on another.
  return sum(
    [
      ...S.sales.map((d) => saleBalance(d) - saleBalAsOf(d, AFTER_ALL, counted)),
      ...S.bills.map((d) => billBalance(d) - billBalAsOf(d, AFTER_ALL, counted)),
    ],
    Math.abs,
  );
}

/** Differences between accounts and documents, by name. Empty when everything agrees. */
export function reconcile(asOf: string): Record<string, number> {
  const map = balMap();
  const of = (code: string): number => signed(code, map.get(code));
  const own = (code: string): boolean => !!S.accounts.find((account) => account.code === code)?.postable;
  const received = sum(S.stockDocs, (d) => (d.kind === 'grn' && d.status === 'posted' && !d.adjAcc ? d.total : 0));
  const billed = sum(
    S.bills.filter((d) => d.status === 'approved').flatMap((d) => d.lines),
    (line) => (line.acc === role('grni') ? lineCalc(line).net : 0),
  );
  // Price entries make up for bills that differ from receipts: 1,000 received, 1,050 billed and 50
  // credited here leave 0 expected on the account.
  const allocated = sum(
    S.entries.filter(({ src, reversedBy }) => src?.t === 'price' && !reversedBy).flatMap(({ lines }) => lines),
    ({ acc, dr, cr }) => (acc === role('grni') ? cr - dr : 0),
  );
  // For VAT, a net return of 100 with 30 paid must leave 70 owed across the three tax accounts.
  const found = {
    'debits and credits': sum(
      [...map].filter(([code]) => own(code)),
      ([, { dr, cr }]) => dr - cr,
    ),
    customers: sum(S.contacts, ({ id, kind }) => kind === 'customer' && Math.abs(partyDifference(id, 'rcpt', asOf))),
    suppliers: sum(S.contacts, ({ id, kind }) => kind === 'supplier' && Math.abs(partyDifference(id, 'pay', asOf))),
    'open documents': openDifference(),
    stock: sum([...stockMap().values()], (stock) => stock.value) - invGL() + inTransit(AFTER_ALL),
    'received, not billed': of(role('grni')) - received + billed - allocated,
    assets: sum([...assetAccounts()].filter(own), of) - registered(),
    VAT: sum([
      vatReturn('1900-01-01', AFTER_ALL).net,
      ...vatEntries().map(({ paid }) => -paid),
      of(role('vat_in')) - of(role('vat_out')) - of(role('vat_pay')),
    ]),
  };
  // Rounding only decides what is kept; the differences themselves are returned unrounded.
  return Object.fromEntries(Object.entries(found).filter(([, difference]) => r2(difference) !== 0));
}
