import { type Html, html } from '../kernel/html.ts';
import { DRAWN, elementOf } from '../kernel/morph.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { openFromDialog } from '../shell/dialog.ts';
import type { Option } from '../shell/fields.ts';
import { ico } from '../shell/icons.ts';
import { MASTER, masterForm } from '../shell/master-data/master.ts';
import { OPT } from '../shell/options.ts';
import { ACT } from '../shell/registries.ts';
import { ofMaster } from '../tenancy/rights.ts';

/**
 * The customer or supplier of a document in a company that has none yet. The editor offers to add the first one, and
 * comes back when the form is closed, with or without it.
 */

type PartyKind = 'customer' | 'supplier';

const partiesOf = (kind: PartyKind): string[] => S.contacts.filter((party) => party.kind === kind).map(({ id }) => id);

/** Draws the choice list of the open editor. */
let drawChoice: (() => Html) | undefined;

/**
 * The choice of a party; while there is none to choose, the button that adds the first one. `choice` draws the list of
 * those that there are by then.
 */
export function partyChoice(kind: PartyKind, choice: (parties: Option[]) => Html): Html {
  const draw = () => choice(kind === 'customer' ? OPT.customers() : OPT.suppliers());
  if (partiesOf(kind).length) return draw();
  drawChoice = draw;
  const [ar, en] = MASTER[kind].one;
  const caption = L(`أضف أول ${ar}`, `Add the first ${en}`);
  // Without a label of its own it would be called by the one of the field around it.
  return html`
    <button class="btn" type="button" data-a="firstparty" data-k="${kind}" aria-label="${caption}">
      ${ico('plus', 16)}${caption}
    </button>
  `;
}

/** Puts the choice list in place of the button. The new party is chosen, unless a colleague has added others meanwhile. */
function offerParties(button: HTMLElement, kind: PartyKind, choice: () => Html): void {
  const [first, ...others] = partiesOf(kind);
  if (!first) {
    button.focus();
    return;
  }
  const list = elementOf<HTMLSelectElement>(choice());
  button.replaceWith(list);
  DRAWN(list.parentElement as HTMLElement);
  list.focus();
  if (others.length) return;
  list.value = first;
  list.dispatchEvent(new Event('change', { bubbles: true }));
}

export function install(): void {
  ACT.add(ofMaster('create'), {
    firstparty(button) {
      const kind = button.dataset['k'] as PartyKind;
      const choice = drawChoice;
      if (choice)
        openFromDialog(
          () => masterForm(kind),
          () => offerParties(button, kind, choice),
        );
    },
  });
}
