import { append, keep } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { L } from '../../../kernel/texts.ts';
import { audit } from '../../../ledger/audit.ts';
import { acc, accLabel, role } from '../../../ledger/lookups.ts';
import { faNextCode } from '../../../ledger/posting/asset-accounts.ts';
import type { Account } from '../../../ledger/records.ts';
import { CHOICES, SHORTEST } from '../../../shell/choices.ts';
import type { Option } from '../../../shell/fields.ts';
import type { ImportedRow } from '../kinds/import-kind.ts';
import { type FileAccount, headerFor } from './file-accounts.ts';
import { assetHeaders, offeredAccounts } from './recognised-accounts.ts';

/** The question which account a row of a file is, and what becomes of the answer. */

/** The choice of a new account below a header; behind it a mark for cash and bank accounts. */
const NEW = /^\+([^$]+)(\$?)$/;

const choiceLabel = (choice: string): string => {
  const [, header = '', cash] = NEW.exec(choice) ?? [];
  if (!header) return accLabel(choice);
  const what = cash ? L('صندوق أو بنك جديد', 'New cash or bank account') : L('حساب جديد', 'New account');
  return `${what} · ${L('تحت', 'below')} ${accLabel(header)}`;
};

/** What a row of the file can be: a new account, or one of the chart. */
function accountChoices(): Option[] {
  const [offered, groups] = [offeredAccounts(), assetHeaders()];
  const headers = new Set(offered.flatMap(({ parent }) => (parent && !groups.has(parent) ? `+${parent}` : [])));
  const choices = [`+${headerFor('asset')}$`, ...[...headers].sort(), ...offered.map(({ code }) => code).sort()];
  return choices.map((choice) => [choice, choiceLabel(choice)]);
}

/**
 * What an account can be in the words of an owner. Several accounts of customers are one here, which lists of open invoices
 * divide, and so are those of suppliers and goods. All others become a new account below their header.
 */
export function everydayKinds(): Option[] {
  const shared: Option[] = [
    [role('ar'), L('ما على العملاء للشركة', 'What customers owe')],
    [role('ap'), L('ما على الشركة للموردين', 'What the company owes suppliers')],
    [role('inventory'), L('بضاعة في المخزن', 'Goods in stock')],
  ];
  const kinds: Option[] = [
    [`${headerFor('asset')}$`, L('بنك أو صندوق', 'A bank account or cash box')],
    [headerFor('fixed'), L('شيء تستعمله الشركة سنوات', 'Something the company uses for years')],
    [
      headerFor('asset'),
      L('مال أو بضاعة أخرى للشركة، أو مبلغ آخر لها عند غيرها', 'Other money or goods it has, or others owe it'),
    ],
    [headerFor('liability'), L('دين آخر على الشركة', 'Other money it owes')],
    [headerFor('equity'), L('مال الملاك أو مسحوباتهم', "The owners' money, or what they took out")],
    [headerFor('revenue'), L('إيراد أو خصم منه', 'Income, or a deduction from it')],
    [headerFor('expense'), L('مصروف', 'An expense')],
  ];
  return [...shared, ...kinds.flatMap(([header, text]): Option[] => (header ? [[`+${header}`, text]] : []))];
}

CHOICES['fileAccounts'] = {
  all: accountChoices,
  count: () => S.accounts.length,
  shortest: SHORTEST.others,
  label: choiceLabel,
};

/** The question that the preview asks about a row. */
export const accountChoice = (
  { choice, proposal, isUnclear, isHeader }: FileAccount,
  isOpen = !choice && !isHeader,
): ImportedRow['choice'] => ({
  list: 'fileAccounts',
  value: choice,
  ...(proposal && { proposal }),
  ...(isUnclear && { isUnclear }),
  ...(isHeader && { hint: L('أو كل حساباته حساب واحد هنا', 'Or all its accounts are one account here') }),
  isOpen,
});

/** The account that a row has been found or chosen to be; opens it when it is a new one. Later files find it as well. */
export function takeAccount({ choice, key, name, isKnown }: FileAccount, en = ''): string {
  const [, parent = '', cash] = NEW.exec(choice) ?? [];
  if (isKnown && !parent) return choice;

  const code = parent ? faNextCode(S, parent) : choice;
  if (parent) {
    const { type } = acc(parent) as Account;
    const names = { ar: name, en: en || name };
    append(S.accounts, { code, parent, type, ...names, postable: true, active: true, role: null, ...(cash && { cash: true }) });
    audit('create', 'account', code);
  }
  for (const account of S.accounts) {
    const others = (account.former ?? []).filter((other) => other !== key);
    const former = account.code === code ? [...others, key] : others;
    if (former.length !== (account.former ?? []).length) keep(account).former = former;
  }
  return code;
}
