/*
 * Lets the operator create accountants, set their passwords, reset their two-step verification and
 * switch their accounts on or off. The panel and the card draw from PLAT, while each change is a
 * call to the server. Except for the two-step reset, the path is the same: send what is waiting,
 * make the call, take the platform news from the reply, then close the dialog and redraw. The
 * buttons reach these steps by their data-a names, and the accountants also join the list of all
 * accounts.
 */
import { call } from '../../cloud/connection.ts';
import type { PlatformReply } from '../../cloud/contract.ts';
import { sendFirst } from '../../cloud/subscribers.ts';
import { platformSince, takePlatformNews } from '../../cloud/sync/platform.ts';
import { type Html, html } from '../../kernel/html.ts';
import { PLAT, type TenantRecord } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { fact, pill, stamp } from '../../shell/cells.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { allAccounts } from '../../tenancy/accounts.ts';
import { emailForm, pwRule, temporaryPassword, usernameForm } from '../../tenancy/passwords.rules.ts';
import { showSignInDetails } from '../../tenancy/recovery.ts';
import { pAudit, savePlat } from '../../tenancy/stores.ts';
import { isServedBy, type PlatformAccountant } from '../clients.rules.ts';
import './desk-calls.rules.ts';

/** The operator's accountants. The server has their accounts. */

const clientsOf = (id: string): TenantRecord[] => (PLAT?.tenants ?? []).filter((tenant) => isServedBy(tenant, id));

/**
 * For an unknown id, fail raises the error, so callers get an accountant or stop.
 */
const accountant = (id: string): PlatformAccountant =>
  PLAT?.staff?.find((person) => person.id === id) ?? fail('الحساب غير موجود', 'Account not found');

/**
 * The client count is worked out from the subscribers at each drawing, not stored with the
 * accountant. A missing `active` counts as active; only false shows the inactive pill.
 */
export const bkTeamPanel = (): Html => html`
  <section class="panel">
    <header class="ph">
      <div>
        <h2>${L('فريق المحاسبين', 'Accounting team')}</h2>
        <p class="hint">
          ${L(
            'حسابات للمحاسبين لديك: يرى كل محاسب عملاءه فقط ويعمل داخل دفاترهم',
            'Accounts for your accountants: each sees only their clients and works inside their books',
          )}
        </p>
      </div>
      <span class="sp"></span>
      <button class="btn sm" data-a="bkstaffnew">${ico('plus', 15)}${L('محاسب جديد', 'New accountant')}</button>
    </header>
    ${tbl(
      [
        {
          h: L('المحاسب', 'Accountant'),
          f: (person) => html`<b>${nm(person)}</b><span class="s"><span class="num">${person.username}</span></span>`,
        },
        { h: L('البريد', 'Email'), f: ({ email }) => html`<span class="num">${email}</span>` },
        { h: L('العملاء', 'Clients'), n: true, f: ({ id }) => html`<span class="num">${clientsOf(id).length}</span>` },
        { h: L('آخر دخول', 'Last sign-in'), f: ({ lastLogin }) => (lastLogin ? stamp(lastLogin, 10) : '—') },
        { h: L('الحالة', 'Status'), f: ({ active }) => pill(active === false ? 'inactive' : 'active') },
      ],
      PLAT?.staff ?? [],
      {
        click: 'bkstaffview',
        emptyT: L('لا يوجد محاسبون بعد', 'No accountants yet'),
        empty: L(
          'تستطيع أنت خدمة العملاء مباشرة، أو إضافة محاسبين وتوزيع العملاء عليهم.',
          'You can serve clients yourself, or add accountants and split clients between them.',
        ),
      },
    )}
  </section>
`;

/**
 * The ids bs_name, bs_user, bs_email and bs_pw are what create reads back. The password field
 * starts with a generated one, which the operator may replace.
 */
function newAccountantForm(): void {
  openModal({
    title: L('محاسب جديد', 'New accountant'),
    body: html`
      <div class="fgrid">
        ${fld(L('الاسم', 'Full name'), inp('bs_name'), '', true)}
        ${fld(L('اسم المستخدم', 'Username'), inp('bs_user', '', { ltr: true }), '', true)}
        ${fld(L('البريد الإلكتروني', 'Email'), inp('bs_email', '', { ltr: true, type: 'email' }), '', true)}
        ${fld(L('كلمة مرور مؤقتة', 'Temporary password'), inp('bs_pw', temporaryPassword(), { ltr: true }), '', true)}
      </div>
      <p class="hint">
        ${L(
          'يدخل المحاسب من نفس رابط النظام ويرى مكتب الخدمة بعملائه فقط. لا يرى الإيرادات أو المشتركين الآخرين.',
          'The accountant signs in at the same link and sees the service desk with their clients only, never revenue or other subscribers.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="bkstaffsave">${L('إنشاء الحساب', 'Create account')}</button>
      ${closeButton()}
    `,
  });
}

/** Shows the sign-in details of an accountant, once. */
const bkCredBox = ({ username }: PlatformAccountant, password: string): void =>
  showSignInDetails({
    title: L('بيانات دخول المحاسب', 'Accountant sign-in details'),
    hint: L('سلّم هذه البيانات للمحاسب. لن تظهر مرة أخرى.', 'Hand these details to the accountant. They will not be shown again.'),
    username,
    password,
  });

/**
 * The reply carries platform data and its version beside the call's own result, and both have to
 * go in together.
 */
const take = ({ plat, platVersion }: PlatformReply): void => takePlatformNews(plat, platVersion);

/**
 * The fields are read once, at the start: the dialog is closed before the sign-in details are
 * shown, and the password is needed there.
 */
async function create(): Promise<void> {
  const account = {
    name: v('bs_name'),
    username: v('bs_user').toLowerCase(),
    email: v('bs_email').toLowerCase(),
    password: v('bs_pw'),
  };
  // These checks stop the work before anything is sent.
  if (!account.name) fail('الاسم مطلوب', 'Name is required');
  usernameForm(account.username);
  emailForm(account.email);
  pwRule(account.password);
  // Changes waiting on this page go first, and platformSince is read only once they have gone.
  await sendFirst();
  const reply = await call('POST /api/owner/staff', account, '', platformSince());
  take(reply);
  // Reached only once the server has accepted the account, so a refused one leaves no audit entry.
  pAudit('create accountant', account.username);
  savePlat();
  closeModal();
  refresh();
  // The username comes from the server's reply, the password from the form.
  bkCredBox(reply.account, account.password);
}

/**
 * The buttons carry the id, so each action finds its accountant without any state kept between
 * clicks.
 */
function accountantCard(id: string): void {
  const person = accountant(id);
  const clients = clientsOf(id);
  openModal({
    title: nm(person),
    body: html`
      <dl class="facts">
        ${fact(L('اسم المستخدم', 'Username'), html`<span class="num">${person.username}</span>`)}
        ${fact(L('البريد', 'Email'), html`<span class="num">${person.email}</span>`)}
        ${fact(L('العملاء', 'Clients'), html`<span class="num">${clients.length}</span>`)}
      </dl>
      <div class="chips">${clients.map((client) => html`<span class="tag">${nm(client)}</span>`)}</div>
      <div class="fgrid">
        ${fld(L('كلمة مرور جديدة (اختياري)', 'New password (optional)'), inp('bs_pw', '', { ltr: true, auto: 'new-password' }))}
      </div>
    `,
    foot: html`
      <button class="btn" data-a="bkstaffpw" data-id="${id}">${L('تعيين كلمة المرور', 'Set password')}</button>
      <button class="btn" data-a="bkstaffmfa" data-id="${id}" title="${L('إذا فقد المحاسب جواله', 'If the accountant lost their phone')}">
        ${L('إعادة تعيين التحقق بخطوتين', 'Reset two-step verification')}
      </button>
      ${
        person.active === false
          ? html`<button class="btn" data-a="bkstaffon" data-id="${id}" data-v="1">${L('إعادة التفعيل', 'Reactivate')}</button>`
          : html`<button class="btn danger" data-a="bkstaffon" data-id="${id}" data-v="0">${L('إيقاف الحساب', 'Deactivate')}</button>`
      }
      <span class="sp"></span>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/**
 * The password is read and checked first: the field goes with the dialog, and the value is shown
 * once more at the end.
 */
async function setPassword(id: string): Promise<void> {
  const password = v('bs_pw');
  pwRule(password);
  await sendFirst();
  take(await call('POST /api/owner/staff/:id/password', { password }, id, platformSince()));
  closeModal();
  refresh();
  // Looks the accountant up again, in the list as it stands after the reply was taken in.
  bkCredBox(accountant(id), password);
}

/**
 * No platform news is taken from this reply and nothing is redrawn; the toast is what tells the
 * operator that it worked.
 */
async function resetTwoStep(id: string): Promise<void> {
  await call('POST /api/owner/staff/:id/mfa-reset', {}, id);
  closeModal();
  toast(
    L(
      'أُلغي التحقق بخطوتين لهذا المحاسب، ويفعّله من جديد عند الدخول',
      'Two-step verification was reset; the accountant sets it up again at sign-in',
    ),
  );
}

/**
 * The list is not changed in advance: the new status shows only after the server's reply has been
 * taken in and the screen redrawn.
 */
async function setActive(id: string, active: boolean): Promise<void> {
  await sendFirst();
  take(await call('POST /api/owner/staff/:id/active', { active }, id, platformSince()));
  closeModal();
  refresh();
  toast(active ? L('تمت إعادة التفعيل', 'Reactivated') : L('تم إيقاف الحساب', 'Account deactivated'));
}

export function install(): void {
  // Adds the accountants, as accounts of kind 'staff', after those found earlier. PLAT is read at
  // each call, so new ones appear without installing again.
  allAccounts.wrap('bookkeeping', (earlier) => () => [
    ...earlier(),
    ...(PLAT?.staff ?? []).map((u) => ({ kind: 'staff' as const, u })),
  ]);
  ACT.add(null, {
    bkstaffnew: newAccountantForm,
    // Actions that call the server go through attempt, while those that just open a dialog run
    // directly.
    bkstaffsave: (button) => attempt(button, create),
    bkstaffview: (row) => accountantCard(idOf(row)),
    bkstaffpw: (button) => attempt(button, () => setPassword(idOf(button))),
    bkstaffmfa: (button) => attempt(button, () => resetTwoStep(idOf(button))),
    // The card sends '1' to reactivate and '0' to deactivate; anything but '1' counts as
    // deactivate.
    bkstaffon: (button) => attempt(button, () => setActive(idOf(button), button.dataset['v'] === '1')),
  });
}
