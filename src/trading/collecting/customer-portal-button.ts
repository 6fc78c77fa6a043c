import { html } from '../../kernel/html.ts';
import { STAFF } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { contact } from '../../ledger/lookups.ts';
import { ico } from '../../shell/icons.ts';
import { CARD_BUTTONS } from '../../shell/master-data/master.ts';
import { later } from '../../shell/on-demand.ts';
import { ACT } from '../../shell/registries.ts';
import { CLOUD_ON } from '../../tenancy/server-calls.ts';
import { hasStatementPage } from './customer-statement.rules.ts';

/**
 * The button on a customer's card that gives the private link to the customer's statement. The operator's accountants don't
 * get the link: it outlives their work for the client.
 */

export function install(): void {
  CARD_BUTTONS.add('customer-portal', (_kind, { id }) =>
    CLOUD_ON() && !STAFF && hasStatementPage(contact(id))
      ? html`
        <button class="btn" data-a="portallink" data-id="${id}">
          ${ico('link', 16)}${L('بوابة العميل', 'Customer portal')}
        </button>
      `
      : undefined,
  );
  ACT.add('sales.create', {
    portallink: later(
      () => import('./customer-portal-dialog.ts'),
      (dialog, button) => dialog.showPortalLink(button),
    ),
  });
}
