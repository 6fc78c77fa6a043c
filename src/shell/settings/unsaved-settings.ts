import { DRAWN } from '../../kernel/morph.ts';
import { CO_ID } from '../../kernel/state.ts';
import type { Field } from '../registries.ts';

/**
 * Keeps input that wasn't saved yet while the settings are drawn again: after a change of section, and after a
 * button that saves other fields.
 */

const isBox = (field: Field): field is HTMLInputElement => field instanceof HTMLInputElement && field.type === 'checkbox';

const inputOf = (field: Field): string => (isBox(field) ? String(field.checked) : field.value);

/** The value in the markup. */
function storedValueOf(field: Field): string {
  if (isBox(field)) return String(field.defaultChecked);
  if (!(field instanceof HTMLSelectElement)) return field.defaultValue;
  const options = [...field.options];
  return (options.findLast((option) => option.defaultSelected) ?? options[0])?.value ?? '';
}

const settingsFields = (): Field[] => [
  ...document.querySelectorAll<Field>('.sets .panel :is(input:not([type=file]), select, textarea)[id]'),
];

/** Edited fields by id, each with the stored value that it had then. */
const edited = new Map<string, { value: string; stored: string }>();
let company = '';

/** Remembers the edited fields on the page. Call it before the settings are drawn. */
export function rememberEdited(): void {
  if (company !== CO_ID || !document.querySelector('.sets')) {
    edited.clear();
    company = CO_ID;
    return;
  }
  for (const field of settingsFields()) {
    const [value, stored] = [inputOf(field), storedValueOf(field)];
    if (value === stored) edited.delete(field.id);
    else edited.set(field.id, { value, stored });
  }
}

/** Puts the remembered input back whenever the settings have been drawn. */
export function watchSettings(): void {
  DRAWN.add('settings', (element) => {
    if (!element.querySelector('.sets')) return;
    for (const field of settingsFields()) {
      const input = edited.get(field.id);
      // A new stored value means that the field has been saved.
      if (!input || storedValueOf(field) !== input.stored) continue;
      if (isBox(field)) field.checked = input.value === 'true';
      else field.value = input.value;
    }
  });
}
