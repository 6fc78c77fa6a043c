/*
 * Works out a break-even quantity, a profit margin or how long cash lasts, and draws the result as
 * one HTML card. `calculate` looks the calculator up by key, hands it the inputs and the
 * formatters of the currency, and gives the `Answer` it returns to one shared template. The
 * calculators hold no state and write no markup; they only turn numbers into finished text. Input
 * that has no result is thrown as `InvalidInput` and becomes a message in the one catch of
 * `calculate`.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { seal } from '../../src/kernel/seal.ts';
import { arabicCount } from '../../src/kernel/texts.ts';
import { ledgerRow, type Row } from './outcome.ts';

/** Calculators for prices and cash. */

export type Inputs = Readonly<Record<string, number>>;

interface Answer {
  title: string;
  label: string;
  value: string;
  rows: readonly Row[];
  fine: string;
}

/** Money and numbers as the chosen currency and the Arabic locale write them. */
interface Format {
  money(amount: number): string;
  number(value: number, decimals?: number): string;
}

const LOCALE = 'ar-SA-u-nu-latn';

/**
 * NaN and infinite values are written as 0, so a card can't show them. The money formatter is
 * built once per call, the number formatter at each use because its decimals vary. A malformed
 * currency code makes `Intl` throw a RangeError, which `calculate` passes on.
 */
function formatFor(currency: string): Format {
  const money = new Intl.NumberFormat(LOCALE, { style: 'currency', currency });
  const finite = (value: number): number => (Number.isFinite(value) ? value : 0);
  return {
    money: (amount) => money.format(finite(amount)),
    number: (value, decimals = 1) => new Intl.NumberFormat(LOCALE, { maximumFractionDigits: decimals }).format(finite(value)),
  };
}

/** Why there is no result for these inputs. */
const UNITS = ['وحدة واحدة', 'وحدتان', '# وحدات', '# وحدة'] as const;

/**
 * Marks errors whose message is shown to the visitor as it stands, so each message has to be a
 * finished sentence.
 */
class InvalidInput extends Error {}

/** Whole units that cover an amount. Prices such as 0.30 - 0.20 are slightly off, which must not add a unit. */
const unitsFor = (amount: number, contribution: number): number => {
  // 10 / (0.3 - 0.2) comes out slightly above 100, and a bare ceil would make it 101. The
  // allowance grows with the quotient but stops at 0.01: at 5,000,000,000 units it would otherwise
  // swallow 5 whole units. A real fraction survives, so 201 / 2 = 100.5 still gives 101.
  const units = amount / contribution;
  return Math.ceil(units - Math.min(units * 1e-9, 0.01));
};

function breakEven({ fixed = 0, price = 0, variable = 0, target = 0 }: Inputs, { money, number }: Format): Answer {
  // Keeps the contribution above zero, since both unit counts divide by it. Missing fields count
  // as 0, so empty inputs end here too.
  if (price <= variable)
    throw new InvalidInput('سعر البيع يجب أن يكون أكبر من التكلفة المتغيرة للوحدة حتى يمكن حساب نقطة التعادل.');
  const contribution = price - variable;
  // With fixed costs of 84,000, a price of 1850 and variable costs of 1150, each unit contributes
  // 700: 120 units break even, and a target of 35,000 takes 170. The sales rows multiply these
  // rounded-up counts, not the exact quotients.
  const units = unitsFor(fixed, contribution);
  const unitsForTarget = unitsFor(fixed + target, contribution);
  return {
    title: 'نتيجة نقطة التعادل',
    label: 'كمية البيع اللازمة لتغطية التكاليف',
    value: arabicCount(units, UNITS),
    rows: [
      ['مساهمة الوحدة في تغطية التكاليف', money(contribution)],
      ['هامش المساهمة', `${number((contribution / price) * 100)}%`],
      ['مبيعات نقطة التعادل', money(units * price)],
      [`وحدات لتحقيق ربح ${money(target)} قبل الضريبة`, arabicCount(unitsForTarget, UNITS)],
      ['المبيعات اللازمة للربح المستهدف', money(unitsForTarget * price)],
    ],
    fine: 'الحساب مبني على ثبات الأسعار والتكاليف وحجم المبيعات خلال الفترة المدخلة.',
  };
}

function margin({ cost = 0, price = 0, target = 0 }: Inputs, { money, number }: Format): Answer {
  // The price comes first because the margin divides by it. A target of 100 would make the divisor
  // of the target price zero, and a higher one would turn that price negative. A zero cost is
  // allowed and only replaces the markup with words.
  if (!price) throw new InvalidInput('أدخل سعر بيع أكبر من صفر.');
  if (target >= 100) throw new InvalidInput('نسبة هامش الربح المستهدف يجب أن تكون أقل من 100٪.');
  const profit = price - cost;
  return {
    title: 'تحليل سعر البيع',
    label: 'الربح الإجمالي للوحدة',
    value: money(profit),
    rows: [
      ['هامش الربح الإجمالي', `${number((profit / price) * 100)}%`],
      ['نسبة الإضافة على التكلفة', cost ? `${number((profit / cost) * 100)}%` : 'غير محددة عند صفر تكلفة'],
      [`سعر البيع لهامش مستهدف ${number(target)}%`, money(cost / (1 - target / 100))],
      ['التكلفة المدخلة', money(cost)],
      ['سعر البيع الحالي', money(price)],
    ],
    fine: 'هامش الربح = الربح ÷ سعر البيع. نسبة الإضافة = الربح ÷ التكلفة.',
  };
}

function cashRunway({ cash = 0, inflows = 0, outflows = 0 }: Inputs, { money }: Format): Answer {
  const burn = outflows - inflows;
  // Stays undefined when the cash doesn't shrink, and the rows below choose their wording by that.
  // Otherwise the months are rounded to two decimals before they are put in words: 360 / (155 -
  // 110) = 8.
  const months =
    burn > 0 ? arabicCount(Math.round((cash / burn) * 100) / 100, ['شهر واحد', 'شهران', '# أشهر', '# شهراً']) : undefined;
  return {
    title: 'تقدير مدة السيولة',
    label: 'المدة التقريبية قبل نفاد النقدية',
    value: months ?? 'لا يوجد استنزاف نقدي',
    rows: [
      ['صافي الاستنزاف النقدي الشهري', months ? money(burn) : `فائض ${money(Math.abs(burn))}`],
      ['الرصيد النقدي الحالي', money(cash)],
      ['المتحصلات الشهرية المتوسطة', money(inflows)],
      ['المدفوعات التشغيلية الشهرية', money(outflows)],
      ['عدد الأشهر عند استمرار المعدل الحالي', months ?? 'لا يُستنزف الرصيد وفق هذه المدخلات'],
    ],
    fine: 'تقدير مبسط يفترض ثبات التدفقات الشهرية، ولا يتضمن التمويل أو الموسمية أو الالتزامات غير المدخلة.',
  };
}

/**
 * The keys are the names callers pass in, and `Calculator` is derived from them, so a new entry
 * extends the type by itself.
 */
const CALCULATORS = { 'break-even': breakEven, margin, 'cash-runway': cashRunway };
export type Calculator = keyof typeof CALCULATORS;

const drawAnswer = ({ title, label, value, rows, fine }: Answer): Html => html`
  <h2>${seal(html`width="26" height="26" role="img" aria-label="ترقل"`)} ${title}</h2>
  <p class="cap">${label}</p>
  <p class="big">${value}</p>
  <table class="led">
    <tbody>${rows.map(ledgerRow)}</tbody>
  </table>
  <p class="fine">${fine}</p>
`;

/** The result as markup, or what is wrong with the inputs. */
export function calculate(calculator: Calculator, inputs: Inputs, currency: string): { result: Html; isValid: boolean } {
  try {
    return { result: drawAnswer(CALCULATORS[calculator](inputs, formatFor(currency))), isValid: true };
  } catch (error) {
    // Only input errors become a message; a defect in a calculator or formatter has to surface
    // instead of looking like a mistake of the visitor.
    if (!(error instanceof InvalidInput)) throw error;
    return { result: html`<h2>راجع البيانات</h2><p class="err" role="alert">${error.message}</p>`, isValid: false };
  }
}
