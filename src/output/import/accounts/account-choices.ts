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
import { assetHeaders, type FileAccount } from './file-accounts.ts';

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
