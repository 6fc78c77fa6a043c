/*
 * Measures the review before closing on three sets of books: a large company with many bills, the
 * same company with thousands of bank receipts added, and a buyer whose card payments name
 * suppliers with unpaid bills. The records are generated by formula from a running number, without
 * chance, so that repeated runs work on the same data. closeReview puts each set in place with
 * setS or extends it, and returns one reading for each.
 */
import { setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { addDays } from '../../ledger/dates.ts';
import type { Bill, CompanyData } from '../../ledger/records.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { reading } from '../../reports/testing.ts';
import { closeFindings } from './close-checks.ts';

const BILLS = 30_000;
const BANK_LINES = 20_000;
const UNPAID_BILLS = 200;
const PAYMENTS = 1500;
const SUPPLIERS = 100;

const side = { dr: 0, cr: 0, proj: '', cc: '', ct: '', note: '' };

/**
 * Prices run from 100 to 1076 and then start again, so bills 0 and 977 cost the same. Odd and even
 * numbers alternate between two expense accounts.
 */
function newBill(n: number, ct: string, date: string): Bill {
  const line = { desc: '', qty: 1, price: 100 + (n % 977), tax: 'S', acc: n % 2 ? '5202' : '5203' };
  return { id: `b${n}`, no: `BILL-${n}`, status: 'approved', created: '', ct, date, supRef: `R${n}`, lines: [line] };
}

/** Bank lines of half a year that were entered as revenue. */
function addBankLines({ vouchers, entries, bankLines, bankStmts }: CompanyData): void {
  bankStmts.push({ id: 'st', acc: '1102', at: '', by: '', name: '', n: BANK_LINES, from: '', to: '' });
  for (let n = 0; n < BANK_LINES; n++) {
    // One id serves the voucher, its entry and the bank line, and the links between the three
    // (src, je, bankLine, how) are all built from it.
    const [id, no, amt] = [`bank${n}`, `RV-${n}`, 100 + (n % 977)];
    const date = addDays('2026-01-01', Math.floor((n / BANK_LINES) * 180));
    const lines = [
      { ...side, acc: '1102', dr: amt },
      { ...side, acc: '4101', cr: amt },
    ];
    const src = { t: 'voucher', id };
    entries.push({ id, no, date, memo: '', ref: '', status: 'posted', lines, src, at: '' });
    const receipt = { kind: 'rcpt', status: 'posted', method: '1102', counterAcc: '4101', bankLine: id } as const;
    vouchers.push({ ...receipt, id, no, date, created: '', amount: amt, je: id });
    const how = { t: 'voucher', id, no, je: id } as const;
    bankLines.push({
      id,
      st: 'st',
      acc: '1102',
      status: 'done',
      h: id,
      date,
      desc: `TRF PAYER ${n}`,
      ref: '',
      amt,
      how,
      sug: null,
    });
  }
}

/** A company that enters purchases as costs when it pays them, and has unpaid bills of the same suppliers. */
function buyer(): CompanyData {
  const books = emptyCompany();
  const { contacts, vouchers, entries, bills } = books;
  // The remainder makes the numbers go round: 1500 payments give each of the 100 suppliers 15, and
  // 200 bills give each of them two.
  const supplier = (n: number): string => `Haddad${100 + (n % SUPPLIERS)}`;
  for (let n = 0; n < SUPPLIERS; n++)
    contacts.push({
      id: supplier(n),
      kind: 'supplier',
      code: `S-${n}`,
      ar: `مؤسسة التوريد ${n}`,
      en: `Supplies ${n} Trading Est`,
    });
  for (let n = 0; n < PAYMENTS; n++) {
    const [id, no, amount] = [`cost${n}`, `PV-${n}`, 10 + (n % 89)];
    // Covers 90 days from 1 May, so 500 of the 1500 payments fall in June, the month under review.
    const date = addDays('2026-05-01', Math.floor((n / PAYMENTS) * 90));
    const lines = [
      { ...side, acc: '5202', dr: amount },
      { ...side, acc: '1102', cr: amount },
    ];
    // The memo contains the supplier's id, not the name under which the contact is listed.
    const memo = `POS PURCHASE ${supplier(n)} RIYADH`;
    entries.push({ id, no, date, memo, ref: '', status: 'posted', lines, src: { t: 'voucher', id }, at: '' });
    const payment = { kind: 'pay', status: 'posted', method: '1102', counterAcc: '5202' } as const;
    vouchers.push({ ...payment, id, no, date, created: '', amount, memo, je: id });
  }
  // No payment refers to these bills, and n % 30 keeps all their dates within June.
  for (let n = 0; n < UNPAID_BILLS; n++) bills.push(newBill(n, supplier(n), addDays('2026-06-01', n % 30)));
  return books;
}

/** The review before closing, in the books of a large company that buys from four suppliers. */
export default async function closeReview(): Promise<Record<string, number>> {
  const books = bigCompany();
  const days = books.sales.map(({ date }) => date);
  // Replaces the company's own bills. Three bills in a row share the date of one sale, so the last
  // index is 9999 and the books need at least 10,000 sales.
  books.bills = Array.from({ length: BILLS }, (_, n) => newBill(n, `c${501 + (n % 4)}`, days[Math.floor(n / 3)] as string));
  setS(books);
  const review = (): Promise<number> => reading(() => closeFindings('2026-06'));
  const closeReview = await review();
  // Changes the books in place, so the first reading has to be finished before this.
  addBankLines(books);
  const closeReviewBank = await review();
  setS(buyer());
  return { closeReview, closeReviewBank, closeReviewPurchases: await review() };
}
