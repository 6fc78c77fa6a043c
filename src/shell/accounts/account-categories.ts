import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { acc } from '../../ledger/lookups.ts';
import type { Account, AccountType } from '../../ledger/records.ts';

/** The six categories by which accounts are coloured and filtered, in the order of legends and filters. */
const ACAT = {
  cur: ['أصول متداولة', 'Current assets'],
  fix: ['أصول ثابتة', 'Fixed assets'],
  lia: ['التزامات', 'Liabilities'],
  eq: ['حقوق ملكية', 'Equity'],
  rev: ['إيرادات', 'Revenue'],
  exp: ['مصروفات', 'Expenses'],
} as const;

export type AccountCategory = keyof typeof ACAT;

export const CATEGORIES = Object.keys(ACAT) as AccountCategory[];

export const catLabel = (category: AccountCategory): string => L(...(ACAT[category] as [string, string]));

const BY_TYPE = { liability: 'lia', equity: 'eq', revenue: 'rev', expense: 'exp' } as const;

/** The colour of a type of accounts. */
export const typeColor = (type: AccountType = 'asset'): string => `var(--k-${type === 'asset' ? 'cur' : BY_TYPE[type]})`;

/** The account and all headers above it, starting with the account. */
export function lineage(account: Account | undefined): Account[] {
  const line: Account[] = [];
  for (let at = account; at && !line.includes(at); at = acc(at.parent)) line.push(at);
  return line;
}

/** Fixed assets are account 12 and everything below it. */
const isFixed = (account: Account): boolean =>
  account.code.startsWith('12') ||
  lineage(account).some((account) => account.code === '12' || (!account.parent && account.code.startsWith('12')));

export const categoryOf = (account: Account): AccountCategory =>
  account.type !== 'asset' ? BY_TYPE[account.type] : isFixed(account) ? 'fix' : 'cur';

export function accCat(code: string): AccountCategory {
  const account = acc(code);
  return account ? categoryOf(account) : 'cur';
}

/** The coloured dot of a category, given by its key or by an account's code. */
export const accDot = (code: string): Html =>
  html`<i class="dot" style="--k:var(--k-${Object.hasOwn(ACAT, code) ? code : accCat(code)})"></i>`;
