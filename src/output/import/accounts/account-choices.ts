import { append, keep } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { L } from '../../../kernel/texts.ts';
import { audit } from '../../../ledger/audit.ts';
import { acc, accLabel, postableAccounts } from '../../../ledger/lookups.ts';
import { faNextCode } from '../../../ledger/posting/asset-accounts.ts';
import type { Account } from '../../../ledger/records.ts';
import { CHOICES } from '../../../shell/choices.ts';
import type { Option } from '../../../shell/fields.ts';
import type { ImportedRow } from '../kinds/import-kind.ts';
import type { FileAccount } from './file-accounts.ts';
import { assetHeaders } from './recognised-accounts.ts';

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
  const groups = assetHeaders();
  const headers = new Set(postableAccounts().flatMap(({ parent }) => (parent && !groups.has(parent) ? parent : [])));
  const cash = S.accounts.find(({ role }) => role === 'bank')?.parent;
  const added = [cash && `+${cash}$`, ...[...headers].sort().map((code) => `+${code}`)];
  const codes = [...postableAccounts().map(({ code }) => code), ...groups].sort();
  return [...added, ...codes].flatMap((choice): Option[] => (choice ? [[choice, choiceLabel(choice)]] : []));
}

/** What an account can be in the words of an owner, each as a new account below its header. */
export function everydayKinds(): Option[] {
  const beside = (role: string): string => S.accounts.find((account) => account.role === role)?.parent ?? '';
  const current = beside('bank');
  const kinds: Option[] = [
    [current && `${current}$`, L('بنك أو صندوق', 'A bank account or cash box')],
    [acc(S.assetCats[0]?.assetAcc)?.parent ?? '', L('شيء تستعمله الشركة سنوات', 'Something the company uses for years')],
    [current, L('مال أو بضاعة للشركة، أو مبلغ لها عند غيرها', 'Money or goods it has, or others owe it')],
    [beside('ap'), L('دين على الشركة', 'Money it owes')],
    [beside('capital'), L('مال الملاك أو مسحوباتهم', "The owners' money, or what they took out")],
    [beside('sales_rev'), L('إيراد أو خصم منه', 'Income, or a deduction from it')],
    [beside('misc_exp'), L('مصروف', 'An expense')],
  ];
  return kinds.flatMap(([header, text]): Option[] => (header ? [[`+${header}`, text]] : []));
}

CHOICES['fileAccounts'] = { all: accountChoices, count: () => S.accounts.length, label: choiceLabel };

/** The question that the preview asks about a row. */
export const accountChoice = (
  { choice, proposal, isHeader }: FileAccount,
  isOpen = !choice && !isHeader,
): ImportedRow['choice'] => ({
  list: 'fileAccounts',
  value: choice,
  ...(proposal && { proposal }),
  ...(isHeader && { hint: L('أو كل حساباته حساب واحد هنا', 'Or all its accounts are one account here') }),
  isOpen,
});

/** The account that a row has been found or chosen to be; opens it when it is a new one. Later files find it as well. */
export function takeAccount({ choice, key, name, isKnown }: FileAccount, en = ''): string {
  const [, header = '', cash] = NEW.exec(choice) ?? [];
  if (isKnown && !header) return choice;

  for (const account of S.accounts)
    if (account.former?.includes(key) && account.code !== choice)
      keep(account).former = account.former.filter((other) => other !== key);
  if (!header) {
    const account = acc(choice);
    if (account && !account.former?.includes(key)) keep(account).former = [...(account.former ?? []), key];
    return choice;
  }
  const code = faNextCode(S, header);
  const { type } = acc(header) as Account;
  append(S.accounts, {
    code,
    parent: header,
    type,
    ar: name,
    en: en || name,
    postable: true,
    active: true,
    role: null,
    former: [key],
    ...(cash && { cash: true }),
  });
  audit('create', 'account', code);
  return code;
}
