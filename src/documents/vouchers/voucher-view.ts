/*
 * Opens the dialog that shows one voucher. voucherView looks the voucher up, works out which
 * buttons the user gets, and passes the facts, tables and history to openModal as one body.
 * Nothing here changes the voucher: the buttons only carry an action name and the id, and the
 * handlers registered under those names do the work.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { voucherEditBlock } from '../../ledger/documents/vouchers.ts';
import { accLabel, bill, entry, openBooks, project, sale, voucher } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { advanceOf, settledWith, usedOf } from '../../ledger/posting/on-account.ts';
import type { Voucher, VoucherAlloc, VoucherEdit, VoucherLine } from '../../ledger/records.ts';
import { cur, D, fact, M, ownOrder, stamp } from '../../shell/cells.ts';
import { askPlace, openModal } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { can, moduleOfVoucher } from '../../tenancy/rights.ts';
import { jeLink } from '../lines/lines.ts';
import { VIEW_PANELS, viewFoot, viewTitle } from '../places.ts';
import { differenceName, isReceipt, vMulti, voucherName, vPayee } from './voucher-names.ts';

/** The view of a receipt or a payment, with its edit history. */

function facts(document: Readonly<Voucher>): Html {
  // What the voucher left on account, less what has been used of it since. With 500 left and 200
  // used, 300 is shown; once all is used the result is 0 and the row drops out. Rounding keeps a
  // tiny remainder from passing the test for more than zero.
  const advance = r2(advanceOf(document) - usedOf(document.id, document.ct ?? '', openBooks));
  // An empty default gives accLabel a string even when the voucher has no counter account.
  const { kind, ct, payee, counterAcc = '', fee, ref } = document;
  // What it has settled since can have one, too.
  const difference = ct ? r2(sum(settledWith(document), ({ amt }) => amt) + advance - document.amount) : 0;
  // The difference is what was settled plus what is still unapplied, less the voucher's amount:
  // 1,020 settled and 0 unapplied on a receipt of 1,000 give 20, which differenceName calls a
  // loss, while on a payment the same 20 is a gain. The name carries the direction, so the figure
  // is shown without its sign. The account gets a row only beside a typed payee, because without
  // one vPayee already falls back to the account's name.
  return html`
    <dl class="facts">
      ${fact(L('التاريخ', 'Date'), D(document.date))}
      ${fact(isReceipt(kind) ? L('من', 'From') : L('إلى', 'To'), vPayee(document))}
      ${fact(L('عبر', 'Via'), accLabel(document.method))}
      ${fact(L('المبلغ', 'Amount'), html`${M(document.amount)} ${cur()}`)}
      ${advance > 0 && fact(L('غير موزّع (دفعة مقدمة)', 'Unapplied (advance)'), M(advance))}
      ${difference !== 0 && fact(differenceName(kind, difference), M(Math.abs(difference)))}
      ${!!fee && fact(L('رسوم بنكية', 'Bank fee'), M(fee))}
      ${ref && fact(L('المرجع', 'Reference'), html`<span class="num">${ref}</span>`)}
      ${!ct && !vMulti(document) && payee && fact(L('الحساب', 'Account'), accLabel(counterAcc))}
    </dl>
  `;
}

const linesTable = (lines: readonly VoucherLine[]): Html =>
  tbl(
    [
      { h: '#', f: (_line, index) => index + 1 },
      { h: L('الحساب', 'Account'), f: (line) => accLabel(line.acc) },
      { h: L('البيان', 'Note'), f: (line) => line.memo },
      { h: L('المشروع', 'Project'), f: (line) => project(line.proj)?.code },
      { h: L('المبلغ', 'Amount'), n: true, f: (line) => M(line.amt) },
    ],
    lines,
  );

const allocTable = (parts: readonly VoucherAlloc[]): Html =>
  tbl(
    [
      {
        h: L('المستند', 'Document'),
        // A part holds just the id of its document, which may be a sale or a bill. Sales are tried
        // first, and bills only when no sale has that id; if neither is found, the number is
        // undefined rather than an error.
        f: (part) => html`<span class="num code">${(sale(part.doc) ?? bill(part.doc))?.no}</span>`,
      },
      { h: L('المبلغ', 'Amount'), n: true, f: (part) => M(part.amt) },
    ],
    parts,
  );

/**
 * Each row tells what the voucher was before an edit, with the entry that was reversed for it.
 * toReversed puts the last edit on top and returns a new array, so the voucher's own history keeps
 * its order; reverse would change the record itself.
 */
const historyPanel = (edits: readonly VoucherEdit[]): Html => html`
  <details>
    <summary>${L('سجل التعديلات', 'Edit history')} (${edits.length})</summary>
    ${tbl(
      [
        { h: L('وقت التعديل', 'Edited at'), f: (edit) => stamp(edit.at) },
        { h: L('بواسطة', 'By'), f: (edit) => edit.by },
        { h: L('كان بتاريخ', 'Was dated'), f: (edit) => D(edit.date) },
        { h: L('كان بمبلغ', 'Was amount'), n: true, f: (edit) => M(edit.amount) },
        { h: L('القيد المعكوس', 'Reversed entry'), f: (edit) => html`<span class="num">${entry(edit.je)?.no}</span>` },
      ],
      edits.toReversed(),
    )}
  </details>
`;

const editButton = (id: string): Html => html`
  <button class="btn" data-a="vedit" data-id="${id}">${ico('edit', 16)}${L('تعديل', 'Edit')}</button>
`;

function copyButton(id: string): Html {
  const title = L('سند جديد بنفس البيانات بتاريخ اليوم', 'A new voucher with the same details, dated today');
  return html`
    <button class="btn" data-a="vdup" data-id="${id}" title="${title}">${ico('copy', 16)}${L('نسخ', 'Duplicate')}</button>
  `;
}

/**
 * This only asks for the day of the cancellation. The voucher is cancelled by a second action,
 * vcancel, from the dialog that follows.
 */
const cancelButton = (id: string): Html => html`
  <button class="btn danger" data-a="vcancelask" data-id="${id}">${L('إلغاء السند', 'Cancel voucher')}</button>
`;

/**
 * An id without a voucher opens nothing and gives no message.
 */
export function voucherView(id: string): void {
  const document = voucher(id);
  if (!document) return;
  // A copy would pay an employee without an advance that payrolls recover.
  const { kind, no, memo, loan, lines = [], history = [] } = document;
  // The same source as for the difference in the facts, so the table lists the very parts that
  // figure is added up from.
  const alloc = settledWith(document);
  const posted = document.status === 'posted';
  const module = moduleOfVoucher(kind);
  const mayEdit = posted && can(`${module}.edit`);
  // The reason why this voucher can't be edited, or an empty text when it can. It is asked for
  // only if the user could edit at all, so others don't see a lock that has no meaning for them. A
  // reason takes the edit button away and appears at the foot of the body instead.
  const block = mayEdit ? voucherEditBlock(document) : '';
  const edited = document.edited && html` <span class="tag">${L('معدّل', 'Edited')}</span>`;
  // Editing and cancelling need a posted voucher, while copying is offered in any status, since it
  // starts a new voucher and leaves this one alone.
  const buttons = html`
    ${mayEdit && !block && editButton(id)}
    ${can(`${module}.create`) && !loan && copyButton(id)}
    ${posted && cancelButton(id)}
  `;
  // The width and the table of lines hang on the same test, vMulti, so the wide form comes with
  // the five columns that need it. Panels that extensions add stand above the facts.
  openModal({
    cls: vMulti(document) ? 'wide' : 'mid',
    att: ['voucher', id],
    title: html`${viewTitle(voucherName(kind), no, document.status)}${edited}`,
    body: html`
      ${VIEW_PANELS('voucher', document)}
      ${facts(document)}
      ${memo && html`<p>${ownOrder(memo)}</p>`}
      ${vMulti(document) && linesTable(lines)}
      ${alloc.length > 0 && allocTable(alloc)}
      ${history.length > 0 && historyPanel(history)}
      ${block && html`<p class="hint row">${ico('lock', 14)} ${block}</p>`}
      ${askPlace}
    `,
    foot: viewFoot('voucher', document, buttons, jeLink(document.je)),
  });
}
