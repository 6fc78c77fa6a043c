import { type Html, html } from '../../src/kernel/html.ts';
import { drawOutcome, type Outcome } from '../calculators/outcome.ts';

/** The inputs of a calculator beside the sheet with the result. */
export const calculator = (inputs: Html, sheet: Html, attributes: Html | false = false): Html => html`
  <div class="calc">
    <form autocomplete="off"${attributes && html` ${attributes}`}>
      ${inputs}
    </form>
    <div class="out-desk">${sheet}</div>
  </div>
`;

/** The sheet is there before any script runs, with the result for the first values. */
export const outcomeSheet = (outcome: Outcome): Html => html`
  <section class="out sheet" id="out" aria-live="polite">${drawOutcome(outcome)}</section>
`;
