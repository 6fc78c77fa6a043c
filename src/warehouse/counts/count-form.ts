/*
 * Turns one stock count into a printable form, registered under the key "count". The id is
 * resolved to a count, its rows are worked out by cntRows, and the header boxes, table and total
 * are all filled from that one set of rows.
 */
import { html, type Piece } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { item as itemById, stockDoc, wh } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { bl, boxes, FORMS, type Form, latin, linesTable, pfBox, pfDate, typed } from '../../output/forms/form.ts';
import { CANCELLED, code, found, note, numbered, TOTAL } from '../../output/forms/form-parts.ts';
import { cur, M, Q } from '../../shell/cells.ts';
import { cntRows, cntScans, countedNow } from './count-rows.ts';
import type { CountRow, StockCount } from './counts.rules.ts';
import { cntOf } from './counts.ts';

/** The printed report of a stock count. */

const stampOf = ({ status }: Readonly<StockCount>): string | false => {
  if (status === 'cancelled') return CANCELLED();
  // Any status other than these two and "cancelled" gives false, so the form carries no stamp.
  return (status === 'open' || status === 'review') && L('غير مرحّل', 'NOT POSTED');
};

function itemCell({ item, bin, lot, exp }: CountRow): Piece {
  // Empty parts drop out before joining: bin "A-01", no lot and expiry "2027-01-31" give "A-01 ·
  // 2027-01-31".
  const place = [bin, lot, exp].filter(Boolean).join(' · ');
  return html`${typed(nm(itemById(item)))}${place && html`<small dir="ltr">${place}</small>`}`;
}

function countForm(id: string): Form {
  const count = found(cntOf(id));
  const rows = cntRows(count);
  // A net figure: a surplus worth 50 and a shortage worth 20 give 30.
  const value = sum(rows, ({ val }) => val);
  // Keyed by counter, so someone with many scans is listed once, under the name on their last
  // scan.
  const names = new Map(cntScans(count).map(({ by, byName }) => [by, byName || by]));
  const adjustment = stockDoc(count.adj);
  // The Counted column takes countedNow, not the bare scans, so that it agrees with Diff. for
  // items without serial numbers: 10 scanned, 2 moved out since and 9 in the books print as 8, 9
  // and -1.
  return {
    t: ['محضر جرد مخزون', 'Stock Count Report'],
    ...numbered(count),
    stamp: stampOf(count),
    body: html`
      ${boxes(
        pfBox(bl('المستودع', 'Warehouse'), nm(wh(count.wh))),
        pfBox(bl('تاريخ الجرد', 'Count date'), pfDate(count.date)),
        pfBox(bl('صافي الفرق', 'Net difference'), html`${M(value)} ${latin(cur())}`),
        pfBox(bl('العدّادون', 'Counted by'), [...names.values()].join(L('، ', ', ')), 'wide'),
      )}
      ${linesTable(
        [
          ['#', ''],
          ['الرمز', 'Code'],
          ['الصنف', 'Item'],
          ['الدفتري', 'Book', true],
          ['المعدود', 'Counted', true],
          ['الفرق', 'Diff.', true],
          ['قيمة الفرق', 'Value', true],
        ],
        rows.map((row, index) => [
          latin(index + 1),
          code(itemById(row.item)?.code),
          itemCell(row),
          Q(row.book),
          Q(countedNow(row)),
          Q(row.diff),
          M(row.val),
        ]),
        ['', '', TOTAL(), '', '', '', M(value)],
      )}
      ${adjustment && note(html`${L('سند التسوية', 'Adjustment')}: ${latin(adjustment.no)}`)}
    `,
    sig: [
      ['العدّاد', 'Counter'],
      ['أمين المستودع', 'Storekeeper'],
      ['المراجع', 'Auditor'],
      ['اعتمده', 'Approved by'],
    ],
  };
}

export const install = (): void => FORMS.add({ count: countForm });
