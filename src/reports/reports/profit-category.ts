/*
 * Decides which IFRS 18 category an income or expense account belongs to, and lets the user choose
 * one in the account form. cat18 looks for a stored choice first and falls back to the role and
 * then the name. install hooks the field into the account form and its saving; an account without
 * a choice stays automatic.
 */
import { keep } from '../../kernel/atomic.ts';
import type { Html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { acc } from '../../ledger/lookups.ts';
import type { Account } from '../../ledger/records.ts';
import { lineage } from '../../shell/accounts/account-categories.ts';
import { FORM_FIELDS, FORM_SAVED, fld, sel, v } from '../../shell/fields.ts';
import type { Ifrs18Category } from './profit-category.rules.ts';

const C18: Record<Ifrs18Category, readonly [ar: string, en: string]> = {
  op: ['تشغيلية', 'Operating'],
  inv: ['استثمارية', 'Investing'],
  fin: ['تمويلية', 'Financing'],
  tax: ['الزكاة وضريبة الدخل', 'Zakat and income tax'],
  disc: ['عمليات متوقفة', 'Discontinued operations'],
};

/** Words in an account's name that decide its automatic category. */
const C18_RE = {
  tax: /ضريبة الدخل|ضرائب الدخل|الزكاة|زكاة|income tax|zakat/i,
  fin: /فوائد|فائدة|تمويل|مرابح|عمولات قروض|interest|finance cost|financing|borrowing/i,
  inv: /فوائد|فائدة|عوائد|ودائع|توزيعات|استثمار|حصة في أرباح|interest|dividend|investment|deposit|associate/i,
  bankCharge: /رسوم بنك|bank charge/i,
};

/** The text that the name patterns search. */
export const nameText = (account: Account): string => `${account.ar} ${account.en}`;

/** The category of an account: the nearest choice at or above it, otherwise by role and name. */
export function cat18(accountOrCode: Account | string | undefined): Ifrs18Category {
  // Takes a code as well as an account. An unknown code or a missing account counts as operating.
  const account = typeof accountOrCode === 'string' ? acc(accountOrCode) : accountOrCode;
  if (!account) return 'op';
  // The search takes the first choice it meets, so an account's own choice wins over that of its
  // header.
  const chosen = lineage(account).find((above) => above.cat18)?.cat18;
  if (chosen) return chosen;
  // A role settles the matter before the name is read: 'Interest' with the role misc_exp stays
  // operating.
  if (account.role) return account.role === 'zakat' || account.role === 'itax_exp' ? 'tax' : 'op';
  const name = nameText(account);
  // Tax is tested first. 'Bank charges on financing' matches the financing words too, but the bank
  // charge pattern keeps it operating.
  if (account.type === 'expense') {
    if (C18_RE.tax.test(name)) return 'tax';
    if (C18_RE.fin.test(name) && !C18_RE.bankCharge.test(name)) return 'fin';
  }
  // The same word can lead elsewhere by type: 'interest' is investing for revenue and financing
  // for an expense.
  return account.type === 'revenue' && C18_RE.inv.test(name) ? 'inv' : 'op';
}

const FIELD = 'a_c18';

function field(account: Account | undefined): Html | undefined {
  // The field is left out for balance sheet accounts. A new account has no type yet, so it gets
  // the field.
  if (account && account.type !== 'revenue' && account.type !== 'expense') return undefined;
  // The choice is cleared on a copy, so the hint names what 'Automatic' would give, including a
  // choice inherited from a header, without touching the record.
  const found = account && L(...C18[cat18({ ...account, cat18: undefined })]);
  return fld(
    L('التصنيف في قائمة الربح أو الخسارة (IFRS 18)', 'Profit or loss category (IFRS 18)'),
    sel(
      FIELD,
      Object.entries(C18).map(([key, names]) => [key, L(...names)]),
      account?.cat18,
      { ph: L('تلقائي', 'Automatic') + (found ? `: ${found}` : '') },
    ),
  );
}

/** Stores the category chosen in the account form. */
function save(account: Account): void {
  // A form without the field says nothing about the category, so a stored choice must survive.
  if (!document.getElementById(FIELD)) return;
  const chosen = v(FIELD) as Ifrs18Category | '';
  // Choosing 'Automatic' removes the property, because cat18 treats its absence as no choice.
  if (chosen) keep(account).cat18 = chosen;
  else delete keep(account).cat18;
}

export function install(): void {
  FORM_FIELDS.add('profit category', (form, record) => (form === 'account' ? field(record as Account | undefined) : undefined));
  FORM_SAVED.add('profit category', (form, record) => {
    if (form === 'account') save(record as Account);
  });
}
