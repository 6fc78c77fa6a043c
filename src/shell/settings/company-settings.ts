/*
 * Builds five sections of the settings screen and saves what is entered in them. Each section is a
 * function that renders its fields from S.settings, and its buttons name actions that install
 * registers. A save handler reads the same fields back by id, so an id must match in both places.
 * The handlers run their checks and writes inside changeSettings, which adds an audit record,
 * while the two period actions call finish directly. Stored objects pass through keep before they
 * are written to. The country decides some of what is shown, such as the quick tax buttons and the
 * Omani savings fields.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { CC, ctyP, moveCompany, vatCheck, vatNumber } from '../../ledger/countries.ts';
import { CENTURY_DAYS, isYearlyDay, todayISO } from '../../ledger/dates.ts';
import type { CompanyIdentity } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { lockThrough, unlockPeriods, unpostedThrough } from '../../tenancy/approvals/period-lock.ts';
import { confirmed } from '../dialog.ts';
import { fld, inCell, inp, sel, v, vn } from '../fields.ts';
import { finish } from '../guard.ts';
import { ico } from '../icons.ts';
import { ctyOpts, hasPosted } from '../master-data/countries.ts';
import { ACT } from '../registries.ts';
import { tbl } from '../tables/tables.ts';
import { addSection, button, changeSettings, hint, row } from './settings.ts';
import { cycleSection, install as installCycle } from './vat-cycle-settings.ts';

/** The settings of the company: identity, fiscal year, taxes, social insurance, numbering. */

const SAVED = (): string => L('تم الحفظ', 'Saved');
/**
 * A function like the one above, so the language is chosen when a section is drawn and not once
 * when the module loads.
 */
const SAVE = (): string => L('حفظ', 'Save');

// Company

const CURRENCIES = ['SAR', 'AED', 'OMR', 'BHD', 'KWD', 'QAR', 'JOD', 'EGP', 'USD'];

/**
 * Draws the identity fields. The ids from c_ar to c_email are read again by saveCompany, and c_cur
 * and c_country are handled there with rules of their own.
 */
function companySection(): Html {
  const { company, currency } = S.settings;
  const latin = { ltr: true };
  // Adds the stored currency to the list, and the Set drops it again if it is there already. A
  // company in SAR gets the nine options, one in EUR gets ten. Without this a currency outside the
  // list would have no option to be selected.
  const currencies = [...new Set([...CURRENCIES, currency])];
  return html`
    <div class="fgrid">
      ${fld(L('اسم الشركة بالعربية', 'Company name (Arabic)'), inp('c_ar', company.ar), 'span2', true)}
      ${fld(L('اسم الشركة بالإنجليزية', 'Company name (English)'), inp('c_en', company.en, latin), 'span2')}
      ${fld(L('الرقم الضريبي', 'VAT number'), inp('c_vat', company.vat, latin))}
      ${fld(L('السجل التجاري', 'CR number'), inp('c_cr', company.cr, latin))}
      ${fld(L('الدولة', 'Country'), sel('c_country', ctyOpts(), CC()))}
      ${fld(
        L('العملة', 'Currency'),
        sel(
          'c_cur',
          currencies.map((currency) => [currency, currency]),
          currency,
        ),
      )}
      ${fld(L('المدينة', 'City'), inp('c_city', company.city))}
      ${fld(L('المدينة بالإنجليزية', 'City (English)'), inp('c_cityEn', company.cityEn, latin))}
      ${fld(L('العنوان', 'Address'), inp('c_addr', company.address), 'span2')}
      ${fld(L('العنوان بالإنجليزية', 'Address (English)'), inp('c_addrEn', company.addressEn, latin), 'span2')}
      ${fld(L('الهاتف', 'Phone'), inp('c_phone', company.phone, { ...latin, type: 'tel' }))}
      ${fld(L('البريد الإلكتروني', 'Email'), inp('c_email', company.email, { ...latin, type: 'email' }))}
    </div>
    ${row(button('setcompany', SAVE(), 'primary'), button('setcountry', L('تطبيق إعدادات الدولة', 'Apply country defaults')))}
  `;
}

/** Changes some details of the company. */
export function changeCompany(changes: Partial<CompanyIdentity>): void {
  // A merged copy, so the checks below see the details as they would be after the change while the
  // stored company is still untouched. Details that are not in the changes keep their stored
  // values.
  const next = { ...S.settings.company, ...changes };
  // Tests for the key and not for its value, so an emptied number is checked too, while a change
  // that leaves the number out does not check the stored one again. The check uses the country of
  // the merged copy: if both change together, the number is held against the new country.
  if ('vat' in changes) {
    next.vat = vatNumber(next.vat);
    vatCheck(next.vat, next.country);
  }
  // One of the two names is enough. A change of the city alone passes as well, because the merged
  // copy brings the stored names along.
  if (!next.ar && !next.en) fail('اسم الشركة مطلوب', 'Company name is required');

  // The move runs only for a country that is given and differs from the present one. It has to
  // come before the new details are stored, as CC() is compared here as the present country.
  if (changes.country && changes.country !== CC()) moveCompany(S, changes.country);
  Object.assign(keep(S.settings.company), next);
}

/**
 * Saves the whole form at once. The currency is checked before changeCompany runs, so a refused
 * currency leaves the other details unwritten too.
 */
const saveCompany = (): void =>
  changeSettings('company', L('تم حفظ بيانات الشركة', 'Company details saved'), () => {
    // Only a different currency is refused. With posted entries the other details can still be
    // saved, since the field then holds the stored currency.
    if (v('c_cur') !== S.settings.currency && hasPosted())
      fail(
        'لا يمكن تغيير العملة بعد ترحيل قيود. العملة تُحدد عند إنشاء الشركة',
        'The currency cannot change after entries are posted',
      );
    // Passes every field, also those left as they were, so the VAT number is normalised and
    // checked at each save of this form.
    changeCompany({
      ar: v('c_ar'),
      en: v('c_en'),
      vat: v('c_vat'),
      cr: v('c_cr'),
      country: v('c_country'),
      city: v('c_city'),
      cityEn: v('c_cityEn'),
      address: v('c_addr'),
      addressEn: v('c_addrEn'),
      phone: v('c_phone'),
      email: v('c_email'),
    });
    // The currency belongs to the settings and not to the company's identity, so changeCompany
    // does not store it.
    keep(S.settings).currency = v('c_cur');
  });

// Fiscal year and locking

function fiscalSection(): Html {
  // A missing lockDate leaves out the unlock button and turns the status line into the text for no
  // locked periods. The date field sits in the same form as the fiscal year, which is why
  // saveFiscal has to deal with it too.
  const { fyStart, paymentTerms, lockDate } = S.settings;
  return html`
    <div class="fgrid">
      ${fld(L('بداية السنة المالية (شهر-يوم)', 'Fiscal year starts (MM-DD)'), inp('f_fy', fyStart, { ltr: true, ph: '01-01' }))}
      ${fld(L('مدة السداد الافتراضية (يوم)', 'Default payment terms (days)'), inp('f_terms', paymentTerms, { type: 'number', max: CENTURY_DAYS }))}
    </div>
    ${row(button('setfiscal', SAVE(), 'primary'))}
    <div class="sec">
      <b>${L('إقفال الفترات', 'Period locking')}</b>
      ${hint(
        'لا يمكن إنشاء أو تعديل أو عكس أي حركة بتاريخ يقع ضمن الفترة المقفلة. العكس على مستند في فترة مقفلة يُسجّل بتاريخ بعدها.',
        'Nothing can be posted, changed or reversed with a date inside a locked period. Reversals of locked documents are dated after it.',
      )}
    </div>
    <div class="fgrid">
      ${fld(L('مقفل حتى تاريخ', 'Locked through'), inp('f_lock', lockDate, { type: 'date' }))}
      <div class="row span2">
        ${button('setlock', html`${ico('lock', 16)}${L('تطبيق الإقفال', 'Apply lock')}`)}
        ${lockDate && button('setunlock', L('فتح كل الفترات', 'Unlock all periods'), 'ghost')}
      </div>
    </div>
    <p class="muted">
      ${L('الحالة الحالية: ', 'Current: ')}
      ${
        lockDate
          ? html`
            ${L('مقفل حتى ', 'locked through ')}
            <span class="num">${lockDate}</span>
          `
          : L('لا توجد فترات مقفلة', 'no locked periods')
      }
    </p>
  `;
}

/** Locks the books through the entered date. */
function lockPeriod(): void {
  const date = v('f_lock');
  // An empty field never means unlocking. If a lock exists, the message points to the button for
  // that; without one, the next check simply asks for a date.
  if (!date && S.settings.lockDate)
    fail('اختر التاريخ، أو افتح كل الفترات بالزر المخصص', 'Choose a date, or press “Unlock all periods”');
  if (!date) fail('اختر التاريخ', 'Choose a date');
  // Reached only with a date, as both checks above end the run when it is empty.
  lockThrough(date);
}

/** Asks before today is locked as well: the till would refuse every sale. A lock that drafts prevent is not asked about. */
function mayLock(button: HTMLElement): boolean {
  const date = v('f_lock');
  // ISO dates sort as text, so >= compares them by day: on 2025-03-10 both 2025-03-10 and
  // 2025-03-31 include today, 2025-03-09 does not. An empty field compares as smaller, so no
  // question is asked and lockPeriod reports it. A date equal to the stored lock changes nothing
  // and is not asked about either, which lets the other fiscal fields be saved without a question.
  const locksToday = date >= todayISO() && date !== S.settings.lockDate && !unpostedThrough(date).length;
  return (
    !locksToday ||
    confirmed(button, L('يشمل هذا اليوم: لن يُسجَّل أي بيع. إقفال؟', 'This includes today: no sale can be posted. Lock?'))
  );
}

/** Saves all fields of the section, the lock date as well. Only its own button opens the periods again. */
function saveFiscal(button: HTMLElement): void {
  // The question comes before anything is written, and a refusal ends the save as a whole. It is
  // skipped when the start of the year is malformed, because the save then fails below and an
  // answer would be pointless.
  if (isYearlyDay(v('f_fy')) && !mayLock(button)) return;
  changeSettings('fiscal', SAVED(), () => {
    const start = v('f_fy');
    // Repeats the test from above, this time to show the message: a malformed day skips the
    // question and arrives here.
    if (!isYearlyDay(start)) fail('الصيغة MM-DD مثل 01-01', 'Use MM-DD, e.g. 01-01');
    Object.assign(keep(S.settings), { fyStart: start, paymentTerms: vn('f_terms') });
    // Locks only if the field differs from the stored date; the empty text stands in for a missing
    // one, so two empty values count as equal. With a stored 2025-03-31 and an emptied field they
    // differ, and lockPeriod then refuses the save instead of opening the periods.
    if (v('f_lock') !== (S.settings.lockDate || '')) lockPeriod();
  });
}

/**
 * Stops at mayLock if the question is not confirmed, so finish does not run and no success text
 * appears. It calls finish and not changeSettings, so no settings record is written from here.
 */
const lock = (button: HTMLElement): unknown => mayLock(button) && finish(lockPeriod, L('تم إقفال الفترة', 'Period locked'));

/**
 * Opens all periods without a question and needs no date, so it works whatever the lock field
 * holds.
 */
const unlock = (): unknown => finish(unlockPeriods, L('تم فتح الفترات', 'Periods unlocked'));

// Taxes

const taxSection = (): Html => html`
  ${tbl(
    [
      { h: L('الرمز', 'Code'), f: ({ code }) => html`<b class="num">${code}</b>` },
      { h: L('الاسم بالعربية', 'Arabic name'), f: ({ code, ar }) => inp(`t_ar_${code}`, ar) },
      { h: L('الاسم بالإنجليزية', 'English name'), f: ({ code, en }) => inp(`t_en_${code}`, en, { ltr: true }) },
      {
        h: L('النسبة %', 'Rate %'),
        n: true,
        f: ({ code }) => inp(`t_rate_${code}`, tax(code).rate, { type: 'number', ro: code !== 'S' }),
      },
    ],
    S.settings.taxes,
  )}
  ${row(
    button('settaxes', SAVE(), 'primary'),
    ['SA', 'AE'].includes(CC()) && [
      button('setuae', L('تطبيق إعدادات الإمارات (5% ودرهم)', 'Apply UAE defaults (5%, AED)')),
      button('setksa', L('تطبيق إعدادات السعودية (15% وريال)', 'Apply Saudi defaults (15%, SAR)')),
    ],
  )}
  ${hint(
    'تغيير النسبة يؤثر على المستندات الجديدة والمسودات فقط. المستندات الصادرة تحتفظ بقيمها المرحّلة.',
    'A rate change affects new documents and drafts only. Issued documents keep their posted amounts.',
  )}
  ${cycleSection()}
`;

/**
 * Stores both names of each tax but the rate of S alone. The table shows the other rates read-only
 * for the same reason.
 */
const saveTaxes = (): void =>
  changeSettings('taxes', SAVED(), () => {
    // Read and checked before the loop, so an invalid rate stops the save before any name is
    // written. Both 0 and 100 are accepted.
    const rate = vn('t_rate_S');
    if (rate < 0 || rate > 100) fail('نسبة غير صالحة', 'Invalid rate');
    // The loop variable hides the imported function tax within this loop. The ids are put together
    // from the code exactly as the table does it, so S is read from t_ar_S and t_en_S.
    for (const tax of S.settings.taxes) {
      Object.assign(keep(tax), { ar: v(`t_ar_${tax.code}`), en: v(`t_en_${tax.code}`) });
      if (tax.code === 'S') tax.rate = rate;
    }
  });

/** Sets the standard rate, the country with its weekend and, while nothing is posted, the currency; nothing else of the profile. */
function quickDefaults(element: HTMLElement, country: 'AE' | 'SA', ref: string, done: string): void {
  // The values come from the profile of the country asked for, not from that of the company.
  const { vat, cur, ar, en } = ctyP(country);
  // Asks only when the country would change. Pressing the button for the company's own country
  // just applies the defaults again.
  if (country !== CC() && !confirmed(element, L(`تغيير دولة الشركة إلى ${ar}؟`, `Change the company's country to ${en}?`)))
    return;
  // For a Saudi company with posted entries, the UAE button sets the rate of the UAE profile and
  // moves the country to AE, but the books stay in SAR, because the posted amounts are in that
  // currency.
  changeSettings(ref, done, () => {
    // A list of taxes without the code S is left as it is, and the country and currency are still
    // handled.
    const standard = S.settings.taxes.find((tax) => tax.code === 'S');
    if (standard) keep(standard).rate = vat;
    moveCompany(S, country);
    if (!hasPosted()) keep(S.settings).currency = cur;
  });
}

// Payroll and social insurance

function insuranceSection(): Html {
  // Draws the shares and the wage cap from the stored values. The country profile supplies only
  // the wording: the name of the scheme and of the nationals.
  const g = S.settings.gosi;
  const { natAr, natEn, ss } = ctyP();
  // Shared by the percentage fields, which puts the same upper bound of 100 on each input. The
  // wage cap is an amount and so has its own input without that bound.
  const rate = (id: string, value: number): Html => inp(id, value, { type: 'number', max: 100 });
  return html`
    <p>${L(`الجهة: ${ss.name[0]}`, `Scheme: ${ss.name[1]}`)}</p>
    <div class="fgrid">
      ${fld(L(`حصة الموظف ${natAr} %`, `${natEn} employee share %`), rate('g_see', g.saudiEe))}
      ${fld(L(`حصة الشركة عن ${natAr} %`, `Employer share, ${natEn} %`), rate('g_ser', g.saudiEr))}
      ${fld(L('حصة الشركة عن غير المواطن %', 'Employer share, non-national %'), rate('g_oer', g.otherEr))}
      ${fld(L('الحد الأعلى للأجر الخاضع', 'Contributory wage cap'), inp('g_cap', g.cap, { type: 'number', min: 0 }))}
      ${
        CC() === 'OM' &&
        html`
          <div class="sec">
            <b>${L('نظام الادخار للوافدين (بديل مكافأة نهاية الخدمة)', 'Expat savings scheme (replaces gratuity)')}</b>
            ${hint(
              'عند تفعيله: يُضاف إلى حصة المنشأة لغير العُمانيين نسبة من الأساسي، وتتوقف المكافأة عن التراكم من تاريخ البدء. يحدد صندوق الحماية الاجتماعية الموعد بحد أقصى 19 يوليو 2027.',
              'When on: the employer pays a share of basic for non-Omanis and gratuity stops accruing from the start date. The Social Protection Fund sets the date, no later than 19 July 2027.',
            )}
          </div>
          ${fld(
            L('مفعّل', 'On'),
            sel(
              'g_svon',
              [
                [0, L('لا', 'No')],
                [1, L('نعم', 'Yes')],
              ],
              g.saving?.on ? 1 : 0,
            ),
          )}
          ${fld(L('النسبة من الأساسي %', 'Rate of basic %'), rate('g_svr', g.saving?.rate || 9))}
          ${fld(L('تاريخ البدء', 'Start date'), inp('g_svf', g.saving?.from, { type: 'date' }))}
        `
      }
      ${fld(
        L('الأجر الخاضع', 'Contributory wage'),
        sel(
          'g_base',
          [
            ['bh', L('الأساسي + السكن', 'Basic + housing')],
            ['gross', L('إجمالي الأجر', 'Gross wage')],
            ['basic', L('الأساسي فقط', 'Basic only')],
          ],
          g.base || 'bh',
        ),
        'span2',
      )}
    </div>
    ${row(button('setgosi', SAVE(), 'primary'))}
    ${hint(
      `تحقق من النسب السارية لدى ${ss.name[0]}. القيم الافتراضية تُضبط حسب الدولة عند إنشاء الشركة.`,
      `Check the rates in force with ${ss.name[1]}. Defaults are set by country when the company is created.`,
    )}
  `;
}

/**
 * Overwrites the insurance values with the fields of the form; an empty choice of the contributory
 * wage falls back to basic plus housing, as the form itself does.
 */
const saveInsurance = (): void =>
  changeSettings('gosi', SAVED(), () => {
    // The savings fields exist on the page only for a company in Oman. Elsewhere getElementById
    // gives null, spreading null adds no property, and a stored savings scheme survives the save.
    // A rate of 0 counts as not given and becomes 9, here as in the form; turning the scheme off
    // is done with the On field.
    Object.assign(keep(S.settings.gosi), {
      saudiEe: vn('g_see'),
      saudiEr: vn('g_ser'),
      otherEr: vn('g_oer'),
      cap: vn('g_cap'),
      base: v('g_base') || 'bh',
      ...(document.getElementById('g_svon') && {
        saving: { on: v('g_svon') === '1', rate: vn('g_svr') || 9, from: v('g_svf') },
      }),
    });
  });

// Document numbering

const NUMBERED: Record<string, readonly [ar: string, en: string]> = {
  inv: ['فاتورة مبيعات', 'Sales invoice'],
  cn: ['إشعار دائن', 'Credit note'],
  bill: ['فاتورة مورد', 'Supplier bill'],
  rv: ['سند قبض', 'Receipt'],
  pv: ['سند صرف', 'Payment'],
  grn: ['استلام بضاعة', 'Goods receipt'],
  dn: ['تسليم بضاعة', 'Delivery'],
  trn: ['تحويل', 'Transfer'],
  adj: ['تسوية', 'Adjustment'],
  jv: ['قيد يومية', 'Journal'],
  fa: ['أصل ثابت', 'Fixed asset'],
  pr: ['مسير رواتب', 'Payroll'],
  dep: ['إهلاك', 'Depreciation'],
  vat: ['تسوية ضريبة', 'VAT settlement'],
};

/**
 * Shows the last number of each kind and a preview of the next. A last number of 41 with the
 * prefix A- gives A-00042, and a kind not used yet starts at 00001. The padding only fills up to
 * five digits, so 99999 is followed by 100000 in full. Only the prefix has a field; the counter is
 * plain text.
 */
const numberSection = (): Html => html`
  <div class="tw">
    <table class="t">
      <thead>
        <tr>
          <th>${L('المستند', 'Document')}</th>
          <th>${L('البادئة', 'Prefix')}</th>
          <th class="n">${L('آخر رقم', 'Last number')}</th>
          <th>${L('التالي', 'Next')}</th>
        </tr>
      </thead>
      <tbody>
        ${Object.entries(NUMBERED).map(([key, names]) => {
          const last = S.seq[key] ?? 0;
          const prefix = S.settings.prefixes[key] ?? '';
          return html`
            <tr data-key="${key}">
              <td>${L(...(names as [string, string]))}</td>
              <td style="inline-size:150px">
                ${inCell(
                  () => `${L('البادئة', 'Prefix')} ${L(...(names as [string, string]))}`,
                  () => inp(`n_${key}`, prefix, { ltr: true }),
                )}
              </td>
              <td class="n"><span class="num">${last}</span></td>
              <td><span class="num">${prefix}${String(last + 1).padStart(5, '0')}</span></td>
            </tr>
          `;
        })}
      </tbody>
    </table>
  </div>
  ${row(button('setnums', SAVE(), 'primary'))}
  ${hint(
    'الأرقام تسلسلية بدون فجوات ولا يمكن إعادة ضبطها للحفاظ على سلامة التدقيق.',
    'Numbers are sequential without gaps and cannot be reset, to keep the audit trail intact.',
  )}
`;

/**
 * Stores the prefixes and leaves the counters in S.seq alone, so a new prefix continues the
 * running number: after A-00041 a change to B- leads to B-00042.
 */
const saveNumbers = (): void =>
  changeSettings('numbering', SAVED(), () => {
    // Goes through the stored keys and takes a value only where the page has a field; other keys
    // keep their prefix. The comparison of inv and cn has to follow the loop, since it must see
    // the new prefixes. Equal ones, two empty ones included, are refused.
    const prefixes = keep(S.settings.prefixes);
    for (const key of Object.keys(prefixes)) if (document.getElementById(`n_${key}`)) prefixes[key] = v(`n_${key}`);
    // Both stand on the statements of customers.
    if (prefixes['inv'] === prefixes['cn'])
      fail(
        'الفواتير والإشعارات الدائنة تحتاج بادئتين مختلفتين، وإلا تكررت أرقامها',
        'Invoices and credit notes need different prefixes, or their numbers repeat',
      );
  });

/**
 * Connects the handlers and sections of this module; the buttons and the menu entries have no
 * effect before it has run.
 */
export function install(): void {
  installCycle();
  // The names are those the sections pass to button. A renamed action has to change in both
  // places.
  ACT.add('setup.manage', {
    setcompany: saveCompany,
    setfiscal: saveFiscal,
    setlock: lock,
    setunlock: unlock,
    settaxes: saveTaxes,
    // The wrappers pass on the pressed element, which the confirmation needs, and fix the country
    // and the reference for the audit record. The text is looked up at the press, in the language
    // of that moment.
    setuae: (element) => quickDefaults(element, 'AE', 'UAE defaults', L('تم تطبيق إعدادات الإمارات', 'UAE defaults applied')),
    setksa: (element) => quickDefaults(element, 'SA', 'KSA defaults', L('تم تطبيق إعدادات السعودية', 'Saudi defaults applied')),
    setgosi: saveInsurance,
    setnums: saveNumbers,
  });
  // Each call inserts directly before prefs, so the sections end up in the order of these lines:
  // company, fiscal, taxes, gosi, numbers, prefs. If prefs is not in the list yet, they go to its
  // end in the same order.
  addSection({ key: 'company', ar: 'بيانات الشركة', en: 'Company', body: companySection }, 'prefs');
  addSection({ key: 'fiscal', ar: 'السنة المالية والإقفال', en: 'Fiscal year & locking', body: fiscalSection }, 'prefs');
  addSection({ key: 'taxes', ar: 'الضرائب', en: 'Taxes', body: taxSection }, 'prefs');
  addSection({ key: 'gosi', ar: 'الرواتب والتأمينات', en: 'Payroll & social insurance', body: insuranceSection }, 'prefs');
  addSection({ key: 'numbers', ar: 'ترقيم المستندات', en: 'Document numbering', body: numberSection }, 'prefs');
}
