/*
 * Draws the chart of accounts as an indented tree and carries out adding, editing, deactivating
 * and deleting accounts. The install function registers the view and the actions; a pressed button
 * or row leads through them to the dialog, whose fields are read back into one input object and
 * handed to saveAccount. There the rules are checked before anything changes, so refused input
 * leaves the chart as it was. Whether an account is used or heads others decides much: it locks
 * fields in the dialog, limits what saving writes and turns deletion into deactivation. Changes
 * pass through keep and are followed by an audit entry.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { S } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { balMap, contactBals, signed } from '../ledger/balances.ts';
import { TYPES } from '../ledger/chart.ts';
import { todayISO } from '../ledger/dates.ts';
import { acc, children, descendants, inCodeOrder } from '../ledger/lookups.ts';
import type { Account, AccountType, Contact } from '../ledger/records.ts';
import { accountUsed } from '../ledger/references.ts';
import { checkStockAccount } from '../ledger/stock-accounts.ts';
import { accDot, CATEGORIES, categoryOf, catLabel } from './account-categories.ts';
import { M, pill } from './cells.ts';
import { ask, askPlace, openModal } from './dialog.ts';
import { chk, FORM_BUTTONS, FORM_FIELDS, FORM_SAVED, fld, inp, put, sel, ticked, v } from './fields.ts';
import { finish } from './guard.ts';
import { ico } from './icons.ts';
import { codeAndName } from './options.ts';
import { ACT, act, idOf, ON, VIEWS, type ViewResult } from './registries.ts';
import { fv, match, searchBox, segF, tbl } from './tables.ts';

/** A row of the chart: an account, or a customer or supplier below the account that carries all of them. */
interface Row {
  /** The account's code, or `ct:` and the contact's id. */
  id: string;
  /**
   * In the row of a contact this is the account that carries it, not one of its own.
   */
  account: Account;
  /**
   * 0 for root accounts; each level indents the code by 16 pixels.
   */
  depth: number;
  contact?: Contact;
}

/**
 * Compares codes as text, not as numbers: 1, 11, 12, 2.
 */
const inOrder = new Intl.Collator().compare;

/** The rows that search and filters leave, in the order of the tree. */
function rowsOfChart(): Row[] {
  // The same filter governs inactive accounts and inactive contacts.
  const all = fv('accounts', 'active') === 'all';
  const category = fv('acccat', 'all');
  // Children by the code of their parent, with the roots under the empty string. Sorting a copy
  // beforehand puts each group in order and leaves S.accounts untouched.
  const below = new Map<string, Account[]>();
  for (const account of [...S.accounts].sort((a, b) => inOrder(a.code, b.code))) {
    const siblings = below.get(account.parent ?? '');
    if (siblings) siblings.push(account);
    else below.set(account.parent ?? '', [account]);
  }
  const rows: Row[] = [];
  const walk = (parent: string, depth: number): void => {
    for (const account of below.get(parent) ?? []) {
      // Skips the whole branch: what stands below an inactive account is not visited either, even
      // if it is active.
      if (!all && !account.active) continue;
      // Category and search decide about this row only. The walk goes on below in any case, so a
      // match under a header that does not match still appears, at its usual depth.
      const wanted = category === 'all' || categoryOf(account) === category;
      const hit = match('accounts', account.code, account.ar, account.en);
      if (wanted && hit) rows.push({ id: account.code, account, depth });
      // Only the accounts with these two roles carry contacts as rows.
      const kind = account.role === 'ar' ? 'customer' : account.role === 'ap' ? 'supplier' : undefined;
      // If the account itself matches the search, all its contacts come along; otherwise each has
      // to match by its own code or name. A contact without an active flag counts as active.
      if (wanted && kind)
        for (const contact of S.contacts
          .filter((contact) => contact.kind === kind && (all || contact.active !== false))
          .sort(inCodeOrder))
          if (hit || match('accounts', contact.code, contact.ar, contact.en))
            rows.push({ id: `ct:${contact.id}`, account, depth: depth + 1, contact });
      walk(account.code, depth + 1);
    }
  };
  walk('', 0);
  return rows;
}

/**
 * Headers stand out in bold; accounts that take postings stay plain.
 */
const bold = (account: Account, content: Html | string): Html => (account.postable ? html`${content}` : html`<b>${content}</b>`);

function nameCell({ account, contact }: Row): Html {
  if (contact)
    return html`
      <span>${nm(contact)}</span> <span class="tag">${contact.kind === 'customer' ? L('عميل', 'customer') : L('مورد', 'supplier')}</span>
    `;
  return html`
    ${accDot(account.code)}
    ${bold(account, nm(account))}
    ${
      account.role &&
      html` <span class="tag" title="${L('حساب نظام تستخدمه القيود الآلية', 'System account used by automated postings')}">${L('نظام', 'system')}</span>`
    }
    ${account.cash && html` <span class="tag gold">${L('نقدية', 'cash')}</span>`}
  `;
}

function chartView(): ViewResult {
  // Both balance maps run to the same day, so that an account and the contacts below it can be
  // compared. They are built once per drawing and then looked up row by row.
  const to = todayISO();
  const map = balMap({ to });
  const owed = contactBals({ to });
  // A contact that is not in the map shows 0.
  const balance = ({ account, contact }: Row): number =>
    contact ? (owed.get(contact.id) ?? 0) : signed(account.code, map.get(account.code));
  const level = ({ account, contact }: Row): string =>
    contact ? L('حساب مساعد', 'Sub-ledger') : account.postable ? L('فرعي', 'Posting') : L('رئيسي', 'Header');
  return {
    acts: html`
      <button class="btn" data-a="csvcoa">
        ${ico('sheet', 16)}
        <span class="lbl">Excel</span>
      </button>
      <button class="btn primary" data-a="accnew">
        ${ico('plus', 16)}
        <span class="lbl">${L('حساب جديد', 'New account')}</span>
      </button>
    `,
    body: html`
      <div class="legend">${CATEGORIES.map((category) => html`<span>${accDot(category)}${catLabel(category)}</span>`)}</div>
      <div class="toolbar">
        ${searchBox('accounts', L('ابحث برقم أو اسم الحساب', 'Search code or name'))}
        ${segF(
          'acccat',
          [['all', L('كل الأنواع', 'All types')], ...CATEGORIES.map((category) => [category, catLabel(category)] as const)],
          'all',
        )}
        ${segF(
          'accounts',
          [
            ['active', L('النشطة', 'Active')],
            ['all', L('الكل', 'All')],
          ],
          'active',
        )}
      </div>
      ${tbl<Row>(
        [
          {
            h: L('رقم الحساب', 'Code'),
            f: ({ account, depth, contact }) => html`
              <span style="padding-inline-start:${depth * 16}px">
                <span class="num">${contact ? `${account.code}-${contact.code}` : bold(account, account.code)}</span>
              </span>
            `,
          },
          { h: L('اسم الحساب', 'Account name'), f: nameCell },
          { h: L('النوع', 'Type'), f: ({ account }) => nm(TYPES[account.type]) },
          { h: L('المستوى', 'Level'), f: level },
          { h: L('الرصيد', 'Balance'), n: true, f: (row) => bold(row.account, M(balance(row))) },
          {
            h: L('الحالة', 'Status'),
            f: ({ account, contact }) => pill((contact ? contact.active !== false : account.active) ? 'active' : 'inactive'),
          },
        ],
        rowsOfChart(),
        { click: 'accedit', rowCls: ({ account, contact }) => (contact ? 'sub' : account.postable ? '' : 'hdr') },
      )}
      <p class="hint">
        ${L(
          'يظهر العملاء والموردون تحت حساب المراقبة كحسابات مساعدة، ورصيد حساب المراقبة يساوي مجموع أرصدتهم. الحسابات الرئيسية تجمع فروعها ولا يُرحّل عليها مباشرة. الحساب الذي عليه حركات لا يُحذف بل يوقف.',
          'Customers and suppliers appear under their control account as sub-ledger accounts; the control account balance equals the total of their balances. Header accounts roll up their children and cannot be posted to directly. An account with transactions cannot be deleted, only deactivated.',
        )}
      </p>
    `,
  };
}

/** An account that carries something or heads others keeps its place, its level and its type. */
const isFixed = (code: string): boolean => accountUsed(code) || children(code).length > 0;

/**
 * Digits only; an empty code is no number.
 */
const isNumber = (code: string): boolean => /^\d+$/.test(code);

/**
 * The greatest code in text order, taken from a sorted copy; undefined for an empty list. Among
 * codes of equal length this is also the highest number.
 */
const lastCode = (codes: readonly string[]): string | undefined => [...codes].sort().at(-1);

/** The code proposed for a new account below a header. It may be taken elsewhere: saving tells. */
function nextChildCode(parent: string): string {
  // Codes with letters, dots or hyphens are left out, as they cannot be counted on.
  const last = lastCode(
    children(parent)
      .map((account) => account.code)
      .filter(isNumber),
  );
  // After 1101 and 1102 comes 1103. Without numbered children the first code is built from the
  // parent: 1 gives 11, and 11 gives 1101.
  return last ? String(Number(last) + 1) : parent + (parent.length === 1 ? '1' : '01');
}

/** Opens the dialog of an account, or of a new one below the given header. */
export const accForm = operation('accForm', (code?: string, parentCode?: string): void => {
  // Without a code, or with an unknown one, there is no account and the dialog serves a new one.
  const account = acc(code);
  // The header passed in goes before the one the account has. An empty string stands for a root
  // account.
  const parent = parentCode || account?.parent || '';
  // A new account is never fixed, so all its fields except perhaps the type are open.
  const fixed = !!account && isFixed(account.code);
  // Only headers can be a parent, and the account itself is left out. Headers below it are still
  // offered; saveAccount refuses those.
  const headers = S.accounts.filter((one) => !one.postable && one !== account).sort((a, b) => inOrder(a.code, b.code));
  const types = Object.entries(TYPES).map(([type, names]) => [type, nm(names)] as const);
  // The ids of the fields are the link to the save action, which reads them by name, so both must
  // be changed together. The code is open for new accounts only, because other records refer to an
  // account by it. The type can be chosen only for an account without parent that is not fixed;
  // otherwise the header or the existing use determines it.
  openModal({
    title: account ? L('تعديل حساب', 'Edit account') : L('حساب جديد', 'New account'),
    cls: 'mid',
    body: html`
      <div class="fgrid">
        ${fld(
          L('الحساب الرئيسي', 'Parent account'),
          sel(
            'a_parent',
            headers.map((account) => [account.code, codeAndName(account)]),
            parent,
            { on: 'accparent', ro: fixed, ph: L('— حساب جذري —', '— Root account —') },
          ),
        )}
        ${fld(
          L('رقم الحساب', 'Account code'),
          inp('a_code', account?.code ?? (parent && nextChildCode(parent)), { ltr: true, ro: !!account }),
          '',
          true,
        )}
        ${fld(L('الاسم بالعربية', 'Name (Arabic)'), inp('a_ar', account?.ar), '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('a_en', account?.en, { ltr: true }))}
        ${fld(
          L('نوع الحساب', 'Account type'),
          sel('a_type', types, account?.type ?? acc(parent)?.type ?? 'asset', { ro: !!parent || fixed }),
        )}
        ${FORM_FIELDS('account', account)}
        ${fld(
          L('المستوى', 'Level'),
          sel(
            'a_post',
            [
              [1, L('فرعي (يقبل القيود)', 'Posting (accepts entries)')],
              [0, L('رئيسي (تجميعي)', 'Header (summary)')],
            ],
            account?.postable === false ? 0 : 1,
            { ro: fixed },
          ),
        )}
        ${chk('a_cash', !!account?.cash, L('حساب نقدية/بنك', 'Cash/bank account'))}
        ${chk('a_active', account?.active !== false, L('نشط', 'Active'))}
      </div>
      ${
        account?.role &&
        html`
          <p class="hint">
            ${L(
              'هذا حساب نظام تستخدمه القيود الآلية (المبيعات والمشتريات والمخزون والرواتب…). يمكن تغيير اسمه فقط.',
              'This is a system account used by automated postings (sales, purchases, inventory, payroll…). Only its name can be changed.',
            )}
          </p>
        `
      }
      ${askPlace}
    `,
    foot: html`
      ${FORM_BUTTONS('account', account)}
      <button class="btn primary" data-a="accsave" data-id="${account?.code}">${L('حفظ', 'Save')}</button>
      ${
        account &&
        !account.role &&
        html`
          <button class="btn danger" data-a="accdelask" data-id="${account.code}">
            ${fixed ? L('إيقاف', 'Deactivate') : L('حذف', 'Delete')}
          </button>
        `
      }
      ${
        account?.postable === false &&
        html`<button class="btn" data-a="accchild" data-id="${account.code}">${L('حساب فرعي', 'Child account')}</button>`
      }
      <span class="sp"></span>
      <button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>
    `,
  });
});

/** What the dialog asks for. */
export type AccountInput = Pick<Account, 'code' | 'parent' | 'type' | 'ar' | 'en' | 'postable' | 'active'> & { cash: boolean };

/** Changes the account with the code, or opens a new one; gives the account. */
export function saveAccount(input: AccountInput, code?: string): Account {
  const { ar, en, postable, cash, active } = input;
  // The whole code must consist of digits, Latin letters, dots and hyphens. A colon is thus
  // impossible, which keeps codes apart from the `ct:` ids of contact rows.
  if (!/^[\dA-Za-z.-]+$/.test(input.code))
    fail('رقم الحساب مطلوب (أرقام وحروف لاتينية فقط)', 'Account code is required (digits/latin letters)');
  // One of the two names is enough.
  if (!ar && !en) fail('اسم الحساب مطلوب', 'Account name is required');
  const header = acc(input.parent);
  // An unknown parent is refused as well, since a missing header is not marked as non-postable
  // either.
  if (input.parent && header?.postable !== false) fail('الحساب الرئيسي يجب أن يكون تجميعياً', 'Parent must be a header account');
  const parent = header?.code ?? null;
  // Below a header its type wins over the input, so a branch keeps one type; the input counts only
  // for root accounts.
  const type = header?.type ?? input.type;
  // Tests the resulting type, not the entered one: a cash account entered as asset below a
  // liability header is refused.
  if (cash && type !== 'asset') fail('حساب النقدية يجب أن يكون من الأصول', 'A cash account must be an asset');
  const account = acc(code);
  if (!account) {
    // Needed only here, as the code of an existing account is never changed; for one, the code in
    // the input is ignored.
    if (acc(input.code)) fail('رقم الحساب مستخدم من قبل', 'This account code already exists');
    // Without a role: accounts opened here are not system accounts.
    const made: Account = { code: input.code, parent, type, ar, en, postable, cash, active, role: null };
    keep(S.accounts).push(made);
    audit('create', 'account', made.code);
    return made;
  }
  // Determined once and used both for the checks and for what is written below.
  const fixed = isFixed(account.code);
  // Asked only when an active account is about to be closed, not on every save of one that is
  // closed already.
  if (account.active && !active) checkStockAccount(account.code);
  if (account.role && !active) fail('لا يمكن إيقاف حساب نظام', 'A system account cannot be deactivated');
  // Entries or children depend on the level, so it may change only while there are none.
  if (postable !== account.postable && fixed)
    fail('لا يمكن تغيير مستوى حساب مستخدم أو له حسابات فرعية', 'Cannot change the level of a used account or one with children');
  // Prevents a circle in the tree. If header 11 carries header 1101, then 1101 cannot become the
  // parent of 11, or neither could be reached from the root any more.
  if (parent && (parent === account.code || descendants(account.code).includes(parent)))
    fail('لا يمكن جعل الحساب تابعاً لنفسه', 'An account cannot be its own parent');
  // Object.assign skips a source that is false, so each condition switches a group of fields. The
  // names are always written; a system account gets nothing else. Parent and type are written only
  // for an account that is not fixed, and a differing input for a fixed one is passed over without
  // an error.
  Object.assign(
    keep(account),
    { ar, en },
    !account.role && { postable, cash, active },
    !account.role && !fixed && { parent, type },
  );
  audit('edit', 'account', account.code);
  return account;
}

/** Takes the account out of the chart; one that carries something or heads others is closed instead. */
function removeAccount(code: string): void {
  const account = acc(code);
  // An unknown code ends quietly, without an audit entry.
  if (!account) return;
  // Has to be settled before the change, because the audit entry at the end depends on it too.
  const fixed = isFixed(code);
  // Concerns deactivation only; an account that is deleted outright has no use and no children.
  if (fixed) checkStockAccount(code);
  if (fixed) keep(account).active = false;
  else keep(S.accounts).splice(S.accounts.indexOf(account), 1);
  audit(fixed ? 'deactivate' : 'delete', 'account', code);
}

/**
 * Has to run once before the view and its buttons can work, for they are found by the names
 * registered here.
 */
export function install(): void {
  VIEWS.add({ accounts: chartView });
  ACT.add('gl.create', {
    // Called without arguments on purpose: handed over directly, the form would take the button
    // for an account code.
    accnew: () => accForm(),
    // The id on this button is that of the header, so it goes in as the parent while the code
    // stays undefined.
    accchild: (button) => accForm(undefined, idOf(button)),
    accsave: (button) =>
      finish(
        () => {
          // Collected within the callback, so the fields are read when the work is carried out.
          // The empty choice of parent becomes null, and the level comes as the text 1 or 0.
          const input = {
            code: v('a_code'),
            parent: v('a_parent') || null,
            type: v('a_type') as AccountType,
            ar: v('a_ar'),
            en: v('a_en'),
            postable: v('a_post') === '1',
            cash: ticked('a_cash'),
            active: ticked('a_active'),
          };
          // The account is saved first, as an argument, so FORM_SAVED receives the finished
          // account, including a new one, and is not reached if saving fails.
          FORM_SAVED('account', saveAccount(input, idOf(button)));
        },
        L('تم حفظ الحساب', 'Account saved'),
      ),
  });
  ACT.add(null, {
    accedit(row) {
      const id = idOf(row);
      // Rows of contacts lead to the card of the contact: `ct:17` opens it with id 17. Other rows
      // open the account dialog.
      if (id.startsWith('ct:')) act('ctcard', { id: id.slice(3) });
      else accForm(id);
    },
  });
  ACT.add('gl.cancel', {
    accdelask(button) {
      const code = idOf(button);
      // Only asks; the code is passed on to accdel, which does the work after consent.
      ask(L(`تأكيد العملية على الحساب ${code}`, `Confirm action on account ${code}`), 'accdel', code, L('نعم', 'Yes'));
    },
    accdel(button) {
      const code = idOf(button);
      // Uses the same test as removeAccount, before anything changes, so the message fits what
      // happens to the account.
      const fixed = isFixed(code);
      finish(
        () => removeAccount(code),
        fixed ? L('تم إيقاف الحساب', 'Account deactivated') : L('تم حذف الحساب', 'Account deleted'),
      );
    },
  });
  ON.add({
    /** Another header: the type is its type, and a new account gets a code below it. */
    accparent(field, _argument, kind) {
      // Other kinds of event on the field are ignored, so the code is proposed anew only when
      // another header has been chosen.
      if (kind !== 'change') return;
      const header = acc(field.value);
      const type = document.getElementById('a_type') as HTMLSelectElement;
      const code = document.getElementById('a_code') as HTMLInputElement;
      // Without a header the type is free to choose again; below one it is taken over and locked,
      // matching what saveAccount writes.
      type.disabled = !!header;
      if (!header) return;
      type.value = header.type;
      // An existing account keeps its code when it moves to another header.
      if (code.readOnly) return;
      const last = lastCode(children(header.code).map((account) => account.code));
      // With 1201 and 1202 below the header, 1203 is proposed. If the header 12 has no children,
      // or the last code in text order is not a number, the proposal is 1201.
      put('a_code', last && isNumber(last) ? Number(last) + 1 : `${header.code}01`);
    },
  });
}
