import { amountIn, drawOutcome, type Outcome } from '../../calculators/outcome.ts';
import { all, byId } from './elements.ts';

/** What the pages of calculators have in common. */

export const textIn = (id: string): string => (byId(id) as HTMLInputElement | HTMLSelectElement | null)?.value ?? '';

export const amount = (id: string): number => amountIn(textIn(id));

/** Marks a button as the chosen one of its group. */
function press(button: HTMLElement): void {
  for (const other of all('button', button.parentElement ?? document)) {
    other.classList.toggle('on', other === button);
    other.ariaPressed = String(other === button);
  }
}

/** The chosen button's value; `name` is its data attribute without "data-". */
export const chosen = (name: string): string => all(`button.on[data-${name}]`)[0]?.dataset[name] ?? '';

/** Calls back at once, after every input and after every choice of a button. */
export function onInput(form: HTMLElement | null, draw: () => void): void {
  form?.addEventListener('submit', (event) => event.preventDefault());
  form?.addEventListener('input', draw);
  form?.addEventListener('change', draw);
  form?.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('.choice button');
    if (!button) return;
    press(button);
    draw();
  });
  draw();
}

export function calculator(compute: () => Outcome): void {
  onInput(document.querySelector<HTMLElement>('.calc form'), () => {
    const out = byId('out');
    if (out) out.innerHTML = drawOutcome(compute()).text;
  });
}
