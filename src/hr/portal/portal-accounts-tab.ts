/*
 * Lets human resources open an employee's portal account, give it a new temporary password and
 * switch it on or off. The buttons carry the ids of employee and account, and the handlers added
 * by install turn these back into records. Each change goes to the server first; its answer
 * replaces the account list in the tenant store, the audit entry follows, and only then is the
 * next screen shown. The tab reads that same list, so drawing it before the replacement would show
 * the old state.
 */
import { call } from '../../cloud/connection.ts';
import { type Html, html } from '../../kernel/html.ts';
import { CO_ID, S, TEN } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { type AuditAction, audit } from '../../ledger/audit.ts';
import { todayISO } from '../../ledger/dates.ts';
import { employee as employeeOf } from '../../ledger/lookups.ts';
import type { Employee } from '../../ledger/records.ts';
import { chatAddress, waPhone } from '../../output/phones.rules.ts';
import { fact, pill, stamp } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { attempt, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { emailRule, usernameRule } from '../../tenancy/accounts.ts';
import { pwRule } from '../../tenancy/passwords.rules.ts';
import { activeOn, mgrOf } from '../basics.rules.ts';
import { FILE_TABS, hrProfile } from '../employee-file.ts';
import { essTempPw, suggestedUsername } from './portal-accounts.rules.ts';
import type { PortalAccount } from './portal-calls.rules.ts';

/** The portal accounts of employees, in the employee's file. */

/** The employee's account in the open company. */
const essAccOf = (employeeId: string): PortalAccount | undefined =>
  TEN?.ess?.find(({ emp, cid }) => emp === employeeId && cid === CO_ID);

/**
 * The employee and the account travel in separate attributes, since most actions need both. The
 * account id stays empty while the account does not exist yet.
 */
const button = (action: string, employeeId: string, classes: string, content: Html | string, accountId = ''): Html => html`
  <button class="btn ${classes}" data-a="${action}" data-emp="${employeeId}" data-id="${accountId}">${content}</button>
`;

/**
 * Only an explicit false counts as inactive; an account without the field is active. The toggle
 * action makes the same test, and the two must agree, or the caption would promise the opposite of
 * what is sent.
 */
const accountPanel = ({ id, username, email, lastLogin, active }: PortalAccount, employeeId: string): Html => html`
  <dl class="facts">
    ${fact(L('اسم المستخدم', 'Username'), html`<span class="num">${username}</span>`)}
    ${fact(L('البريد الإلكتروني', 'Email'), email ? html`<span class="num">${email}</span>` : '—')}
    ${fact(L('آخر دخول', 'Last sign-in'), stamp(lastLogin))}
    ${fact(L('الحالة', 'Status'), pill(active === false ? 'inactive' : 'active'))}
  </dl>
  <div class="row">
    ${button('hessreset', employeeId, '', html`${ico('lock', 16)}${L('كلمة مرور مؤقتة جديدة', 'New temporary password')}`, id)}
    ${
      active === false
        ? button('hesstoggle', employeeId, 'primary', L('تفعيل', 'Activate'), id)
        : button('hesstoggle', employeeId, 'danger', L('إيقاف', 'Deactivate'), id)
    }
  </div>
`;

/** The tab "Employee portal" of an employee's file. */
function essAdminTab(employee: Employee): Html {
  const account = essAccOf(employee.id);
  // This disables only the button that opens a new account. The panel of an existing account keeps
  // its buttons, so the account of someone who has left can still be deactivated.
  const left = !activeOn(employee, todayISO());
  return html`
    <div class="note">
      <p>
        ${L(
          'بوابة الموظف تعمل من الجوال أو الكمبيوتر بنفس رابط النظام.',
          'The employee portal works on phone or computer at the same address.',
        )}
      </p>
      <p>
        ${L(
          'يرى الموظف بياناته فقط: رصيد الإجازات، قسائم الراتب، طلباته، وتسجيل الحضور.',
          'Employees see only their own data: leave balance, payslips, requests and clock in/out.',
        )}
      </p>
    </div>
    ${
      !mgrOf(S, employee) &&
      html`
        <div class="warn">
          ${L(
            'لم يُحدد مدير مباشر لهذا الموظف، لذلك تصل طلباته مباشرة إلى الموارد البشرية.',
            "No direct manager is set, so this employee's requests go straight to HR.",
          )}
        </div>
      `
    }
    ${
      account
        ? accountPanel(account, employee.id)
        : html`
            <div class="row">
              <button class="btn primary" data-a="hessnew" data-emp="${employee.id}"${left && html` disabled`}>
                ${L('تفعيل بوابة الموظف', 'Enable employee portal')}
              </button>
            </div>
          `
    }
  `;
}

/**
 * Here the employee's id is in the attribute that holds the account's id on the other buttons.
 */
const backToFile = (employeeId: string, caption: string): Html => html`
  <span class="sp"></span>
  <button class="btn ghost" data-a="hprof" data-id="${employeeId}">${caption}</button>
`;

/**
 * Handlers get only the button, so the employee is looked up again at the click. An id that is no
 * longer found ends the action with a message.
 */
const employeeAt = ({ dataset }: HTMLElement): Readonly<Employee> =>
  employeeOf(dataset['emp']) ?? fail('الموظف غير موجود', 'Employee not found');

/**
 * The username and password are proposals that can be edited. What counts is the content of the
 * fields at the moment of saving, which is why createAccount reads and checks them again.
 */
function accountForm(employee: Readonly<Employee>): void {
  openModal({
    title: html`${L('تفعيل بوابة الموظف', 'Enable employee portal')} · ${nm(employee)}`,
    body: html`
      <div class="fgrid">
        ${fld(L('اسم المستخدم', 'Username'), inp('he_user', suggestedUsername(employee), { ltr: true }), '', true)}
        ${fld(L('البريد الإلكتروني', 'Email'), inp('he_email', employee.email, { type: 'email', ltr: true }))}
        ${fld(L('كلمة مرور مؤقتة', 'Temporary password'), inp('he_pw', essTempPw(), { ltr: true }), '', true)}
      </div>
      <p class="hint">
        ${L(
          'يجب على الموظف تغيير كلمة المرور عند أول دخول. يُستخدم البريد لاستعادة كلمة المرور.',
          'The employee must change the password at first sign-in. The email is used for password recovery.',
        )}
      </p>
    `,
    foot: html`
      ${button('hesssave', employee.id, 'primary', L('تفعيل', 'Enable'))}
      ${backToFile(employee.id, L('رجوع', 'Back'))}
    `,
  });
}

/** What the employee is told. */
function credentials({ ar, en }: Readonly<Employee>, username: string, password: string): string {
  // Query and fragment are left out, so the employee gets the plain address of the system and not
  // the screen that happens to be open here.
  const link = location.origin + location.pathname;
  return L(
    `مرحباً ${ar}،\nتم تفعيل حسابك في بوابة الموظف.\nالرابط: ${link}\nاسم المستخدم: ${username}\nكلمة المرور المؤقتة: ${password}\nسيُطلب منك تغيير كلمة المرور عند أول دخول.`,
    `Hello ${en || ar},\nYour employee portal account is ready.\nLink: ${link}\nUsername: ${username}\nTemporary password: ${password}\nYou will be asked to change it at first sign-in.`,
  );
}

/** Shows the sign-in details, once. */
function essCredBox(employee: Readonly<Employee>, username: string, password: string): void {
  // The text box and the chat link use the same text. The link appears only if the employee has a
  // usable phone number.
  const text = credentials(employee, username, password);
  openModal({
    title: L('بيانات دخول الموظف', 'Employee sign-in details'),
    body: html`
      <div class="note">
        ${L(
          'أرسل هذه البيانات للموظف. لن تظهر كلمة المرور مرة أخرى.',
          'Send these details to the employee. The password will not be shown again.',
        )}
      </div>
      <textarea class="in" id="exptxt" readonly rows="7">${text}</textarea>
    `,
    foot: html`
      <button class="btn primary" data-a="copyexp">${ico('copy', 16)}${L('نسخ', 'Copy')}</button>
      ${
        waPhone(employee) &&
        html`
          <a
            class="btn"
            href="${chatAddress(employee, text)}"
            target="_blank"
            rel="noopener noreferrer"
          >
            ${ico('chat', 16)}${L('واتساب', 'WhatsApp')}
          </a>
        `
      }
      ${backToFile(employee.id, L('العودة لملف الموظف', 'Back to employee file'))}
    `,
  });
}

/** Takes over the accounts that the server has answered with, and enters the change in the audit trail. */
function accountsChanged(ess: PortalAccount[], act: AuditAction, username: string): void {
  // The answer is the whole list, so it replaces the old one and nothing is merged.
  if (TEN) TEN.ess = ess;
  // If the server call fails, this is not reached, so the trail names no change that was refused.
  guard(() => audit(act, 'portal account', username));
}

async function createAccount(employee: Readonly<Employee>): Promise<void> {
  // Username and email are lowered in case, the password is kept as typed. All three are read
  // before the request, so the details shown afterwards are those that were sent, even if a field
  // is edited meanwhile.
  const [username, email, password] = [v('he_user').toLowerCase(), v('he_email').toLowerCase(), v('he_pw')];
  // The results of these rules are not used: they stop the action by throwing, before anything is
  // sent. The email is optional and is checked only if given.
  usernameRule(username);
  if (email) emailRule(email);
  pwRule(password);
  const { id, ar, en } = employee;
  // Without an English name the Arabic one is sent in both fields.
  const names = { name: ar, nameEn: en || ar };
  const { ess } = await call('POST /api/ess/accounts', { emp: id, company: CO_ID, username, email, password, ...names });
  accountsChanged(ess, 'create', username);
  essCredBox(employee, username, password);
}

/**
 * Searches the current list by account id, so the action works with the account's latest state and
 * not with what was drawn on the screen.
 */
const accountAt = (button: HTMLElement): PortalAccount =>
  TEN?.ess?.find(({ id }) => id === idOf(button)) ?? fail('الحساب غير موجود', 'Account not found');

async function resetPassword(employee: Readonly<Employee>, { id, username }: PortalAccount): Promise<void> {
  // The password is made here and not by the server, so the same value can be sent and then shown
  // to human resources.
  const password = essTempPw();
  const { ess } = await call('POST /api/ess/accounts/:id/password', { password }, id);
  accountsChanged(ess, 'reset', username);
  essCredBox(employee, username, password);
}

async function toggle(employee: Readonly<Employee>, { id, username, active }: PortalAccount): Promise<void> {
  // A missing field gives false here, so the account is deactivated, in line with the button's
  // caption.
  const activates = active === false;
  // The request names the wanted state instead of asking for a flip, so sending it twice does not
  // undo it.
  const { ess } = await call('POST /api/ess/accounts/:id/active', { active: activates }, id);
  accountsChanged(ess, activates ? 'activate' : 'deactivate', username);
  // Redraws the file on the portal tab, under the key that install registers. The new list is
  // already in place, so the status and the button have changed.
  hrProfile(employee.id, 'ess');
  toast(activates ? L('تم تفعيل الحساب', 'Account activated') : L('تم إيقاف الحساب', 'Account deactivated'));
}

export function install(): void {
  FILE_TABS.add({ ess: essAdminTab });
  ACT.add('hr.create', {
    // The records are looked up inside the callback, so a missing employee or account fails within
    // attempt and not before it.
    hessnew: (button) => attempt(button, async () => accountForm(employeeAt(button))),
    hesssave: (button) => attempt(button, () => createAccount(employeeAt(button))),
    hessreset: (button) => attempt(button, () => resetPassword(employeeAt(button), accountAt(button))),
    hesstoggle: (button) => attempt(button, () => toggle(employeeAt(button), accountAt(button))),
  });
}
