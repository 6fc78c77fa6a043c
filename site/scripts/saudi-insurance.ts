/*
 * Draws the outcome of Saudi social insurance from the form's amounts, at once and again after
 * each input or choice. The month field is filled with the current month before `calculator`
 * starts, because the first draw already reads it. The month counts only for a Saudi under the new
 * scheme. In all other cases an empty one is passed on.
 */
import { ltr, westernDigits } from '../../src/kernel/texts.ts';
import { saudiInsurance } from '../calculators/saudi-insurance.ts';
import { amount, calculator, chosen } from './shared/calculator.ts';
import { byId } from './shared/elements.ts';

const monthField = byId('mo') as HTMLInputElement;
const now = new Date();
// getMonth counts from 0: in July it gives 6, which becomes 7 and is padded to 07.
monthField.value = `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, '0')}`;

calculator(() => {
  const isSaudi = chosen('n') === 'sa';
  byId('sysw')?.toggleAttribute('hidden', !isSaudi);
  // The choice of scheme may still say "new" after a switch away from "sa", so both are asked.
  const isNewScheme = isSaudi && chosen('s') === 'new';
  // The digits are converted before the test below, because \d matches 0 to 9 only.
  const month = westernDigits(monthField.value).trim();
  // Browsers without a month picker take any text.
  if (isNewScheme && !/^\d{4}-\d\d$/.test(month))
    return { figure: '—', caption: `اكتب الشهر هكذا: ${ltr('2026-07')}.`, rows: [] };
  return saudiInsurance({
    basic: amount('bs'),
    housing: amount('hs'),
    other: amount('ot'),
    isSaudi,
    newSchemeMonth: isNewScheme ? month : '',
  });
});
