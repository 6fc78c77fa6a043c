/*
 * Draws the screen for users, roles and approval rules and saves what is entered there. usersView
 * picks the body by the chosen tab; clicks reach the actions in install, which open a form or run
 * a saving function through finish or attempt. The forms keep no state of their own: the saving
 * functions read the fields back from the page by ids such as `us_role`, or `rm_` plus the type of
 * a rule, so form and reader must agree on them. Each saving function checks the input before it
 * changes the lists in S.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { uid } from '../kernel/random.ts';
import { slot } from '../kernel/slot.ts';
import { CURU, S, TREC, UI, type User } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { ACTS, allPerms, isRight, MODS } from '../ledger/rights.ts';
import { pill, stamp } from '../shell/cells.ts';
import { openModal } from '../shell/dialog.ts';
import { chk, type FieldOptions, FORM_BUTTONS, fld, inp, raw, sel, ticked, v, vn } from '../shell/fields.ts';
import { refresh } from '../shell/frame.ts';
import { attempt, finish, succeeded } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../shell/registries.ts';
import { tabs } from '../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../shell/tables/tables.ts';
import { emailRule, usernameRule } from './accounts.ts';
import { RTYPES } from './approvals/requests.rules.ts';
import { EDITION, type UserFields } from './edition.ts';
import { isOwnAccount, withPassword } from './own-password.ts';
import { pwRule } from './passwords.rules.ts';
import { recoveryButton, showRecoveryCode, showSignInDetails } from './recovery.ts';
import { can, roleOf } from './rights.ts';
import { type Role, roleCan, withViews } from './roles.rules.ts';

/** The users, roles and approval rules of a subscriber, shared by all its companies. */

const cancel = (label: string): Html => html`
  <span class="sp"></span>
  <button class="btn ghost" data-a="close">${label}</button>
`;

// Users

const usersTable = (): Html =>
  tbl(
    [
      {
        h: L('المستخدم', 'User'),
        f: (user) => html`
          <b>${nm(user)}</b>
          <span class="s"><span class="num">${user.username}</span></span>
        `,
      },
      {
        h: L('الدور', 'Role'),
        f: (user) => {
          // An empty name leaves the cell empty instead of drawing an empty tag.
          const role = nm(roleOf(user));
          return role && html`<span class="tag">${role}</span>`;
        },
      },
      {
        h: L('البريد', 'Email'),
        f: (user) =>
          user.email
            ? html`<span class="num">${user.email}</span>`
            : html`<span class="worse">${L('غير مرتبط', 'Not linked')}</span>`,
      },
      {
        h: L('رمز الاسترداد', 'Recovery code'),
        f: (user) =>
          user.recHash
            ? html`<span class="good">${L('مُفعّل', 'Set')}</span>`
            : html`<span class="tag gold">${L('غير مُفعّل', 'Not set')}</span>`,
      },
      { h: L('آخر دخول', 'Last sign-in'), minor: 1, f: (user) => stamp(user.lastLogin) },
      {
        h: L('الحالة', 'Status'),
        // Only an explicit false means switched off; a user without the field counts as active.
        // enteredUser and saveUser compare in the same way.
        f: (user) => html`
          ${pill(user.active === false ? 'inactive' : 'active')}
          ${user.id === CURU?.id && html` <span class="tag">${L('أنت', 'you')}</span>`}
        `,
      },
    ],
    S.users,
    { click: 'useredit' },
  );

/** The companies to choose from in the user form; none when there is only one. */
const choosable = () => (TREC && TREC.companies.length > 1 ? TREC.companies : []);

/**
 * Without a user the form creates one: the password is required, the role starts at a placeholder
 * and the username can be typed. For a known user the username is read-only, and the buttons that
 * other modules added to FORM_BUTTONS appear.
 */
function userForm(user?: User): void {
  // A missing or empty list of companies means access to all of them, so all boxes are ticked
  // then. enteredUser turns a full set of ticks back into an empty list.
  const companies = choosable();
  const field = (id: string, label: string, value = '', o: FieldOptions = {}, required = true): Html =>
    fld(label, inp(id, value, o), '', required);
  openModal({
    cls: 'mid',
    title: user ? L('تعديل مستخدم', 'Edit user') : L('مستخدم جديد', 'New user'),
    body: html`
      <div class="fgrid">
        ${field('us_ar', L('الاسم بالعربية', 'Name (Arabic)'), user?.ar)}
        ${field('us_en', L('الاسم بالإنجليزية', 'Name (English)'), user?.en, { ltr: true }, false)}
        ${field('us_user', L('اسم المستخدم', 'Username'), user?.username, { ltr: true, ro: !!user })}
        ${field('us_email', L('البريد الإلكتروني', 'Email'), user?.email, { ltr: true, type: 'email' })}
        ${fld(
          L('الدور', 'Role'),
          sel(
            'us_role',
            S.roles.map((role) => [role.id, nm(role)]),
            user?.role,
            user ? {} : { ph: L('اختر الدور', 'Choose a role') },
          ),
          '',
          true,
        )}
        ${field(
          'us_pw',
          user ? L('كلمة مرور جديدة (اتركها فارغة للإبقاء)', 'New password (leave blank to keep)') : L('كلمة المرور', 'Password'),
          '',
          { ltr: true, type: 'password', auto: 'new-password' },
          !user,
        )}
        ${
          companies.length > 0 &&
          html`
            <div class="full">
              <b>${L('الشركات المسموح بها', 'Companies this user can access')}</b>
              <div class="row">
                ${companies.map((company) =>
                  chk(`us_co_${company.id}`, !user?.companies?.length || user.companies.includes(company.id), nm(company)),
                )}
              </div>
            </div>
          `
        }
        ${chk('us_active', user?.active !== false, L('نشط', 'Active'))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="usersave" data-id="${user?.id}">${L('حفظ', 'Save')}</button>
      ${
        user &&
        html`
          ${FORM_BUTTONS('user', user)}
          ${isOwnAccount(user.id) && recoveryButton()}
        `
      }
      ${cancel(L('إلغاء', 'Cancel'))}
    `,
  });
}

/** Reads and checks the user form. */
function enteredUser(user: User | undefined): { fields: UserFields; password: string } {
  const ar = v('us_ar');
  // Lower case here goes with changeCredentials, which compares the address with the stored one in
  // lower case.
  const email = v('us_email').toLowerCase();
  // The name of a known user comes from the record and not from the field, so the form can't
  // change it. A new one is put in lower case before the search for duplicates: `Cashier1` clashes
  // with `cashier1`.
  const username = user?.username ?? v('us_user').toLowerCase();
  const password = raw('us_pw');
  const role = v('us_role');
  const active = ticked('us_active');
  if (!ar) fail('الاسم مطلوب', 'Name is required');
  emailRule(email, user?.id);
  if (!role) fail('اختر الدور', 'Choose a role');
  // The rules for usernames apply to new users only, so an existing name that doesn't meet them
  // doesn't block other changes.
  if (!user) {
    if (S.users.some((user) => user.username === username)) fail('اسم المستخدم مستخدم من قبل', 'Username already exists');
    usernameRule(username);
  }
  // A known user may leave the password empty, which keeps the present one; a new user can't.
  if (!user || password) pwRule(password);
  // With a single company there are no boxes. The check below is then skipped and the result has
  // no `companies` key, so a list already stored stays as it is.
  const companies = choosable();
  const chosen = companies.filter((company) => ticked(`us_co_${company.id}`)).map((company) => company.id);
  if (companies.length && !chosen.length) fail('اختر شركة واحدة على الأقل', 'Choose at least one company');
  // One's own account has to stay active and in its present role, even if there are other
  // administrators. For a new user the id is undefined and doesn't match that of the signed-in
  // user.
  if (user?.id === CURU?.id && !(active && role === user?.role))
    fail('لا يمكنك إيقاف حسابك أو تغيير دورك بنفسك', 'You cannot deactivate yourself or change your own role');
  const isAdmin = (account: Pick<User, 'role' | 'active'>): boolean => account.role === 'admin' && account.active !== false;
  // Applies when somebody with the role `admin` would no longer be an active administrator. The
  // search leaves this user out, because the list still holds the old values. Example: of two
  // administrators one is already inactive; switching off the other finds nobody and fails.
  if (user?.role === 'admin' && !isAdmin({ role, active }) && !S.users.some((other) => other.id !== user.id && isAdmin(other)))
    fail('يجب أن يبقى مدير نظام نشط واحد على الأقل', 'At least one active administrator must remain');
  // Without an English name the Arabic one is used for both. With three companies, three ticks are
  // stored as an empty list and two ticks as two ids.
  return {
    password,
    fields: {
      username,
      ar,
      en: v('us_en') || ar,
      email,
      role,
      active,
      // An empty list includes companies that are added later.
      ...(companies.length && { companies: chosen.length === companies.length ? [] : chosen }),
    },
  };
}

/**
 * Changes how a user signs in, as far as the form says so. One's own address and password take the present password, and
 * a new recovery code comes with them. Returns undefined when the user cancels.
 */
async function changeCredentials(
  user: User,
  email: string,
  password: string,
): Promise<{ fields?: Partial<User>; code?: string } | undefined> {
  const { accounts } = EDITION;
  // For somebody else no present password is asked, and a new address needs no step here: saveUser
  // stores it with the other fields. The empty object means that there was nothing to do, as
  // opposed to undefined after a cancel.
  if (!isOwnAccount(user.id)) return password ? { fields: await accounts.resetPassword(user, password) } : {};
  // A difference in upper and lower case alone is no move. A user without a stored address counts
  // as moved as soon as one is entered.
  const isMoved = email !== user.email?.toLowerCase();
  if (!password && !isMoved) return {};
  return withPassword(async (current, mailed) => {
    // The address goes first: both steps prove themselves with `current`, which is no longer the
    // password once changePassword has run.
    const secured = isMoved ? await accounts.secure(email, current, mailed) : undefined;
    const changed = password ? await accounts.changePassword(current, () => password) : undefined;
    // The fields of both steps are merged by hand, because the plain spread would keep only those
    // of the second. If both return a code, the one from the password change wins, as the later of
    // the two.
    return { ...secured, ...changed, fields: { ...secured?.fields, ...changed?.fields } };
  });
}

/** Called with a user who was switched off. */
export const SWITCHED_OFF = slot<[user: User], void>();

/**
 * Changes the account before the list of users: if the edition refuses or the user cancels, the
 * record stays as it was. A new user goes the same way, since createUser delivers the record that
 * is then added.
 */
async function saveUser(id: string | undefined): Promise<void> {
  const find = (): User | undefined => S.users.find((user) => user.id === id);
  // Without an id, as from the form for a new user, nobody is found and the path at the end
  // creates one.
  const known = find();
  const { fields, password } = enteredUser(known);
  if (known) {
    // Worked out before the record is overwritten below. It is true only for the step from active
    // to inactive, so saving an inactive user again doesn't call SWITCHED_OFF.
    const isSwitchedOff = known.active !== false && !fields.active;
    const changed = await changeCredentials(known, fields.email, password);
    // Cancelled at the question for the password: nothing has been changed and no message is due.
    if (!changed) return;
    const done = finish(() => {
      // The books may have been replaced while the request was running.
      Object.assign(keep(find() as User), fields, changed.fields);
      // A new password gets an entry of its own in the log, in addition to the one for the edit.
      if (password) audit('reset', 'password', fields.username);
      audit('edit', 'user', fields.username);
    });
    // If the change didn't go through, neither the code nor SWITCHED_OFF may follow.
    if (!done) return;
    if (changed.code) showRecoveryCode(changed.code, fields);
    if (isSwitchedOff) SWITCHED_OFF(find() as User);
    // The message waits for the storage and appears only if that reports success.
    if (await EDITION.storage.stored()) toast(L('تم حفظ المستخدم', 'User saved'));
    return;
  }
  // The password is passed beside the fields, not in them, so it doesn't end up in the record
  // through this object.
  const { user, code } = await EDITION.accounts.createUser(fields, password);
  const added = succeeded(() => {
    keep(S.users).push(user);
    audit('create', 'user', user.username);
  });
  if (!added) return;
  refresh();
  // The password is at hand only as the value typed into the form, so it has to be shown now.
  showSignInDetails({
    title: L('بيانات دخول المستخدم', 'Sign-in details of the user'),
    hint: L('سلّم هذه البيانات للمستخدم. لن تظهر مرة أخرى.', 'Hand these details to the user. They will not be shown again.'),
    username: user.username,
    password,
    code,
  });
}

// Roles

const rolesTable = (): Html => html`
  ${tbl(
    [
      {
        h: L('الدور', 'Role'),
        f: (role) => html`
          <b>${nm(role)}</b>
          ${role.system && html` <span class="tag">${L('أساسي', 'built-in')}</span>`}
        `,
      },
      {
        h: L('الصلاحيات', 'Permissions'),
        f: (role) =>
          role.id === 'admin'
            ? L('كل الصلاحيات', 'Everything')
            : html`<span class="num">${role.perms.length} / ${allPerms().length}</span>`,
      },
      { h: L('المستخدمون', 'Users'), n: true, f: (role) => S.users.filter((user) => user.role === role.id).length },
    ],
    S.roles,
    { click: 'roleedit' },
  )}
  <p class="hint">
    ${L(
      'الترحيل والاعتماد: إصدار الفواتير، اعتماد فواتير الموردين، ترحيل السندات والقيود والمسيرات واستلام وتسليم المخزون. من لا يملك هذه الصلاحية تذهب مستنداته تلقائياً للاعتماد.',
      'Post & approve covers issuing invoices, approving bills, posting vouchers, journals, payroll and stock documents. Without it, a user’s documents go to approval automatically.',
    )}
  </p>
`;

/**
 * Draws a grid with a row for each module and a column for each action. A box appears only where
 * the pair is an existing right; other cells stay empty. saveRole later collects the ticked boxes
 * by their class and `data-p`.
 */
function roleForm(role?: Role): void {
  // The role `admin` can be looked at but not changed: names and boxes are locked and there is no
  // Save button.
  const admin = role?.id === 'admin';
  // A new role starts with `dash.view` ticked. The object serves only for drawing and is not
  // stored.
  const shown = role ?? { id: '', perms: ['dash.view'] };
  const columns: TableColumn<(typeof MODS)[number]>[] = [
    { h: L('الوحدة', 'Module'), f: nm },
    ...ACTS.map((action) => ({
      h: nm(action),
      c: true,
      f: (mod: (typeof MODS)[number]) => {
        // Module and action joined by a dot, as in `sales.edit`. The same text is kept in the
        // role's `perms`.
        const right = `${mod.k}.${action.k}`;
        return (
          isRight(right) &&
          html`
            <label class="chk">
              <input
                type="checkbox"
                class="permbox"
                data-p="${right}"
                aria-label="${nm(mod)}: ${nm(action)}"${roleCan(shown, right) && html` checked`}${admin && html` disabled`}
              >
            </label>
          `
        );
      },
    })),
  ];
  // Delete is offered only for a role that exists and isn't built in.
  openModal({
    cls: 'wide',
    title: role ? L('تعديل دور', 'Edit role') : L('دور جديد', 'New role'),
    body: html`
      <div class="fgrid">
        ${fld(L('اسم الدور بالعربية', 'Role name (Arabic)'), inp('ro_ar', role?.ar, { ro: admin }), 'span2', true)}
        ${fld(L('اسم الدور بالإنجليزية', 'Role name (English)'), inp('ro_en', role?.en, { ltr: true, ro: admin }), 'span2')}
      </div>
      ${tbl(columns, MODS, { rowCls: () => 'ctl' })}
      <p class="hint">
        ${L(
          'لا تصل الرواتب والبيانات الشخصية للموظفين إلا لمن يعرض الموارد البشرية أو يعتمد فيها أو يدير الإعدادات. وتصل السلف ومرفقات صرف الرواتب أيضاً إلى من يرحّل سندات الصرف أو يعتمدها. وتبقى أسماء الموظفين ظاهرة لغيرهم في القيود وسندات الصرف. وإذا كان في المسير أو المشروع أو مركز التكلفة موظف واحد فالإجمالي هو راتب هذا الموظف، ويظهر لمن يرى الإجماليات.',
          'Salaries and personal data of employees only reach users who may view human resources, approve there or manage settings. Advances, and files attached to payments of salaries, also reach those who post or approve payments. Others still see names in entries and payments. Where a payroll, a project or a cost centre has a single employee, its total is what that person earns, and those who see totals see it.',
        )}
      </p>
      ${
        admin &&
        html`
          <p class="hint">
            ${L('دور مدير النظام يملك كل الصلاحيات ولا يُعدّل.', 'The administrator role always has every permission.')}
          </p>
        `
      }
    `,
    foot: html`
      ${!admin && html`<button class="btn primary" data-a="rolesave" data-id="${role?.id}">${L('حفظ', 'Save')}</button>`}
      ${
        role &&
        !role.system &&
        html`<button class="btn danger" data-a="roledel" data-id="${role.id}">${L('حذف الدور', 'Delete role')}</button>`
      }
      ${cancel(L('إغلاق', 'Close'))}
    `,
  });
}

function saveRole(id: string | undefined): void {
  // The ticked boxes are the complete new set: a right whose box is empty is dropped from the
  // role, because `perms` is replaced and not merged. The filter lets only existing rights
  // through.
  const chosen = [...document.querySelectorAll<HTMLElement>('.permbox:checked')]
    .map((box) => box.dataset['p'] ?? '')
    .filter(isRight);
  const ar = v('ro_ar');
  if (!ar) fail('اسم الدور مطلوب', 'Role name is required');
  // An empty English name takes the Arabic one, so the role has a name in both languages.
  const fields = { ar, en: v('ro_en') || ar, perms: withViews(chosen) };
  const role = S.roles.find((role) => role.id === id);
  // Used only when no role has the id. It is built before the choice because the log entry below
  // needs the new id.
  const made = { id: `r${uid().slice(0, 6)}`, ...fields };
  if (role) Object.assign(keep(role), fields);
  else keep(S.roles).push(made);
  audit(role ? 'edit' : 'create', 'role', role?.id ?? made.id);
}

/**
 * Refuses while a user still has the role, since that user would otherwise point to a role that is
 * gone.
 */
function deleteRole(id: string): void {
  if (S.users.some((user) => user.role === id))
    fail('الدور مسند لمستخدمين. غيّر أدوارهم أولاً', 'This role is assigned to users. Change their role first');
  const others = S.roles.filter((role) => role.id !== id);
  // Empties the array and refills it in place, so S.roles stays the same object that attach shares
  // with the subscriber's store.
  keep(S.roles).splice(0, Number.POSITIVE_INFINITY, ...others);
  // The approval rules name roles by id as well, so the id has to go from them too.
  for (const rule of S.approvalRules) keep(rule).roles = rule.roles.filter((role) => role !== id);
  audit('delete', 'role', id);
}

// Approval rules

const rulesForm = (): Html => html`
  <div data-form>
  ${tbl(
    [
      { h: L('المستند', 'Document'), f: ({ type }) => html`<b>${nm(RTYPES[type])}</b>` },
      {
        h: L('مفعّلة', 'Enabled'),
        c: true,
        f: ({ type, enabled }) => html`
          <label class="chk">
            <input type="checkbox" id="re_${type}" aria-label="${nm(RTYPES[type])}"${enabled && html` checked`}>
          </label>
        `,
      },
      {
        h: L('يحتاج اعتماداً إذا كان المبلغ ≥', 'Needs approval when amount ≥'),
        n: true,
        f: ({ type, min }) => inp(`rm_${type}`, min, { type: 'number' }),
      },
      {
        h: L('الأدوار المخولة بالاعتماد', 'Roles that can approve'),
        f: ({ type, roles }) =>
          html`<div class="row">${S.roles.map((role) => chk(`rr_${type}_${role.id}`, roles.includes(role.id), nm(role)))}</div>`,
      },
    ],
    S.approvalRules,
    { rowCls: () => 'ctl' },
  )}
  <div class="row">
    ${chk(
      'r_self',
      !!S.settings.allowAdminSelf,
      L(
        'السماح لمدير النظام باعتماد طلباته بنفسه، كما في شركة بمستخدم واحد (يُلغي فصل المهام)',
        'Let administrators approve their own requests, as in a company with one user (no segregation of duties)',
      ),
    )}
  </div>
  <div class="row"><button class="btn primary" data-a="rulesave">${L('حفظ القواعد', 'Save rules')}</button></div>
  </div>
  <p class="hint">
    ${L(
      'مبلغ 0 يعني أن كل مستند من هذا النوع يحتاج اعتماداً. نقل المال بين البنك والصندوق قبض وصرف معاً. لا يعتمد أحد غير مدير النظام طلباً أنشأه بنفسه.',
      'An amount of 0 means every document of this type needs approval. Money moved between bank and cash is both a receipt and a payment. Nobody but an administrator can ever approve their own request.',
    )}
  </p>
`;

function saveRules(): void {
  // Reads the whole table before anything is written, so a failed check leaves the rules
  // untouched. A negative amount becomes 0: -50 is stored as 0, and then every document of the
  // type needs approval.
  const entered = S.approvalRules.map(({ type }) => ({
    enabled: ticked(`re_${type}`),
    min: Math.max(0, vn(`rm_${type}`)),
    roles: S.roles.map((role) => role.id).filter((id) => ticked(`rr_${type}_${id}`)),
  }));
  // A rule that is switched off may be saved without approvers; an enabled one would leave
  // requests that no role may approve.
  if (entered.some((rule) => rule.enabled && !rule.roles.length))
    fail('اختر دوراً واحداً على الأقل لكل قاعدة مفعّلة', 'Choose at least one approver role for each enabled rule');
  S.approvalRules.forEach((rule, i) => {
    // `entered` was made from the same list in the same order, so the index joins the two. Only
    // `enabled`, `min` and `roles` are overwritten; the type stays.
    Object.assign(keep(rule), entered[i]);
  });
  // Unlike the rules, this setting is part of the company's own document, so it holds for the open
  // company and not for the subscriber's others.
  keep(S.settings).allowAdminSelf = ticked('r_self');
  audit('edit', 'approval rules');
}

function usersView(): ViewResult {
  // The tab is remembered in UI, so it survives a redraw. Any value other than `roles` or `rules`
  // shows the users.
  const tab = UI.tab['usr'] ?? 'users';
  const create = (action: string, label: string): Html => html`
    <button class="btn primary" data-a="${action}">
      ${ico('plus', 16)}
      <span class="lbl">${label}</span>
    </button>
  `;
  // The rules have no button for a new entry: `acts` is then undefined and is left out of the
  // result below.
  const [body, acts] =
    tab === 'roles'
      ? [rolesTable(), create('rolenew', L('دور جديد', 'New role'))]
      : tab === 'rules'
        ? [rulesForm()]
        : [usersTable(), create('usernew', L('مستخدم جديد', 'New user'))];
  return {
    body: html`
      ${tabs(
        'usr',
        [
          ['users', L('المستخدمون', 'Users')],
          ['roles', L('الأدوار والصلاحيات', 'Roles & permissions')],
          ['rules', L('قواعد الاعتماد', 'Approval rules')],
        ],
        'users',
      )}
      ${body}
    `,
    ...(acts && { acts }),
  };
}

export function install(): void {
  VIEWS.add({ users: usersView });
  // The actions are registered under the right `users.manage`; the two that open a form from a row
  // ask for it again themselves.
  ACT.add('users.manage', {
    usernew: () => userForm(),
    // Clicks on rows aren't checked by the dispatcher.
    useredit: (row) => can('users.manage') && userForm(S.users.find((user) => user.id === idOf(row))),
    // Saving a user waits for the edition, so it runs in attempt and calls finish or succeeded
    // itself once the answer is there. Roles and rules change only what is in memory and go
    // straight to finish.
    usersave: (button) => attempt(button, () => saveUser(idOf(button))),
    rolenew: () => roleForm(),
    roleedit: (row) => can('users.manage') && roleForm(S.roles.find((role) => role.id === idOf(row))),
    rolesave: (button) => finish(() => saveRole(idOf(button)), L('تم حفظ الدور', 'Role saved')),
    roledel: (button) => finish(() => deleteRole(idOf(button)), L('تم الحذف', 'Deleted')),
    // Needs no id, because the table of rules is saved as a whole.
    rulesave: () => finish(saveRules, L('تم حفظ قواعد الاعتماد', 'Approval rules saved')),
  });
}
