/*
 * Draws the searchable table of stock counts and runs the dialog that starts a new one. Buttons
 * and rows carry action names that install binds to handlers, so a name changed in the markup must
 * change there too. Creating a count ends the same way as clicking a row: the count's id goes into
 * the shared UI state and the "count" view opens.
 */
import { newestFirst } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { itemCat, wh } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { D, M, pill, Q } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, sel, ticked, v } from '../../shell/fields.ts';
import { go } from '../../shell/frame.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { choices, OPT } from '../../shell/options.ts';
import { ACT, idOf, ON, type ViewResult } from '../../shell/registries.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { binsOf } from '../tracking/slots.ts';
import { cntRows, cntScans, warehouseBook } from './count-rows.ts';
import type { StockCount } from './counts.rules.ts';
import { createCount, hidesBook } from './counts.ts';

/** The list of stock counts, and the dialog that starts one. */

export function countState({ status }: Readonly<StockCount>): Html {
  if (status === 'open') return pill('open', L('جارٍ العد', 'Counting'));
  // Review borrows the "partial" pill but brings its own label, while the remaining statuses are
  // passed to pill as they are.
  return status === 'review' ? pill('partial', L('مراجعة', 'Review')) : pill(status);
}

/** The value of the differences of each count; a dash where the user may not see the book quantities. */
function differences(): (count: Readonly<StockCount>) => Html {
  // Lives as long as the function returned below. countList calls differences() once per drawing,
  // so ten open counts of one warehouse share a single reading of its books, and the next drawing
  // reads them afresh.
  const books = new Map<string, ReturnType<typeof warehouseBook>>();
  // Has the signature of warehouseBook because cntRows takes it in that one's place. cntRows calls
  // it only for counts without stored differences, so a warehouse whose counts all have them is
  // never read here.
  const bookOf: typeof warehouseBook = (whId) => {
    const book = books.get(whId) ?? warehouseBook(whId);
    books.set(whId, book);
    return book;
  };
  return (count) => {
    // Tested before cntRows runs, so nothing is computed from the books for a count whose figures
    // stay hidden.
    if (hidesBook(count)) return html`<span class="muted">—</span>`;
    // Surpluses and shortages offset each other, so a value of zero does not prove that every row
    // matched.
    return M(sum(cntRows(count, bookOf), ({ val }) => val));
  };
}

const newButton = (): Html => html`
  <button class="btn primary" data-a="cntnew">${ico('plus', 16)}<span class="lbl">${L('جلسة جرد', 'New count')}</span></button>
`;

export function countList(): ViewResult {
  // The key "counts" must be the one given to searchBox below, as it ties the typed text to this
  // filter.
  const counts = newestFirst(S.counts).filter((count) => match('counts', count.no, nm(wh(count.wh)), count.note));
  const table = tbl(
    [
      { h: L('الرقم', 'Number'), f: ({ no }) => html`<span class="num code">${no}</span>` },
      { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
      {
        h: L('المستودع', 'Warehouse'),
        // The second line appears only for counts limited to one category; an empty category means
        // all items.
        f: (count) => html`${nm(wh(count.wh))}${count.cat && html`<span class="s">${nm(itemCat(count.cat))}</span>`}`,
      },
      { h: L('مسحات', 'Scans'), n: true, f: (count) => Q(cntScans(count).length) },
      { h: L('فرق القيمة', 'Value difference'), n: true, f: differences() },
      { h: L('الحالة', 'Status'), f: countState },
    ],
    counts,
    {
      click: 'cntopen',
      emptyT: L('لا توجد جلسات جرد', 'No stock counts yet'),
      empty: L(
        'ابدأ جلسة، وامسح الأصناف بالقارئ أو بكاميرا الجوال، ثم رحّل الفروقات بقيد تسوية واحد.',
        'Start a session, scan items with a reader or a phone camera, then post the differences as one adjustment.',
      ),
    },
  );
  return {
    body: html`
      <div class="toolbar">${searchBox('counts', L('ابحث بالرقم أو المستودع', 'Search number or warehouse'))}</div>
      ${table}
    `,
    acts: newButton(),
  };
}

/** Only warehouses with bins can be counted by bin. */
const byBinChoice = (whId: string): Html => html`
  ${
    binsOf(whId).length > 0 &&
    chk('cn_bybin', true, L('الجرد حسب الموقع (امسح ملصق الموقع ثم أصنافه)', 'Count by bin (scan the bin label, then its items)'))
  }
`;

function newDialog(): void {
  // The first warehouse is both the preselected one and the one for which the bin choice is first
  // drawn, so the two agree before anything is changed. With no warehouses, the bin choice is
  // drawn for an empty id.
  const warehouses = OPT.whs();
  openModal({
    title: L('جلسة جرد جديدة', 'New stock count'),
    body: html`
      <div class="fgrid">
        ${fld(L('المستودع', 'Warehouse'), sel('cn_wh', warehouses, warehouses[0]?.[0], { on: 'cnwh' }), '', true)}
        ${fld(L('النطاق', 'Scope'), sel('cn_cat', choices(S.itemCats), '', { ph: L('كل الأصناف', 'All items') }))}
        ${fld(L('ملاحظة', 'Note'), inp('cn_note'), 'full')}
      </div>
      <div class="rules">
        ${chk('cn_blind', true, L('جرد أعمى: لا يرى العدّادون الرصيد الدفتري', 'Blind count: counters do not see the book quantity'))}
        ${chk('cn_zero', true, L('الأصناف التي لم تُمسح تُعتبر صفراً', 'Items not scanned count as zero'))}
        <div id="cn_bins">${byBinChoice(String(warehouses[0]?.[0] ?? ''))}</div>
      </div>
      <p class="hint">
        ${L(
          'البيع في نقطة البيع يستمر أثناء الجرد، ويُحسب ما بيع بعد مسح الصنف. يُفضّل إيقاف الاستلام والتسليم، وإدخال سنداتهما المتأخرة قبل الجرد.',
          'The till can go on selling: what it sells after an item was scanned is taken into account. Pause receipts and deliveries, and enter late ones before you count.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="cntcreate">${L('بدء الجرد', 'Start counting')}</button>
      ${closeButton()}
    `,
  });
}

/** Shows a count. */
function openCount(id: string): void {
  // Resets cntPend and cntBin along with the id, so that nothing left from a count opened earlier
  // carries over into this one. This has to happen before go shows the view.
  Object.assign(UI, { cnt: id, cntPend: undefined, cntBin: '' });
  go('count');
}

function create(): void {
  // The field names must match those in newDialog. The cn_bybin box is drawn only for a warehouse
  // that has bins, so it may be absent when it is read here.
  const fields = {
    wh: v('cn_wh'),
    cat: v('cn_cat'),
    note: v('cn_note'),
    blind: ticked('cn_blind'),
    zero: ticked('cn_zero'),
    byBin: ticked('cn_bybin'),
  };
  // Filled in by run, which finish is given as a callback; it stays empty until createCount has
  // returned.
  let id = '';
  const run = (): void => {
    // The parentheses are needed: without them the opening brace would start a block instead of an
    // assignment to the outer id.
    ({ id } = createCount(fields));
  };
  // The new count is opened only if finish reports success, since otherwise id may still be empty.
  if (finish(run, L('بدأت جلسة الجرد', 'Count started'))) openCount(id);
}

export function install(): void {
  ON.add({
    // Other kinds of event on the field are ignored. Only the cn_bins element is redrawn, with its
    // box ticked again, while the note and the other choices are not rebuilt.
    cnwh: (field, _argument, kind) => kind === 'change' && redraw('cn_bins', byBinChoice(field.value)),
  });
  ACT.add(null, { cntopen: (row) => openCount(idOf(row)) });
  ACT.add('inv.create', { cntnew: newDialog, cntcreate: create });
}
