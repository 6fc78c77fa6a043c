import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { billBalance, saveBill } from '../../ledger/documents/bills.ts';
import { bookedPrice, foreignBalance, foreignPrice, fxList, fxRate, inCurrency, isFx } from '../../ledger/documents/exchange.ts';
import { saleBalance, saveSale } from '../../ledger/documents/sales.ts';
import { fmt, fmtRate, halfUnit } from '../../ledger/money.ts';
import type { Bill, DocCurrency, DocTotals, Sale } from '../../ledger/records.ts';
import { cur, fact, M } from '../../shell/cells.ts';
import { figure, fld, inp, type Option, sel, v } from '../../shell/fields.ts';
import { ON } from '../../shell/registries.ts';
import { ROW_MARKS } from '../../shell/tables/tables.ts';
import { type GridLine, linesTotal } from '../lines/line-columns.ts';
import { LCOLS, moneyTotals } from '../lines/line-kinds.ts';
import { cleanLines, redrawLines } from '../lines/lines.ts';
import { isTyped, refill } from '../lines/refill.ts';
import { EDITOR_FIELDS, VIEW_PANELS } from '../places.ts';
import { fxOn, inOwnCurrency, oldRates } from './currency-settings.ts';

/** Documents written in another currency than the books, which always stay in the company's own. */

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    /** The currency and rate being entered; nothing for the company's own. */
    fc?: { cur: string; rate: number } | null;
  }
}

type WithCurrency = { fc?: DocCurrency | null };

/** The totals of a document in its own currency. */
export const fxTotals = (document: WithCurrency): DocTotals | undefined =>
  isFx(document) ? inCurrency(document.fc.cur, () => linesTotal(document.fc.lines)) : undefined;

export const fxAmt = (amount: number, code: string): Html => html`${inCurrency(code, () => M(amount))} <small>${code}</small>`;

const enteredCurrency = (doc: EditedDocument | null): { cur: string; rate: number } | undefined =>
  doc?.fc && doc.fc.cur !== cur() ? doc.fc : undefined;

/** A price of the books in the currency being entered. */
function enteredPrice(price: GridLine['price']): number {
  const rate = enteredCurrency(DOC)?.rate;
  return rate ? foreignPrice(Number(price), rate) : Number(price);
}

/** The prices of lines that were made from records of the books, in the books' own currency. */
const given = new WeakMap<GridLine, GridLine['price']>();

/** Notes that the lines of a new document were made from the books: until a price is typed, it follows the currency. */
export function notePrices(lines: readonly GridLine[]): void {
  for (const line of lines) given.set(line, line.price);
}

/** Lines made from records of the books, as they stand in the edited document. */
export const enteredPrices = (lines: readonly GridLine[]): GridLine[] =>
  lines.map((line) => {
    const entered = { ...line, price: enteredPrice(line.price) };
    given.set(entered, line.price);
    return entered;
  });

/** Changes the currency or its rate. Prices follow, apart from those that were typed. */
function changeCurrency(doc: EditedDocument, change: () => void): void {
  const isGiven = (line: GridLine): boolean => given.has(line) && line.price === enteredPrice(given.get(line));
  const lines = doc.lines.filter((line) => isGiven(line) && !isTyped(line, 'price'));
  refill(change);
  for (const line of lines) line.price = enteredPrice(given.get(line));
  redrawLines();
}

/** Lines entered in a currency as they are booked. */
const toBooks = (lines: readonly GridLine[], rate: number): GridLine[] =>
  lines.map((line) => ({ ...line, price: bookedPrice(Number(line.price), rate) }));

/**
 * The lines of the edited document in the money of the books, with the currency in which they were
 * entered. The grid keeps what the user typed, so that a refused save can be tried again.
 */
export function bookedLines(kind: string): { lines: GridLine[]; fc: DocCurrency | null } {
  const lines = cleanLines(kind);
  const currency = enteredCurrency(DOC);
  if (!currency) return { lines, fc: null };
  if (!(currency.rate > 0)) fail('أدخل سعر الصرف', 'Enter the exchange rate');
  return {
    lines: toBooks(lines, currency.rate),
    fc: { ...currency, lines: structuredClone(DOC?.lines ?? []) },
  };
}

/** The lines and the currency with which an editor opens a stored document. */
export const enteredLines = (document: WithCurrency & { lines?: GridLine[] }): Pick<EditedDocument, 'lines' | 'fc'> =>
  isFx(document)
    ? { lines: structuredClone(document.fc.lines), fc: { cur: document.fc.cur, rate: document.fc.rate } }
    : { lines: structuredClone(document.lines ?? []), fc: null };

/** The currencies offered in an editor. A document keeps a currency that has been switched off since. */
function currencyOptions(chosen: string): Option[] {
  const options: Option[] = [
    [cur(), `${cur()} · ${L('العملة الأساسية', 'base')}`],
    ...fxList().map((currency): Option => [currency.code, `${currency.code} · ${nm(currency)}`]),
  ];
  return options.some(([code]) => code === chosen) ? options : [...options, [chosen, chosen]];
}

/** Currency and rate in the editors of invoices and bills. */
function fxHead(): Html {
  const chosen = DOC?.fc?.cur ?? cur();
  const rate = inp('s_rate', DOC?.fc?.rate || '', { type: 'number', on: 'fxrate' });
  return html`
    ${fld(L('العملة', 'Currency'), sel('s_cur', currencyOptions(chosen), chosen, { on: 'fxcur' }))}
    ${chosen !== cur() && fld(L(`سعر الصرف (${cur() === 'SAR' ? 'ريال' : ltr(cur())} لكل وحدة)`, `Rate (${cur()} per unit)`), rate, '', true)}
    ${chosen !== cur() && oldRates()}
  `;
}

function documentTotals(doc: EditedDocument): Html {
  const currency = enteredCurrency(doc);
  if (!currency) return moneyTotals(doc, cur());
  const { net, vat, total } = linesTotal(toBooks(doc.lines, currency.rate));
  const booked = (amount: number): Html => html`<span class="num">${fmt(amount)}</span>`;
  return html`
    ${inCurrency(currency.cur, () => moneyTotals(doc, currency.cur))}
    <dd class="full hint">
      ${L(`${inOwnCurrency()} حسب سعر `, `In ${cur() === 'SAR' ? 'riyals' : cur()} at `)}<span class="num">${fmtRate(currency.rate)}</span>: ${html.join(
        [
          html`${L('قبل الضريبة ', 'net ')}${booked(net)}`,
          html`${L('الضريبة ', 'VAT ')}${booked(vat)}`,
          html`<b>${booked(total)} ${cur()}</b>`,
        ],
        ' · ',
      )}
    </dd>
  `;
}

/** The panel on top of the view of a document in another currency. */
function fxPanel(document: Sale | Bill, balance: number): Html | undefined {
  const total = fxTotals(document);
  if (!total || !isFx(document)) return undefined;
  const { cur: code, rate } = document.fc;
  const currency = html`${code} · ${L('سعر المستند', 'document rate')} <span class="num">${fmtRate(rate)}</span>`;
  return html`
    <dl class="facts">
      ${fact(L('العملة', 'Currency'), currency)}
      ${fact(L('الإجمالي', 'Total'), fxAmt(total.total, code))}
      ${balance > halfUnit() && fact(L('المتبقي', 'Outstanding'), fxAmt(foreignBalance(document, balance), code))}
    </dl>
  `;
}

/** Prices of items are filled in, and totals shown, in the currency being entered. */
function extendLines(kind: string): void {
  const lines = LCOLS[kind];
  if (!lines) return;
  lines.totals = documentTotals;
  const { fill } = lines;
  if (fill)
    lines.fill = (line, chosen) => {
      fill(line, chosen);
      line.price = enteredPrice(line.price);
    };
}

/** Credit notes are always in the currency of the books. */
const mayHaveCurrency = (kind: string, record: unknown): boolean =>
  kind === 'bill' || (kind === 'sale' && (record as Partial<Sale>).kind !== 'cn');

export function install(): void {
  extendLines('sale');
  extendLines('bill');
  // A document saved without a currency is in the company's own. A credit note keeps what it has.
  saveSale.wrap('currencies', (earlier) => (sale) => earlier(sale.kind === 'cn' ? sale : { ...sale, fc: sale.fc ?? null }));
  saveBill.wrap('currencies', (earlier) => (bill) => earlier({ ...bill, fc: bill.fc ?? null }));
  EDITOR_FIELDS.add('currencies', (kind, record) =>
    mayHaveCurrency(kind, record) && fxOn() ? html`<div class="fgrid full" id="fxhead">${fxHead()}</div>` : undefined,
  );
  VIEW_PANELS.add('currencies', (kind, record) => {
    if (kind === 'sale') return fxPanel(record, saleBalance(record));
    return kind === 'bill' ? fxPanel(record, billBalance(record)) : undefined;
  });
  ROW_MARKS.add('currencies', (action, row) => {
    const document = row as WithCurrency;
    return ['saleview', 'billview'].includes(action) && isFx(document)
      ? html` <span class="tag">${document.fc.cur}</span>`
      : undefined;
  });
  ON.add({
    fxcur(field, _argument, kind) {
      const doc = DOC;
      if (!doc || kind !== 'change') return;
      const code = field.value;
      const rate = doc.fc?.cur === code ? doc.fc.rate : fxRate(code, v('s_date') || v('b_date'));
      changeCurrency(doc, () => {
        doc.fc = code === cur() ? null : { cur: code, rate };
      });
      redraw('fxhead', fxHead(), true);
    },
    fxrate(field) {
      const { fc } = DOC ?? {};
      if (!DOC || !fc) return;
      changeCurrency(DOC, () => {
        fc.rate = figure(field.value);
      });
    },
  });
}
