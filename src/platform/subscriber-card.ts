/*
 * Shows the operator one subscriber with its companies and users, and starts the actions that can
 * be taken on it. A click on a row first fetches the users and then draws the card from the
 * stores, so the drawing itself is synchronous. The buttons carry only the subscriber's id; each
 * action looks the record up again through it. Deleting takes two steps: a question that names the
 * subscription number, then a comparison of what was typed with the current record.
 */
import { html } from '../kernel/html.ts';
import type { CompanyData, TenantRecord } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { fact, M, stamp } from '../shell/cells.ts';
import { askPlace, askWith, closeModal, openModal } from '../shell/dialog.ts';
import { inp, v } from '../shell/fields.ts';
import { refresh } from '../shell/frame.ts';
import { attempt } from '../shell/guard.ts';
import { toast } from '../shell/messages.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { tbl } from '../shell/tables/tables.ts';
import { SUBSCRIBER_BLOCKS } from '../tenancy/console.ts';
import { EDITION } from '../tenancy/edition.ts';
import { CKEY } from '../tenancy/storage.ts';
import { tenantRec, tenantStore } from '../tenancy/stores.ts';
import { subForm } from './subscriber-form.ts';
import { helpSubscriber, removeSubscriber, subscriber } from './subscribers.ts';

function subView(id: string): void {
  const tenant = tenantRec(id);
  // Nothing opens when the id is no longer known, whereas the button actions go through
  // subscriber, which refuses with a message.
  if (!tenant) return;
  const { users, roles } = tenantStore(id);
  const { name, email, phone } = tenant.contact;
  // Leaves out the empty ones, so that the separator appears just between two values and the small
  // line disappears when neither is known.
  const reached = [email, phone].filter(Boolean).map((one) => html`<span class="num">${one}</span>`);
  // A user without the flag counts as active; only an explicit false doesn't. With three users,
  // one of them set to false, the heading shows 2 while the table below still lists all three.
  const active = users.filter((user) => user.active !== false).length;
  openModal({
    cls: 'wide',
    title: nm(tenant),
    body: html`
      <dl class="facts">
        ${fact(L('رقم الاشتراك', 'Subscription'), html`<span class="num">${tenant.code}</span>`)}
        ${fact(L('الاشتراك الشهري', 'Monthly'), M(tenant.price, 0))}
        ${fact(
          L('المسؤول', 'Contact'),
          html`
            ${name || '—'}
            ${
              reached.length > 0 &&
              html`
                <br>
                <small>${html.join(reached, ' · ')}</small>
              `
            }
          `,
          'span2',
        )}
      </dl>
      <div class="cols">
        <section class="panel">
          <header class="ph"><h2>${L('الشركات', 'Companies')} (${tenant.companies.length})</h2></header>
          ${tbl(
            [
              { h: L('الشركة', 'Company'), f: nm },
              {
                h: L('القيود', 'Entries'),
                n: true,
                // The operator's page only has the books of companies opened for support.
                f: (company) => html`
                  <span class="num">
                    ${(EDITION.storage.look(CKEY(company.id)) as CompanyData | null)?.entries?.length ?? '—'}
                  </span>
                `,
              },
            ],
            tenant.companies,
          )}
        </section>
        <section class="panel">
          <header class="ph"><h2>${L('المستخدمون', 'Users')} (${active})</h2></header>
          ${tbl(
            [
              {
                h: L('المستخدم', 'User'),
                f: (user) => html`
                  ${nm(user)}
                  <span class="s"><span class="num">${user.username}</span></span>
                `,
              },
              { h: L('الدور', 'Role'), f: (user) => nm(roles.find((role) => role.id === user.role)) },
              { h: L('آخر دخول', 'Last sign-in'), f: (user) => stamp(user.lastLogin, 10) },
            ],
            users,
          )}
        </section>
      </div>
      ${SUBSCRIBER_BLOCKS(tenant)}
      ${tenant.notes && html`<p class="hint">${html.join(tenant.notes.split('\n'), html`<br>`)}</p>`}
      ${askPlace}
    `,
    foot: html`
      <button class="btn primary" data-a="tssupport" data-id="${id}">${L('دخول كدعم فني', 'Open as support')}</button>
      <button class="btn" data-a="tsedit" data-id="${id}">${L('تعديل الاشتراك', 'Edit subscription')}</button>
      <span class="sp"></span>
      <button class="btn danger" data-a="tsdelask" data-id="${id}">${L('حذف المشترك', 'Delete subscriber')}</button>
    `,
  });
}

/**
 * Looks the record up at the time of the click, so an action doesn't work on the one from which
 * the card was drawn.
 */
const clicked = (button: HTMLElement): TenantRecord => subscriber(idOf(button));

export function install(): void {
  ACT.add(null, {
    ptview: (row) =>
      attempt(row, async () => {
        // Must finish before subView, which reads the users and roles from tenantStore without
        // waiting. If it fails, the card isn't opened.
        await EDITION.subscribers.fetchUsers(idOf(row));
        subView(idOf(row));
      }),
    tsedit: (button) => attempt(button, async () => subForm(clicked(button))),
    tssupport: (button) => attempt(button, () => helpSubscriber(clicked(button).id)),
    tsdelask: (button) =>
      attempt(button, async () => {
        // Takes the number to be typed from the current record. The confirming button gets only
        // the id, so the second step has to find the record anew.
        const { id, code } = clicked(button);
        askWith(
          html`
            <span>
              ${L(
                'سيُحذف المشترك وكل شركاته وبياناته ومستخدميه نهائياً. اكتب رقم الاشتراك للتأكيد:',
                'The subscriber and all its companies, data and users will be permanently deleted. Type the subscription number to confirm:',
              )} <b class="num">${code}</b>
            </span>
            ${inp('ts_del', '', { ltr: true, enter: 'tsdel' })}
            <button class="btn sm danger" data-a="tsdel" data-id="${id}">${L('حذف نهائي', 'Delete permanently')}</button>
          `,
        );
      }),
    tsdel: (button) =>
      attempt(button, async () => {
        // Time has passed since the question was asked: when the subscriber has been deleted
        // meanwhile, the lookup refuses here and nothing is removed.
        const record = clicked(button);
        // The comparison is exact. fail doesn't return, so a wrong number never reaches
        // removeSubscriber.
        if (v('ts_del') !== record.code) fail('رقم الاشتراك غير مطابق', 'Subscription number does not match');
        // The card closes and the success message appears only after the removal has gone through;
        // when it fails, the lines below don't run.
        await removeSubscriber(record);
        closeModal();
        toast(L('تم حذف المشترك', 'Subscriber deleted'));
        refresh();
      }),
  });
}
