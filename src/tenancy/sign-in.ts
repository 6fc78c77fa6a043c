/*
 * Draws the sign-in card and takes a user from there into the books. While the platform has no
 * owner, the same form creates the first one; afterwards it hands name and password to the
 * edition's accounts. `enterTenant` opens the subscriber's store, picks a company, starts the
 * session and draws the first screen, in that order, since each step builds on the one before.
 * `install` puts the card in place of whatever `renderLogin` would draw otherwise.
 */
import { nowISO } from '../kernel/clock.ts';
import { type Html, html, type Piece } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { slot } from '../kernel/slot.ts';
import { CURU, PLAT, setSUPPORT, TEN, type TenantRecord, UI, type User } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { mark } from '../shell/cells.ts';
import { closeModal } from '../shell/dialog.ts';
import { fld, inp, raw, v } from '../shell/fields.ts';
import { render, renderLogin } from '../shell/frame.ts';
import { attempt } from '../shell/guard.ts';
import { showWaiting } from '../shell/messages.ts';
import { closeDrawer, langSwitch } from '../shell/navigation.ts';
import { usernameRule } from './accounts.ts';
import { EDITION } from './edition.ts';
import { chosenPassword } from './password-fields.ts';
import { emailForm } from './passwords.rules.ts';
import { securityCheck } from './recovery.ts';
import { canRoute, firstRoute } from './rights.ts';
import { closeBooks, openCompany, openTenant, save, setSession, userCompanies } from './stores.ts';
import { passwordDialog } from './user-box.ts';

/** Blocks that modules put under the sign-in form. */
export const LOGIN_BLOCKS = slot<[], Html>();

/** Draws a card with the product's name, for pages without a signed-in user. */
export function drawCard(size: number, beside: Piece, body: Html): void {
  // Patches the page through `morph`, so a card can be drawn again over an earlier one. `beside`
  // stands next to the name, `body` below it.
  morph(
    document.getElementById('root') as HTMLElement,
    html`
      <main class="login">
        <section class="lcard">
          <div class="brand">
            ${mark(size)}
            <div class="words">
              <b>${L('ترقل', 'Tarqel')}</b>
              <small class="caps">${L('المحاسبة السحابية', 'CLOUD ACCOUNTING')}</small>
            </div>
            ${beside}
          </div>
          ${body}
        </section>
      </main>
    `,
  );
}

/** The place for errors on a card. */
export const cardError = html`<div class="err" id="merr" role="alert" hidden></div>`;

/** Sets what submitting the form does and focuses its first field. */
export function startForm(id: string, run: () => Promise<unknown>): void {
  const form = document.getElementById(id) as HTMLFormElement | null;
  if (!form) return;
  // The browser would refuse an address in its own language.
  form.noValidate = true;
  // Assigned as a property, not added as a listener: when the card is drawn again over the same
  // form, the new handler replaces the old one and a submit runs once.
  form.onsubmit = (event) => {
    event.preventDefault();
    const work = attempt(form, run);
    // There is no submitter when a script submits the form without naming a button, and then
    // nothing can show the waiting.
    if (event.submitter) showWaiting(event.submitter, work);
  };
  // Focus that is already inside the form stays where it is, so drawing again does not take the
  // user out of a field.
  if (!form.contains(document.activeElement)) form.querySelector('input')?.focus();
}

/**
 * False as long as no platform store is loaded, because undefined is not 0; the normal sign-in
 * form is shown then.
 */
const isFirstRun = (): boolean => PLAT?.owners.length === 0;

const field = (id: string, caption: string, auto: string, type = 'text', ltr = true): Html =>
  fld(caption, inp(id, '', { type, ltr, auto }));

/**
 * The `auto` values tell password managers what to do: `new-password` on the first run makes them
 * offer to create one, `current-password` to fill in the stored one.
 */
function loginForm(): Html {
  const first = isFirstRun();
  return html`
    <form id="lform" autocomplete="on">
      ${first && field('u_name', L('الاسم', 'Full name'), 'name', 'text', false)}
      ${field(
        'u_user',
        first ? L('اسم المستخدم', 'Username') : L('اسم المستخدم أو البريد الإلكتروني', 'Username or email'),
        'username',
      )}
      ${first && field('u_email', L('البريد الإلكتروني', 'Email'), 'email', 'email')}
      ${field('u_pw', L('كلمة المرور', 'Password'), first ? 'new-password' : 'current-password', 'password')}
      ${first && field('u_pw2', L('تأكيد كلمة المرور', 'Confirm password'), 'new-password', 'password')}
      <button class="btn primary">${first ? L('إنشاء حساب المالك', 'Create owner account') : L('دخول', 'Sign in')}</button>
    </form>
  `;
}

/** The content of the sign-in card; on the first run the form for the operator's account. */
export const loginHTML = operation('loginHTML', (): Html => {
  const heading = isFirstRun()
    ? L('إعداد المنصة: حساب مالك المنصة', 'Platform setup: owner account')
    : L('تسجيل الدخول', 'Sign in');
  return html`
    <h1>${heading}</h1>
    ${
      isFirstRun() &&
      html`
        <p class="hint">
          ${L(
            'هذا الحساب يدير المنصة نفسها ومشتركيها. حسابات الشركات تُنشأ من داخل لوحة المنصة.',
            'This account manages the platform itself and its subscribers. Company accounts are created from the platform console.',
          )}
        </p>
      `
    }
    ${cardError}
    ${loginForm()}
    ${
      !isFirstRun() &&
      html`<button class="link" id="forgot" data-a="forgot">${L('نسيت كلمة المرور؟', 'Forgot your password?')}</button>`
    }
    ${LOGIN_BLOCKS()}
  `;
});

/**
 * Dialog and drawer may be left over from a session that has ended, and are closed before the card
 * appears. The form gets its handler last, as it must be in the page by then.
 */
function drawLogin(): void {
  closeModal();
  closeDrawer();
  drawCard(56, langSwitch(), loginHTML());
  startForm('lform', submit);
}

async function submit(): Promise<void> {
  // The name is put in small letters, as `usernameForm` allows no capitals, but the password is
  // read with `raw` and not changed here.
  const username = v('u_user').toLowerCase();
  if (!isFirstRun()) {
    await EDITION.accounts.signIn(username, raw('u_pw'));
    return;
  }
  // The checks run from the top of the form down, and the first that fails throws, so no account
  // is created from incomplete input.
  const name = v('u_name');
  const email = v('u_email').toLowerCase();
  if (!name) fail('الاسم مطلوب', 'Name is required');
  usernameRule(username);
  emailForm(email);
  await EDITION.accounts.createOwner({ name, username, email, password: chosenPassword('u_pw', 'u_pw2') });
}

/**
 * Opens a subscriber's companies for one of its users. With a support id, one of the operator's people acts in that
 * user's place, and may name the company.
 */
export const enterTenant = operation(
  'enterTenant',
  (tenant: TenantRecord, { id }: User, supportId?: string, companyId?: string): void => {
    // Must come first: `TEN` is the store of this subscriber only once it is open. The user is
    // then looked up by id, so that later changes such as `lastLogin` go into the opened store and
    // not into the object passed in.
    openTenant(tenant.id);
    const user = TEN?.users.find((user) => user.id === id);
    const companies = user ? userCompanies(user) : [];
    // A company named by the caller comes first, then the one open last, then the first one
    // allowed. With `c1` and `c2` allowed and `lastCo` set to `c2`, `c2` opens; if `c2` is no
    // longer allowed, `c1` does.
    const company =
      tenant.companies.find((company) => company.id === companyId) ??
      companies.find((company) => company.id === user?.lastCo) ??
      companies[0];
    // The store is already open here, so it is closed again before `fail` throws; otherwise books
    // would stay open without a session.
    if (!user || !company) {
      closeBooks();
      fail('لا توجد شركة مسموح لك بها. تواصل مع مدير النظام', 'No company is assigned to you. Contact your administrator');
    }
    openCompany(company.id);
    // Set in either case, as the empty string ends a support mode left from before.
    setSUPPORT(supportId ?? '');
    // Support leaves `lastLogin` alone, so that it keeps telling when the user came in person. The
    // visit gets an audit entry of its own below.
    if (!supportId) {
      user.lastLogin = nowISO();
      audit('login', 'session', user.username);
    }
    setSession(user);
    if (supportId) audit('support', 'session', 'platform owner');
    save();
    // `dash` is also the target for roles that may not see it: a storekeeper has no `dash.view`
    // and lands on the first route allowed. Another route that is still allowed stays open.
    if (UI.route === 'dash' || !canRoute(UI.route)) UI.route = firstRoute();
    render();
    if (supportId) return;
    // Draw the first screen before a dialog opens above it.
    const ask = user.mustChange ? () => passwordDialog(true) : securityCheck;
    // By the time the timer fires, the user may have signed out or another one may have come in,
    // so the id is compared again before asking.
    setTimeout(() => CURU?.id === id && ask(), user.mustChange ? 350 : 300);
  },
);

/**
 * The wrapper ignores the function it is given and returns `drawLogin` in its place.
 */
export function install(): void {
  renderLogin.wrap('tenancy', () => drawLogin);
}
