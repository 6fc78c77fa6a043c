/*
 * Shows the chart of accounts and lets the user create, edit, deactivate or delete an account. The
 * handlers registered at the end open a dialog, and its buttons lead back to those handlers by
 * name. On saving, the dialog's fields are read into one input object, and saveAccount checks and
 * stores it. Nothing entered is held outside the dialog, so the ids of the fields must agree
 * between the form, the code that reads them and the handler of the parent field.
 */
import { type Html, html } from '../../kernel/html.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { TYPES } from '../../ledger/chart.ts';
import { acc, inCodeOrder } from '../../ledger/lookups.ts';
import type { Account, AccountType } from '../../ledger/records.ts';
import { ask, askPlace, closeButton, openModal } from '../dialog.ts';
import { chk, FORM_BUTTONS, FORM_FIELDS, FORM_SAVED, fld, follow, inp, sel, ticked, v } from '../fields.ts';
import { finish } from '../guard.ts';
import { codeAndName } from '../options.ts';
import { ACT, act, idOf, ON, VIEWS } from '../registries.ts';
import { type AccountInput, isFixed, nextChildCode, removeAccount, saveAccount } from './accounts.ts';
import { chartView } from './chart-view.ts';

/** The editor of accounts. */

/** The buttons of the editor. */
const accountButtons = (account: Account | undefined, fixed: boolean): Html => html`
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
  ${closeButton()}
`;

/** Opens the editor of an account, or of a new one below the given header. */
const accForm = operation('accForm', (code?: string, parentCode?: string): void => {
  // Without an account the form is for a new one, and this choice runs through title, fields and
  // buttons. An existing account shows its code read-only, as saveAccount never changes the code
  // of a stored account.
  const account = acc(code);
  // A header passed by the caller wins over the stored parent. An empty string means a root
  // account, for which the list shows its placeholder.
  const parent = parentCode || account?.parent || '';
  // A fixed account has its parent, type and level locked here, and its delete button reads
  // Deactivate, which is what removeAccount then does.
  const fixed = !!account && isFixed(account.code);
  // The account itself is left out, but headers further down its own branch are still offered;
  // saveAccount refuses those. The filter yields a new array, so sorting leaves S.accounts in its
  // stored order.
  const headers = S.accounts.filter((header) => !header.postable && header !== account).sort(inCodeOrder);
  const types = Object.entries(TYPES).map(([type, names]) => [type, nm(names)] as const);
  openModal({
    title: account ? L('تعديل حساب', 'Edit account') : L('حساب جديد', 'New account'),
    cls: 'mid',
    body: html`
      <div class="fgrid">
        ${fld(
          L('الحساب الرئيسي', 'Parent account'),
          sel(
            'a_parent',
            headers.map((header) => [header.code, codeAndName(header)]),
            parent,
            { on: 'accparent', ro: fixed, ph: L('— حساب جذري —', '— Root account —') },
          ),
        )}
        ${fld(
          L('رقم الحساب', 'Account code'),
          inp('a_code', account?.code ?? (parent && nextChildCode(parent)), { ltr: true, ro: !!account, follows: !account }),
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
    foot: accountButtons(account, fixed),
  });
});

/**
 * Reads the open dialog, so it must run while the fields are on the page. An empty parent becomes
 * null, and the level list's values 1 and 0 come back as text, hence the comparison with '1'. The
 * type counts only for a root account, since saveAccount prefers the type of the header.
 */
const enteredAccount = (): AccountInput => ({
  code: v('a_code'),
  parent: v('a_parent') || null,
  type: v('a_type') as AccountType,
  ar: v('a_ar'),
  en: v('a_en'),
  postable: v('a_post') === '1',
  cash: ticked('a_cash'),
  active: ticked('a_active'),
});

/**
 * Names must match their users: the data-a attributes of buttons here and in the chart view, the
 * row click of the chart table, and the parent field's `on`.
 */
export function install(): void {
  VIEWS.add({ accounts: chartView });
  ACT.add('gl.view', {
    accedit(row) {
      const id = idOf(row);
      // Rows of customers and suppliers carry a prefixed id: 'ct:7' opens the contact card with id
      // '7', while '1103' opens the account editor.
      if (id.startsWith('ct:')) act('ctcard', { id: id.slice(3) });
      else accForm(id);
    },
  });
  ACT.add('gl.create', {
    // Wrapped in a function of its own, because accForm would otherwise take the button for an
    // account code.
    accnew: () => accForm(),
    accchild: (button) => accForm(undefined, idOf(button)),
    // The button's id decides between edit and create: saveAccount looks it up and creates an
    // account when it finds none.
    accsave: (button) =>
      finish(() => FORM_SAVED('account', saveAccount(enteredAccount(), idOf(button))), L('تم حفظ الحساب', 'Account saved')),
  });
  ACT.add('gl.cancel', {
    // Changes nothing yet. It passes on the name of the next action, accdel, together with the
    // code that action needs.
    accdelask(button) {
      const code = idOf(button);
      ask(L(`تأكيد العملية على الحساب ${code}`, `Confirm action on account ${code}`), 'accdel', code, L('نعم', 'Yes'));
    },
    accdel(button) {
      const code = idOf(button);
      // Chosen by the same test that removeAccount applies, so the message agrees with what
      // happens to the account.
      const done = isFixed(code) ? L('تم إيقاف الحساب', 'Account deactivated') : L('تم حذف الحساب', 'Account deleted');
      finish(() => removeAccount(code), done);
    },
  });
  ON.add({
    /** Choosing a header sets the type and, for a new account, proposes a code. */
    accparent(field, _argument, kind) {
      // Other kinds of events on the field reach this handler too; only a completed choice counts.
      if (kind !== 'change') return;
      const header = acc(field.value);
      const type = document.getElementById('a_type') as HTMLSelectElement;
      // Below a header the type is not free, so the list is locked. Going back to a root account
      // unlocks it and keeps the type shown last.
      type.disabled = !!header;
      if (!header) return;
      // Choosing header 52, for example, turns the type to expense, just as saveAccount would on
      // saving.
      type.value = header.type;
      follow('a_code', nextChildCode(header.code));
    },
  });
}
