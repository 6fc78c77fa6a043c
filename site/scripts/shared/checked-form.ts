import { html } from '../../../src/kernel/html.ts';
import { plainPhone } from '../../../src/platform/website/visitor-forms.rules.ts';
import { wordsOf } from '../../frame/words.ts';
import { byId } from './elements.ts';
import { pageLanguage } from './language.ts';
import { send, stopwatch, textsOf } from './send-form.ts';

/** Forms of the home page: checked before they are sent, and replaced by thanks once they have arrived. */

export type Texts = Readonly<Record<'ar' | 'en', string>>;
export type Values = Readonly<Record<string, string>>;

/** A field, whether it is filled in as it should be, and what is said otherwise. */
export type Check = readonly [field: string, isValid: (values: Values) => boolean, text: Texts];

interface CheckedForm {
  form: string;
  errorLine: string;
  path: string;
  checks: readonly Check[];
  /** Whether the first wrong field gets the focus. */
  focuses?: boolean;
  /** Fields that are not plain texts. */
  more?: () => Promise<object>;
  failed: Texts;
  title: Texts;
  thanks: (name: string, email: string) => Texts;
}

const words = wordsOf('both');
const inBoth = ({ ar, en }: Texts) => words(ar, en);

export function checkedForm(options: CheckedForm): void {
  const form = byId(options.form) as HTMLFormElement | null;
  const line = byId(options.errorLine);
  const button = form?.querySelector<HTMLButtonElement>('button:not([type="button"])');
  if (!form || !line || !button) return;
  const elapsed = stopwatch();

  function refuse(text: string): void {
    line?.replaceChildren(text);
    line?.toggleAttribute('hidden', false);
  }

  function setBusy(isBusy: boolean): void {
    if (!button) return;
    button.disabled = isBusy;
    button.style.opacity = isBusy ? '0.7' : '';
  }

  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    line.hidden = true;
    const texts = Object.entries(textsOf(form)).map(([name, text]) => [name, text.trim()]);
    const values: Record<string, string> = Object.fromEntries(texts);
    values['phone'] = plainPhone(values['phone'] ?? '');
    const wrong = options.checks.find(([, isValid]) => !isValid(values));
    if (wrong) {
      const [field, , text] = wrong;
      if (options.focuses) (form.elements.namedItem(field) as HTMLElement | null)?.focus();
      return refuse(text[pageLanguage()]);
    }

    setBusy(true);
    const lang = pageLanguage();
    const more = await options.more?.().catch(() => undefined);
    const isReady = !options.more || more;
    const refusal = isReady ? await send(options.path, { ...values, lang, t: elapsed(), ...more }) : {};
    if (refusal) {
      setBusy(false);
      return refuse(refusal[pageLanguage()] || options.failed[pageLanguage()]);
    }
    const { name = '', email = '' } = values;
    form.className = '';
    form.innerHTML = html`
      <div class="thanks" role="status" tabindex="-1">
        <h3>${inBoth(options.title)}</h3>
        <p>${inBoth(options.thanks(name, email))}</p>
      </div>
    `.text;
    // The page has become shorter: the thanks may lie above the window.
    (form.firstElementChild as HTMLElement | null)?.focus();
  });
}
