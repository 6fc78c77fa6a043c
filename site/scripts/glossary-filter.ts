import { all, byId } from './shared/elements.ts';

/** Shows the terms whose name or definition has the typed text. */
const field = byId('gq') as HTMLInputElement | null;

field?.addEventListener('input', () => {
  const query = field.value.trim().toLowerCase();
  for (const term of all('.gl dt')) {
    const definition = term.nextElementSibling as HTMLElement | null;
    const text = `${term.textContent} ${definition?.textContent ?? ''}`.toLowerCase();
    term.hidden = !text.includes(query);
    if (definition) definition.hidden = term.hidden;
  }
});
