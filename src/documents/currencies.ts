import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { redraw } from '../kernel/morph.ts';
import { slot } from '../kernel/slot.ts';
import { DOC, type EditedDocument, S } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { billBalance, saveBill } from '../ledger/bills.ts';
import { todayISO } from '../ledger/dates.ts';
import { bookedAmount, bookedPrice, foreignAmount, foreignPrice, fxEnsureAcc, isFx } from '../ledger/exchange.ts';
import { fmt } from '../ledger/money.ts';
import { CENT } from '../ledger/posting.ts';
import type { Bill, DocCurrency, DocTotals, Sale } from '../ledger/records.ts';
import { saleBalance, saveSale } from '../ledger/sales.ts';
import { cur, fact, M } from '../shell/cells.ts';
import { figure, fld, inCell, inp, sel, ticked, vn } from '../shell/fields.ts';
import { ACT, ON } from '../shell/registries.ts';
import { addSection, changeSettings } from '../shell/settings.ts';
import { ROW_MARKS } from '../shell/tables.ts';
import { can } from '../tenancy/rights.ts';
import { cleanLines, type GridLine, LCOLS, linesTotal, moneyTotals, redrawTotals } from './lines.ts';
import { EDITOR_FIELDS, VIEW_PANELS } from './places.ts';

/** Documents written in another currency than the books, which always stay in the company's own. */

/** A currency as the settings keep it; the rate is in company money for one unit. */
export interface Currency {
  code: string;
  ar: string;
  en: string;
  rate: number;
  on: boolean;
}

declare module '../ledger/records.ts' {
  interface CompanySettings {
    fx?: { list: Currency[]; at: string };
  }
}

declare module '../kernel/state.ts' {
  interface EditedDocument {
    /** The currency and rate being entered; nothing for the company's own. */
    fc?: { cur: string; rate: number } | null;
  }
}

/** Buttons beside "Save" in the currency settings. */
export const CURRENCY_BUTTONS = slot<[], Html>();

/** The currencies offered, with their usual rates in riyals. */
export const FX_DEF: readonly Omit<Currency, 'on'>[] = [
  { code: 'USD', ar: 'دولار أمريكي', en: 'US dollar', rate: 3.75 },
  { code: 'EUR', ar: 'يورو', en: 'Euro', rate: 4.05 },
  { code: 'GBP', ar: 'جنيه إسترليني', en: 'Pound sterling', rate: 4.75 },
  { code: 'AED', ar: 'درهم إماراتي', en: 'UAE dirham', rate: 1.0211 },
  { code: 'KWD', ar: 'دينار كويتي', en: 'Kuwaiti dinar', rate: 12.2 },
  { code: 'BHD', ar: 'دينار بحريني', en: 'Bahraini dinar', rate: 9.95 },
  { code: 'QAR', ar: 'ريال قطري', en: 'Qatari riyal', rate: 1.03 },
  { code: 'OMR', ar: 'ريال عماني', en: 'Omani rial', rate: 9.74 },
  { code: 'EGP', ar: 'جنيه مصري', en: 'Egyptian pound', rate: 0.077 },
  { code: 'CNY', ar: 'يوان صيني', en: 'Chinese yuan', rate: 0.52 },
];

export const fxList = (): Currency[] => (S.settings.fx?.list ?? []).filter((one) => one.on !== false && one.code !== cur());
export const fxOf = (code: string): Currency | undefined => fxList().find((one) => one.code === code);
export const fxOn = (): boolean => fxList().length > 0;
export const fxRate = (code: string): number => (code === cur() ? 1 : (fxOf(code)?.rate ?? 0));

type Foreign = { fc?: DocCurrency | null };

/** The totals of a document in its own currency. */
export const fxTotals = (d: Foreign): DocTotals | undefined => (isFx(d) ? linesTotal(d.fc.lines) : undefined);

export const fxAmt = (amount: number, code: string): Html => html`${M(amount)} <small>${code}</small>`;

const foreign = (doc: EditedDocument | null): { cur: string; rate: number } | undefined =>
  doc?.fc && doc.fc.cur !== cur() ? doc.fc : undefined;

/** A price of the books in the currency being entered. */
function entered(price: GridLine['price']): number {
  const rate = foreign(DOC)?.rate;
  return rate ? foreignPrice(Number(price), rate) : Number(price);
}

/** Lines made from records of the books, as they stand in the edited document. */
export const enteredPrices = (lines: readonly GridLine[]): GridLine[] =>
  lines.map((line) => ({ ...line, price: entered(line.price) }));

/**
 * The lines of the edited document as the books take them, with the currency they were entered in.
 * The grid keeps what the user typed, whatever becomes of the save.
 */
export function bookedLines(kind: string): { lines: GridLine[]; fc: DocCurrency | null } {
  const lines = cleanLines(kind);
  const currency = foreign(DOC);
  if (!currency) return { lines, fc: null };
  if (!(currency.rate > 0)) fail('أدخل سعر الصرف', 'Enter the exchange rate');
  return {
    lines: lines.map((line) => ({ ...line, price: bookedPrice(Number(line.price), currency.rate) })),
    fc: { ...currency, lines: structuredClone(DOC?.lines ?? []) },
  };
}

/** The lines and the currency with which an editor opens a stored document. */
export const enteredLines = (d: Foreign & { lines?: GridLine[] }): Pick<EditedDocument, 'lines' | 'fc'> =>
  isFx(d)
    ? { lines: structuredClone(d.fc.lines), fc: { cur: d.fc.cur, rate: d.fc.rate } }
    : { lines: structuredClone(d.lines ?? []), fc: null };

/** Currency and rate in the editors of invoices and bills. */
function fxHead(): Html {
  const chosen = DOC?.fc?.cur ?? cur();
  const known = fxList();
  // A document keeps a currency that has been switched off since.
  const codes =
    known.some((one) => one.code === chosen) || chosen === cur()
      ? known
      : [...known, { code: chosen, ar: '', en: '', rate: 0, on: false }];
  return html`${fld(
    L('العملة', 'Currency'),
    sel(
      's_cur',
      [
        [cur(), `${cur()} · ${L('العملة الأساسية', 'base')}`],
        ...codes.map((one) => [one.code, [one.code, nm(one)].filter(Boolean).join(' · ')] as const),
      ],
      chosen,
      { on: 'fxcur' },
    ),
  )}${chosen !== cur() && fld(L('سعر الصرف (ريال لكل وحدة)', 'Rate (SAR per unit)'), inp('s_rate', DOC?.fc?.rate || '', { type: 'number', on: 'fxrate' }), '', true)}`;
}

function documentTotals(doc: EditedDocument): Html {
  const currency = foreign(doc);
  if (!currency) return moneyTotals(doc, cur());
  const total = linesTotal(doc.lines);
  const base = (amount: number): string => fmt(bookedAmount(amount, currency.rate));
  return html`${moneyTotals(doc, currency.cur)}<dd class="full hint">${L('بالريال حسب سعر ', 'In riyals at ')}<span class="num">${fmt(currency.rate, 4)}</span>: ${html.join(
    [
      html`${L('قبل الضريبة ', 'net ')}<span class="num">${base(total.net)}</span>`,
      html`${L('الضريبة ', 'VAT ')}<span class="num">${base(total.vat)}</span>`,
      html`<b><span class="num">${base(total.total)}</span> ${cur()}</b>`,
    ],
    ' · ',
  )}</dd>`;
}

/** The panel on top of the view of a document in another currency. */
function fxPanel(d: Sale | Bill, balance: number): Html | undefined {
  const total = fxTotals(d);
  if (!total || !isFx(d)) return undefined;
  const { cur: code, rate } = d.fc;
  return html`<dl class="facts">${fact(
    L('العملة', 'Currency'),
    html`${code} · ${L('سعر المستند', 'document rate')} <span class="num">${fmt(rate, 4)}</span>`,
  )}${fact(L('الإجمالي', 'Total'), fxAmt(total.total, code))}${balance > CENT && fact(L('المتبقي', 'Outstanding'), fxAmt(foreignAmount(balance, rate), code))}</dl>`;
}

/** The rows of the currency settings: those offered, then others that were saved once. */
function settingsRows(): Currency[] {
  const saved = S.settings.fx?.list ?? [];
  const offered = FX_DEF.filter((one) => one.code !== cur()).map((one) => {
    const own = saved.find((row) => row.code === one.code);
    // The usual rates are in riyals: another company enters its own.
    return { ...one, rate: own?.rate ?? (cur() === 'SAR' ? one.rate : 0), on: !!own && own.on !== false };
  });
  return [...offered, ...saved.filter((row) => row.code !== cur() && !FX_DEF.some((one) => one.code === row.code))];
}

/** The section "Currencies" of the settings. */
function currencySettings(): Html {
  const ro = !can('setup.manage');
  const rate = L('السعر بالريال', 'Rate in SAR');
  return html`<p class="hint">${L(
    'فعّل العملات التي تتعامل بها وحدّث أسعارها. الدفاتر والضريبة تبقى بالريال، والفاتورة تُطبع بالعملتين. عند التحصيل أو السداد بسعر مختلف يُسجل ربح أو خسارة فروق العملة تلقائياً.',
    'Switch on the currencies you deal in and keep their rates current. The books and VAT stay in riyals; documents print both. Settling at a different rate posts the exchange gain or loss automatically.',
  )}</p>
  <div class="tw"><table class="t"><thead><tr><th>${L('مفعّلة', 'On')}</th><th>${L('العملة', 'Currency')}</th><th class="n">${rate}</th></tr></thead><tbody>${settingsRows().map(
    (row) =>
      html`<tr class="ctl" data-key="${row.code}"><td><label class="chk"><input type="checkbox" id="fx_on_${row.code}" aria-label="${row.code}"${row.on && html` checked`}${ro && html` disabled`}></label></td><td><b>${row.code}</b> ${nm(row) || row.code}</td><td class="n">${inCell(
        () => `${rate} ${row.code}`,
        () => inp(`fx_rate_${row.code}`, row.rate || '', { type: 'number', ro }),
      )}</td></tr>`,
  )}</tbody></table></div>
  ${!ro && html`<div class="row"><button class="btn primary" data-a="fxsave">${L('حفظ', 'Save')}</button>${CURRENCY_BUTTONS()}</div>`}`;
}

const saveCurrencies = (): void =>
  changeSettings('currencies', L('تم الحفظ', 'Saved'), () => {
    if (!can('setup.manage')) fail('لا تملك صلاحية الإعدادات', 'You cannot change settings');
    const saved = S.settings.fx?.list ?? [];
    const list = settingsRows()
      .map((row) => ({ ...row, rate: vn(`fx_rate_${row.code}`), on: ticked(`fx_on_${row.code}`) }))
      .filter((row) => row.on || saved.some((one) => one.code === row.code));
    for (const row of list) if (row.on && !(row.rate > 0)) fail(`أدخل سعر ${row.code}`, `Enter the rate of ${row.code}`);
    keep(S.settings).fx = { list, at: todayISO() };
    if (fxOn()) fxEnsureAcc();
  });

const drawHead = (): void => {
  redraw('fxhead', fxHead(), true);
  redrawTotals();
};

export function install(): void {
  for (const kind of ['sale', 'bill']) {
    const lines = LCOLS[kind];
    if (!lines) continue;
    lines.totals = documentTotals;
    const { fill } = lines;
    if (fill)
      lines.fill = (line, chosen) => {
        fill(line, chosen);
        line.price = entered(line.price);
      };
  }
  // Who saves without a currency writes in the company's own; a credit note follows its invoice's booked lines.
  saveSale.wrap('currencies', (earlier) => (d) => earlier(d.kind === 'cn' ? d : { ...d, fc: d.fc ?? null }));
  saveBill.wrap('currencies', (earlier) => (d) => earlier({ ...d, fc: d.fc ?? null }));
  EDITOR_FIELDS.add('currencies', (kind, record) =>
    (kind === 'bill' || (kind === 'sale' && (record as Partial<Sale>).kind !== 'cn')) && fxOn()
      ? html`<div class="fgrid full" id="fxhead">${fxHead()}</div>`
      : undefined,
  );
  VIEW_PANELS.add('currencies', (kind, record) =>
    kind === 'sale'
      ? fxPanel(record as Sale, saleBalance(record as Sale))
      : kind === 'bill'
        ? fxPanel(record as Bill, billBalance(record as Bill))
        : undefined,
  );
  ROW_MARKS.add('currencies', (action, row) =>
    ['saleview', 'billview'].includes(action) && isFx(row as Foreign)
      ? html` <span class="tag">${(row as { fc: DocCurrency }).fc.cur}</span>`
      : undefined,
  );
  ON.add({
    fxcur(field, _argument, kind) {
      if (!DOC || kind !== 'change') return;
      const code = field.value;
      DOC.fc = code === cur() ? null : { cur: code, rate: DOC.fc?.cur === code ? DOC.fc.rate : fxRate(code) };
      drawHead();
    },
    fxrate(field) {
      if (DOC?.fc) DOC.fc.rate = figure(field.value);
      redrawTotals();
    },
  });
  addSection({ key: 'fx', ar: 'العملات', en: 'Currencies', body: currencySettings });
  ACT.add('setup.manage', { fxsave: saveCurrencies });
}
