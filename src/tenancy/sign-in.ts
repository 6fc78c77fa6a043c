import { uid } from '../kernel/chance.ts';
import { nowISO, nowMs } from '../kernel/clock.ts';
import { type Html, html, type Piece } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { operation, optional } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import {
  CURU,
  PLAT,
  type PlatformOwner,
  type PlatformStore,
  setPLAT,
  setSUPPORT,
  TEN,
  type TenantRecord,
  UI,
  type User,
} from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { mark } from '../shell/cells.ts';
import { closeModal } from '../shell/dialog.ts';
import { fld, inp, raw, v } from '../shell/fields.ts';
import { render, renderLogin } from '../shell/frame.ts';
import { attempt, saved } from '../shell/guard.ts';
import { showWaiting, toast } from '../shell/messages.ts';
import { closeDrawer, langSwitch } from '../shell/navigation.ts';
import { ACT } from '../shell/registries.ts';
import { findAccounts, type PlatformAccount, usernameRule } from './accounts.ts';
import { chosenPassword, newPassword, passwordFits, setRecovery } from './credentials.ts';
import { emailForm } from './passwords.rules.ts';
import type { AccountRecord } from './records.ts';
import { securityCheck, showRecoveryCode } from './recovery.ts';
import { canRoute, firstRoute } from './rights.ts';
import { hasServer } from './server-calls.ts';
import { eraseDevice, isUnreadable, PK } from './storage.ts';
import {
  closeBooks,
  load,
  openCompany,
  openTenant,
  pAudit,
  save,
  savePlat,
  setOwnerSession,
  setSession,
  userCompanies,
} from './stores.ts';
import { passwordDialog } from './user-box.ts';

/** Blocks that modules put under the sign-in form. */
export const LOGIN_BLOCKS = slot<[], Html>();

/** What opens the employee portal and the accountants' desk; their modules supply it. */
export const enterEss = optional<[tenant: TenantRecord, account: AccountRecord], void>('enterEss');
export const enterStaff = optional<[account: AccountRecord], void>('enterStaff');

/** Failed tries on this page since the last success, and the time before which no other is taken. */
const LOCK = { n: 0, until: 0 };

export function refuseWhileLocked(): void {
  if (nowMs() < LOCK.until) fail('محاولات كثيرة. حاول بعد دقيقة', 'Too many attempts. Try again in a minute');
}

export function countFailure(): void {
  if (++LOCK.n < 5) return;
  LOCK.n = 0;
  LOCK.until = nowMs() + 60_000;
}

export const forgetFailures = (): void => {
  LOCK.n = 0;
};

/** A page before anybody has signed in: a card with the product's name on top. */
export function drawCard(size: number, beside: Piece, body: Html): void {
  morph(
    document.getElementById('root') as HTMLElement,
    html`<main class="login"><section class="lcard"><div class="brand">${mark(size)}<div class="words"><b>${L('ترقل', 'Tarqel')}</b><small class="caps">${L('المحاسبة السحابية', 'CLOUD ACCOUNTING')}</small></div>${beside}</div>${body}</section></main>`,
  );
}

/** Where a card shows what went wrong. */
export const cardError = html`<div class="err" id="merr" role="alert" hidden></div>`;

/** Says what the form on a card does, and puts the cursor into it. */
export function startForm(id: string, run: () => Promise<unknown>): void {
  const form = document.getElementById(id) as HTMLFormElement | null;
  if (!form) return;
  form.onsubmit = (event) => {
    event.preventDefault();
    const work = attempt(form, run);
    if (event.submitter) showWaiting(event.submitter, work);
  };
  if (!form.contains(document.activeElement)) form.querySelector('input')?.focus();
}

const isFirstRun = (): boolean => PLAT?.owners.length === 0;

const field = (id: string, caption: string, auto: string, type = 'text', ltr = true): Html =>
  fld(caption, inp(id, '', { type, ltr, auto }));

function loginForm(): Html {
  const first = isFirstRun();
  return html`<form id="lform" autocomplete="on">${first && field('u_name', L('الاسم', 'Full name'), 'name', 'text', false)}${field(
    'u_user',
    first ? L('اسم المستخدم', 'Username') : L('اسم المستخدم أو البريد الإلكتروني', 'Username or email'),
    'username',
  )}${first && field('u_email', L('البريد الإلكتروني', 'Email'), 'email', 'email')}${field('u_pw', L('كلمة المرور', 'Password'), first ? 'new-password' : 'current-password', 'password')}${
    first && field('u_pw2', L('تأكيد كلمة المرور', 'Confirm password'), 'new-password', 'password')
  }<button class="btn primary">${first ? L('إنشاء حساب المالك', 'Create owner account') : L('دخول', 'Sign in')}</button></form>`;
}

const eraseBox = (): Html =>
  html`<div class="fresh" id="freshbox"><button id="fresh" data-a="fresh">${L('مسح بيانات المنصة من هذا الجهاز والبدء من جديد', 'Erase platform data on this device and start over')}</button></div>`;

/** The content of the sign-in card; at first the form for the operator's own account. */
export const loginHTML = operation('loginHTML', (): Html => {
  const heading = isFirstRun()
    ? L('إعداد المنصة: حساب مالك المنصة', 'Platform setup: owner account')
    : L('تسجيل الدخول', 'Sign in');
  if (!PLAT && isUnreadable(PK))
    return html`<h1>${heading}</h1><div class="err" role="alert">${L(
      'في هذا المتصفح بيانات محفوظة تعذرت قراءتها، ولم يتغير منها شيء. يمكنك مسحها والبدء من جديد.',
      'This browser holds data that cannot be read. None of it has been changed. You can erase it and start over.',
    )}</div>${eraseBox()}`;
  return html`<h1>${heading}</h1>${
    isFirstRun() &&
    html`<p class="hint">${L(
      'هذا الحساب يدير المنصة نفسها ومشتركيها. حسابات الشركات تُنشأ من داخل لوحة المنصة.',
      'This account manages the platform itself and its subscribers. Company accounts are created from the platform console.',
    )}</p>`
  }${cardError}${loginForm()}${
    !isFirstRun() &&
    html`<button class="link" id="forgot" data-a="forgot">${L('نسيت كلمة المرور؟', 'Forgot your password?')}</button>`
  }${LOGIN_BLOCKS()}${!isFirstRun() && !hasServer() && eraseBox()}`;
});

function drawLogin(): void {
  closeModal();
  closeDrawer();
  drawCard(56, langSwitch(), loginHTML());
  startForm('lform', submit);
}

async function submit(): Promise<void> {
  const username = v('u_user').toLowerCase();
  if (!isFirstRun()) {
    await signIn(username, raw('u_pw'));
    return;
  }
  const name = v('u_name');
  const email = v('u_email').toLowerCase();
  if (!name) fail('الاسم مطلوب', 'Name is required');
  usernameRule(username);
  emailForm(email);
  await createOwner({ name, username, email, password: chosenPassword('u_pw', 'u_pw2') });
}

/** The first run: makes the operator's account and shows its recovery code, which leads on into the console. */
export const createOwner = operation(
  'createOwner',
  async (o: { name: string; username: string; email: string; password: string }): Promise<void> => {
    const { name, username, email, password } = o;
    const names = { ar: name, en: name };
    const owner: PlatformOwner = {
      id: `O${uid()}`,
      username,
      ...names,
      email,
      created: nowISO(),
      ...(await newPassword(password)),
    };
    const code = await setRecovery(owner);
    (PLAT as PlatformStore).owners.push(owner);
    pAudit('create', `platform owner ${username}`);
    saved();
    showRecoveryCode(code, owner, () => enterAccount({ kind: 'owner', u: owner }));
  },
);

async function accountOf(login: string, password: string): Promise<PlatformAccount | undefined> {
  for (const account of findAccounts(login))
    if (account.u.active !== false && (await passwordFits(account.u, password))) return account;
  return undefined;
}

/** Signs in the first active account of this name whose password it is. */
export const signIn = operation('signIn', async (login: string, password: string): Promise<void> => {
  refuseWhileLocked();
  const account = await accountOf(login, password);
  if (!account) {
    countFailure();
    fail('اسم المستخدم أو كلمة المرور غير صحيحة', 'Incorrect username or password');
  }
  forgetFailures();
  if (account.kind === 'owner') {
    account.u.lastLogin = nowISO();
    pAudit('login', 'owner');
    savePlat();
  }
  enterAccount(account);
});

/** Opens what belongs to the account, whose holder has proved who it is. */
export function enterAccount(account: PlatformAccount): void {
  if (account.kind === 'user') enterTenant(account.t, account.u);
  else if (account.kind === 'emp') enterEss(account.t, account.u);
  else if (account.kind === 'staff') enterStaff(account.u);
  else {
    setOwnerSession(account.u);
    render();
  }
}

/** Opens a subscriber's companies for one of its users; with a support id, for the operator who helps there in that user's place. */
export const enterTenant = operation('enterTenant', (tenant: TenantRecord, { id }: User, supportId?: string): void => {
  openTenant(tenant.id);
  const user = TEN?.users.find((one) => one.id === id);
  const companies = user ? userCompanies(user) : [];
  const company = companies.find((one) => one.id === user?.lastCo) ?? companies[0];
  if (!user || !company) {
    closeBooks();
    fail('لا توجد شركة مسموح لك بها. تواصل مع مدير النظام', 'No company is assigned to you. Contact your administrator');
  }
  openCompany(company.id);
  setSUPPORT(supportId ?? '');
  if (supportId) audit('support', 'session', 'platform owner');
  else {
    user.lastLogin = nowISO();
    audit('login', 'session', user.username);
  }
  setSession(user);
  save();
  if (UI.route === 'dash' || !canRoute(UI.route)) UI.route = firstRoute();
  render();
  if (supportId) return;
  // The first screen stands before anything lies over it.
  const ask = user.mustChange ? () => passwordDialog(true) : securityCheck;
  setTimeout(() => CURU?.id === id && ask(), user.mustChange ? 350 : 300);
});

export function install(): void {
  renderLogin.wrap('tenancy', () => drawLogin);
  ACT.add(null, {
    fresh() {
      const box = document.getElementById('freshbox') as HTMLElement;
      const word = L('حذف', 'DELETE');
      morph(
        box,
        html`<div class="err">${L(
          'سيتم حذف كل بيانات المنصة المحفوظة في هذا المتصفح (المشتركون والشركات والمستخدمون والقيود). لا يمكن التراجع.',
          'All platform data saved in this browser (subscribers, companies, users, entries) will be deleted. This cannot be undone.',
        )}</div>${fld(html`${L('للتأكيد اكتب كلمة', 'To confirm, type')} <b>${word}</b>`, inp('fresh_w', '', { enter: 'freshgo' }))}<button class="btn danger" id="fresh_go" data-a="freshgo">${L('حذف البيانات والبدء من جديد', 'Delete data and start over')}</button>`,
      );
      document.getElementById('fresh_w')?.focus();
    },
    freshgo() {
      if (v('fresh_w').toUpperCase() !== L('حذف', 'DELETE')) {
        document.getElementById('fresh_w')?.focus();
        return;
      }
      eraseDevice();
      setPLAT(null);
      closeBooks();
      setSession(null);
      load();
      render();
      toast(L('تم البدء من جديد', 'Started fresh'));
    },
  });
}
