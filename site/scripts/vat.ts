/*
 * Computes VAT from an amount and a rate, again after each input or choice, and fits the form to
 * what is chosen. The rate comes from the list `cty`, or from the field `rate` when the list has
 * an empty value.
 */
import { vat } from '../calculators/vat.ts';
import { amount, calculator, chosen, textIn } from './shared/calculator.ts';
import { byId } from './shared/elements.ts';

calculator(() => {
  // Anything but "add" counts as included, even when no button is chosen.
  const isIncluded = chosen('m') !== 'add';
  const hasRate = textIn('cty') !== '';
  // The part with the id "rw" is shown only while the rate is read from its own field.
  byId('rw')?.toggleAttribute('hidden', hasRate);
  byId('al')?.replaceChildren(isIncluded ? 'المبلغ شامل الضريبة' : 'المبلغ قبل الضريبة');
  return vat(amount('amt'), amount(hasRate ? 'cty' : 'rate'), isIncluded);
});
