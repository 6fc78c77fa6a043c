/*
 * Builds the printed form of a stock document: a receipt, delivery, transfer or adjustment. The
 * kind picks the title, the party, the signatures and whether costs are shown. Two optional
 * operations, exported here, can add to the form: one puts tracking details below an item, the
 * other adds a handover block and takes over two signatures. The form is complete without either
 * of them.
 */
import { type Html, html, NONE, type Piece } from '../../kernel/html.ts';
import { optional } from '../../kernel/operation.ts';
import { P } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contact, item, project, stockDoc, wh } from '../../ledger/lookups.ts';
import { sumQty } from '../../ledger/money.ts';
import { countedValue } from '../../ledger/posting/stock-entry.ts';
import type { StockDoc, StockDocLine, StockKind } from '../../ledger/records.ts';
import { M, Q, unitPrices } from '../../shell/cells.ts';
import { bl, boxes, docPeople, type Form, latin, linesTable, partyBox, pfBox, pfDate, type Signature, typed } from './form.ts';
import { CANCELLED, code, found, note, numbered, TOTAL } from './form-parts.ts';

/** Tracking details printed below an item: lot, bins, serial numbers. */
export const trkTxtP = optional<[line: StockDocLine], Html>('trkTxtP');

/** The signed handover of a stock document. Its two signatures replace the last two of the form. */
export const handoverPF = optional<[doc: StockDoc], { block: Html; sig: readonly Signature[] }>('handoverPF');

/**
 * Typed by StockKind, so a new kind does not compile until it has a title here.
 */
const STOCK_TITLES: Record<StockKind, Form['t']> = {
  grn: ['سند استلام بضاعة', 'Goods Receipt Note'],
  dn: ['سند تسليم بضاعة', 'Delivery Note'],
  trn: ['سند تحويل مخزني', 'Stock Transfer'],
  adj: ['سند تسوية مخزون', 'Stock Adjustment'],
};

/**
 * The order counts: a handover replaces the last two entries, so those must be the ones it can
 * stand in for. Each list therefore keeps at least its first two signatures.
 */
function stockSignatures(doc: StockDoc): readonly Signature[] {
  const { prepared, approved } = docPeople(doc);
  // A delivery note has no line for the approver, so approved goes unused here.
  if (doc.kind === 'dn')
    return [
      ['أمين المستودع', 'Storekeeper', prepared],
      ['المسلِّم', 'Delivered by'],
      ['اسم المستلم', 'Receiver name'],
      ['توقيع المستلم', 'Receiver signature'],
    ];
  if (doc.kind === 'grn')
    return [
      ['أمين المستودع', 'Storekeeper', prepared],
      ['مراقب الجودة', 'Quality control'],
      ['مندوب المورد', 'Supplier rep.'],
      ['اعتمده', 'Approved by', approved],
    ];
  // Transfers and adjustments share these signatures.
  return [
    ['أعدّه', 'Prepared by', prepared],
    ['أمين المستودع', 'Storekeeper'],
    ['المستلم', 'Received by'],
    ['اعتمده', 'Approved by', approved],
  ];
}

/**
 * Draws one table for all kinds, with or without its cost columns. An unknown id ends in found.
 */
export function stockForm(id: string): Form {
  const doc = found(stockDoc(id));
  const delivery = doc.kind === 'dn';
  // Asked once, because its answer is used twice: for the block at the foot and for the
  // signatures. It may be empty, and the form then keeps its own four.
  const handover = handoverPF(doc);
  const sig = stockSignatures(doc);
  // Built from the costs of all lines and made for deliveries too, where priced drops the cells.
  const costCell = unitPrices(doc.lines, (line) => line.cost);
  const quantity = Q(sumQty(doc.lines));
  // Delivery notes go to the customer, so they show no costs.
  const priced = <T>(...cells: readonly T[]): readonly T[] => (delivery ? [] : cells);
  // Headings, rows and footer all pass their cost cells through priced, which keeps their widths
  // equal: five cells on a delivery note, seven on the others. A cost column added outside it
  // would show on deliveries or shift the total. With a handover on a goods receipt, the
  // storekeeper and quality control stay, while the supplier's representative and the approver
  // give way to its two signatures.
  return {
    t: STOCK_TITLES[doc.kind],
    ...numbered(doc),
    stamp: doc.status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        doc.kind === 'grn' ? partyBox(contact(doc.ct), 'المورد', 'Supplier') : partyBox(contact(doc.ct), 'العميل', 'Customer'),
        pfBox(bl('التاريخ', 'Date'), pfDate(doc.date)),
        pfBox(doc.kind === 'trn' ? bl('من مستودع', 'From warehouse') : bl('المستودع', 'Warehouse'), nm(wh(doc.wh))),
        doc.wh2 && pfBox(bl('إلى مستودع', 'To warehouse'), nm(wh(doc.wh2))),
        doc.proj && pfBox(bl('المشروع', 'Project'), nm(project(doc.proj))),
        doc.memo && pfBox(bl('البيان', 'Memo'), doc.memo, 'full'),
      )}
      ${linesTable(
        [
          ['#', ''],
          ['الرمز', 'Code'],
          ['الصنف', 'Item'],
          ['الوحدة', 'Unit'],
          ['الكمية', 'Qty', true],
          ...priced(['تكلفة الوحدة', 'Unit cost', true] as const, ['القيمة', 'Value', true] as const),
        ],
        doc.lines.map((line, i) => {
          const stocked = item(line.item);
          return [
            latin(i + 1),
            code(stocked?.code),
            html`${typed(nm(stocked))}${trkTxtP(line) ?? NONE}`,
            (P.lang !== 'en' && stocked?.unitAr) || stocked?.unit,
            Q(line.qty),
            ...priced(costCell(line), M(countedValue(line))),
          ];
        }),
        ['', '', delivery ? L('إجمالي الكميات', 'Total quantity') : TOTAL(), '', quantity, ...priced<Piece>('', M(doc.total))],
      )}
      ${
        delivery &&
        note(
          L(
            'أقر باستلام الأصناف المذكورة أعلاه بحالة جيدة وبالكميات الموضحة.',
            'I confirm receipt of the items above in good condition and in the quantities stated.',
          ),
        )
      }
      ${handover?.block}
    `,
    sig: handover ? [...sig.slice(0, -2), ...handover.sig] : sig,
  };
}
