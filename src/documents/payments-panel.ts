/*
 * Draws what has settled one document as up to two tables, first vouchers and then amounts from
 * the account. Both are looked up by the id of the document when the panel is drawn, so it has to
 * be drawn again after a change.
 */
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { sourceNo } from '../ledger/documents/offsets.ts';
import { appliedTo, offsetsOf, vouchersFor } from '../ledger/documents/settled.ts';
import type { Offset } from '../ledger/records.ts';
import { D, M, pill } from '../shell/cells.ts';
import { tbl } from '../shell/tables/tables.ts';
import { differenceName } from './vouchers/voucher-names.ts';

/**
 * The `takeback` action reads all three values: `id` names the offset to undo, `ct` decides which
 * right is needed and whether a bill or an invoice opens, and `doc` is the document shown
 * afterwards.
 */
const takeBackButton = ({ id, ct, doc }: Readonly<Offset>): Html => html`
  <button class="btn sm" data-a="takeback" data-id="${id}" data-ct="${ct}" data-doc="${doc}">
    ${L('أعده إلى الحساب', 'Take back')}
  </button>
`;

/**
 * A missing exchange difference counts as 0 and adds no second amount. The sign goes into the name
 * alone: for -3, `differenceName` gets -3 and the amount shown is 3.
 */
const offsetAmount = ({ kind, amt, fxAdj = 0 }: Readonly<Offset>): Html => html`
  ${M(amt)}
  ${fxAdj !== 0 && html`<span class="s">${differenceName(kind, fxAdj)} ${M(Math.abs(fxAdj))}</span>`}
`;

/** What was on account and was set against the document. */
const offsetTable = (offsets: readonly Readonly<Offset>[]): Html =>
  tbl(
    [
      {
        h: L('من الحساب', 'From account'),
        f: ({ from }) => html`<span class="num code">${sourceNo(from)}</span>`,
      },
      { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
      { h: L('المبلغ', 'Amount'), n: true, f: offsetAmount },
      { h: '', f: takeBackButton },
    ],
    offsets,
  );

/** What has settled a document: vouchers, cancelled ones as well, and amounts on account. Nothing when there is none. */
export function paymentsPanel(document: string, heading: string, voucherHeading = L('السند', 'Voucher')): Html | false {
  const vouchers = vouchersFor(S.vouchers, document);
  const offsets = offsetsOf(document);
  // False lets the caller leave out the whole panel, heading included.
  if (!vouchers.length && !offsets.length) return false;
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${heading}</h2>
      </header>
      ${
        vouchers.length > 0 &&
        tbl(
          [
            { h: voucherHeading, f: (voucher) => html`<span class="num code">${voucher.no}</span>` },
            { h: L('التاريخ', 'Date'), f: (voucher) => D(voucher.date) },
            { h: L('المبلغ', 'Amount'), n: true, f: (voucher) => M(appliedTo(document, voucher)) },
            { h: L('الحالة', 'Status'), f: (voucher) => pill(voucher.status) },
          ],
          vouchers,
          { click: 'vview' },
        )
      }
      ${offsets.length > 0 && offsetTable(offsets)}
    </section>
  `;
}
