import type { Html } from '../../../kernel/html.ts';
import { L, ltr } from '../../../kernel/texts.ts';
import { fld, type Option, sel } from '../../../shell/fields.ts';
import { pfDate } from '../../forms/form.ts';
import { bDate, type DateOrder } from './written-values.rules.ts';

/** Asks about figures and dates that can be read in two ways. `on` handles the answer. */

const askMeaning = (sample: string, control: Html): Html =>
  fld(L(`ماذا يعني ${ltr(sample)} في هذا الملف؟`, `What does ${sample} mean in this file?`), control, '', true);

/** Asks whether the day or the month comes first. */
export function askOrder(day: string, order: DateOrder | undefined, on: string): Html {
  const days = (['dmy', 'mdy'] as const).map((order): Option => [order, pfDate(bDate(day, order) ?? '')]);
  return askMeaning(day, sel('im_order', days, order, { ph: L('اختر', 'Choose'), on }));
}

/** Asks whether a comma separates decimals or thousands: the field has ',' or '.', the sign before decimals. */
export function askComma(figure: string, decimalCommas: boolean | undefined, on: string): Html {
  const [before = '', after = ''] = figure.split(',');
  const commas: Option[] = [
    [',', L(`كسر عشري: ${ltr(`${before}.${after}`)}`, `With decimals: ${before}.${after}`)],
    ['.', L(`عدد صحيح: ${before}${after}`, `A whole number: ${before}${after}`)],
  ];
  const sign = decimalCommas === undefined ? '' : decimalCommas ? ',' : '.';
  return askMeaning(figure, sel('im_comma', commas, sign, { ph: L('اختر', 'Choose'), on }));
}
