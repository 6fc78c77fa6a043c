import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { ico } from '../shell/icons.ts';
import { MASTER, masterForm } from '../shell/master-data/master.ts';
import { ACT } from '../shell/registries.ts';
import { ofMaster } from '../tenancy/rights.ts';

/**
 * The customer or supplier of a document in a company that has none yet. The editor offers to add the
 * first one, and opens again with it once it is saved.
 */

type PartyKind = 'customer' | 'supplier';

/** Keeps what stands in the open editor; gives what opens it again with a party. */
type Leave = () => (party: string) => void;

let leaveEditor: Leave | undefined;

/** The choice of a party; while there is none to choose, the button that adds the first one. */
export function partyChoice(kind: PartyKind, choice: Html, leave: Leave): Html {
  if (S.contacts.some((party) => party.kind === kind)) return choice;
  leaveEditor = leave;
  const [ar, en] = MASTER[kind].one;
  const caption = L(`أضف أول ${ar}`, `Add the first ${en}`);
  // Without a label of its own it would be called by the one of the field around it.
  return html`
    <button class="btn" type="button" data-a="firstparty" data-k="${kind}" aria-label="${caption}">
      ${ico('plus', 16)}${caption}
    </button>
  `;
}

/** The form that was opened from an editor, with what goes on there. */
let opened: { form: HTMLElement | null; goOn: (party: string) => void } | undefined;

export function install(): void {
  ACT.add(ofMaster('create'), {
    firstparty(button) {
      const goOn = leaveEditor?.();
      masterForm(button.dataset['k'] ?? '');
      opened = goOn && { form: document.getElementById('ov'), goOn };
    },
  });
  ACT.wrap('msave', 'firstParty', (earlier) => (button, event) => {
    const fromEditor = opened?.form?.isConnected;
    const result = earlier(button, event);
    // The form closes when its record is saved.
    const party = S.contacts.at(-1);
    if (fromEditor && !opened?.form?.isConnected && party) opened?.goOn(party.id);
    return result;
  });
}
