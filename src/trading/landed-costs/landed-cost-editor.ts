/*
 * Builds the dialog in which costs are spread over goods receipts, and reads it back as the input
 * for calculating and posting. The form itself holds the state: `ldRead` collects date, basis,
 * ticked receipts and cost rows, `ldAlloc` works out the shares, and `preview` turns them into a
 * table. Fields name the events `ldpv` and `ldfind`, whose handlers redraw the preview or the list
 * of receipts while the dialog stays open. Element ids tie these parts together, so an id must be
 * the same where it is drawn and where it is read.
 */
import { newestFirst } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact, item } from '../../ledger/lookups.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { D, M, Q, unitPrice } from '../../shell/cells.ts';
import { accountList, CHOICES, lazySel } from '../../shell/choices.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { chk, figure, fld, inp, sel, tickedAfter, v } from '../../shell/fields.ts';
import { type RowField, readRows, rowTable } from '../../shell/module-kit.ts';
import type { Field } from '../../shell/registries.ts';
import { searchText } from '../../shell/search-text.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type CostBasis, holdsCosts, type ImportCost } from './landed-costs.rules.ts';
import { isReceipt, type LandedInput, ldAlloc } from './landed-costs.ts';

/** The editor that allocates landed costs, with a preview of the result. */

/** How many receipts are shown at once. The search finds the others. */
const OFFERED = 40;

// Runs when the module loads, so the list is there under this name before a cost row asks for it.
// It offers the accounts that the book rule for landed costs accepts, because both use
// `holdsCosts`.
CHOICES['costAccounts'] = accountList(holdsCosts);

const costFields = (): RowField<ImportCost>[] => {
  const hint = L('شحن بحري، رسوم جمركية…', 'Freight, customs duty…');
  return [
    { key: 'd', h: L('البيان', 'Description'), control: ({ d }) => inp('', d, { ph: hint }) },
    { key: 'acc', h: L('الحساب الدائن', 'Credit account'), w: '38%', control: ({ acc }) => lazySel({}, 'costAccounts', acc) },
    {
      key: 'amt',
      h: L('المبلغ', 'Amount'),
      n: true,
      w: '16%',
      // A changed amount redraws the preview. Description and account have no such event, since
      // the preview table shows neither.
      control: ({ amt }) => inp('', amt, { type: 'number', min: 0, on: 'ldpv' }),
    },
  ];
};

/**
 * The receipt's id follows the prefix `ld_grn_` in the id of its box. That is how `tickedAfter`
 * gets the chosen receipts back from the form.
 */
const receiptBox = ({ id, no, ct, date, total }: StockDoc, isChosen: boolean): Html =>
  chk(
    `ld_grn_${id}`,
    isChosen,
    html`<span><span class="num">${no}</span> · ${nm(contact(ct))} · ${D(date)} · ${M(total, 0)}</span>`,
    { on: 'ldpv' },
  );

/** The chosen receipts, and the newest of those that are searched for. */
function receiptBoxes(receipts: readonly StockDoc[], chosen: readonly string[] = [], search = ''): Html {
  const wanted = searchText(search);
  // Ticked receipts are set apart before the search is applied. If a search could drop their
  // boxes, their ticks would be gone from the form, and `ldRead` would no longer return them.
  const [own, others] = [receipts.filter(({ id }) => chosen.includes(id)), receipts.filter(({ id }) => !chosen.includes(id))];
  // The search goes through all the other receipts, and the limit applies to what it finds. With
  // 60 receipts of which 3 are ticked, an unfiltered list shows these 3 and the newest 40 of the
  // other 57.
  const found = others.filter(({ no, ct, date }) => searchText([no, nm(contact(ct)), date].join(' ')).includes(wanted));
  return html`
    ${own.map((receipt) => receiptBox(receipt, true))}
    ${found.slice(0, OFFERED).map((receipt) => receiptBox(receipt, false))}
    ${!found.length && !own.length && html`<p class="muted">${L('لا توجد نتائج', 'Nothing found')}</p>`}
  `;
}

const allReceipts = (): StockDoc[] => newestFirst(S.stockDocs.filter(isReceipt));

/**
 * The ticks are read from the old boxes before `redraw` replaces them, as arguments are evaluated
 * first. The new list can therefore show the same receipts as chosen.
 */
export const findReceipts = ({ value }: Field): void =>
  redraw('ld_grns', receiptBoxes(allReceipts(), tickedAfter('ld_grn_'), value), true);

/** What the editor holds. */
export const ldRead = (rows = readRows<ImportCost>('ld_costs')): LandedInput => ({
  date: v('ld_date'),
  basis: v('ld_basis') as CostBasis,
  grns: tickedAfter('ld_grn_'),
  costs: rows.map(({ d, acc, amt }) => ({ d, acc, amt: figure(amt) })),
});

function preview({ grns, costs, basis }: LandedInput): Html {
  const { T, lines } = ldAlloc(grns, costs, basis);
  // Without receipt lines, or with costs that come to zero, there is nothing to divide. A newly
  // opened editor passes empty lists and so starts with this hint.
  if (!lines.length || !T)
    return html`
      <p class="hint">
        ${L('اختر سند استلام وأدخل تكلفة لترى التوزيع', 'Pick a receipt and enter a cost to preview')}
      </p>
    `;
  return tbl(
    [
      { h: L('الصنف', 'Item'), f: (line) => nm(item(line.item)) },
      { h: L('الكمية', 'Qty'), n: true, f: (line) => Q(line.qty) },
      { h: L('القيمة', 'Value'), n: true, f: (line) => M(line.value) },
      { h: L('نصيبه', 'Share'), n: true, f: (line) => M(line.share) },
      { h: L('تكلفة الوحدة الجديدة', 'New unit cost'), n: true, f: (line) => html`<b>${unitPrice(line.newUnit)}</b>` },
      { h: L('إلى تكلفة المبيعات', 'To cost of sales'), n: true, f: (line) => (line.soldPart ? M(line.soldPart) : '—') },
    ],
    lines,
  );
}

export const showPreview = (): void => {
  // Removing a row in another dialog also leads here, and then there is no preview to draw. The
  // check comes before `ldRead`, which expects the fields of this editor.
  if (document.getElementById('ldpv')) redraw('ldpv', preview(ldRead()));
};

/** Opens the editor. New costs are credited to the clearing account. */
export function openAllocation(clearing: string): void {
  // The list is taken once for the dialog, while `findReceipts` takes it anew for each search. The
  // search field is drawn only if there are more receipts than the limit, so with exactly 40 it is
  // left out.
  const receipts = allReceipts();
  const search = { type: 'search', on: 'ldfind', ph: L('الرقم أو المورد أو التاريخ', 'Number, supplier or date') };
  openModal({
    cls: 'wide',
    title: L('توزيع تكاليف استيراد', 'Allocate landed costs'),
    body: html`
      <div class="fgrid">
        ${fld(L('التاريخ', 'Date'), inp('ld_date', todayISO(), { type: 'date' }), '', true)}
        ${fld(
          L('أساس التوزيع', 'Allocation basis'),
          sel(
            'ld_basis',
            [
              ['value', L('حسب قيمة البضاعة', 'By value')],
              ['qty', L('حسب الكمية', 'By quantity')],
              ['eq', L('بالتساوي على السطور', 'Equally per line')],
            ],
            'value',
            { on: 'ldpv' },
          ),
        )}
        ${receipts.length > OFFERED && fld(L('البحث عن سند استلام', 'Find a goods receipt'), inp('ld_find', '', search))}
      </div>
      <div>
        <b>${L('سندات الاستلام', 'Goods receipts')}</b>
        ${
          receipts.length
            ? html`<div class="ticks long" id="ld_grns">${receiptBoxes(receipts)}</div>`
            : html`<p class="muted">${L('لا توجد سندات استلام مرحّلة', 'No posted goods receipts')}</p>`
        }
      </div>
      ${rowTable('ld_costs', costFields(), [{ acc: clearing }], { acc: clearing }, L('تكلفة', 'Cost'))}
      <div id="ldpv">${preview({ date: '', grns: [], costs: [], basis: 'value' })}</div>
    `,
    foot: html`
      <button class="btn primary" data-a="ldpost">${L('توزيع وترحيل', 'Allocate and post')}</button>
      ${closeButton()}
    `,
  });
}
