import { type Html, html } from '../../kernel/html.ts';
import { DRAWN, elementOf, setHtml } from '../../kernel/morph.ts';
import { L, nm } from '../../kernel/texts.ts';
import { acc } from '../../ledger/lookups.ts';
import { isSearched, offersAccounts } from '../choices.ts';
import { ico } from '../icons.ts';
import { accDot } from './account-categories.ts';
import { closeOrphan, openPicker } from './picker-popup.ts';

/**
 * Turns choice lists of accounts, and long ones of other records, into searchable pickers. Screens need not know: the
 * list stays in the page, hidden, and keeps the value and the change event.
 */

const buttons = new WeakMap<HTMLSelectElement, HTMLButtonElement>();

/** What the buttons show: most stay as they are when a grid with hundreds of them is drawn again. */
const labels = new WeakMap<HTMLButtonElement, string>();

/** The label of the button: the chosen record or the placeholder. */
function pickerLabel(list: HTMLSelectElement): Html {
  if (list.value && !offersAccounts(list)) return html`<span>${list.selectedOptions[0]?.text}</span>`;
  const account = acc(list.value);
  if (account)
    return html`
      ${accDot(account.code)}
      <span><span class="num">${account.code}</span> · ${nm(account)}</span>
    `;
  const first = list.options[0];
  return html`<span class="muted">${(!first?.value && first?.text) || L('اختر', 'Choose')}</span>`;
}

function drawButton(list: HTMLSelectElement, button: HTMLButtonElement): void {
  button.disabled = list.disabled;
  const label = pickerLabel(list);
  if (label.text !== labels.get(button)) {
    setHtml(button, html`${label}${ico('chev', 14)}`);
    labels.set(button, label.text);
  }
  const caption = list.labels[0]?.querySelector('span')?.textContent ?? list.ariaLabel ?? '';
  button.setAttribute('aria-label', `${caption} ${button.textContent}`.trim());
}

function buildPicker(list: HTMLSelectElement): void {
  const button = elementOf<HTMLButtonElement>(
    html`<button class="in pick" type="button" data-own aria-haspopup="listbox"></button>`,
  );
  button.style.cssText = list.style.cssText;
  const inUse = list === document.activeElement;
  list.hidden = true;
  // `morph` would show the list again otherwise.
  list.dataset['keep'] = 'hidden';
  buttons.set(list, button);
  drawButton(list, button);
  list.after(button);
  if (inUse) button.focus();
  list.addEventListener('change', () => drawButton(list, button));
  // The browser sends it when the caption of the field is clicked.
  list.addEventListener('click', () => button.focus());
  button.addEventListener('click', (event) => {
    event.preventDefault();
    event.stopPropagation();
    openPicker(list, button);
  });
  button.addEventListener('keydown', (event) => {
    const typed = event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey;
    if (!typed && event.key !== 'ArrowDown' && event.key !== 'Enter') return;
    event.preventDefault();
    openPicker(list, button, typed ? event.key : '');
  });
}

/** Watches the page for such choice lists and keeps a button beside each. */
export function watchPickers(): void {
  DRAWN.add('pickers', (element) => {
    // Before the page is measured, which takes long with thousands of options in sight.
    for (const list of element.querySelectorAll('select')) {
      const button = buttons.get(list);
      if (button) drawButton(list, button);
      else if (isSearched(list)) buildPicker(list);
    }
  });
  const lists = (nodes: NodeList): HTMLSelectElement[] =>
    [...nodes].flatMap((node) =>
      node instanceof HTMLSelectElement ? [node] : node instanceof Element ? [...node.querySelectorAll('select')] : [],
    );
  new MutationObserver((changes) => {
    for (const { addedNodes, removedNodes } of changes) {
      for (const list of lists(removedNodes)) if (!list.isConnected) buttons.get(list)?.remove();
      for (const list of lists(addedNodes)) {
        const button = buttons.get(list);
        if (button) list.after(button);
        else if (isSearched(list)) buildPicker(list);
      }
    }
    closeOrphan();
  }).observe(document.body, { childList: true, subtree: true });
}
