/*
 * Draws the sign-up form, checks it in the browser and creates the company on the server.
 * `renderSignup` draws the card and hands `submit` to the form; `submit` reads the fields through
 * `request`, sends them with fresh books and default roles, and opens the session from the answer.
 * The recovery code comes last, followed by the welcome.
 */
import './sign-up.css';
import { call } from '../../cloud/connection.ts';
import { begin } from '../../cloud/session/session.ts';
import { nowMs } from '../../kernel/clock.ts';
import { type Html, html, NONE } from '../../kernel/html.ts';
import { P } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { phoneExample } from '../../output/phones.rules.ts';
import { chk, fld, inp, sel, ticked, v } from '../../shell/fields.ts';
import { ctyOpts } from '../../shell/master-data/countries.ts';
import { toast } from '../../shell/messages.ts';
import { ON } from '../../shell/registries.ts';
import { newBooks } from '../../tenancy/companies.ts';
import { chosenPassword } from '../../tenancy/password-fields.ts';
import { EMAIL_RE } from '../../tenancy/passwords.rules.ts';
import { showRecoveryCode } from '../../tenancy/recovery.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import { api } from '../../tenancy/server-calls.ts';
import { cardError, drawCard, startForm } from '../../tenancy/sign-in.ts';
import { storedForm } from '../../tenancy/stores.ts';
import { obGreetNow, SIGNUP_T0 } from './new-company.ts';
import type { SignUpRequest } from './sign-up.rules.ts';

/** The form with which a company signs itself up. */

const page = (path: string, caption: string): Html =>
  html`<a href="/${path}?lang=${P.lang}" target="_blank" rel="noopener">${caption}</a>`;

/**
 * The documents open in a new tab, so that reading them does not lose a half-filled form.
 */
const acceptance = (): Html => html`
  ${L('أوافق على', 'I accept the')} ${page('subscription', L('اتفاقية الاشتراك', 'subscription agreement'))}${L('، و', ', ')}${page(
    'terms',
    L('شروط الاستخدام', 'terms of use'),
  )}${L('، و', ', ')}${page('privacy', L('سياسة الخصوصية', 'privacy policy'))} ${L('و', 'and ')}${page(
    'dpa',
    L('اتفاقية معالجة البيانات', 'data processing agreement'),
  )}
`;

/**
 * `o` is spread last, so a caller can add to the options of the input or override `auto`.
 */
const field = (id: string, caption: string, auto: string, o: object = {}, classes = ''): Html =>
  fld(caption, inp(id, '', { auto, ...o }), classes, true);

/**
 * The country starts as `SA`, and the example in the phone field is built for the same code;
 * change both together. Later choices are followed by the `signupcountry` handler.
 */
const fields = (): Html => html`
  <div class="fgrid">
    ${field('su_name', L('اسمك', 'Your name'), 'name')}
    ${field('su_co', L('اسم الشركة', 'Company name'), 'organization')}
    ${fld(L('دولة الشركة', 'Company country'), sel('su_cty', ctyOpts(), 'SA', { on: 'signupcountry' }), '', true)}
    ${field('su_phone', L('الجوال', 'Mobile'), 'tel', { type: 'tel', ltr: true, ph: phoneExample('SA') })}
    ${field('su_email', L('البريد الإلكتروني', 'Email'), 'email', { type: 'email', ltr: true }, 'full')}
    ${field('su_pw', L('كلمة المرور', 'Password'), 'new-password', { type: 'password', ltr: true })}
    ${field('su_pw2', L('تأكيد كلمة المرور', 'Confirm password'), 'new-password', { type: 'password', ltr: true })}
  </div>
`;

/** Reads the form and refuses what is missing. */
function request(): Omit<SignUpRequest, 'data' | 'roles' | 'approvalRules'> {
  // The checks follow the order of the fields and rely on `fail` to end the reading, so that one
  // problem is reported at a time.
  const [name, company] = [v('su_name'), v('su_co')];
  if (name.length < 2) fail('اكتب اسمك', 'Enter your name');
  if (company.length < 2) fail('اكتب اسم الشركة', 'Enter your company name');
  // Spaces and hyphens are dropped before the check, and the shortened number is what is sent:
  // `050 123-4567` becomes `0501234567`. Allowed are 8 to 15 digits with an optional plus in
  // front.
  const phone = v('su_phone').replace(/[\s-]/g, '');
  if (!/^\+?\d{8,15}$/.test(phone)) fail('اكتب رقم جوال صحيحاً', 'Enter a valid mobile number');
  // Lower-cased before the check, so the address is sent in one spelling however it was typed.
  const email = v('su_email').toLowerCase();
  if (!EMAIL_RE.test(email)) fail('اكتب بريداً إلكترونياً صحيحاً', 'Enter a valid email address');
  const password = chosenPassword('su_pw', 'su_pw2');
  if (!ticked('su_ok'))
    fail(
      'وافق على اتفاقية الاشتراك والشروط والسياسات للمتابعة',
      'Accept the subscription agreement, terms and policies to continue',
    );
  const fields = { name, company, country: v('su_cty'), phone, email, password };
  // `website` carries the value of the hidden field `su_hp`, which people do not see. `t` is the
  // number of milliseconds from the loading of `new-company.ts` to this submit.
  return { ...fields, agree: true, website: v('su_hp'), t: nowMs() - SIGNUP_T0, lang: P.lang };
}

/** The greeting of a new company looks for this mark in the tab's storage. */
function markAsNew(): void {
  // Browsers can refuse access to storage by throwing. The company already exists by then, so the
  // sign-up must go on without the mark.
  try {
    sessionStorage.setItem('tq.onboard', '1');
  } catch {}
}

/**
 * Nothing is stored or opened until the server has accepted the request; if `request` or the call
 * fails, the later steps do not run.
 */
async function submit(): Promise<void> {
  const asked = request();
  // The first books are built in the browser from the entered name and country, and travel in the
  // same request as the account.
  const data = storedForm(newBooks({ ar: asked.company, country: asked.country })) as SignUpRequest['data'];
  const { boot, recoveryCode, username } = await call('POST /api/signup', {
    ...asked,
    data,
    roles: defaultRoles(),
    approvalRules: defaultRules(),
  });
  // Set before `begin`, so that the mark is already there when the new company opens.
  markAsNew();
  // Not awaited, and a rejection is swallowed: a failed count must not hold up or break the
  // sign-up.
  api('POST', '/api/support/event', { kind: 'signup_click', page: 'signup', lang: P.lang })?.catch(() => {});
  // The company is open before the code is shown: it stays open however the dialog is closed.
  await begin(boot);
  // The callback shows the username, which the server returns and the form never asked for. The
  // greeting follows 1.2 seconds later.
  showRecoveryCode(recoveryCode, boot.me, () => {
    toast(L('أهلاً بك! اسم المستخدم: ', 'Welcome! Your username: ') + username);
    setTimeout(obGreetNow, 1200);
  });
}

export function renderSignup(): void {
  drawCard(
    48,
    NONE,
    html`
      <div>
        <h1>${L('ابدأ تجربتك المجانية', 'Start your free trial')}</h1>
        <p class="hint">${L('شركتك جاهزة خلال دقيقة، بدون بطاقة دفع', 'Your company is ready in a minute, no card needed')}</p>
      </div>
      ${cardError}
      <form id="suform">
        ${fields()}
        <input id="su_hp" name="website" tabindex="-1" autocomplete="off" aria-hidden="true" hidden>
        ${chk('su_ok', false, html`<span>${acceptance()}</span>`)}
        <button class="btn primary" id="su_btn">${L('أنشئ شركتي وابدأ', 'Create my company and start')}</button>
      </form>
      <button class="link" id="su_back" data-a="f_back">
        ${L('→', '←')} ${L('عندي حساب، تسجيل الدخول', 'I have an account, sign in')}
      </button>
    `,
  );
  // Comes after `drawCard`, because the form with this id is part of the card just drawn.
  startForm('suform', submit);
}

export const install = (): void =>
  ON.add({
    // Only the placeholder changes. The form is not redrawn, so what has been typed stays.
    signupcountry: ({ value }) => {
      (document.getElementById('su_phone') as HTMLInputElement).placeholder = phoneExample(value);
    },
  });
