/*
 * Draws a stock count from scanning through review to posting, and registers what its buttons and
 * fields do. countView works out the rows, the scans and whether book quantities may be seen, then
 * hands them to the smaller functions, which turn them into markup. Handlers either set a flag in
 * UI and redraw, or pass the change on to the counting functions. A scanned code goes to cntScan,
 * which may leave a pending scan in UI for the next drawing to ask about. Posting keeps its
 * question in UI too, so that a redraw can tell whether the question on the page still holds.
 */
import { printBtns } from '../../documents/places.ts';
import { stockQuestion } from '../../documents/stock/stock-questions.ts';
import { type Html, html, NONE, type Piece } from '../../kernel/html.ts';
import { markupOf } from '../../kernel/morph.ts';
import { CURU, S, UI } from '../../kernel/state.ts';
import { counted, L, ltr, nm } from '../../kernel/texts.ts';
import { localTime, NO_END, todayISO } from '../../ledger/dates.ts';
import { accLabel, item as itemById, itemCat, role, sale, stockDoc, wh } from '../../ledger/lookups.ts';
import { fmt, fmtQ, sum } from '../../ledger/money.ts';
import { countedAgainst, findsMore } from '../../ledger/stock/stock.ts';
import { cur, M, ownOrder, Q } from '../../shell/cells.ts';
import { asksFirst, confirmed } from '../../shell/dialog.ts';
import { chk, control, fld, inp, type Option, sel, v } from '../../shell/fields.ts';
import { go, refresh } from '../../shell/frame.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, type Field, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import { scanHook } from '../scan/scan-dispatch.ts';
import { enterCode, scanField } from '../scan/scan-field.ts';
import { slotBal } from '../tracking/slots.ts';
import { countList, countState, install as list } from './count-list.ts';
import { cntLines, cntRows, cntScans, countedNow, isOff, unscanned } from './count-rows.ts';
import { cntScan, isRecorded, recordPending } from './count-scanning.ts';
import type { CountRow, CountScan, StockCount } from './counts.rules.ts';
import {
  adjustmentOf,
  cancelCount,
  cntOf,
  finishCount,
  hasScans,
  hidesBook,
  postCount,
  reopenCount,
  undoScan,
  waitingFor,
} from './counts.ts';
import '../scan/counting.css';

/** The screen of a stock count: people scan, then somebody compares and posts. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** Show only rows with differences; show the book quantities of a blind count. */
    cntOnlyDiff?: boolean;
    cntBook?: boolean;
    /** What was asked last before differences are posted. */
    cntQuestion?: string | undefined;
  }
}

/**
 * Readonly covers the top level only. Drawing takes counts as they are, and changes go through the
 * functions of counts.ts.
 */
type Count = Readonly<StockCount>;

const num = (text: Piece): Html => html`<span class="num">${text}</span>`;

/** Who may see the book quantities of a blind count asks for them while it is open. */
const seesBook = (count: Count): boolean => !hidesBook(count) && (!count.blind || count.status !== 'open' || !!UI.cntBook);

/** Whether goods moved in the warehouse while it was being counted, apart from sales of the till: those are taken into account. */
const hasMoved = (count: Count): boolean =>
  S.stockDocs.some(
    (document) =>
      document.status === 'posted' &&
      document.kind !== 'adj' &&
      (document.wh === count.wh || document.wh2 === count.wh) &&
      document.created > count.at &&
      !sale(document.invoiced ?? document.credited)?.pos,
  );

/**
 * The warning depends on hasMoved alone and not on the status, so it can also show in review and
 * after posting.
 */
const head = (count: Count): Html => html`
  <p class="cstate">
    <b class="num">${count.no}</b>
    <b>${nm(wh(count.wh))}</b>
    ${count.cat && html`<span>${nm(itemCat(count.cat))}</span>`}
    ${countState(count)}
    ${count.blind && html`<span class="tag">${L('جرد أعمى', 'Blind')}</span>`}
    ${count.byBin && html`<span class="tag">${L('حسب الموقع', 'By bin')}</span>`}
    ${count.note && html`<small>${ownOrder(count.note)}</small>`}
  </p>
  ${
    hasMoved(count) &&
    html`
      <p class="warn">
        ${L(
          'رُحّلت حركات مخزنية على هذا المستودع بعد بدء الجرد. راجع الفروقات بعناية.',
          'Stock movements were posted in this warehouse after the count started. Review the differences carefully.',
        )}
      </p>
    `
  }
`;

/** What posting would write off without a scan. */
function unscannedNote(rows: readonly CountRow[]): Html | false {
  const { items, value } = unscanned(rows);
  const missed = counted(
    items,
    ['صنف واحد لم يُمسح', 'صنفان لم يُمسحا', '# أصناف لم تُمسح', '# صنفاً لم تُمسح'],
    ['1 item was not scanned', '# items were not scanned'],
  );
  // Without missed items this is false instead of markup, so the warning is left out.
  return (
    items > 0 &&
    html`
      <p class="warn">
        ${missed}. ${L('الترحيل يعتبرها صفراً ويشطب من المخزون ', 'Posting counts them as zero and writes off ')}<b>${M(value)} ${cur()}</b>
      </p>
    `
  );
}

/** Whether found goods are a gain, or were there before the books began. */
function offsetField(): Html {
  const opening = role('opening');
  // The empty value stands for gain or loss. It differs from the undefined that postingInput gives
  // when this field is not on the page at all.
  const accounts: Option[] = [
    ['', L('ربح أو خسارة', 'Gain or loss')],
    [opening, accLabel(opening)],
  ];
  return fld(L('الحساب المقابل', 'Offset account'), sel('cn_acc', accounts, countedAgainst()));
}

/** The day on which the differences are posted, such as the last one of the year, and where found goods come from. */
const postingFields = (count: Count, rows: readonly CountRow[]): Html => html`
  <div class="fgrid" data-key="${count.id}">
    ${fld(L('تاريخ التسوية', 'Adjustment date'), inp('cn_date', todayISO(), { type: 'date' }))}
    ${!hidesBook(count) && findsMore(cntLines(rows)) && offsetField()}
  </div>
`;

/** What these fields hold. Without the choice of an offset account, the usual one is taken. */
const postingInput = (): [date: string, offset?: string | undefined] => [v('cn_date'), control('cn_acc')?.value];

function scanBar(count: Count): Html {
  // The id must be that of the field drawn below. count-scanning.ts uses it as well, to empty the
  // field before a code is handled and to put the focus back after a scan is recorded.
  scanHook('cntq', cntScan);
  const bin = UI.cntBin
    ? html`<span>${L('الموقع: ', 'Bin: ')}</span><b class="num">${UI.cntBin}</b>`
    : html`<span>${L('امسح ملصق الموقع', 'Scan a bin label')}</span>`;
  return html`
    <section class="gun">
      ${count.byBin && html`<p class="bin">${bin}</p>`}
      <div class="find">
        ${scanField('cntq', L('امسح الباركود أو اكتب الرمز أو الاسم ثم Enter', 'Scan a barcode or type a code or name, then Enter'), 'cntgo')}
        <button class="btn primary" data-a="camscan" data-cont>${ico('cam', 20)}<span>${L('الكاميرا', 'Camera')}</span></button>
      </div>
      ${chk('cn_ask', !!UI.cntAsk, L('اسأل عن الكمية', 'Ask for quantity'), { on: 'cntask' })}
    </section>
  `;
}

/**
 * recordPending reads these fields by their ids. It also takes the presence of cn_lot as the sign
 * that a lot is required, so the field may be drawn only for items tracked by lot.
 */
function lotFields(itemId: string, whId: string): Html {
  // The same lot can come up in more than one balance of the warehouse. The set offers it once,
  // and the empty lot is skipped when the options are drawn.
  const lots = new Set(slotBal(itemId, whId).map(({ lot }) => lot));
  return html`
    ${fld(
      L('التشغيلة', 'Lot'),
      html`
        <input class="in" id="cn_lot" dir="ltr" autocomplete="off" list="cn_lots" value="${UI.cntPend?.lot}" data-enter="cntpok">
        <datalist id="cn_lots">${[...lots].map((lot) => lot && html`<option value="${lot}"></option>`)}</datalist>
      `,
    )}
    ${fld(L('الانتهاء', 'Expiry'), inp('cn_exp', UI.cntPend?.exp, { type: 'date', max: NO_END }))}
  `;
}

/** The scan that waits for its lot or quantity. */
function pendingScan(count: Count): Html | false {
  // Without a pending scan there is no item, the function returns false and the section is left
  // out.
  const item = itemById(UI.cntPend?.item);
  return (
    !!item &&
    html`
      <section class="pend" aria-label="${L('تسجيل الكمية', 'Record the quantity')}">
        <h2>${nm(item)}</h2>
        <div class="fgrid">
          ${item.track === 'lot' && lotFields(item.id, count.wh)}
          ${fld(L('الكمية', 'Quantity'), inp('cn_qty', UI.cntPend?.qty, { type: 'number', enter: 'cntpok' }))}
        </div>
        <div class="row">
          <button class="btn primary" data-a="cntpok">${L('تسجيل', 'Record')}</button>
          <button class="btn" data-a="cntpno">${L('إلغاء', 'Cancel')}</button>
        </div>
      </section>
    `
  );
}

/**
 * A row that the books expect but nobody scanned has a count of 0 and is not counted.
 */
const isCounted = ({ cnt }: CountRow): boolean => cnt > 0;

/** The items counted so far; when others count as zero, of how many. */
function itemsCounted(count: Count, rows: readonly CountRow[]): Html {
  // The rows of an item follow each other.
  const items = (list: readonly CountRow[]): number => list.filter(({ item }, index) => item !== list[index - 1]?.item).length;
  // Only the first row of an item adds to the number: rows of A, A and B make 2 items. Filtering
  // keeps the order, so this also works on the counted rows. If just one lot of A was scanned, the
  // text is "1/2". The total is left out only when zero is exactly false; a count without that
  // setting shows it.
  return num(items(rows.filter(isCounted)) + (count.zero === false ? '' : `/${items(rows)}`));
}

/** The counters by user name, each with the name and the number of scans. */
function counters(scans: readonly CountScan[]): { name: string; scans: number }[] {
  const people = new Map<string, { name: string; scans: number }>();
  // Keyed by user name, so two people with the same display name stay apart. A later scan
  // overwrites the name, while the map keeps the order in which the counters first appeared. An
  // empty display name gives way to the user name.
  for (const { by, byName } of scans) people.set(by, { name: byName || by, scans: (people.get(by)?.scans ?? 0) + 1 });
  return [...people.values()];
}

const counterNames = (scans: readonly CountScan[]): Piece =>
  scans.length
    ? html.join(
        counters(scans).map(({ name, scans }) => html`<bdi>${name}</bdi> ${num(scans)}`),
        ' · ',
      )
    : '—';

function figures(count: Count, rows: readonly CountRow[], scans: readonly CountScan[]): Html {
  const off = rows.filter(isOff).length;
  // Adds up one direction only, as a positive amount. With row values of 30 and -50, side(-1)
  // gives 50 short and side(1) gives 30 over, while the net above them is -20. Gains and losses
  // that cancel out therefore stay visible.
  const side = (sign: 1 | -1): Html => M(sum(rows, ({ val }) => Math.max(0, sign * val)));
  return html`
    <section class="four sum">
      <div>
        <span>${L('صافي فرق القيمة', 'Net value difference')}</span>
        <b class="net">${M(sum(rows, ({ val }) => val))} <small>${cur()}</small></b>
        <small>${L('عجز ', 'Short ')}${side(-1)} · ${L('زيادة ', 'Over ')}${side(1)}</small>
      </div>
      <div>
        <span>${L('أسطر بها فروقات', 'Lines with differences')}</span>
        <b class="${off ? 'worse' : 'good'}">${num(off)}</b>
        <small>${L('من ', 'of ')}${num(rows.length)}</small>
      </div>
      <div>
        <span>${L('أصناف معدودة', 'Items counted')}</span>
        <b>${itemsCounted(count, rows)}</b>
        <small>${L('مسحات ', 'Scans ')}${num(scans.length)}</small>
      </div>
      <div>
        <span>${L('العدّادون', 'Counters')}</span>
        <b>${num(counters(scans).length)}</b>
        <small>${counterNames(scans)}</small>
      </div>
    </section>
  `;
}

/** Bin, lot and expiry of a row, each when there is one. */
const placeParts = ({ bin, lot, exp }: CountRow): Html[] => [
  ...(bin ? [html`${L('موقع ', 'bin ')}${num(bin)}`] : []),
  ...(lot ? [html`${L('تشغيلة ', 'lot ')}${num(lot)}`] : []),
  ...(exp ? [num(exp)] : []),
];

const itemCell = (row: CountRow): Html => html`
  ${nm(itemById(row.item))}
  <span class="s">${html.join([num(itemById(row.item)?.code), ...placeParts(row)], ' · ')}</span>
`;

/** Serial numbers named in a row. */
const NAMED = 4;

/**
 * With six serial numbers the first four are named and an ellipsis follows; with exactly four
 * there is none. An empty list gives false, so its label disappears too.
 */
const serials = (label: string, sns: readonly string[]): Html | false =>
  sns.length > 0 &&
  html`<span class="s">${label}${html.join(sns.slice(0, NAMED).map(num), L('، ', ', '))}${sns.length > NAMED && '…'}</span>`;

function differenceCell(row: CountRow): Html {
  // isOff decides here as it does for the number of differing lines, the filter and the row class.
  // All of them must use the same test, or the table and its figures would contradict each other.
  if (!isOff(row)) return html`<span class="same">${ico('check', 16)}<span class="heard">${L('مطابق', 'Matches')}</span></span>`;
  const { diff, miss, extra } = row;
  return html`
    <b class="num ${diff < 0 ? 'worse' : 'good'}">${diff > 0 && '+'}${fmtQ(diff)}</b>
    ${serials(L('مفقود: ', 'Missing: '), miss)}
    ${serials(L('زائد: ', 'Extra: '), extra)}
  `;
}

/** What is there now. Goods may have moved since they were scanned. */
function countedCell(row: CountRow): Html {
  // moved is optional. Its text is prepared in any case but shown only when it is not zero: for 10
  // scanned and 2 sold since, the small line tells of the 10 and the -2, below the quantity from
  // countedNow.
  const [scanned, moved] = [fmtQ(row.cnt), fmtQ(row.moved)];
  const then = L(`مُسح ${scanned} ثم ${ltr(moved)}`, `scanned ${scanned}, then ${moved}`);
  return html`${Q(countedNow(row))}${!!row.moved && html`<span class="s">${then}</span>`}`;
}

/**
 * A function rather than a constant, so that the captions are looked up at each drawing and not
 * once when the module loads.
 */
const bookColumns = (): TableColumn<CountRow>[] => [
  { h: L('الدفتري', 'Book'), n: true, f: ({ book }) => Q(book) },
  { h: L('الفرق', 'Difference'), n: true, f: differenceCell, value: ({ diff }) => diff },
  { h: L('قيمة الفرق', 'Value'), n: true, f: (row) => isOff(row) && M(row.val) },
];

function resultTable(count: Count, rows: readonly CountRow[], withBook: boolean): Html {
  // Without book quantities only counted rows are listed. A row with a count of 0 would tell a
  // blind counter that the books expect the item. The filter for differences applies only with the
  // book shown, even if its flag is still set from before.
  const shown = withBook ? rows.filter((row) => !UI.cntOnlyDiff || isOff(row)) : rows.filter(isCounted);
  return tbl(
    [
      { h: L('الصنف', 'Item'), f: itemCell },
      { h: L('المعدود', 'Counted'), n: true, f: (row) => (withBook ? countedCell(row) : Q(row.cnt)) },
      ...(withBook ? bookColumns() : []),
    ],
    shown,
    {
      // The class needs withBook as well, because marking a row would give away that it differs
      // from the books.
      rowCls: (row) => (withBook && isOff(row) ? 'off' : ''),
      emptyT: L('لم يُعدّ شيء بعد', 'Nothing counted yet'),
      ...(count.status === 'open' && { empty: L('امسح أول صنف للبدء.', 'Scan the first item to begin.') }),
    },
  );
}

function result(count: Count, rows: readonly CountRow[], scans: readonly CountScan[], withBook: boolean): Html {
  // The switch is offered only while a blind count is open, to those who may post. It sets
  // UI.cntBook, which seesBook reads; once the count is no longer open, seesBook ignores that
  // flag.
  const mayShow = count.status === 'open' && count.blind && can('inv.post');
  const summary = html`
    <small>
      ${L('أصناف معدودة ', 'Items counted ')}${itemsCounted(count, rows)} · ${L('مسحات ', 'Scans ')}${num(scans.length)}
    </small>
  `;
  // The summary and the counters stand here only when the book is hidden. Otherwise figures shows
  // the same numbers above the table.
  return html`
    <section class="panel${withBook ? ' result' : ' sofar'}">
      <header class="ph">
        <h2>${withBook ? L('النتيجة', 'Result') : L('ما تم عدّه', 'Counted so far')}</h2>
        ${!withBook && summary}
        <div class="end">
          ${mayShow && chk('cn_book', !!UI.cntBook, L('إظهار الدفتري', 'Show book'), { on: 'cntbook' })}
          ${withBook && chk('cn_diff', !!UI.cntOnlyDiff, L('الفروقات فقط', 'Differences only'), { on: 'cntdiff' })}
        </div>
      </header>
      ${
        !withBook &&
        html`<p class="hint">${L('العدّادون ', 'Counters ')}${num(counters(scans).length)}: ${counterNames(scans)}</p>`
      }
      ${resultTable(count, rows, withBook)}
    </section>
  `;
}

/** The user's own latest scans that are listed. */
const LATEST = 8;

function ownScan(scan: CountScan, index: number): Html {
  // Takes hours and minutes out of a date and time: "2026-01-02T08:05:00" becomes "08:05".
  const time = localTime(scan.at).slice(11, 16);
  const parts = [scan.bin, scan.lot, scan.sn && `S/N ${scan.sn}`, time].filter(Boolean);
  const undo = L('تراجع', 'Undo');
  // Index 0 is the newest scan, because latestScans has turned the list round. It alone gets the
  // visible undo caption; the others show just the icon and carry the caption as their aria-label.
  return html`
    <li data-id="${scan.id}"${!index && html` class="last"`}>
      <b class="num">+${fmtQ(scan.qty)}</b>
      <div>
        <b>${nm(itemById(scan.item))}</b>
        <small>${html.join(parts.map(num), ' · ')}</small>
      </div>
      <button class="btn${index > 0 && ' ghost'}" data-a="cntundo" data-id="${scan.id}" aria-label="${undo}">
        ${ico('undo', 17)}${!index && html`<span>${undo}</span>`}
      </button>
    </li>
  `;
}

function latestScans(scans: readonly CountScan[]): Html {
  // Taking the last eight relies on cntScans giving the scans in the order of recording. filter
  // and slice make a new array, so the reverse below does not disturb the list that the other
  // parts of the screen use.
  const own = scans.filter(({ by }) => by === CURU?.username).slice(-LATEST);
  return html`
    <section class="panel mine">
      <header class="ph"><h2>${L('آخر مسحاتي', 'My latest scans')}</h2></header>
      ${own.length ? html`<ul>${own.reverse().map(ownScan)}</ul>` : html`<p class="muted">${L('لا توجد', 'None')}</p>`}
    </section>
  `;
}

/**
 * An open count can be cancelled only while it has no scans; in review the button is there
 * regardless of them. Reopening and posting are offered in review only. Each button carries the id
 * of the count, which its handler reads with idOf.
 */
function buttons(count: Count): Html {
  const { id, status } = count;
  const button = (action: string, icon: string, caption: string, classes = ''): Html => html`
    <button class="btn ${classes}" data-a="${action}" data-id="${id}">${ico(icon, 16)}<span class="lbl">${caption}</span></button>
  `;
  const adjustment = stockDoc(count.adj);
  const cancel = button('cntcancel', 'x', L('إلغاء الجلسة', 'Cancel session'), 'danger');
  return html`
    <button class="btn ghost wideonly" data-a="go" data-r="counts"><span class="lbl">${L('الجلسات', 'Sessions')}</span></button>
    ${status === 'open' && !hasScans(id) && cancel}
    ${status === 'open' && button('cntclose', 'check', L('إنهاء العد ومراجعة', 'Finish & review'))}
    ${status !== 'open' && !hidesBook(count) && printBtns('count', id)}
    ${
      status === 'review' &&
      html`
        ${button('cntreopen', 'undo', L('إعادة فتح', 'Reopen'))}
        ${cancel}
        ${button('cntpost', 'check', L('ترحيل التسوية', 'Post adjustment'), 'primary')}
      `
    }
    ${adjustment && html`<button class="btn" data-a="sdview" data-id="${adjustment.id}">${num(adjustment.no)}</button>`}
  `;
}

/** The open question, which stays while others work, unless that changes it. */
function openQuestion(count: Count): Html {
  const place = UI.cntQuestion && document.getElementById('cn_question');
  // Works out the question anew from the present rows and from the date and account on the page.
  // If it is still the one that was asked, its markup is carried over into the new drawing. If a
  // colleague's scan has changed the amount, the texts differ and the question goes, so nobody
  // says yes to outdated figures. This must run while the old page still stands, since both the
  // fields and the markup are read from it.
  return place && UI.cntQuestion === countQuestion(count, ...postingInput()) ? markupOf(place) : NONE;
}

/** What stands above the differences until they are posted. */
const reviewNotes = (count: Count, rows: readonly CountRow[], withBook: boolean): Html => html`
  ${postingFields(count, rows)}
  <div id="cn_question">${openQuestion(count)}</div>
  ${withBook && unscannedNote(rows)}
`;

export function countView(): ViewResult {
  const count = cntOf(UI.cnt);
  if (!count) {
    // The move to the list waits until this drawing has returned its empty body, instead of
    // starting in the middle of it.
    setTimeout(() => go('counts'));
    return { body: NONE };
  }
  // Rows and scans are taken once per drawing, so that the figures, the table and the notes agree
  // with each other.
  const rows = cntRows(count);
  const scans = cntScans(count);
  const withBook = seesBook(count);
  const isOpen = count.status === 'open';
  const table = result(count, rows, scans, withBook);
  return {
    body: html`
      <div class="${isOpen ? 'scans' : 'review'}">
        ${head(count)}
        ${isOpen && html`${scanBar(count)}${pendingScan(count)}`}
        ${count.status === 'review' && reviewNotes(count, rows, withBook)}
        ${withBook && figures(count, rows, scans)}
        ${isOpen ? html`<div class="cols main-side">${latestScans(scans)}${table}</div>` : table}
      </div>
    `,
    acts: buttons(count),
  };
}

/** Whether somebody else has scans in a count. */
const hasOthers = (id: string): boolean => S.countScans.some(({ cnt, by }) => cnt === id && by !== CURU?.username);

/** What to ask before the differences of a count are posted. Counters of a blind count don't learn what they are. */
export function countQuestion(count: Count, date = todayISO(), offset?: string): string {
  const rows = cntRows(count);
  const { value } = unscanned(rows);
  // Says that something is written off, but not how much. If nothing of value was missed, the
  // question is empty.
  if (hidesBook(count)) return value ? L('شطب ما لم يُمسح؟', 'Write off what was not scanned?') : '';
  // Built with the date and account that posting would use, so the question depends on both and
  // must be worked out again when either changes.
  const adjustment = adjustmentOf(count, date, cntLines(rows), offset);
  const no = waitingFor(adjustment)?.no ?? '';
  const waiting = L(
    `الطلب ${ltr(no)} يُدخل البضاعة نفسها وينتظر الاعتماد. رحّل الجرد بعد اعتماده، وإلا حُسبت مرتين.`,
    `Request ${no} brings in the same goods and awaits approval. Post the count after that, or they count twice.`,
  );
  const missed = value && L(`شطب ${fmt(value)} لم يُمسح؟`, `Write off ${fmt(value)} that was not scanned?`);
  // A waiting request takes the place of the usual stock question. The write-off is added after
  // either of them, and parts that are empty or 0 drop out. With no request, no stock question and
  // 120 not scanned, only the write-off of 120 is asked about; with nothing to ask, the result is
  // ''.
  return [no ? waiting : stockQuestion(adjustment), missed].filter(Boolean).join(' ');
}

const tick = (field: Field): boolean => (field as HTMLInputElement).checked;

export function install(): void {
  list();
  VIEWS.add({ counts: countList, count: countView });
  ON.add({
    cntask(field) {
      // No redraw is needed, because takeCode reads the flag at the next scan.
      UI.cntAsk = tick(field);
    },
    cntdiff(field, _argument, kind) {
      UI.cntOnlyDiff = tick(field);
      // Every event stores the state, but only a change event draws the screen again.
      if (kind === 'change') refresh();
    },
    cntbook(field, _argument, kind) {
      UI.cntBook = tick(field);
      if (kind === 'change') refresh();
    },
  });
  ACT.add(null, {
    cntgo: enterCode,
    cntpno() {
      // Drops the pending scan without recording it. Scans that were recorded before stay as they
      // are.
      UI.cntPend = undefined;
      refresh();
    },
  });
  ACT.add('inv.create', {
    cntpok: recordPending,
    cntundo: (button) => finish(() => undoScan(idOf(button))),
    cntclose(button) {
      // The order matters: a pending scan is recorded first, and if that fails, the count stays
      // open and the focus goes to the field that needs input. Only then is the user asked to
      // confirm, and only when somebody else has scans in this count.
      if (isRecorded() && (!hasOthers(idOf(button)) || confirmed(button, L('إنهاء العد للجميع؟', 'Finish for everybody?'))))
        finish(() => finishCount(idOf(button)));
    },
    cntreopen: (button) => finish(() => reopenCount(idOf(button))),
    cntpost(button) {
      const count = cntOf(idOf(button));
      // Stored before it is asked, because openQuestion compares it with a fresh one at each
      // redraw. It is worked out anew at every press, so the answer belongs to the present rows
      // and fields.
      UI.cntQuestion = count && countQuestion(count, ...postingInput());
      if (asksFirst(button, UI.cntQuestion, L('نعم، رحّلها', 'Yes, post it'), 'cn_question')) return;
      finish(() => postCount(idOf(button), ...postingInput()), L('تم الترحيل', 'Posted'));
    },
  });
  ACT.add('inv.cancel', {
    cntcancel(button) {
      if (confirmed(button, L('تأكيد الإلغاء', 'Confirm cancel'))) finish(() => cancelCount(idOf(button)));
    },
  });
}
