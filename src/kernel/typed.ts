/**
 * What users have typed into fields of the page and not saved yet. A redraw keeps it: only fields without such input
 * follow their markup.
 */

export type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** The fields under an element that belong to its markup. */
const fieldsIn = (element: ParentNode): Field[] =>
  [...element.querySelectorAll<Field>('input:not([type=file]), select, textarea')].filter(
    (field) => !field.closest('[data-own]'),
  );

const isBox = (field: Field): field is HTMLInputElement =>
  field instanceof HTMLInputElement && (field.type === 'checkbox' || field.type === 'radio');

const inputOf = (field: Field): string => (isBox(field) ? String(field.checked) : field.value);

/** The input that the markup of a field stands for. */
function drawnInput(field: Field): string {
  if (isBox(field)) return String(field.defaultChecked);
  if (!(field instanceof HTMLSelectElement)) return field.defaultValue;
  const options = [...field.options];
  return (options.findLast((option) => option.defaultSelected) ?? options[0])?.value ?? '';
}

/** Input that has been saved or given up. The next redraw shows what the field stands for. */
const settled = new WeakMap<Field, string>();

function isUnsaved(field: Field): boolean {
  const input = inputOf(field);
  // A date of which only a part has been typed gives an empty text.
  return (input !== drawnInput(field) || field.validity.badInput) && input !== settled.get(field);
}

function setInput(field: Field, input: string): void {
  if (inputOf(field) === input) return;
  if (isBox(field)) field.checked = input === 'true';
  else field.value = input;
}

/** Shows what the markup says. */
function showDrawn(field: Field): void {
  settled.delete(field);
  setInput(field, drawnInput(field));
}

/**
 * Remembers the input under an element before it is drawn again. The result puts it back, and shows the new markup in
 * all other fields; with `fresh` in all but the focused one.
 */
export function keepTyped(element: Element, fresh: boolean): () => void {
  const unsaved = new Map((fresh ? [] : fieldsIn(element).filter(isUnsaved)).map((field) => [field, inputOf(field)]));
  const active = document.activeElement as Field | null;
  // Text that is just being typed, such as "1.", may be stored in another form.
  const isTyping = !!active && (fresh || (settled.has(active) && inputOf(active) !== drawnInput(active)));
  const isSelected =
    active instanceof HTMLInputElement && !!active.value && active.selectionEnd === active.value.length && !active.selectionStart;
  return () => {
    for (const field of fieldsIn(element)) {
      const input = unsaved.get(field);
      if (input !== undefined) setInput(field, input);
      else if (field !== active || !isTyping) showDrawn(field);
    }
    // A new value takes the selection away, and the next key would add to the value instead of replacing it.
    if (isSelected && active === document.activeElement) active.select();
  };
}

/** Call it when a user changes a field: input that was saved before is new again. */
export const noteTyped = (field: Field): unknown => settled.delete(field);

/** Fields that the running action has read, with their input at that time. */
let read: Map<Field, string> | undefined;

/** Notes that the running action reads a field: once the action has succeeded, this input counts as saved. */
export const noteRead = (field: Field): unknown => read?.set(field, inputOf(field));

/** Runs a user's action with a list of read fields of its own. */
export function reading<R>(run: () => R): R {
  const outer = read;
  read = new Map();
  try {
    return run();
  } finally {
    read = outer;
  }
}

/** What the running action has read until now. Actions that wait for the server take it with them. */
export const fieldsRead = (): ReadonlyMap<Field, string> => read ?? new Map();

/** Call it when an action has succeeded. What was typed into other forms stays. */
export function settleRead(fields = fieldsRead()): void {
  for (const [field, input] of fields) settled.set(field, input);
  // Fields with a handler of their own have handed their input over, except in forms that a button saves.
  for (const field of document.querySelectorAll<Field>('#root [data-on]')) {
    if (!field.closest('[data-form]')) settled.set(field, inputOf(field));
  }
}

/** The input that leaving the screen would lose: that in forms which a button saves. */
export const unsavedInForms = (): Field[] =>
  [...document.querySelectorAll('#root [data-form]')].flatMap(fieldsIn).filter(isUnsaved);

/** Gives up what was typed into forms. */
export function giveUp(): void {
  for (const field of unsavedInForms()) settled.set(field, inputOf(field));
}
