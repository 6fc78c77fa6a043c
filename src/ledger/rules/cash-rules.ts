import { type AnyRecord, addSum, type ListName } from '../books.ts';
import { addBookRule } from './book-rules.ts';

/**
 * A cash or bank account stays one once it has receipts, payments or a bank statement. Otherwise reports would leave out
 * its money, and bills and manual entries could be posted to it.
 */

/** The fields that hold the code of a cash or bank account. Later modules add theirs. */
export const CASH_IN: [list: ListName, field: string][] = [
  ['vouchers', 'method'],
  ['assets', 'method'],
  ['assets', 'dispMethod'],
];

function codesIn(list: string): ((record: AnyRecord) => string[]) | undefined {
  const fields = CASH_IN.flatMap(([name, field]) => (name === list ? [field] : []));
  return fields.length ? (record) => fields.map((field) => String(record[field] ?? '')).filter(Boolean) : undefined;
}

addSum('cash uses', (list) => {
  const read = codesIn(list);
  return read && ((record) => read(record).map((code) => [code, 1]));
});

export const CASH_STAYS = [
  'على هذا الحساب سندات أو كشف بنكي، فيبقى حساب نقدية/بنك',
  'This account has receipts, payments or a bank statement, so it stays a cash/bank account',
] as const;

addBookRule('cash account', {
  touches: (list) => (list === 'accounts' ? ({ code }) => [String(code)] : codesIn(list)),
  check(code, books) {
    const account = books.find('accounts', code);
    const [ar, en] = CASH_STAYS;
    return account && !account.cash && books.sum('cash uses', code) ? { ar, en } : undefined;
  },
});
