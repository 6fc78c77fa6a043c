/*
 * Builds the printable form of a quotation, sales order or purchase order from its id. The stored
 * order is looked up, its lines are totalled, and title, numbering, stamp, body and signature
 * fields are put together in one object. The kind of the order decides the wording, while the
 * layout is shared by all three kinds.
 */
import { html } from '../../kernel/html.ts';
import { nm } from '../../kernel/texts.ts';
import { contact, project } from '../../ledger/lookups.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { bl, boxes, docPeople, type Form, partyBox, pfBox, pfDate, typed, wordsBox } from '../../output/forms/form.ts';
import { asTyped, CANCELLED, code, found, note, numbered, totalRows } from '../../output/forms/form-parts.ts';
import { pricedLines } from '../../output/forms/sale-form.ts';
import type { OrderKind } from './orders.rules.ts';
import { order } from './orders.ts';

/** The printed form of quotations and orders. */

const TITLES: Readonly<Record<OrderKind, Form['t']>> = {
  qt: ['عرض سعر', 'Quotation'],
  so: ['أمر بيع', 'Sales Order'],
  po: ['أمر شراء', 'Purchase Order'],
};

export function orderForm(id: string): Form {
  const stored = found(order(id));
  // The same date has two meanings: a quotation prints it as 'Valid until', an order as 'Expected
  // delivery'. When it is empty, no box is made for it.
  const { kind, valid } = stored;
  // Totalled once, so that the totals list and `wordsBox` work from the same amount.
  const total = docTotals(stored);
  // Decides two places that must agree: the party box and the last signature. Both name the
  // supplier for a purchase order and the customer otherwise.
  const isPurchase = kind === 'po';
  const party = contact(stored.ct);
  return {
    t: TITLES[kind],
    ...numbered(stored),
    stamp: stored.status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        isPurchase ? partyBox(party, 'المورد', 'Supplier') : partyBox(party, 'العميل', 'Customer'),
        pfBox(bl('التاريخ', 'Date'), pfDate(stored.date)),
        valid && pfBox(kind === 'qt' ? bl('صالح حتى', 'Valid until') : bl('التسليم المتوقع', 'Expected delivery'), pfDate(valid)),
        stored.proj && pfBox(bl('المشروع', 'Project'), nm(project(stored.proj))),
        stored.ref && pfBox(bl('المرجع', 'Reference'), code(stored.ref)),
      )}
      ${pricedLines(stored.lines, (line) => typed(line.desc))}
      <div class="pf-tot">
        <dl class="pf-sum">
          ${totalRows(total)}
        </dl>
      </div>
      ${wordsBox(total.total)}
      ${stored.notes && note(asTyped(stored.notes))}
    `,
    sig: [
      ['أعدّه', 'Prepared by', docPeople(stored).prepared],
      ['اعتمده', 'Approved by'],
      ['ختم الشركة', 'Company stamp'],
      isPurchase ? ['توقيع المورد', 'Supplier acceptance'] : ['موافقة العميل', 'Customer acceptance'],
    ],
  };
}
