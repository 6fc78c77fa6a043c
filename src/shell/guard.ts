import { atomic } from '../kernel/atomic.ts';
import { GATE } from '../kernel/state.ts';
import { errMsg, fail, L, ltr, TErr } from '../kernel/texts.ts';
import { type Field, fieldsRead, settleRead } from '../kernel/typed.ts';
import { CENTURY, CENTURY_DAYS, NO_END } from '../ledger/dates.ts';
import { isPostingDay } from '../ledger/posting/posting.ts';
import { AMOUNT, DAY, DAYS, LAST_DAY, type Meaning, MONTH, MONTHS, NOT_NEGATIVE, PERCENTAGE, TIME } from '../ledger/values.ts';
import { EMAIL } from '../tenancy/passwords.rules.ts';
import { save } from '../tenancy/stores.ts';
import { closeModal } from './dialog.ts';
import { figure, hasUnclearFigure } from './fields.ts';
import { refresh } from './frame.ts';
import { clearError, merr, toast } from './messages.ts';

export const storageFull = (): TErr =>
  new TErr(
    'تعذر الحفظ على هذا الجهاز. أفرغ مساحة أو اسمح للمتصفح بحفظ البيانات، ثم حاول مرة أخرى',
    'Could not save on this device. Free some space or let the browser store data, then try again',
  );

/** Number of operations that `guard` has completed since the page was opened. */
let completed = 0;

export const completedOperations = (): number => completed;

/** Saves the books and reports a failure. Fields that the running action has read show what is stored from now on. */
export function saved(): boolean {
  if (save()) {
    settleRead();
    return true;
  }
  toast(errMsg(storageFull()), true);
  return false;
}

const markIfEmpty = (control: HTMLInputElement): void => control.setAttribute('aria-invalid', String(!control.value.trim()));

const checkAgain = ({ target }: Event): void => markIfEmpty(target as HTMLInputElement);

/** The topmost dialog, or the screen. */
const openForm = (): Element | undefined => [...document.querySelectorAll('#view, .mb')].at(-1);

/** Marks empty required fields of the open form and focuses the first. */
function markEmpty(): void {
  const form = openForm();
  const required = [...(form?.querySelectorAll<HTMLInputElement>('.fld:has(i) :is(input, select, textarea)') ?? [])];
  for (const control of required) {
    markIfEmpty(control);
    control.addEventListener('change', checkAgain);
  }
  // The error message must stay in sight: on a screen it would scroll away.
  const empty = required.find((control) => !control.value.trim());
  // A hidden list has its picker beside it.
  const field = empty?.hidden ? (empty.nextElementSibling as HTMLElement) : empty;
  field?.focus({ preventScroll: form?.id === 'view' });
}

type Refusal = Pick<Meaning<unknown>, 'ar' | 'en'>;

/** What figures mean, by the `max` of their field. */
const FIGURES = new Map([
  [100, PERCENTAGE],
  [CENTURY, MONTHS],
  [CENTURY_DAYS, DAYS],
]);

/** Why no record takes what a field holds, if there is a reason. A date of which only a part was typed counts as empty. */
function faultIn(field: Field): Refusal | undefined {
  const { min, max, defaultValue } = field as HTMLInputElement;
  if (field.validity.badInput && field.type === 'time') return TIME;
  if (field.validity.badInput) return { ar: 'التاريخ ناقص أو لا وجود له', en: "The date is incomplete or doesn't exist" };
  if (min && !max && field.validity.rangeUnderflow)
    return { ar: `اختر ${ltr(min)} أو تاريخاً بعده`, en: `Choose ${min} or a later date` };
  if (min && (field.validity.rangeUnderflow || field.validity.rangeOverflow))
    return min === max
      ? { ar: `اختر ${ltr(min)}، وهو التاريخ الوحيد الممكن`, en: `Choose ${min}, the only possible date` }
      : { ar: `اختر تاريخاً بين ${ltr(min)} و${ltr(max)}`, en: `Choose a date between ${min} and ${max}` };
  const refused = (kind: Meaning<string>): Refusal | undefined => (field.value && !kind.fits(field.value) ? kind : undefined);
  if (field.type === 'date') return isPostingDay(field.value) ? undefined : refused(max === NO_END ? LAST_DAY : DAY);
  if (field.type === 'month') return refused(MONTH);
  // Like the server, the page accepts what earlier releases stored. A field with a handler may be drawn with what was typed.
  if (field.value === defaultValue && !field.dataset['on']) return undefined;
  if (field.type === 'email') return refused(EMAIL);
  if (hasUnclearFigure(field)) return { ar: 'أدخل رقماً واحداً في هذه الخانة', en: 'Enter one figure in this field' };
  const kind = FIGURES.get(Number(max)) ?? (min === '0' ? NOT_NEGATIVE : AMOUNT);
  return field.inputMode === 'decimal' && !kind.fits(figure(field.value)) ? kind : undefined;
}

/**
 * The first field with such a value among those that the running operation reads, and those of the open form that hand
 * their input over as it is typed.
 */
const faultyField = (): Field | undefined =>
  [...fieldsRead().keys(), ...(openForm()?.querySelectorAll<Field>('[data-on]') ?? [])].find(faultIn);

/** Whether a field can't hand its input over as it is. */
export const isFaulty = (field: Field): boolean => !!faultIn(field);

/** Says why a field keeps its input to itself, and marks it until somebody goes on typing. */
export function nameFault(field: Field): void {
  const fault = faultIn(field);
  if (!fault) return;
  toast(L(fault.ar, fault.en), true);
  field.setAttribute('aria-invalid', 'true');
  field.addEventListener('input', () => field.removeAttribute('aria-invalid'), { once: true });
}

/** Refuses an operation as long as there is such a field. */
function checkFields(): void {
  const field = faultyField();
  const fault = field && faultIn(field);
  if (fault) fail(fault.ar, fault.en);
}

/**
 * Runs a user's operation, all of it or nothing. On success it saves and shows the success text; a refusal is
 * shown in the dialog or as a message. Returns the operation's result.
 */
export function guard<R>(run: () => R, done?: string): R | undefined {
  Object.assign(GATE, { msg: '', button: undefined });
  clearError();
  try {
    const result = atomic(() => {
      try {
        return run();
      } finally {
        // Its sentence is clearer than a refusal that follows from the same field.
        checkFields();
      }
    });
    completed++;
    const text = GATE.msg || done;
    if (saved() && text) toast(text, false, GATE.msg ? GATE.button : undefined);
    return result;
  } catch (error) {
    if (!(error instanceof TErr)) console.error(error);
    merr(error);
    markEmpty();
    faultyField()?.focus();
    return undefined;
  } finally {
    Object.assign(GATE, { msg: '', button: undefined });
  }
}

const waiting = new WeakSet<HTMLElement>();

/** Runs an asynchronous operation and shows a refusal. Until it ends, further presses of the same button are ignored. */
export async function attempt(from: HTMLElement, run: () => Promise<unknown>): Promise<void> {
  if (waiting.has(from)) return;
  waiting.add(from);
  clearError();
  try {
    const work = run();
    const fields = fieldsRead();
    await work;
    settleRead(fields);
  } catch (error) {
    if (!(error instanceof TErr)) console.error(error);
    merr(error);
  } finally {
    waiting.delete(from);
  }
}

/** Like `guard`, for operations without a result: returns whether the operation succeeded. */
export const succeeded = (run: () => unknown, done?: string): boolean =>
  guard(() => {
    run();
    return true;
  }, done) ?? false;

/** Runs the operation of a dialog; on success the dialog closes and the screen is drawn again. */
export function finish(run: () => unknown, done?: string): boolean {
  if (!succeeded(run, done)) return false;
  closeModal();
  refresh();
  return true;
}
