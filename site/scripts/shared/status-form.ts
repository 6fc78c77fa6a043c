/*
 * Binds a form to the line that answers it. A submission is first checked by `missing`, then
 * posted to /api/lead while the button is disabled, and ends in `show` with either a reason or the
 * success text. If the form, the line or the submit button is not on the page, nothing is bound.
 * The language is read once at binding and used for the request and the messages alike.
 */
import { byId } from './elements.ts';
import { pageLanguage } from './language.ts';
import { send, stopwatch, textsOf } from './send-form.ts';

/** Forms in one language that are sent as typed and answered in a line below them. */

interface StatusForm {
  form: string;
  line: string;
  /**
   * Shown after the form has been emptied.
   */
  success: { ar: string; en: string };
  /** What is missing, if anything. */
  missing?: (values: Readonly<Record<string, string>>) => string | undefined;
  /**
   * Runs before the form is reset, so it can still read what was entered.
   */
  sent?: () => void;
  /**
   * Runs when the button works again, but before the reason is shown.
   */
  refused?: () => void;
}

/**
 * The form's data-support value is put after these words.
 */
const FAILED = { ar: 'تعذر الإرسال. حاول مرة أخرى أو راسلنا على', en: 'Sending failed. Try again or email' };

export function statusForm({ form: id, line: lineId, success, missing, sent, refused }: StatusForm): void {
  const form = byId(id) as HTMLFormElement | null;
  const line = byId(lineId);
  const button = form?.querySelector<HTMLButtonElement>('button:not([type="button"])');
  if (!form || !line || !button) return;
  const lang = pageLanguage();
  // Time is counted from the binding of the form, not from the first key pressed.
  const elapsed = stopwatch();

  function show(text: string, kind: 'ok' | 'err'): void {
    // The class name is replaced as a whole, so the kind of an earlier message does not linger.
    Object.assign(line as HTMLElement, { textContent: text, className: `msg ${kind}`, hidden: false });
  }

  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    const values = textsOf(form);
    const reason = missing?.(values);
    if (reason) return show(reason, 'err');

    // Stays disabled until the answer is in, so that a second click does not send the form twice.
    button.disabled = true;
    line.hidden = true;
    // The fields are spread last: one named `t` or `lang` would replace the value set here.
    const refusal = await send('/api/lead', { t: elapsed(), lang, ...values });
    button.disabled = false;
    if (refusal) {
      refused?.();
      // The refusal is an empty object when no answer could be read; then the general text is
      // used. A reason given only in Arabic is preferred to that text.
      return show(refusal[lang] || refusal.ar || `${FAILED[lang]} ${form.dataset['support']}`, 'err');
    }
    sent?.();
    form.reset();
    show(success[lang], 'ok');
  });
}
