import { type Html, html, NONE } from '../kernel/html.ts';
import { PLAT, SUPPORT, TREC, UI } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { render } from '../shell/frame.ts';
import { subBanner } from '../shell/navigation.ts';
import { ACT } from '../shell/registries.ts';
import { closeBooks, pAudit, save, savePlat, setOwnerSession, setSession } from './stores.ts';

/** Support mode: the operator works inside a subscriber's companies. */

const banner = (): Html => {
  if (!SUPPORT) return NONE;
  const [text, back] = TREC?.internal
    ? [L('حسابات شركتي', 'My company books'), L('لوحة المنصة', 'Platform console')]
    : [L('وضع الدعم الفني', 'Support mode'), L('عودة للمنصة', 'Back to platform')];
  return html`
    <span class="chip">${text}</span>
    <button class="btn sm" data-a="supexit">${back}</button>
  `;
};

export function install(): void {
  subBanner.wrap('tenancy', () => banner);
  ACT.add(null, {
    supexit() {
      const operator = PLAT?.owners.find((owner) => owner.id === SUPPORT);
      const code = TREC?.code;
      save();
      setSession(null);
      closeBooks();
      if (operator) setOwnerSession(operator);
      // Log it under the operator's name, not that of the subscriber's user.
      if (code) pAudit('support-exit', code);
      savePlat();
      UI.fresh = true;
      render();
    },
  });
}
