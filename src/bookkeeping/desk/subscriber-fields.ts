/*
 * Adds the bookkeeping service to the subscription form and to the subscriber's card through the
 * registries of the console. The form offers package and accountant, the handler for saved forms
 * turns both choices into the tenant's fields by way of `serviceOf`, and the card shows the
 * result. The field names `ts_bkplan` and `ts_bkacct` link the first two.
 */
import { type Html, html } from '../../kernel/html.ts';
import type { TenantRecord } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { D } from '../../shell/cells.ts';
import { FORM_FIELDS, FORM_SAVED, fld, sel, v } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { SUBSCRIBER_BLOCKS } from '../../tenancy/console.ts';
import { serviceOf } from '../clients.rules.ts';
import { bkPlanOf, packages } from '../packages.ts';
import { bkPeople, personWith } from './people.ts';

/** The bookkeeping service in the form and on the card of a subscriber. */

const bkSubFields = ({ bkPlan, bkAcct }: Partial<TenantRecord>): Html => html`
  ${fld(
    L('خدمة إمساك الدفاتر', 'Bookkeeping service'),
    sel(
      'ts_bkplan',
      packages().map((plan) => [plan.id, nm(plan)]),
      bkPlan,
      { ph: L('بدون', 'None') },
    ),
  )}
  ${fld(
    L('المحاسب المسؤول', 'Assigned accountant'),
    sel(
      'ts_bkacct',
      bkPeople().map(({ id, name, kind }) => [id, kind === 'owner' ? `${name} · ${L('المالك', 'owner')}` : name]),
      bkAcct,
      { ph: L('بدون تعيين', 'Unassigned') },
    ),
  )}
`;

function bkSubView(tenant: Readonly<TenantRecord>): Html | undefined {
  // A subscriber without a package gets no block at all, even if a first day of service is still
  // recorded.
  const plan = bkPlanOf(tenant);
  if (!plan) return undefined;
  const { id, bkAcctName, bkSince } = tenant;
  return html`
    <section class="panel">
      <header class="ph">
        ${ico('brief', 17)}
        <h2>${nm(plan)}</h2>
        <span class="sp"></span>
        <button class="btn sm" data-a="bkopen" data-t="${id}">${L('فتح دفاتر العميل', 'Open client books')}</button>
      </header>
      <p>
        ${L('المحاسب المسؤول: ', 'Accountant: ')}${bkAcctName || L('غير معيّن', 'Unassigned')}
        ${bkSince && html` · ${L('منذ ', 'since ')}${D(bkSince)}`}
      </p>
    </section>
  `;
}

export function install(): void {
  FORM_FIELDS.add('bookkeeping', (form, record) =>
    form === 'subscription' ? bkSubFields((record ?? {}) as Partial<TenantRecord>) : undefined,
  );
  FORM_SAVED.add('bookkeeping', (form, record) => {
    // The form's name is checked because this handler and the one above are meant for the
    // subscription form alone.
    if (form !== 'subscription') return;
    const tenant = record as TenantRecord;
    // `serviceOf` decides what is stored: it drops the accountant when no package is chosen, and
    // uses today's date only if there is no first day yet.
    Object.assign(tenant, serviceOf(tenant, v('ts_bkplan'), personWith(v('ts_bkacct')), todayISO()));
  });
  SUBSCRIBER_BLOCKS.add('bookkeeping', bkSubView);
}
