import { html } from '../kernel/html.ts';
import { DRAWN, elementOf, setHtml } from '../kernel/morph.ts';
import { L } from '../kernel/texts.ts';
import { CLOUD, hasUnsent } from './state.ts';

const STATES = {
  off: () => L('غير متصل · سيُحفظ عند عودة الاتصال', 'Offline · will save when back online'),
  err: () => `${L('تعذر الحفظ', 'Not saved')}: ${CLOUD.err}`,
  saving: () => L('جارٍ الحفظ…', 'Saving…'),
  ok: () => L('محفوظ على السحابة', 'Saved to cloud'),
};

/** Updates the save indicator in the corner of the page. */
export function syncChip(): void {
  const drawn = document.getElementById('sync');
  // The employee portal never has unsaved changes.
  if (!CLOUD.kind || CLOUD.kind === 'emp') {
    drawn?.remove();
    return;
  }
  const state = CLOUD.offline ? 'off' : CLOUD.err ? 'err' : hasUnsent() ? 'saving' : 'ok';
  const [classes, text] = [`sync ${state}`, STATES[state]()];
  const chip = drawn ?? elementOf(html`<div id="sync" role="status"></div>`);
  if (!drawn) document.body.append(chip);
  // Setting the same class again would restart its animation.
  if (chip.className !== classes) chip.className = classes;
  if (chip.textContent === text) return;
  // Screen readers announce only problems.
  chip.ariaLive = state === 'off' || state === 'err' ? 'polite' : 'off';
  setHtml(chip, html`${text}`);
}

export const install = (): void => DRAWN.add('cloud', () => syncChip());
