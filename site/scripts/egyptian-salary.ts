/*
 * Calculates an Egyptian salary from the fields of the form.
 */
import { egyptianSalary } from '../calculators/egyptian-salary.ts';
import { amount, calculator, textIn } from './shared/calculator.ts';
import { byId } from './shared/elements.ts';

// A blank insurance wage is passed as undefined, which keeps it apart from a typed 0.
calculator(() =>
  egyptianSalary({
    gross: amount('gr'),
    insuranceWage: textIn('iw').trim() ? amount('iw') : undefined,
    isInsured: (byId('ins') as HTMLInputElement).checked,
  }),
);
