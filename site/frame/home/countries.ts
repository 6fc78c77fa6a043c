import { type Html, html } from '../../../src/kernel/html.ts';
import { type CountryProfile, CTY } from '../../../src/ledger/countries.ts';
import { DP3 } from '../../../src/ledger/money.ts';
import { COUNTRY_NAMES } from '../country-names.ts';
import { heading, words } from './ledger.ts';

/** The rules of each country. All figures come from the profiles with which the application calculates. */

type Pair = readonly [ar: string, en: string];

interface Country {
  currency: Pair;
  endOfService: Pair;
  more: Pair;
  /** What the tax is called where it isn't VAT. */
  tax?: Pair;
}

const COUNTRIES: Readonly<Record<string, Country>> = {
  SA: {
    currency: ['ريال سعودي', 'Saudi riyal'],
    endOfService: [
      'نصف أجر شهري عن كل سنة من الخمس الأولى، ثم أجر كامل',
      'Half a month’s wage for each of the first five years, then a full month',
    ],
    more: ['فاتورة برمز QR، وإقرار الزكاة أو ضريبة الدخل', 'Invoices with a QR code; the zakat or income tax return'],
  },
  AE: {
    currency: ['درهم إماراتي', 'UAE dirham'],
    endOfService: ['21 يوماً عن كل سنة من الخمس الأولى، ثم 30 يوماً', '21 days for each of the first five years, then 30 days'],
    more: ['إقرار ضريبة الشركات', 'The corporate tax return'],
  },
  OM: {
    currency: ['ريال عُماني', 'Omani rial'],
    endOfService: ['أجر أساسي شهر عن كل سنة', 'One month’s basic wage for each year'],
    more: ['إقرار ضريبة الدخل', 'The income tax return'],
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
    tax: ['الضريبة العامة على المبيعات', 'General sales tax'],
  },
  EG: {
    currency: ['جنيه مصري', 'Egyptian pound'],
    endOfService: ['مشمول بالتأمينات الاجتماعية', 'Covered by social insurance'],
    more: ['ضريبة كسب العمل، وإقرار ضريبة الدخل', 'Salary tax; the income tax return'],
  },
};

function dueDate({ vatDue, vatFreq }: CountryProfile): Html {
  if (vatDue === 'd28') return words('خلال 28 يوماً من نهاية الفترة', 'Within 28 days of the end of the period');
  return vatFreq === 'm'
    ? words('شهري، آخر يوم في الشهر التالي', 'Monthly, the last day of the following month')
    : words('آخر يوم في الشهر التالي لنهاية الفترة', 'The last day of the month after the period');
}

const fact = (name: Html, value: Html): Html => html`
  <div>
    <dt>${name}</dt>
    <dd>${value}</dd>
  </div>
`;

function panel(code: string, profile: CountryProfile, isFirst: boolean): Html {
  const { currency, endOfService, more, tax = ['ضريبة القيمة المضافة', 'VAT, the standard rate'] } = COUNTRIES[code] as Country;
  const { vat, cur, ss, vatAr, vatEn } = profile;
  const decimals = DP3.includes(cur)
    ? (['بثلاث منازل عشرية', 'three decimals'] as const)
    : (['بمنزلتين عشريتين', 'two decimals'] as const);
  const rate = vat
    ? html`
        <p class="rate"><span class="num">${vat}%</span></p>
        <p class="muted">${words(...(tax as Pair))}</p>
      `
    : html`
        <p class="rate none">${words('بلا ضريبة قيمة مضافة', 'No VAT')}</p>
        <p class="muted">${words('تُخفى الضريبة من الفواتير والتقارير', 'Tax is left out of invoices and reports')}</p>
      `;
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
      </dl>
    </div>
  `;
}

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
