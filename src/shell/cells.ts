import { type Html, html, type Piece } from '../kernel/html.ts';
import { seal } from '../kernel/seal.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { hasEnd, localTime } from '../ledger/dates.ts';
import { item } from '../ledger/lookups.ts';
import { fmt, fmtQ, isNegative, unitDecimals } from '../ledger/money.ts';

/** The product mark. */
export const mark = (size = 44): Html => seal(html`width="${size}" height="${size}" role="img" aria-label="Tarqel"`);

/** Status codes with their labels and badge classes. */
const STATES: Record<string, readonly [ar: string, en: string, badge: string]> = {
  draft: ['مسودة', 'Draft', 'draft'],
  open: ['مفتوحة', 'Open', 'open'],
  issued: ['صادرة', 'Issued', 'open'],
  posted: ['مرحّل', 'Posted', 'open'],
  approved: ['معتمدة', 'Approved', 'open'],
  paid: ['مسددة', 'Paid', 'paid'],
  covered: ['مغطاة', 'Covered', 'partial'],
  partial: ['مسددة جزئياً', 'Partly paid', 'partial'],
  overdue: ['متأخرة', 'Overdue', 'overdue'],
  void: ['ملغاة', 'Cancelled', 'void'],
  cancelled: ['ملغى', 'Cancelled', 'void'],
  active: ['نشط', 'Active', 'open'],
  disposed: ['مستبعد', 'Disposed', 'closed'],
  closed: ['مغلق', 'Closed', 'closed'],
  inactive: ['موقوف', 'Inactive', 'closed'],
  ok: ['سليم', 'OK', 'paid'],
  warn: ['منخفض', 'Low', 'partial'],
  bad: ['نفد', 'Out', 'overdue'],
  reversed: ['معكوس', 'Reversed', 'void'],
  pending: ['بانتظار الاعتماد', 'Awaiting approval', 'partial'],
};

/** Goods that are named in a line of text. */
const NAMED = 20;

/** Items with their quantities in a line of text: of thousands the first, and how many more there are. */
export const goodsText = (lines: readonly { item: string; qty: number }[]): Html => html`
  ${html.join(
    lines.slice(0, NAMED).map(({ item: id, qty }) => html`${nm(item(id))} × <span class="num">${fmtQ(qty)}</span>`),
    L('، ', ', '),
  )}${lines.length > NAMED && html` …+<span class="num">${lines.length - NAMED}</span>`}
`;

/** Whether a status of a document is called the same on all screens. */
export const hasName = (status: string): boolean => status !== 'ok' && Object.hasOwn(STATES, status);

/** A status badge, with its own label or a given one. */
export function pill(status: string, text?: Piece): Html {
  const [ar, en, badge] = Object.hasOwn(STATES, status)
    ? (STATES[status] as readonly [string, string, string])
    : [status, status, 'closed'];
  return html`<span class="pill ${badge}">${text ?? L(ar, en)}</span>`;
}

/** A money figure: left to right, red in brackets when negative. */
export const M = (value: unknown, decimals?: number): Html =>
  html`<span class="num${isNegative(value) ? ' neg' : ''}">${fmt(value, decimals)}</span>`;

/** By how much something on account has lowered the amount that it stands beside. */
export const afterAccount = (used: number): Html => html`${L('بعد خصم ', 'after ')}${M(used)} ${L('من الحساب', 'on account')}`;

/** A unit price or unit cost, with as many decimals as it has. */
export const unitPrice = (value: number): Html => M(value, unitDecimals([value]));

/** The cells of a column of unit prices or unit costs, all with as many decimals as the longest needs. */
export function unitPrices<T>(rows: readonly T[], priceOf: (row: T) => number | undefined): (row: T) => Html {
  const decimals = unitDecimals(rows.map(priceOf));
  return (row) => M(priceOf(row), decimals);
}

/** A quantity. */
export const Q = (value: unknown): Html => html`<span class="num">${fmtQ(value)}</span>`;

/** A date. */
export const D = (date: string | null | undefined): Html =>
  date ? html`<span class="num">${date}</span>` : html`<span class="muted">—</span>`;

/** A period. It has its own direction, because dates alone would let a table cell read from the left in Arabic. */
export const dateRange = (from: string | undefined, to: string | undefined, open?: string): Html => html`
  <span dir="${L('rtl', 'ltr')}">${open && !from ? open : D(from)} ${L('←', '→')} ${hasEnd(to) ? D(to) : (open ?? D(''))}</span>
`;

/** A stored time by the company's clock: date, hour and minute, or cut to a length. */
export const stamp = (at: string | undefined, length = 16): Html => D(at && localTime(at).slice(0, length).replace('T', ' '));

/** A date, or a hyphenated word with a digit, such as FA-00001 or INV-SENSORS-1. */
const CODE = /(\b\d{4}-\d\d-\d\d\b|\b[A-Za-z](?=[\w/-]*\d)[\w/]*(?:-[\w/]+)+)/;

/** A text whose dates and codes are not broken at their hyphens and don't decide the direction of the whole text. */
export function wholeCodes(text: string): Piece {
  const parts = text.split(CODE);
  // On phones, a cell of words has no label beside it, also when it names a document.
  const hasWords = parts.some((part, index) => index % 2 === 0 && /\p{L}/u.test(part));
  return parts.map((part, index) =>
    index % 2 ? html`<span class="num${hasWords && ' inline'}" dir="ltr">${part}</span>` : part,
  );
}

/** User text in its own direction: an English name on an Arabic page, or the reverse. */
export const ownOrder = (value: Piece): Piece => (typeof value === 'string' ? html`<bdi>${wholeCodes(value)}</bdi>` : value);

/** One cell of `<dl class="facts">`; nothing without a value. */
export const fact = (label: string, value: Piece, classes = ''): Html | false =>
  !!value &&
  html`
    <div${classes && html` class="${classes}"`}>
      <dt>${label}</dt>
      <dd>${ownOrder(value)}</dd>
    </div>
  `;

/**
 * The name of a row or tile that opens something: a button that can be pressed anywhere on the element around it, which
 * may have other buttons. Without a target it is plain text.
 */
export const opener = (target: Html | false | undefined, name: Piece): Piece =>
  target ? html`<button type="button" class="opener"${target}>${name}</button>` : name;

/**
 * Key figures in a row: name, figure, and optionally a line beneath and the route that a click opens. When one figure has
 * a line beneath, the others keep its place, so that all figures stand in line.
 */
export function kpis(figures: readonly (readonly [name: Piece, figure: Piece, more?: Piece, route?: string])[]): Html {
  const hasMore = figures.some(([, , more]) => more);
  return html`
    <div class="kpis">
      ${figures.map(
        ([name, figure, more, route]) => html`
          <div class="kpi"${route && html` data-a="go" data-r="${route}" role="button" tabindex="0"`}>
            ${name}
            <b>${figure}</b>
            ${hasMore && html`<span>${more || '\u00a0'}</span>`}
          </div>
        `,
      )}
    </div>
  `;
}

type Figure = readonly [name: Piece, value: Piece, more?: Piece];

/** The figures at the head of a screen that people work on all day; the first one leads. */
export const figs = (figures: readonly Figure[]): Html => html`
  <dl class="figs">
    ${figures.map(
      ([name, value, more], i) => html`
        <div${i === 0 && html` class="lead"`}>
          <dt>${name}</dt>
          <dd>${value}</dd>
          ${more && html`<dd class="s">${more}</dd>`}
        </div>
      `,
    )}
  </dl>
`;

const FIRST = 50;

/** The first records of a list that is no table, and a button for the others: laying out thousands takes seconds. */
export const firstOf = <T>(records: readonly T[], draw: (some: readonly T[]) => Html): Html => html`
  ${draw(records.slice(0, FIRST))}
  ${
    records.length > FIRST &&
    html`
      <details class="fold" data-keep="open">
        <summary>${L('عرض الباقين', 'Show the others')} (${records.length - FIRST})</summary>
        ${draw(records.slice(FIRST))}
      </details>
    `
  }
`;

/** The number of a document; drafts have none. */
export const docNo = (no: string): Html =>
  no ? html`<span class="num code">${no}</span>` : html`<span class="muted">${L('مسودة', 'Draft')}</span>`;

export const cur = (): string => S?.settings.currency || 'SAR';
