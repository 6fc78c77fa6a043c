import { type Html, html } from '../kernel/html.ts';
import { setHtml } from '../kernel/morph.ts';
import { S } from '../kernel/state.ts';
import { type Named, nm } from '../kernel/texts.ts';
import { acc, accLabel, assetCat, contact, employee, item, project } from '../ledger/lookups.ts';
import type { Account } from '../ledger/records.ts';
import { tax } from '../ledger/taxes.ts';
import { cellName, type Option, opt } from './fields.ts';
import { choices, codeAndName, OPT } from './options.ts';

/**
 * Choice lists that are filled on first use. Forms with hundreds of lists over thousands of records stay fast:
 * until then only the chosen option is on the page.
 */
interface ChoiceList {
  all: () => Option[];
  /** How many records it is about, when there can be thousands. */
  count?: () => number;
  /** From how many on it is searched, where they are neither people, items nor projects. */
  shortest?: number;
  /** The label of a value, also of a record that is no longer offered. */
  label: (value: string) => string | undefined;
  /** For lists of accounts: which ones they offer. */
  accounts?: (account: Account) => boolean;
}

/** A list of the accounts that can be posted to, or of some of them. */
export const accountList = (accounts: (account: Account) => boolean): ChoiceList => ({
  all: () => OPT.accs(accounts),
  label: accLabel,
  accounts,
});

const coded = (record: Parameters<typeof codeAndName>[0] | undefined): string | undefined => record && codeAndName(record);
export const taxLabel = (code: string, rate = tax(code).rate): string => `${nm(tax(code))} (${rate}%)`;

export const CHOICES: Record<string, ChoiceList> = {
  items: { all: () => OPT.items(), count: () => S.items.length, label: (id) => coded(item(id)) },
  stockItems: { all: () => OPT.items(true), count: () => S.items.length, label: (id) => coded(item(id)) },
  taxes: { all: () => OPT.taxes(), label: taxLabel },
  buyTaxes: { all: () => OPT.taxes('buy'), label: taxLabel },
  accounts: accountList(() => true),
  revenueAccounts: accountList((account) => account.type === 'revenue'),
  expenseAccounts: accountList((account) => account.type === 'expense'),
  counterAccounts: accountList((account) => !account.cash),
  projects: { all: () => OPT.projects(), count: () => S.projects.length, label: (id) => coded(project(id)) },
  employees: { all: () => OPT.employees(), count: () => S.employees.length, label: (id) => coded(employee(id)) },
  contacts: { all: () => choices(S.contacts), count: () => S.contacts.length, label: (id) => coded(contact(id)) },
  assetCats: { all: () => OPT.cats(), label: (id) => coded(assetCat(id)) },
};

interface ChoiceField {
  id?: string;
  on?: string;
  /** An option that has another label in this list alone. */
  own?: readonly [value: string, label: string] | undefined;
}

/** A choice list over one of `CHOICES`; only the chosen option is drawn until it is used. */
export function lazySel({ id, on, own }: ChoiceField, list: string, value = '', placeholder?: string): Html {
  const named = own?.[0] === value ? own[1] : CHOICES[list]?.label(value);
  const label = value ? (named ?? value) : (placeholder ?? '');
  return html`
    <select
      class="in"${id && html` id="${id}"`}${on && html` data-on="${on}"`}
      data-list="${list}"${placeholder !== undefined && html` data-ph="${placeholder}"`}${own && html` data-own="${own[0]}" data-own-label="${own[1]}"`}${cellName()}
    >
      <option value="${value}" selected>${label}</option>
    </select>
  `;
}

/** Shorter lists stay plain lists. Names are searched early: in an open plain list, typing one finds nothing. */
export const SHORTEST = { accounts: 4, names: 8, others: 40 };

/** Whether the list offers accounts and nothing else. */
export function offersAccounts(list: HTMLSelectElement): boolean {
  const { list: name = '', plain } = list.dataset;
  if (plain !== undefined) return false;
  const source = CHOICES[name];
  if (source) return !!source.accounts;
  for (const { value } of list.options) if (value && !acc(value)) return false;
  return true;
}

/** The customer, supplier, item, employee or project of an option. */
export const namedBy = (value: string | number): Readonly<Named> | undefined => {
  const id = String(value);
  return contact(id) ?? item(id) ?? employee(id) ?? project(id);
};

/** Whether the list offers several customers, suppliers, items, employees or projects. */
const offersNames = ({ options }: HTMLSelectElement): boolean =>
  [...options].filter(({ value }) => namedBy(value)).length >= SHORTEST.names;

/** Whether the list offers many entries, or several names or accounts: then they are searched in a popup. */
export function isSearched(list: HTMLSelectElement): boolean {
  if (!S?.accounts || list.multiple) return false;
  const source = CHOICES[list.dataset['list'] ?? ''];
  if (source?.count) return source.count() >= (source.shortest ?? SHORTEST.names);
  if (source) {
    const { accounts } = source;
    let offered = 0;
    return (
      !!accounts &&
      S.accounts.some((account) => account.postable && account.active && accounts(account) && ++offered >= SHORTEST.accounts)
    );
  }
  const { length, 0: first } = list.options;
  const offered = first?.value ? length : length - 1;
  return offered >= SHORTEST.others || (offered >= SHORTEST.accounts && offersAccounts(list)) || offersNames(list);
}

/** Everything that a list offers, whether it is filled or not. */
export function offeredBy(list: HTMLSelectElement): Option[] {
  const { list: name = '', ph, own, ownLabel = '' } = list.dataset;
  const source = CHOICES[name];
  if (!source) return [...list.options].map(({ value, text }) => [value, text]);
  const { value } = list;
  const all = source.all().map((option): Option => (option[0] === own ? [own, ownLabel] : option));
  if (value && !all.some(([key]) => String(key) === value)) all.unshift([value, source.label(value) ?? value]);
  return ph === undefined ? all : [['', ph], ...all];
}

/** Draws all options of a list that shows only the chosen one. */
function fillChoices(list: HTMLSelectElement): void {
  if (list.dataset['filled']) return;
  setHtml(list, opt(offeredBy(list), list.value));
  list.dataset['filled'] = '1';
}

/** Fills lists when they get the focus or are pressed, and empties them again when they lose it. */
export function watchChoices(): void {
  const fill = ({ target }: Event): void => {
    if (target instanceof HTMLSelectElement && target.dataset['list'] && !isSearched(target)) fillChoices(target);
  };
  for (const sign of ['focusin', 'pointerdown', 'keydown']) document.addEventListener(sign, fill, true);
  document.addEventListener('focusout', ({ target }) => {
    const [chosen] = target instanceof HTMLSelectElement && target.dataset['filled'] ? target.selectedOptions : [];
    if (!chosen) return;
    const list = target as HTMLSelectElement;
    list.replaceChildren(chosen);
    delete list.dataset['filled'];
  });
}
