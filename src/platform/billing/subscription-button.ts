/*
 * Puts the way to the subscription invoices on two screens: a button on both the setup and the
 * companies view, and a panel of facts on the latter. install wraps the views that are already
 * registered, and the wrappers ask isOffered whenever the view is built, so a change of rights or
 * of the signed-in company shows the next time. The list of invoices is imported on demand,
 * through the action of the button.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, SUPPORT, TREC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { stamp } from '../../shell/cells.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { later } from '../../shell/on-demand.ts';
import { ACT, VIEWS } from '../../shell/registries.ts';
import { can } from '../../tenancy/rights.ts';
import { hasServer } from '../../tenancy/server-calls.ts';

/** The subscription on the screen of companies, and the button that opens its invoices, there and in the settings. */

const isOffered = (): boolean => hasServer() && !SUPPORT && !!TREC && !TREC.internal && can('setup.manage');

const invoicesButton = (): Html => html`
  <button class="btn" data-a="subinvs">
    ${ico('doc', 16)}
    <span class="lbl">${L('فواتير الاشتراك', 'Subscription invoices')}</span>
  </button>
`;

const fact = (caption: string, value: Html | number): Html => html`
  <div class="kpi">
    ${caption}
    <b class="num">${value}</b>
  </div>
`;

/**
 * Shown only after isOffered has made sure that TREC is there; the fallbacks satisfy the types. A
 * user without an active flag counts as active, since only false excludes.
 */
const subscriptionPanel = (): Html => html`
  <section class="panel">
    <header class="ph">
      <div>
        <h2>${L('الاشتراك', 'Subscription')}</h2>
        <p class="hint">
          ${L(
            'الفترة المدفوعة مكتوبة في كل فاتورة اشتراك، ووحدات كل شركة في إعداداتها تحت «النشاط والوحدات».',
            'Each subscription invoice names the period that it covers. The modules of a company are in its settings, under "Activity & modules".',
          )}
        </p>
      </div>
    </header>
    <div class="kpis">
      ${fact(L('الحساب مفتوح منذ', 'Account opened'), stamp(TREC?.created, 10))}
      ${fact(L('الشركات', 'Companies'), TREC?.companies.length ?? 0)}
      ${fact(L('المستخدمون النشطون', 'Active users'), S.users.filter(({ active }) => active !== false).length)}
    </div>
  </section>
`;

export function install(): void {
  VIEWS.wrap('setup', 'subscription', (earlier) => () => {
    const view = earlier();
    // A view without a body is passed on untouched. Otherwise the button follows the actions that
    // the earlier view already had.
    return 'body' in view && isOffered() ? { ...view, acts: html`${view.acts}${invoicesButton()}` } : view;
  });
  VIEWS.wrap('companies', 'subscription', (earlier) => () => {
    const view = earlier();
    if (!('body' in view) || !isOffered()) return view;
    return { ...view, body: html`${view.body}${subscriptionPanel()}`, acts: html`${view.acts}${invoicesButton()}` };
  });
  const open = later(
    () => import('./subscription-invoices.ts'),
    ({ openInvoices }) => openInvoices(),
  );
  // Needs the same right that isOffered checks, so whoever sees the button may also use it.
  ACT.add('setup.manage', { subinvs: (button) => attempt(button, open) });
}
