import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import {
  bl,
  boxes,
  FORMS,
  type Form,
  type FormColumn,
  latin,
  linesTable,
  partyBox,
  pfBox,
  pfDate,
  type Signature,
  typed,
} from '../../output/forms/form.ts';
import { asTyped, CANCELLED, code, found, note, numbered, TOTAL } from '../../output/forms/form-parts.ts';
import { Q } from '../../shell/cells.ts';
import { palletsIn, wDoc, wSku, wTemp, wZone } from './custody.ts';
import { vehicle } from './storage-cells.ts';
import { stockOf } from './storage-stock.ts';
import { docSums } from './storage-view.ts';

/** The printed receipt and dispatch notes, and the statement of a client's goods. */

const STAMP: Signature = ['ختم الشركة', 'Company stamp'];

const SKU: readonly FormColumn[] = [
  ['#', ''],
  ['الرمز', 'Code'],
  ['الصنف', 'Item'],
];
const LOT: readonly FormColumn[] = [
  ['الدفعة', 'Lot'],
  ['الانتهاء', 'Expiry'],
  ['الكمية', 'Qty', true],
  ['المنصات', 'Pallets', true],
];

const skuCells = (sku: string, index: number): Piece[] => [latin(index + 1), code(wSku(sku)?.code), nm(wSku(sku))];

const lotCells = ({ sku, lot, exp, qty }: { sku: string; lot: string; exp: string; qty: number }, pallets: number): Piece[] => [
  lot ? latin(lot) : '—',
  pfDate(exp),
  html`${Q(qty)} ${typed(wSku(sku)?.unit)}`,
  Q(pallets),
];

const zoneText = (id: string): Html => {
  const zone = wZone(id);
  return html`${typed(nm(zone))} · ${wTemp(zone?.temp ?? 'ambient')} ${latin(zone?.range)}`;
};

const statementOf = (kind: 'in' | 'out'): string =>
  kind === 'in'
    ? L(
        'استُلمت البضاعة أعلاه بحالة ظاهرية سليمة لحفظها لحساب العميل، وتبقى ملكاً له.',
        "The goods above were received in apparent good condition to be held for the client, and remain the client's property.",
      )
    : L(
        'سُلمت البضاعة أعلاه بحالة سليمة إلى العميل أو من يمثله.',
        'The goods above were delivered in good condition to the client or their representative.',
      );

function storageNote(id: string): Form {
  const document = found(wDoc(id));
  const { kind, date, zone, ref, tempC, notes, lines, status, byName = '', driver } = document;
  const { qty, pallets } = docSums(document);
  return {
    t: kind === 'in' ? ['إذن استلام بضاعة', 'Goods Receipt Note'] : ['إذن صرف بضاعة', 'Goods Dispatch Note'],
    ...numbered(document),
    stamp: status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        partyBox(contact(document.ct), 'العميل (المودِع)', 'Client (depositor)'),
        pfBox(bl('التاريخ', 'Date'), pfDate(date)),
        pfBox(bl('المنطقة', 'Zone'), zoneText(zone)),
        ref && pfBox(bl('مرجع العميل', 'Client ref'), ref),
        vehicle(document) && pfBox(bl('المركبة / السائق', 'Vehicle / driver'), vehicle(document)),
        tempC && pfBox(bl('حرارة البضاعة', 'Product temp.'), latin(`${tempC} °C`)),
      )}
      ${linesTable(
        [...SKU, ...LOT],
        lines.map((line, index) => [...skuCells(line.sku, index), ...lotCells(line, line.pallets)]),
        ['', '', '', '', TOTAL(), Q(qty), Q(pallets)],
      )}
      ${note(html`<p>${statementOf(kind)}</p>${asTyped(notes)}`)}
    `,
    sig: [
      ['أمين المستودع', 'Storekeeper', byName],
      ['السائق', 'Driver', driver],
      ['مندوب العميل', 'Client representative'],
      STAMP,
    ],
  };
}

function stockStatement(ct: string): Form {
  const client = found(contact(ct));
  const balances = stockOf(ct);
  return {
    t: ['كشف رصيد بضاعة عميل', 'Client Stock Statement'],
    no: latin(client.code),
    name: `stock-${client.code || ct}`,
    body: html`
      ${boxes(
        partyBox(client, 'العميل', 'Client'),
        pfBox(bl('كما في', 'As of'), pfDate(todayISO())),
        pfBox(bl('عدد المنصات', 'Pallets'), Q(palletsIn(balances))),
      )}
      ${linesTable(
        [...SKU, ['المنطقة', 'Zone'], ...LOT],
        balances.map((balance, index) => [
          ...skuCells(balance.sku, index),
          nm(wZone(balance.zone)),
          ...lotCells(balance, balance.pal),
        ]),
      )}
    `,
    sig: [['أمين المستودع', 'Storekeeper'], ['مدير المستودع', 'Warehouse manager'], STAMP],
  };
}

export function install(): void {
  FORMS.add({ wmsdoc: storageNote, wmsstock: stockStatement });
}
