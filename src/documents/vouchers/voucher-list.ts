/*
 * Builds the list screen for one kind of voucher, receipts or payments, from the vouchers in the
 * shared state. The kind decides the search key, the headings and the button texts, and that one
 * key goes to both the search box and the filter. The rows left by the filter feed the table and
 * its total alike, so the total follows the search.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { acc, accLabel, contact } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import type { Voucher } from '../../ledger/records.ts';
import { D, M, pill } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { addFirst, tbl } from '../../shell/tables/tables.ts';
import { newButton, newestFirst } from '../document-list.ts';
import { isReceipt, vMulti, vPayee } from './voucher-names.ts';

/** The lists of receipts and of payments. */

const isFound = (key: string, voucher: Voucher): boolean =>
  match(
    key,
    voucher.no,
    voucher.memo,
    voucher.payee,
    nm(contact(voucher.ct)),
    voucher.counterAcc && accLabel(voucher.counterAcc),
    ...(voucher.lines ?? []).map((line) => `${accLabel(line.acc)} ${line.memo ?? ''}`),
  );

const numberCell = (voucher: Voucher): Html => html`
  <span class="num code">${voucher.no}</span>
  ${voucher.edited && html`<span class="s">${L('معدّل', 'Edited')}</span>`}
`;

/**
 * Only a payee that is a contact is set in bold; a typed payee or an account name stays plain.
 * vMulti is true only from two lines up, so the fallback of 0 is never counted on screen.
 */
const payeeCell = (voucher: Voucher): Html => html`
  ${voucher.ct ? html`<b>${vPayee(voucher)}</b>` : vPayee(voucher)}
  ${vMulti(voucher) && html`<span class="s">${counted(voucher.lines?.length ?? 0, ['بند واحد', 'بندان', '# بنود', '# بنداً'], ['1 line', '# lines'])}</span>`}
`;

export function voucherList(kind: Voucher['kind']): ViewResult {
  const receipt = isReceipt(kind);
  const key = receipt ? 'receipts' : 'payments';
  const vouchers = newestFirst(S.vouchers.filter((voucher) => voucher.kind === kind && isFound(key, voucher)));
  // Only posted vouchers count, though the others stay in the list: posted ones of 100 and 50 and
  // one of 30 in another status give three rows and a total of 150.
  const total = sum(vouchers, (voucher) => (voucher.status === 'posted' ? voucher.amount : 0));
  // The foot has six entries for seven columns: the label comes fifth, under Via, and the total
  // sixth, under Amount. A column added before Amount needs one more empty entry there.
  const table = tbl(
    [
      { h: L('الرقم', 'Number'), f: numberCell },
      { h: L('التاريخ', 'Date'), f: (voucher) => D(voucher.date) },
      { h: receipt ? L('من', 'From') : L('إلى', 'To'), f: payeeCell },
      { h: L('البيان', 'Memo'), minor: 2, f: (voucher) => voucher.memo },
      { h: L('عبر', 'Via'), minor: 1, f: (voucher) => nm(acc(voucher.method)) },
      { h: L('المبلغ', 'Amount'), n: true, f: (voucher) => M(voucher.amount) },
      { h: L('الحالة', 'Status'), f: (voucher) => pill(voucher.status) },
    ],
    vouchers,
    {
      click: 'vview',
      foot: ['', '', '', '', L('الإجمالي', 'Total'), M(total)],
      emptyT: L('لا توجد سندات بعد', 'No vouchers yet'),
      empty: receipt ? addFirst('newvoucher', 'سند قبض', 'receipt', kind) : addFirst('newvoucher', 'سند صرف', 'payment', kind),
    },
  );
  return {
    body: html`<div class="toolbar">${searchBox(key)}</div>${table}`,
    acts: newButton('newvoucher', receipt ? L('سند قبض', 'New receipt') : L('سند صرف', 'New payment'), kind),
  };
}
