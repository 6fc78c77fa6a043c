import { html } from '../../kernel/html.ts';
import { SUPPORT, TREC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { later } from '../../shell/on-demand.ts';
import { ACT, VIEWS } from '../../shell/registries.ts';
import { can } from '../../tenancy/rights.ts';
import { hasServer } from '../../tenancy/server-calls.ts';

/** The button in the settings that opens the invoices for the subscription. */

const isOffered = (): boolean => hasServer() && !SUPPORT && !!TREC && !TREC.internal && can('setup.manage');

export function install(): void {
  VIEWS.wrap('setup', 'subscription', (earlier) => () => {
    const view = earlier();
    if (!('body' in view) || !isOffered()) return view;
    const caption = L('فواتير الاشتراك', 'Subscription invoices');
    return {
      ...view,
      acts: html`${view.acts}<button class="btn" data-a="subinvs">${ico('doc', 16)}<span class="lbl">${caption}</span></button>`,
    };
  });
  const open = later(
    () => import('./subscription-invoices.ts'),
    ({ openInvoices }) => openInvoices(),
  );
  ACT.add('setup.manage', { subinvs: (button) => attempt(button, open) });
}
