/*
 * Keeps the list of foreign currencies a company deals in, with a rate for each, and draws the
 * settings section where they are edited. The section's rows merge the built-in offers with what
 * was saved in S.settings.fx, and saving reads the typed rates and ticks back through field ids
 * built from the currency codes. Rates replaced on a later day move into a dated history on the
 * currency. Editors and dialogs elsewhere use the small helpers here to ask whether currencies are
 * in use, to word amounts and to warn of an old rate.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { daysBetween, todayISO } from '../../ledger/dates.ts';
import { type Currency, fxEnsureAcc, fxList } from '../../ledger/documents/exchange.ts';
import { cur, D } from '../../shell/cells.ts';
import { inCell, inp, ticked, vn } from '../../shell/fields.ts';
import { ACT } from '../../shell/registries.ts';
import { addSection, changeSettings } from '../../shell/settings/settings.ts';
import { can } from '../../tenancy/rights.ts';

/** The currencies in which documents can be written, with their rates. */

/** Buttons beside "Save" in the currency settings. */
export const CURRENCY_BUTTONS = slot<[], Html>();

/** The currencies offered, with their usual rates in riyals. */
const FX_DEF: readonly Omit<Currency, 'on'>[] = [
  { code: 'SAR', ar: 'ريال سعودي', en: 'Saudi riyal', rate: 1 },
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

export const fxOn = (): boolean => fxList().length > 0;

/** The currencies offered, then others that were saved once. */
function settingsRows(): Currency[] {
  const saved = S.settings.fx?.list ?? [];
  const offered = FX_DEF.filter(({ code }) => code !== cur()).map((currency) => {
    // A rate that was saved wins over the usual one, even a saved 0, because ?? falls back just
    // for a missing value. Spreading the saved entry first carries its history along, while code
    // and names come from the offer. A currency never saved starts switched off; a saved one
    // without an "on" value counts as on.
    const own = saved.find(({ code }) => code === currency.code);
    // The usual rates are in riyals: a company with another currency enters its own.
    const usual = cur() === 'SAR' ? currency.rate : 0;
    return { ...own, ...currency, rate: own?.rate ?? usual, on: !!own && own.on !== false };
  });
  // Saved codes that the offers don't include would vanish at the next save if they weren't
  // appended here. An entry in the company's own currency is left out of both lists.
  const others = saved.filter(({ code }) => code !== cur() && !FX_DEF.some((currency) => currency.code === code));
  return [...offered, ...others];
}

/** "In riyals", or with the code of another currency, as the books are kept. */
export const inOwnCurrency = (): string =>
  cur() === 'SAR' ? L('بالريال', 'in riyals') : L(`بعملة ${ltr(cur())}`, `in ${cur()}`);

/** Tells below a field for a rate that the saved one, which it proposes, is more than a week old. */
export function oldRates(): Html | undefined {
  // Without a saved date there is nothing to compare, so no hint appears. Seven days still pass
  // silently; the eighth brings the hint.
  const { at } = S.settings.fx ?? {};
  if (!at || daysBetween(at, todayISO()) <= 7) return undefined;
  return html`<p class="hint full">${L('سعر الصرف المحفوظ من ', 'The saved exchange rate is from ')}${D(at)}</p>`;
}

const rateHeading = (): string => L(`السعر ${inOwnCurrency()}`, `Rate in ${cur()}`);

/**
 * The ids fx_on_ and fx_rate_ plus the code are what saveCurrencies reads back, so they must
 * change together. A rate of 0 is shown as an empty field, as it stands for one not yet entered.
 */
function currencyRow(currency: Currency, ro: boolean): Html {
  const { code, rate, on } = currency;
  const state = html`${on && html` checked`}${ro && html` disabled`}`;
  const label = (): string => `${rateHeading()} ${code}`;
  return html`
    <tr class="ctl" data-key="${code}">
      <td>
        <label class="chk"><input type="checkbox" id="fx_on_${code}" aria-label="${code}"${state}></label>
      </td>
      <td><b>${code}</b> ${nm(currency) || code}</td>
      <td class="n">${inCell(label, () => inp(`fx_rate_${code}`, rate || '', { type: 'number', min: 0, ro }))}</td>
    </tr>
  `;
}

const saveButtons = (): Html => html`
  <div class="row">
    <button class="btn primary" data-a="fxsave">${L('حفظ', 'Save')}</button>
    ${CURRENCY_BUTTONS()}
  </div>
`;

/** The section "Currencies" of the settings. */
function currencySettings(): Html {
  const ro = !can('setup.manage');
  const hint = L(
    `فعّل العملات التي تتعامل بها وحدّث أسعارها. الدفاتر والضريبة تبقى ${inOwnCurrency()}، والفاتورة تُطبع بالعملتين. عند التحصيل أو السداد بسعر مختلف يُسجل ربح أو خسارة فروق العملة تلقائياً.`,
    `Switch on the currencies you deal in and keep their rates current. The books and VAT stay ${inOwnCurrency()}; documents print both. Settling at a different rate posts the exchange gain or loss automatically.`,
  );
  return html`
    <p class="hint">${hint}</p>
    <div class="tw">
      <table class="t">
        <thead>
          <tr>
            <th>${L('مفعّلة', 'On')}</th>
            <th>${L('العملة', 'Currency')}</th>
            <th class="n">${rateHeading()}</th>
          </tr>
        </thead>
        <tbody>${settingsRows().map((currency) => currencyRow(currency, ro))}</tbody>
      </table>
    </div>
    ${!ro && saveButtons()}
  `;
}

/**
 * Checks the right and the rates before anything is written, so that a refused save leaves the
 * settings as they were.
 */
function saveCurrencies(): void {
  changeSettings('currencies', L('تم الحفظ', 'Saved'), () => {
    if (!can('setup.manage')) fail('لا تملك صلاحية الإعدادات', 'You cannot change settings');
    const saved = S.settings.fx?.list ?? [];
    // Rebuilds the same rows that the table shows and overlays what was typed. A row that is
    // unticked and was never saved is dropped; one that was saved stays in the list, switched off,
    // and keeps its history. A missing rate matters just for rows that are on.
    const list = settingsRows()
      .map((currency) => ({ ...currency, rate: vn(`fx_rate_${currency.code}`), on: ticked(`fx_on_${currency.code}`) }))
      .filter((currency) => currency.on || saved.some(({ code }) => code === currency.code));
    const incomplete = list.find(({ on, rate }) => on && !(rate > 0));
    if (incomplete) fail(`أدخل سعر ${incomplete.code}`, `Enter the rate of ${incomplete.code}`);

    const today = todayISO();
    const at = S.settings.fx?.at;
    for (const currency of list) {
      // The history takes the rate as saved, not as typed. If USD was saved on Monday at 3.75 and
      // is saved on Thursday at 3.80, Monday's 3.75 is added to it. A second save on the same day
      // replaces that day's rate without an entry, and a currency new to the list has rate 0 here
      // and adds none.
      const { rate = 0, past = [] } = saved.find(({ code }) => code === currency.code) ?? {};
      // Also a rate that stays the same: it is known to have held on both days.
      if (rate && at && at !== today) currency.past = [...past, { date: at, rate }];
    }
    keep(S.settings).fx = { list, at: today };
    // Asked after the new list is stored, so that the answer reflects this save rather than the
    // one before.
    if (fxOn()) fxEnsureAcc();
  });
}

export function install(): void {
  addSection({ key: 'fx', ar: 'العملات', en: 'Currencies', body: currencySettings });
  ACT.add('setup.manage', { fxsave: saveCurrencies });
}
