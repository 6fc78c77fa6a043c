import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { appliedTo, vouchersFor } from '../ledger/documents/settled.ts';
import { D, M, pill } from '../shell/cells.ts';
import { tbl } from '../shell/tables/tables.ts';

/** The vouchers that settle a document, cancelled ones as well; nothing when there are none. */
export function paymentsPanel(document: string, heading: string, voucherHeading = L('السند', 'Voucher')): Html | false {
  const vouchers = vouchersFor(S.vouchers, document);
  if (!vouchers.length) return false;
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${heading}</h2>
      </header>
      ${tbl(
        [
          { h: voucherHeading, f: (voucher) => html`<span class="num code">${voucher.no}</span>` },
          { h: L('التاريخ', 'Date'), f: (voucher) => D(voucher.date) },
          { h: L('المبلغ', 'Amount'), n: true, f: (voucher) => M(appliedTo(document, voucher)) },
          { h: L('الحالة', 'Status'), f: (voucher) => pill(voucher.status) },
        ],
        vouchers,
        { click: 'vview' },
      )}
    </section>
  `;
}
