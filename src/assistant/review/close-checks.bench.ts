import { setS } from '../../kernel/state.ts';
import { addDays } from '../../ledger/dates.ts';
import type { Bill, CompanyData } from '../../ledger/records.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { reading } from '../../reports/testing.ts';
import { closeFindings } from './close-checks.ts';

const BILLS = 30_000;
const BANK_LINES = 20_000;

/** Bank lines of half a year that were entered as revenue. */
function addBankLines({ vouchers, entries, bankLines, bankStmts }: CompanyData): void {
  const side = { dr: 0, cr: 0, proj: '', cc: '', ct: '', note: '' };
  bankStmts.push({ id: 'st', acc: '1102', at: '', by: '', name: '', n: BANK_LINES, from: '', to: '' });
  for (let n = 0; n < BANK_LINES; n++) {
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

/** The review before closing, in the books of a large company that buys from four suppliers. */
export default async function closeReview(): Promise<Record<string, number>> {
  const books = bigCompany();
  const days = books.sales.map(({ date }) => date);
  books.bills = Array.from({ length: BILLS }, (_, n): Bill => {
    const line = { desc: '', qty: 1, price: 100 + (n % 977), tax: 'S', acc: n % 2 ? '5202' : '5203' };
    const date = days[Math.floor(n / 3)] as string;
    return {
      id: `b${n}`,
      no: `BILL-${n}`,
      status: 'approved',
      created: '',
      ct: `c${501 + (n % 4)}`,
      date,
      supRef: `R${n}`,
      lines: [line],
    };
  });
  setS(books);
  const review = (): Promise<number> => reading(() => closeFindings('2026-06'));
  const closeReview = await review();
  addBankLines(books);
  return { closeReview, closeReviewBank: await review() };
}
