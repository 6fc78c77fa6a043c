/*
 * Builds the home page section in which a visitor picks a country and reads its tax, payroll and
 * end-of-service rules. Rates and tax number labels come from the CTY profiles, while the longer
 * sentences are kept here under the same country codes. The list of profiles drives both the tabs
 * and the panels, which are tied together by ids made from the code. The whole section is rendered
 * once, on import, so a code in CTY that has no texts here or no entry in COUNTRY_NAMES makes the
 * import throw.
 */
import { type Html, html } from '../../../src/kernel/html.ts';
import { type CountryProfile, CTY } from '../../../src/ledger/countries.ts';
import { DP3 } from '../../../src/ledger/money.ts';
import { COUNTRY_NAMES } from '../country-names.ts';
import { heading, words } from './ledger.ts';

/** The rules of each country. All figures come from the profiles with which the application calculates. */

type Pair = readonly [ar: string, en: string];

/**
 * The texts that a profile doesn't hold. The three required pairs give a row in every panel; the
 * optional ones may be missing, and panel then falls back to the VAT label or drops the row.
 */
interface Country {
  /**
   * The name alone: panel appends the number of decimals to it.
   */
  currency: Pair;
  endOfService: Pair;
  more: Pair;
  /** What the tax is called where it isn't VAT. */
  tax?: Pair;
  /** What applies to some people or from some day on, or isn't calculated by itself. */
  note?: Pair;
}

/**
 * The keys must cover those of CTY, because panel looks up each profile's code here, and a record
 * keyed by plain strings doesn't make the compiler report a missing one. Figures inside these
 * sentences are plain text: a changed profile doesn't alter them.
 */
const COUNTRIES: Readonly<Record<string, Country>> = {
  SA: {
    currency: ['ريال سعودي', 'Saudi riyal'],
    endOfService: [
      'نصف أجر شهري عن كل سنة من الخمس الأولى، ثم أجر كامل',
      'Half a month’s wage for each of the first five years, then a full month',
    ],
    more: ['فاتورة برمز QR، وإقرار الزكاة أو ضريبة الدخل', 'Invoices with a QR code; the zakat or income tax return'],
    note: [
      'من أُمّن عليه أول مرة بعد 3 يوليو 2024 يدفع 10.75% وصاحب عمله 12.75%. تُقدَّر الزكاة بالطريقة السابقة لقواعد 2024.',
      'People first insured after 3 July 2024 pay 10.75%, their employer 12.75%. Zakat is estimated by the method used before the rules of 2024.',
    ],
  },
  AE: {
    currency: ['درهم إماراتي', 'UAE dirham'],
    endOfService: ['21 يوماً عن كل سنة من الخمس الأولى، ثم 30 يوماً', '21 days for each of the first five years, then 30 days'],
    more: ['إقرار ضريبة الشركات', 'The corporate tax return'],
    note: [
      'من أُمّن عليه أول مرة منذ 31 أكتوبر 2023 يدفع 11% وصاحب عمله 15%. يطبق المسير نسبة واحدة تعدّلها في الإعدادات.',
      'Emiratis first insured since 31 October 2023 pay 11%, their employer 15%. Payroll applies one rate, which you change in the settings.',
    ],
  },
  OM: {
    currency: ['ريال عُماني', 'Omani rial'],
    endOfService: ['أجر أساسي شهر عن كل سنة', 'One month’s basic wage for each year'],
    more: ['إقرار ضريبة الدخل', 'The income tax return'],
    note: [
      'في الخدمة قبل أغسطس 2023 يستحق الموظف نصف شهر عن كل سنة من الثلاث الأولى. النظام يحسب شهراً كاملاً. اشتراك صاحب العمل عن غير العُمانيين يبدأ في الإعدادات من صفر: أدخل نسبته الحالية.',
      'For service before August 2023, each of the first three years counts half a month. The system calculates a full one. The employer’s contribution for foreign staff starts at 0 in the settings: enter its present rate.',
    ],
  },
  QA: {
    currency: ['ريال قطري', 'Qatari riyal'],
    endOfService: ['21 يوماً من الأجر الأساسي عن كل سنة', '21 days of basic wage for each year'],
    more: ['إقرار ضريبة الدخل', 'The income tax return'],
  },
  BH: {
    currency: ['دينار بحريني', 'Bahraini dinar'],
    endOfService: [
      'تُدفع عبر الهيئة منذ مارس 2024، وما قبلها محسوب في ملف الموظف',
      'Paid through SIO since March 2024; earlier years stand in the employee’s file',
    ],
    more: ['اشتراكات غير البحرينيين كذلك', 'Contributions for non-Bahrainis as well'],
    note: [
      'حصة صاحب العمل 18% في 2026، و19% من يناير 2027، و20% من 2028. في الشركة القائمة تعدّلها في الإعدادات.',
      'The employer’s share is 18% in 2026, 19% from January 2027 and 20% from 2028. In an existing company you change it in the settings.',
    ],
  },
  KW: {
    currency: ['دينار كويتي', 'Kuwaiti dinar'],
    endOfService: ['15 يوماً عن كل سنة من الخمس الأولى، ثم 30 يوماً', '15 days for each of the first five years, then 30 days'],
    more: ['القوائم المالية وفق المعايير الدولية', 'Financial statements under IFRS'],
  },
  JO: {
    currency: ['دينار أردني', 'Jordanian dinar'],
    endOfService: ['مشمول بالضمان الاجتماعي', 'Covered by social security'],
    more: ['ضريبة الدخل على الرواتب، وإقرار ضريبة الدخل', 'Income tax on salaries; the income tax return'],
    note: [
      'على الخدمات الأجنبية مساهمة وطنية قدرها 1% أو أكثر فوق الاستقطاع. تضيفها إلى نسبته في الفاتورة.',
      'Foreign services bear a national contribution of 1% or more on top of withholding tax. You add it to the rate on the bill.',
    ],
    tax: ['الضريبة العامة على المبيعات', 'General sales tax'],
  },
  EG: {
    currency: ['جنيه مصري', 'Egyptian pound'],
    endOfService: ['مشمول بالتأمينات الاجتماعية', 'Covered by social insurance'],
    more: ['ضريبة كسب العمل، وإقرار ضريبة الدخل', 'Salary tax; the income tax return'],
    note: [
      'ترتفع حصتا التأمينات نصف نقطة في يناير 2027، وتعدّلهما في الإعدادات. إقرار القيمة المضافة ربع سنوي لمن اختار النظام الضريبي المبسط.',
      'Both insurance shares rise by half a point in January 2027; you change them in the settings. VAT returns are quarterly under the simplified tax system.',
    ],
  },
};

/**
 * Puts the deadline of a return into words. It is called just for countries with a VAT rate above
 * 0.
 */
function dueDate({ vatDue, vatCycles }: CountryProfile): Html {
  // A number is a count of days and takes precedence over the cycles: 28 gives “Within 28 days of
  // the end of the period”, whatever vatCycles holds.
  if (typeof vatDue === 'number')
    return words(`خلال ${vatDue} يوماً من نهاية الفترة`, `Within ${vatDue} days of the end of the period`);
  // Without a day count, the deadline is the last day of the following month. Only the first cycle
  // decides the wording: a list that has 'm' in a later place, or an empty list, gets the general
  // sentence.
  return vatCycles[0] === 'm'
    ? words('شهري، آخر يوم في الشهر التالي', 'Monthly, the last day of the following month')
    : words('آخر يوم في الشهر التالي لنهاية الفترة', 'The last day of the month after the period');
}

/**
 * The div groups a term with its value, which HTML allows inside a dl, so that each pair can be
 * laid out as one row.
 */
const fact = (name: Html, value: Html): Html => html`
  <div>
    <dt>${name}</dt>
    <dd>${value}</dd>
  </div>
`;

/**
 * Draws one country's panel. Its two ids have to agree with those in tab, since each element names
 * the other. All panels except the first start hidden, so one country is readable before a script
 * runs.
 */
function panel(code: string, profile: CountryProfile, isFirst: boolean): Html {
  // The default for tax applies where an entry has none: Jordan's panel says “General sales tax”,
  // Oman's “VAT, the standard rate”. The cast only quiets the compiler; an unknown code still
  // fails at this destructuring.
  const {
    currency,
    endOfService,
    more,
    note,
    tax = ['ضريبة القيمة المضافة', 'VAT, the standard rate'],
  } = COUNTRIES[code] as Country;
  const { vat, cur, ss, vatAr, vatEn } = profile;
  // DP3 is the list of currencies with three decimals; a currency that isn't in it is described
  // with two.
  const decimals = DP3.includes(cur)
    ? (['بثلاث منازل عشرية', 'three decimals'] as const)
    : (['بمنزلتين عشريتين', 'two decimals'] as const);
  // A rate of 0 is falsy and takes the second branch, so the panel reads “No VAT” rather than
  // “0%”, and the tax label goes unused.
  const rate = vat
    ? html`
        <p class="rate"><span class="num">${vat}%</span></p>
        <p class="muted">${words(...(tax as Pair))}</p>
      `
    : html`
        <p class="rate none">${words('بلا ضريبة قيمة مضافة', 'No VAT')}</p>
        <p class="muted">${words('الضريبة في الفواتير صفر، ولا إقرار يُقدَّم', 'VAT on invoices is 0, and no return is due')}</p>
      `;
  // The rows for the return and the tax number depend on vat > 0, which yields a real false; a
  // bare vat would hand the number 0 to the template. A country without a note gets no “Please
  // note” row.
  return html`
    <div class="cx-p" role="tabpanel" id="c-${code}" aria-labelledby="t-${code}"${!isFirst && html` hidden`}>
      <div>${rate}</div>
      <dl>
        ${fact(words('العملة', 'Currency'), words(`${currency[0]}، ${decimals[0]}`, `${currency[1]}, ${decimals[1]}`))}
        ${vat > 0 && fact(words('موعد الإقرار', 'Return due'), dueDate(profile))}
        ${vat > 0 && fact(words('الرقم الضريبي', 'Tax number'), words(vatAr, vatEn))}
        ${fact(
          words(...ss.name),
          words(`الموظف المواطن ${ss.ee}%، وصاحب العمل ${ss.er}%`, `Nationals ${ss.ee}%, employer ${ss.er}%`),
        )}
        ${fact(words('مكافأة نهاية الخدمة', 'End of service'), words(...endOfService))}
        ${fact(words('ويشمل أيضاً', 'Also covered'), words(...more))}
        ${note && fact(words('انتبه', 'Please note'), words(...note))}
      </dl>
    </div>
  `;
}

/**
 * At the start only the first tab can be reached with the Tab key; the others have tabindex -1,
 * which leaves moving between them to a script. The code is repeated in data-c, so it can be read
 * without taking the id apart.
 */
const tab = (code: string, isFirst: boolean): Html => html`
  <button
    type="button"
    role="tab"
    id="t-${code}"
    data-c="${code}"
    aria-controls="c-${code}"
    aria-selected="${String(isFirst)}"
    tabindex="${isFirst ? 0 : -1}"
  >
    ${words(...(COUNTRY_NAMES[code] as Pair))}
  </button>
`;

/**
 * Tabs and panels both run over this one array, so index 0 is the selected tab and also the
 * visible panel. The order is that of the keys in CTY: moving a country to the front there makes
 * it the one shown first.
 */
const profiles = Object.entries(CTY);

export const countries = html`
  <section class="sec in-w" id="gulf">
    <div class="two">
      ${heading(
        ['قوانين بلدك محسوبة', 'Your country’s rules, worked in'],
        [
          'تختار الدولة مرة واحدة عند إنشاء الشركة، فتتبعها الضريبة والرواتب والمواعيد.',
          'You choose the country once, when you create the company; tax, payroll and due dates follow it.',
        ],
      )}
      <div>
        <div class="cx" id="cx" role="tablist" aria-label="الدولة">${profiles.map(([code], at) => tab(code, at === 0))}</div>
        ${profiles.map(([code, profile], at) => panel(code, profile, at === 0))}
      </div>
    </div>
  </section>
`;
