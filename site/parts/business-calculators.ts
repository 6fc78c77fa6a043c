/*
 * Builds the Arabic pages' calculators for break-even, margin and cash runway. Each exported
 * function passes its kind and its first inputs to one builder, which makes the fields and works
 * out the first result from the same numbers, so the two can't disagree.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { type Calculator, calculate } from '../calculators/business.ts';
import { ico } from '../frame/icons.ts';
import { calculator } from './calculator.ts';
import { amountField, field, type Option, options } from './fields.ts';

/** Calculators for prices and cash. */

type Input = readonly [id: string, label: string, value: number];

/**
 * SAR has to stay first: no option is marked as selected, so the browser starts with the first
 * one, and the first result is calculated in SAR.
 */
const CURRENCIES: readonly Option[] = [
  ['SAR', 'ريال سعودي'],
  ['AED', 'درهم إماراتي'],
  ['OMR', 'ريال عُماني'],
  ['QAR', 'ريال قطري'],
  ['BHD', 'دينار بحريني'],
  ['KWD', 'دينار كويتي'],
  ['JOD', 'دينار أردني'],
  ['EGP', 'جنيه مصري'],
  ['USD', 'دولار أمريكي'],
];

function businessCalculator(kind: Calculator, inputs: readonly Input[]): Html {
  // Each id serves twice, as the key that the calculation receives and as the id of the field. The
  // margin gives { cost: 75, price: 100, target: 40 }.
  const values = Object.fromEntries(inputs.map(([id, , value]) => [id, value]));
  const fields = html`
    ${inputs.map(([id, label, value]) => amountField(id, label, value))}
    ${field('العملة', html`<select class="in-f" id="currency">${options(CURRENCIES)}</select>`)}
  `;
  const sheet = html`
    <section class="out sheet">
      <div id="result" aria-live="polite">${calculate(kind, values, 'SAR').result}</div>
      <div class="acts">
        <button type="button" class="btn sm" data-reset>القيم الأولى</button>
        <button type="button" class="btn sm" data-print>${ico('print', 17)}طباعة</button>
      </div>
    </section>
  `;
  // The kind ends up as an attribute of the form itself.
  return calculator(fields, sheet, html`data-kind="${kind}"`);
}

/**
 * A unit leaves 1,850 - 1,150 = 700, so 120 units cover the 84,000 and 170 also bring the 35,000.
 */
export const breakEvenCalculator = (): Html =>
  businessCalculator('break-even', [
    ['fixed', 'التكاليف الثابتة للفترة', 84_000],
    ['price', 'سعر بيع الوحدة', 1_850],
    ['variable', 'التكلفة المتغيرة للوحدة', 1_150],
    ['target', 'الربح المستهدف قبل الضريبة', 35_000],
  ]);

export const marginCalculator = (): Html =>
  businessCalculator('margin', [
    ['cost', 'تكلفة الوحدة', 75],
    ['price', 'سعر البيع', 100],
    ['target', 'هامش الربح المستهدف %', 40],
  ]);

/**
 * Cash falls by 155,000 - 110,000 = 45,000 a month, so 360,000 lasts eight months.
 */
export const cashRunwayCalculator = (): Html =>
  businessCalculator('cash-runway', [
    ['cash', 'الرصيد النقدي الحالي', 360_000],
    ['inflows', 'المتحصلات الشهرية المتوسطة', 110_000],
    ['outflows', 'المدفوعات التشغيلية الشهرية', 155_000],
  ]);
