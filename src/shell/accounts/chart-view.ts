/*
 * Draws the chart of accounts as an indented tree with balances, search and two filters. Accounts
 * are grouped by parent and walked from the roots down, and customers and suppliers are added
 * below their control account as rows of their own. The resulting flat list goes to the table,
 * whose cells look at whether a row has a contact to decide what to show. The filter buttons and
 * the code that collects the rows share the keys 'accounts' and 'acccat', which must stay the same
 * in both places.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { balMap, contactBals, signed } from '../../ledger/balances/balances.ts';
import { TYPES } from '../../ledger/chart.ts';
import { todayISO } from '../../ledger/dates.ts';
import { inCodeOrder } from '../../ledger/lookups.ts';
import type { Account, Contact } from '../../ledger/records.ts';
import { M, pill } from '../cells.ts';
import { ico } from '../icons.ts';
import type { ViewResult } from '../registries.ts';
import { fv, match, searchBox, segF } from '../tables/filters.ts';
import { tbl } from '../tables/tables.ts';
import { accDot, CATEGORIES, categoryOf, catLabel } from './account-categories.ts';

/** The chart of accounts. */

/** A row of the chart: an account, or a customer or supplier below its control account. */
interface Row {
  /** The account's code, or `ct:` and the contact's id. */
  id: string;
  /**
   * For a contact this is the control account, which supplies the type and the first part of the
   * code shown.
   */
  account: Account;
  /**
   * Steps below the root, which has 0. It follows the tree even where a header above is filtered
   * out.
   */
  depth: number;
  /**
   * Set only on rows of customers and suppliers; the cells test it before they use the account's
   * own values.
   */
  contact?: Contact;
}

/** The customers or suppliers of a control account. */
function contactsBelow({ role }: Account, withInactive: boolean): Contact[] {
  // Only the two control accounts have contacts below them; any other role, or none, gives an
  // empty list.
  const kind = role === 'ar' ? 'customer' : role === 'ap' ? 'supplier' : undefined;
  if (!kind) return [];
  // A contact counts as active unless the field is exactly false, so one without the field is
  // shown. The filter's new array is what gets sorted, not S.contacts.
  return S.contacts.filter((contact) => contact.kind === kind && (withInactive || contact.active !== false)).sort(inCodeOrder);
}

/** The rows that match search and filters, in tree order. */
function rowsOfChart(): Row[] {
  const all = fv('accounts', 'active') === 'all';
  const category = fv('acccat', 'all');
  // Accounts by the code of their parent, with root accounts under the empty string. Sorting a
  // copy before grouping puts every group in code order and leaves S.accounts as it is.
  const below = new Map<string, Account[]>();
  for (const account of [...S.accounts].sort(inCodeOrder)) {
    const siblings = below.get(account.parent ?? '');
    if (siblings) siblings.push(account);
    else below.set(account.parent ?? '', [account]);
  }
  const rows: Row[] = [];
  // Goes depth first, so a branch is complete before the next sibling begins. An account is
  // reached only through its parents, starting from the empty key.
  const walk = (parent: string, depth: number): void => {
    for (const account of below.get(parent) ?? []) {
      // Skips the whole branch: active accounts below an inactive one are hidden too, until the
      // filter shows all.
      if (!all && !account.active) continue;
      const found = match('accounts', account.code, account.ar, account.en);
      if (category === 'all' || categoryOf(account) === category) {
        if (found) rows.push({ id: account.code, account, depth });
        // A control account that matches the search brings all its contacts along. If it does not
        // match, a contact can still match by itself and then stands without the account's row
        // above it.
        for (const contact of contactsBelow(account, all))
          if (found || match('accounts', contact.code, contact.ar, contact.en))
            rows.push({ id: `ct:${contact.id}`, account, depth: depth + 1, contact });
      }
      // Outside the category test and independent of the search, so that a matching account is
      // found below a header that does not match.
      walk(account.code, depth + 1);
    }
  };
  walk('', 0);
  return rows;
}

const bold = (account: Account, content: Html | string): Html => (account.postable ? html`${content}` : html`<b>${content}</b>`);

/**
 * The markup begins with a space that sets the tag apart from the name. Extra classes follow
 * 'tag', so 'gold' gives 'tag gold', and without a title the attribute is left out.
 */
const tag = (text: string, classes = '', title = ''): Html =>
  html` <span class="tag${classes && ` ${classes}`}"${title && html` title="${title}"`}>${text}</span>`;

function nameCell({ account, contact }: Row): Html {
  // Returns early, since the system and cash tags below belong to the control account and would be
  // misleading on a contact.
  if (contact)
    return html`<span>${nm(contact)}</span>${tag(contact.kind === 'customer' ? L('عميل', 'customer') : L('مورد', 'supplier'))}`;
  const system = L('حساب نظام تستخدمه القيود الآلية', 'System account used by automated postings');
  return html`
    ${accDot(account.code)}
    ${bold(account, nm(account))}
    ${account.role && tag(L('نظام', 'system'), '', system)}
    ${account.cash && tag(L('نقدية', 'cash'), 'gold')}
  `;
}

const level = ({ account, contact }: Row): string =>
  contact ? L('حساب مساعد', 'Sub-ledger') : account.postable ? L('فرعي', 'Posting') : L('رئيسي', 'Header');

/** Gives the balance of each row as of today. */
function balancesOfRows(): (row: Row) => number {
  // One date for both maps, so that a control account and its contacts are compared as of the same
  // day. The maps are built once and the returned function only looks rows up; a contact without
  // an entry in its map has 0.
  const to = todayISO();
  const accounts = balMap({ to });
  const contacts = contactBals({ to });
  return ({ account, contact }) => (contact ? (contacts.get(contact.id) ?? 0) : signed(account.code, accounts.get(account.code)));
}

function chartTable(): Html {
  // Called once per table, outside the column, because calling it in the cell would add up the
  // balances again for each row.
  const balance = balancesOfRows();
  return tbl<Row>(
    [
      {
        h: L('رقم الحساب', 'Code'),
        // Each level indents by 16 pixels, so depth 2 starts at 32. A contact with code 7 below
        // account 1103 reads 1103-7.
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
        // Uses the same test for contacts as contactsBelow, so a contact without the field is
        // active in both.
        f: ({ account, contact }) => pill((contact ? contact.active !== false : account.active) ? 'active' : 'inactive'),
      },
    ],
    rowsOfChart(),
    { click: 'accedit', rowCls: ({ account, contact }) => (contact ? 'sub' : account.postable ? '' : 'hdr') },
  );
}

/**
 * Builds everything anew from the current state and filters on each call. A click on a row or on
 * the button for a new account is answered by the handlers in accounts-screen.ts.
 */
export function chartView(): ViewResult {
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
      ${chartTable()}
      <p class="hint">
        ${L(
          'يظهر العملاء والموردون تحت حساب المراقبة كحسابات مساعدة، ورصيد حساب المراقبة يساوي مجموع أرصدتهم. الحسابات الرئيسية تجمع فروعها ولا يُرحّل عليها مباشرة. الحساب الذي عليه حركات لا يُحذف بل يوقف.',
          'Customers and suppliers appear under their control account as sub-ledger accounts; the control account balance equals the total of their balances. Header accounts roll up their children and cannot be posted to directly. An account with transactions cannot be deleted, only deactivated.',
        )}
      </p>
    `,
  };
}
