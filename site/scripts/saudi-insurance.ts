import { westernDigits } from '../../src/kernel/texts.ts';
import { saudiInsurance } from '../calculators/saudi-insurance.ts';
import { amount, calculator, chosen, textIn } from './shared/calculator.ts';
import { byId } from './shared/elements.ts';

const month = byId('mo') as HTMLInputElement;
const now = new Date();
month.value = `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, '0')}`;

/** Browsers without a month picker take any text. */
const typedMonth = (): string => /^\d{4}-\d\d$/.exec(westernDigits(textIn('mo')).trim())?.[0] ?? '';

calculator(() => {
  const isSaudi = chosen('n') === 'sa';
  byId('sysw')?.toggleAttribute('hidden', !isSaudi);
  return saudiInsurance({
    basic: amount('bs'),
    housing: amount('hs'),
    other: amount('ot'),
    isSaudi,
    newSchemeMonth: chosen('s') === 'new' ? typedMonth() : '',
  });
});
