/*
 * Makes random operations on the books that are open in S. Two functions each draw one operation
 * from a list and hand it back without running it. Its arguments are drawn from the same random
 * source when it runs, and the records it works on are looked up in S at that moment. A sequence
 * can therefore be repeated only with the same seed, the same starting books and the same order of
 * calls. Where no record fits, the id 'none' is passed, and an operation may throw when the books
 * refuse it.
 */
import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { faConvertCat } from '../assets/asset-category.ts';
import { addAsset, deleteAsset, updateAsset } from '../assets/assets.ts';
import { cancelLastDep, nextDepPeriod, runDepreciation } from '../assets/depreciation.ts';
import { disposeAsset } from '../assets/disposal.ts';
import { ensureAllEmpAccounts, ensureEmpAccounts } from '../chart.ts';
import { addDays } from '../dates.ts';
import { applyInOrder, openDocuments } from '../documents/allocation.ts';
import { approveBill, deleteBill, saveBill, voidBill } from '../documents/bills.ts';
import { bookedPrice, fxEnsureAcc, revalueBalances } from '../documents/exchange.ts';
import { creditsOf, setAgainst, spread, takeBack } from '../documents/offsets.ts';
import { deleteSale, issueSale, newCreditNoteFrom, saveSale } from '../documents/sales.ts';
import { cancelVoucher, editVoucher, postVoucher, type VoucherInput } from '../documents/vouchers.ts';
import { openBooks, role } from '../lookups.ts';
import { nextCode } from '../numbers.ts';
import { cancelPayroll, deletePayroll, postPayroll, preparePayroll } from '../payroll/payroll.ts';
import { DUES } from '../posting/dues.ts';
import { deleteDraft, postDraft, reverseEntry, saveJournalDraft } from '../posting/posting.ts';
import type { CompanyData, JournalLine, StockKind } from '../records.ts';
import { isNamed } from '../rules/references.ts';
import { assignGoods, movedBefore, ownersOf, undelivered, undeliveredInvoices, unreceived } from '../stock/awaited-goods.ts';
import { returnable } from '../stock/returned-goods.ts';
import { cancelStockDoc, postStockDoc } from '../stock/stock.ts';
import { settleVat } from '../vat/vat.ts';
import { openCompany } from './testing.ts';

/** Opens a company in which everything can happen. */
export function openBusyCompany(change: (d: CompanyData) => void = () => {}): void {
  // Employees get their accounts before the caller's change runs, so a change that adds employees
  // has to see to their accounts itself.
  openCompany((d) => {
    // Categories on one pair of accounts can be moved; the others give each asset its own.
    Object.assign(d.assetCats[0] ?? {}, { perAsset: false });
    const pay = { basic: 4000, housing: 1000, nat: 'SA' };
    d.employees.push(
      { id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', ...pay },
      { id: 'e2', code: 'E-002', ar: 'علي', en: 'Ali', ...pay, dept: 'project', proj: 'P1' },
    );
    ensureAllEmpAccounts(d);
    change(d);
  });
  // Takes no company as an argument, so it has to wait until one has been opened.
  fxEnsureAcc();
}

/** The accounts on which documents and entries without one of their own are posted. */
const COUNTER_ACCOUNTS = ['1101', '1102', '5202', '5210', '4101', '2104'];

/** Everything a user can do to the books, with arguments that are often wrong. */
export function anything(random: () => number, accounts = COUNTER_ACCOUNTS): () => unknown {
  // Gives 0 to n - 1. On an empty list pick therefore returns undefined in spite of its type,
  // which is why its results are read with ?. where a list can be empty.
  const upTo = (n: number): number => Math.floor(random() * n);
  const pick = <T>(list: readonly T[]): T => list[upTo(list.length)] as T;
  const rarely = (): boolean => random() < 0.05;
  // Calls make anew for each element, so the one to three lines differ. In one case of twenty the
  // list is empty, which tries documents without lines.
  const some = <T>(make: () => T): T[] => Array.from({ length: rarely() ? 0 : 1 + upTo(3) }, make);
  /** Mostly a record in the right state. */
  const id = (list: readonly { id: string; status?: string }[], status?: string): string =>
    pick(rarely() ? list : list.filter((record) => !status || record.status === status))?.id ?? 'none';
  // Runs from 2026-01-01 to 2026-07-09, since upTo gives at most 189. Dates are drawn
  // independently, so a later operation often lies before an earlier one.
  const date = (): string => addDays('2026-01-01', upTo(190));
  // From 0 to 999.99 in steps of 0.01; zero can come up too.
  const money = (): number => upTo(100_000) / 100;
  const account = (): string => (rarely() ? pick(['52', '']) : pick(accounts));
  // A quantity of 0.333 and a discount of 12.5 give amounts that do not end on a hundredth: 0.333
  // at 10.01 is 3.33333. This puts the rounding of lines and totals to the test.
  const line = () => ({
    desc: 'x',
    qty: rarely() ? 0 : pick([1, 2, 3, 0.333]),
    price: money(),
    disc: pick([0, 0, 12.5]),
    tax: pick(['S', 'S', 'S', 'Z']),
    proj: pick(['', 'P1']),
  });
  // The later keys win, so this tax replaces the one from line() and adds the two import codes.
  // When the draw fails, false is spread, which adds no keys at all.
  const billLine = () => ({
    ...line(),
    tax: pick(['S', 'S', 'S', 'Z', 'RC', 'IM']),
    acc: account(),
    ...(random() < 0.3 && { asset: true, assetCat: pick(['EQP', 'VEH']), life: 3 }),
  });
  // 1.5 pieces at 7.77 come to 11.655, half a hundredth that has to be rounded, and a cost of 0
  // brings in goods without value.
  const stockLine = () => ({
    item: pick(['PIPE', 'BOLT']),
    qty: rarely() ? -2 : pick([5, 10, 3, 1.5]),
    cost: pick([3, 7.77, 0]),
  });
  const journalLine = (): JournalLine => ({ acc: account(), dr: 0, cr: 0, proj: '', cc: '', ct: '', note: '' });
  // A voucher has either a contact or lines of its own: in seven cases of ten a customer or
  // supplier that suits its kind, otherwise amounts on accounts.
  const voucher = (): VoucherInput => {
    const kind = pick(['rcpt', 'pay'] as const);
    const ct = random() < 0.7 ? (kind === 'rcpt' ? 'cust' : 'sup') : '';
    const amount = money();
    const open = openDocuments(ct, kind).slice(0, upTo(3));
    const inOrder = [...applyInOrder(open, amount, '')].map(([doc, amt]) => ({ doc, amt }));
    // Half of the vouchers spread their amount over the open documents in order. The others give
    // each document a random sum of up to about 250, which can exceed what is open or what is
    // paid.
    const alloc = random() < 0.5 ? inOrder : open.map(({ document }) => ({ doc: document.id, amt: money() / 4 }));
    const lines = ct ? undefined : some(() => ({ acc: account(), amt: money() }));
    return {
      kind,
      ct,
      date: date(),
      method: rarely() ? '5202' : pick(['1101', '1102']),
      amount,
      alloc,
      lines,
      counterAcc: account(),
      fee: pick([0, 5]),
      ...(rarely() && { fxAdj: pick([2.5, -2.5]) }),
    };
  };
  /** A payment for a payroll or a VAT settlement, together with something else. */
  const duePayment = (): VoucherInput => {
    // The drawn word serves twice: it finds the account in DUES, and it is the name of the voucher
    // field that holds the id. Only vatFor points to a VAT return; the other two point to a
    // payroll.
    const due = pick(['payroll', 'gosiFor', 'vatFor'] as const);
    const amt = pick([money(), 5000, 10_000]);
    return {
      kind: 'pay',
      date: date(),
      method: '1102',
      amount: 0,
      lines: [{ acc: DUES[due].account('', openBooks), amt }, ...(random() < 0.2 ? [{ acc: '5210', amt: 5 }] : [])],
      [due]: id(due === 'vatFor' ? S.vatReturns : S.payrolls, 'posted'),
    };
  };
  /** The bill for a goods receipt, at its value. */
  const receiptBill = () => {
    // The status is not looked at, so a cancelled receipt can be picked as well. With none left to
    // bill, the bill is saved without a receipt and at price 0.
    const receipt = pick(S.stockDocs.filter(({ kind, billed }) => kind === 'grn' && !billed));
    const billed = { desc: 'x', qty: 1, price: receipt?.total ?? 0, tax: 'S', acc: role('grni') };
    return saveBill({ ct: 'sup', date: date(), grn: receipt?.id, lines: [billed] });
  };
  /** Goods that are invoiced or billed first, and move later. */
  const invoiceGoods = () =>
    issueSale(
      saveSale({ ct: 'cust', date: date(), lines: some(() => ({ ...line(), item: pick(['PIPE', 'BOLT']), tax: 'S', acc: '' })) })
        .id,
    );
  const billGoods = () => {
    // Draws the account once for the whole bill, so its lines all go to stock or all to goods
    // received.
    const acc = pick(['inventory', 'grni']);
    return approveBill(saveBill({ ct: 'sup', date: date(), lines: some(() => ({ ...line(), acc: role(acc) })) }).id);
  };
  const deliverGoods = () => {
    const invoice = pick(undeliveredInvoices());
    // Two times in three a line delivers all that is awaited, otherwise half: of 3 pieces 1.5 go,
    // and the rest stays open for a later delivery. Without such an invoice the document has no
    // lines.
    const lines = invoice ? undelivered(invoice).map(({ item, qty }) => ({ item, qty: pick([qty, qty, qty / 2]) })) : [];
    return postStockDoc({ kind: 'dn', date: date(), wh: 'WH-01', ct: 'cust', invoiced: invoice?.id, lines });
  };
  const bringBack = () => {
    const note = pick(S.sales.filter((sale) => returnable(sale).length));
    const lines = note && returnable(note);
    return postStockDoc({ kind: 'adj', date: date(), wh: pick(['WH-01', 'WH-02']), creditNote: note?.id, lines: lines ?? [] });
  };
  const receiveGoods = () => {
    const billed = pick(S.bills.filter((bill) => unreceived(bill)));
    // Seven pieces arrive, so the divisor decides how much of the bill they cover. With 70
    // awaited, 7 gives a cost of 10 and covers it all, 14 gives 5 and covers 35, and 8 gives 8.75
    // and covers 61.25.
    const cost = billed ? unreceived(billed) / pick([7, 7, 14, 8]) : 0;
    return postStockDoc({
      kind: 'grn',
      date: date(),
      wh: 'WH-01',
      ct: 'sup',
      billed: billed?.id,
      lines: [{ item: 'PIPE', qty: 7, cost }],
    });
  };
  const assignAny = () => {
    // If no document has a possible owner, nothing is done and undefined comes back, which a
    // caller cannot tell from success.
    const moved = pick(S.stockDocs.filter((document) => ownersOf(document).length));
    return moved && assignGoods(moved.id, pick(ownersOf(moved)).id);
  };
  /** An invoice or a bill takes over what had moved before. */
  const takeMoved = () => {
    const owner = pick([...S.sales, ...S.bills].filter((document) => movedBefore(document).length));
    // One group of documents is assigned as a whole. Without atomic, a refusal at the second
    // document would leave the first one assigned, while a refused operation must leave the books
    // as they were.
    return owner && atomic(() => pick(movedBefore(owner)).forEach(({ id }) => void assignGoods(id, owner.id)));
  };
  const settings = () => {
    // Writes straight into the settings, so later documents meet another VAT rate, exchange rate
    // or lock date than earlier ones. Three times in four there is no lock date, or too much would
    // be refused.
    const { taxes } = S.settings;
    S.settings.lockDate = pick(['', '', '', '2026-01-31']);
    const past = [{ date: '2026-02-01', rate: 3.9 }];
    S.settings.fx = { at: '2026-05-01', list: [{ code: 'USD', ar: '', en: '', rate: pick([3.7, 3.75, 4.1]), on: true, past }] };
    Object.assign(taxes.find((tax) => tax.code === 'S') ?? {}, { rate: pick([15, 5, 10]) });
  };
  // Each element has the same chance, so an operation that is listed twice comes up twice as
  // often. Building the list runs none of them.
  return pick<() => unknown>([
    () =>
      saveSale({ ct: rarely() ? '' : 'cust', date: date(), lines: some(() => ({ ...line(), acc: pick(['', '4101', '4104']) })) }),
    () =>
      saveSale({
        ct: 'cust',
        date: date(),
        lines: some(line).map((one) => ({ ...one, acc: '4101' })),
        dn: id(
          S.stockDocs.filter(({ kind }) => kind === 'dn'),
          'posted',
        ),
      }),
    () => saveSale({ ...newCreditNoteFrom(id(S.sales, 'issued')), date: date() }),
    () => issueSale(id(S.sales, 'draft')),
    () => issueSale(id(S.sales, 'draft')),
    () => deleteSale(id(S.sales)),
    () => {
      // The same lines are kept twice: in dollars under fc, and with converted prices as the lines
      // that are booked. Both use 3.75, whatever rate the settings hold by then.
      const lines = some(() => ({ ...line(), acc: '4101' }));
      const booked = lines.map((one) => ({ ...one, price: bookedPrice(one.price, 3.75) }));
      const foreign = { date: date(), lines: booked, fc: { cur: 'USD', rate: 3.75, lines } };
      return random() < 0.5 ? saveSale({ ...foreign, ct: 'cust' }) : saveBill({ ...foreign, ct: 'sup' });
    },
    () => saveBill({ ct: 'sup', date: date(), grn: random() < 0.3 ? id(S.stockDocs) : '', lines: some(billLine) }),
    receiptBill,
    () => approveBill(id(S.bills, 'draft')),
    () => approveBill(id(S.bills, 'draft')),
    () => voidBill(id(S.bills, 'approved'), pick([undefined, date()])),
    () => deleteBill(id(S.bills)),
    () => postVoucher(voucher()),
    () => postVoucher(voucher()),
    () => postVoucher(duePayment()),
    () => postVoucher(duePayment()),
    () => editVoucher(id(S.vouchers, 'posted'), voucher()),
    () => cancelVoucher(id(S.vouchers, 'posted')),
    () => {
      const kind = pick(['rcpt', 'pay'] as const);
      const ct = kind === 'rcpt' ? 'cust' : 'sup';
      // Each credit is cut to a random sum but never raised above what it holds, so credits are
      // also used in part.
      const credits = creditsOf(ct).map((credit) => ({ ...credit, amount: Math.min(credit.amount, money()) }));
      return setAgainst(ct, spread(credits, openDocuments(ct, kind).slice(0, 2)));
    },
    () => takeBack(id(S.offsets)),
    () => revalueBalances(date(), { USD: pick([3.7, 3.8]) }),
    () => postStockDoc({ kind: 'grn', date: date(), wh: pick(['WH-01', 'WH-02']), ct: 'sup', lines: some(stockLine) }),
    () =>
      postStockDoc({
        kind: pick<StockKind>(['dn', 'trn', 'adj']),
        date: date(),
        wh: 'WH-01',
        wh2: 'WH-02',
        ct: 'cust',
        lines: some(stockLine),
      }),
    () => cancelStockDoc(id(S.stockDocs, 'posted'), pick([undefined, date()])),
    invoiceGoods,
    billGoods,
    deliverGoods,
    bringBack,
    receiveGoods,
    assignAny,
    takeMoved,
    () =>
      addAsset({
        ar: 'أصل',
        en: '',
        cat: pick(['EQP', 'VEH', 'FUR']),
        date: date(),
        cost: money(),
        life: rarely() ? 0 : pick([3, 12]),
        depMethod: pick(['sl', 'ddb']),
        method: rarely() ? '5202' : '1102',
        withVat: random() < 0.5,
        funding: pick(['cash', 'opening', 'none']),
        openAccum: pick([0, 0, 50]),
        depStart: pick(['', '2026-02']),
      }),
    () => updateAsset(id(S.assets), { ar: 'جديد', en: 'New', life: 5 }),
    () => deleteAsset(id(S.assets)),
    () => runDepreciation(nextDepPeriod()),
    () => cancelLastDep(),
    () =>
      disposeAsset(id(S.assets, 'active'), {
        date: date(),
        proceeds: money(),
        method: rarely() ? '5202' : '1102',
        withVat: random() < 0.5,
      }),
    () => faConvertCat(pick(['EQP', 'VEH', 'FUR']), date()),
    () => preparePayroll(pick(['2026-01', '2026-02', '2026-03'])),
    () => postPayroll(id(S.payrolls, 'draft')),
    () => cancelPayroll(id(S.payrolls, 'posted')),
    () => deletePayroll(id(S.payrolls)),
    () => {
      // Both sides carry the same amount, except that in one case of twenty the credit is drawn
      // anew and the draft hardly ever balances.
      const amount = money();
      return saveJournalDraft({
        date: date(),
        lines: [
          { ...journalLine(), dr: amount },
          { ...journalLine(), cr: rarely() ? money() : amount },
        ],
      });
    },
    () => postDraft(id(S.entries, 'draft')),
    () => deleteDraft(id(S.entries, 'draft')),
    () => reverseEntry(id(S.entries.filter((entry) => !entry.src || entry.src.t === 'manual')), pick([undefined, date()])),
    () => settleVat(pick(['2026-01-01', '2026-04-01']), pick(['2026-03-31', '2026-06-30'])),
    settings,
  ]);
}

/** Creates, changes and deletes master records, as their forms do, and uses them at once. */
export function masterData(random: () => number): () => unknown {
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
  const date = '2026-03-01';
  // The next code is worked out from the list as it stands, so this has to be called before the
  // new record is pushed.
  const added = (list: readonly { code?: string }[], prefix: string) => ({
    id: uid(),
    code: nextCode(list, prefix),
    ar: 'مضاف',
    en: 'Added',
  });
  // Returns the id, so that the new customer can be invoiced within the same operation.
  const customer = (): string => {
    S.contacts.push({ ...added(S.contacts, 'C-'), kind: 'customer' });
    return S.contacts.at(-1)?.id ?? '';
  };
  return pick<() => unknown>([
    customer,
    () => issueSale(saveSale({ ct: customer(), date, lines: [{ desc: 'x', qty: 1, price: 10, tax: 'S', acc: '4101' }] }).id),
    () => S.items.push({ ...added(S.items, 'ITM-'), type: 'stock' }),
    () => postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: pick(S.items).id, qty: 2, cost: 3 }] }),
    () => {
      // The object that was pushed is also the one handed on for its accounts; a copy would part
      // the two.
      const employee = { ...added(S.employees, 'E-'), basic: 3000, housing: 500, nat: 'SA' };
      S.employees.push(employee);
      ensureEmpAccounts(S, employee);
    },
    () => Object.assign(keep(pick(S.contacts)), { [pick(['phone', 'email'])]: String(random()) }),
    () => {
      const list = pick(['contacts', 'items'] as const);
      // Looks only at the end of the list and removes only a record that was added here and that
      // nothing names. Records the company started with stay.
      const last = S[list].at(-1);
      if (last?.en === 'Added' && !isNamed(list, last.id)) S[list].pop();
    },
  ]);
}
