/*
 * Opens a dialog for a new, copied or existing order and reads it back as input for saving. The
 * lines, kind and id live in the shared DOC, while the other values are read from the form fields,
 * so enteredOrder needs both the open dialog and its DOC. Changing the party or the date updates
 * the open document in place, and nothing here stores an order.
 */
import { partyChoice } from '../../documents/first-party.ts';
import type { GridLine } from '../../documents/lines/line-columns.ts';
import { blankLine } from '../../documents/lines/line-kinds.ts';
import { cleanLines, linesBox, redrawLines } from '../../documents/lines/lines.ts';
import { refill } from '../../documents/lines/refill.ts';
import { changeParty } from '../../documents/party-change.ts';
import { type Html, html } from '../../kernel/html.ts';
import { DOC, type EditedDocument, S, setDOC } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { contact, project, wh } from '../../ledger/lookups.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, follow, inp, type Option, v } from '../../shell/fields.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import type { Field } from '../../shell/registries.ts';
import { orderLine } from './order-lines.ts';
import { ORD, type Order, type OrderKind } from './orders.rules.ts';
import type { OrderInput } from './orders.ts';

/** The editor of quotations and orders. */

/** How long a quotation of this date is valid; other orders have no delivery date at first. */
const validity = (kind: OrderKind, date: string): string =>
  kind === 'qt' ? addDays(date || todayISO(), S.settings.qtDays || 15) : '';

/**
 * A quotation starts with the terms from the settings and is valid for qtDays, or for 15 days when
 * that is unset or 0. Other kinds start with both fields empty.
 */
const blankOrder = (kind: OrderKind, ct: string): OrderInput => ({
  kind,
  ct,
  date: todayISO(),
  valid: validity(kind, todayISO()),
  proj: '',
  ref: '',
  notes: kind === 'qt' ? (S.settings.qtTerms ?? '') : '',
  lines: [],
});

export const newOrder = (kind: OrderKind, ct = ''): void => orderEditor(blankOrder(kind, ct));

/** Opens a new order with what a given one says. */
export function duplicateOrder({ kind, ct, proj, notes, wh, lines }: Readonly<Order>): void {
  // Only what is named here is carried over. The copy gets today's date, a fresh validity and no
  // reference, and without an id it opens as a new order.
  orderEditor({ ...blankOrder(kind, ct), proj, notes, ...(wh && { wh }), lines });
}

function partyField({ kind, ct }: OrderInput): Html {
  const { party } = ORD[kind];
  const choice = (parties: Option[]) => recordSel('o_ct', parties, ct, contact, { ph: '—', on: 'ordct' });
  const caption = party === 'customer' ? L('العميل', 'Customer') : L('المورد', 'Supplier');
  return fld(caption, partyChoice(party, choice), 'span2', true);
}

/**
 * The validity counts as following the date only while it equals the computed one. With 15 days, a
 * quotation of 1 March valid until 16 March follows, but one valid until 20 March was set by hand.
 * For other orders the computed value is empty.
 */
function editorBody(record: OrderInput): Html {
  const { kind } = record;
  const isPurchase = kind === 'po';
  const isQuotation = kind === 'qt';
  // A purchase order without a warehouse preselects the first of these, or nothing if the list is
  // empty.
  const warehouses = OPT.whs();
  return html`
    <div class="fgrid">
      ${partyField(record)}
      ${fld(L('التاريخ', 'Date'), inp('o_date', record.date, { type: 'date', on: 'orddate' }), '', true)}
      ${fld(
        isQuotation ? L('صالح حتى', 'Valid until') : L('تاريخ التسليم المتوقع', 'Expected delivery'),
        inp('o_valid', record.valid, { type: 'date', follows: record.valid === validity(kind, record.date) }),
      )}
      ${fld(L('المشروع', 'Project'), recordSel('o_proj', OPT.projects(), record.proj, project, { ph: '—' }))}
      ${fld(
        isPurchase ? L('مرجع المورد', 'Supplier ref') : L('مرجع العميل', 'Customer ref'),
        inp('o_ref', record.ref, { ltr: true }),
      )}
      ${
        isPurchase &&
        fld(
          L('مستودع الاستلام', 'Receiving warehouse'),
          recordSel('o_wh', warehouses, record.wh || String(warehouses[0]?.[0] ?? ''), wh),
        )
      }
    </div>
    ${linesBox()}
    ${fld(
      isQuotation
        ? L('الشروط والملاحظات (تظهر على العرض)', 'Terms & notes (printed)')
        : L('ملاحظات (تظهر على المستند)', 'Notes (printed)'),
      area('o_notes', record.notes || (isQuotation ? S.settings.qtTerms : '')),
    )}
  `;
}

/** Opens the editor on a copy of the order. */
export function orderEditor(record: OrderInput & { no?: string }): void {
  const { kind, id, ct, date } = record;
  const { lk } = ORD[kind];
  // The order passed in may be a stored one, so the editor works on a deep copy and typing can't
  // change the original.
  const lines = structuredClone(record.lines) as GridLine[];
  const doc: EditedDocument = { kind, lk, ct, date, lines: lines.length ? lines : [blankLine(lk, ct)], ...(id && { id }) };
  // This must come before editorBody, because linesBox is called there without being given the
  // lines.
  setDOC(doc);
  const name = nm(ORD[kind]);
  openModal({
    cls: 'wide',
    title: id
      ? html`${L('تعديل ', 'Edit ')}${name} · <span class="num">${record.no}</span>`
      : L(`جديد: ${name}`, `New ${name.toLowerCase()}`),
    body: editorBody(record),
    foot: html`
      <button class="btn primary" data-a="ordsave" data-k="${kind}">${L('حفظ', 'Save')}</button>
      ${closeButton()}
    `,
  });
}

/** What the editor holds. */
export function enteredOrder(): OrderInput {
  // The id and kind have no form field and come from DOC. The warehouse is included only if its
  // field exists, which is the case for purchase orders.
  const { id, kind, lk } = DOC as EditedDocument;
  return {
    ...(id && { id }),
    kind: kind as OrderKind,
    ct: v('o_ct'),
    date: v('o_date'),
    valid: v('o_valid'),
    proj: v('o_proj'),
    ref: v('o_ref'),
    notes: v('o_notes'),
    ...(document.getElementById('o_wh') && { wh: v('o_wh') }),
    lines: cleanLines(lk ?? 'sale').map(orderLine),
  };
}

export const partyChosen = ({ value }: Field): void => changeParty(value);

/** The prices of price lists and the validity of a quotation follow the date. */
export function dateChosen({ value }: Field, _argument: string, kind: 'input' | 'change'): void {
  // The constant keeps the null check valid inside the callback below, where TypeScript wouldn't
  // trust the imported binding.
  const doc = DOC;
  // Input events are ignored, so a half-typed date doesn't reprice the lines.
  if (!doc || kind !== 'change') return;
  // The date is set inside the callback, so refill can act both before and after the change. The
  // lines are redrawn only once it is done.
  refill(() => {
    doc.date = value;
  });
  redrawLines();
  // The new validity is worked out from the new date: 10 March gives 25 March with 15 days.
  follow('o_valid', validity(doc.kind as OrderKind, value));
}
