import type { Html } from '../../../kernel/html.ts';
import { L, ltr } from '../../../kernel/texts.ts';
import { fld, type Option, sel } from '../../../shell/fields.ts';
import { pfDate } from '../../forms/form.ts';
import { bDate, type DateOrder } from './written-values.rules.ts';

/** Asks about a figure or date that can be read in two ways. */
export const askMeaning = (sample: string, control: Html): Html =>
  fld(L(`ماذا يعني ${ltr(sample)} في هذا الملف؟`, `What does ${sample} mean in this file?`), control, '', true);

/** Asks whether the day or the month comes first. `on` handles the answer. */
export function askOrder(day: string, order: DateOrder | undefined, on: string): Html {
  const days = (['dmy', 'mdy'] as const).map((order): Option => [order, pfDate(bDate(day, order) ?? '')]);
  return askMeaning(day, sel('im_order', days, order, { ph: L('اختر', 'Choose'), on }));
}
