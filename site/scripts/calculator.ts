/*
 * Recalculates a business figure whenever its form changes. The inputs are collected by their ids,
 * so those ids must be the names that the calculation expects, and the formulas themselves stay in
 * `calculate`.
 */
import { type Calculator, calculate } from '../calculators/business.ts';
import { amountIn } from '../calculators/outcome.ts';
import { onInput, textIn } from './shared/calculator.ts';
import { all, byId } from './shared/elements.ts';

/** Break-even, margin and cash runway: the form names its calculator. */
const form = document.querySelector<HTMLFormElement>('form[data-kind]');
const result = byId('result');

function draw(): void {
  if (!form || !result) return;
  const numbers = [...form.querySelectorAll<HTMLInputElement>('input[id]')];
  const inputs = Object.fromEntries(numbers.map(({ id, value }) => [id, Math.max(0, amountIn(value))]));
  const currency = textIn('currency') || 'SAR';
  const answer = calculate(form.dataset['kind'] as Calculator, inputs, currency);
  result.innerHTML = answer.result.text;
  // An invalid answer leaves the currency of the last valid one in place.
  if (answer.isValid) form.dataset['currency'] = currency;
}

onInput(form, draw);
for (const button of all('[data-reset]'))
  button.addEventListener('click', () => {
    // A reset from code fires no input event, so the result is drawn explicitly.
    form?.reset();
    draw();
  });
for (const button of all('[data-print]')) button.addEventListener('click', () => print());
