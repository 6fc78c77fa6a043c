import { append, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { joined } from '../../ledger/books.ts';
import { acc, accLabel, postableAccounts } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { accumulatedHeader, faNextCode } from '../../ledger/posting/asset-accounts.ts';
import type { Account, AccountType } from '../../ledger/records.ts';
import { CHOICES } from '../../shell/choices.ts';
import type { Option } from '../../shell/fields.ts';
import { type ImportColumn, wordsOf } from './import-columns.ts';
import type { ImportChoices, ImportedRow } from './import-kind.ts';
import type { FileRow } from './import-rows.ts';
import { bNorm, codeAndName } from './written-values.rules.ts';

/**
 * Tells which account of the chart each row of another program's chart or trial balance is. A row is recognised by its
 * name and type. All others are asked about once: the account keeps the answer, and later files use it.
 */

declare module '../../ledger/records.ts' {
  interface Account {
    /** Code and name of this account in the program that the company used before, as its files write them. */
    former?: string[];
  }
}

/** The words for each type in the charts of other programs. The first that fits counts: cost of sales is an expense. */
const TYPE_WORDS: readonly (readonly [AccountType, RegExp])[] = [
  ['expense', /مصروف|مصاريف|تكلف|تكاليف|expense|cost/],
  ['revenue', /ايراد|مبيعات|revenue|income|sales/],
  ['equity', /حقوق|راس ?ال?مال|equity|capital/],
  ['liability', /خصوم|التزام|مطلوبات|دائنون|دائنين|قروض|liabilit|payable|creditor|\bloans/],
  ['asset', /اصول|اصل|موجودات|مدينون|مدينين|asset|bank|cash|receivable|inventory|debtor/],
];

const typesNamed = (text: string): AccountType[] =>
  TYPE_WORDS.filter(([, pattern]) => pattern.test(bNorm(text))).map(([type]) => type);

export const typeIn = (row: FileRow): AccountType | undefined => typesNamed(row.text('type'))[0];

/** Code and name of a row. They often share a column: "1101 - Cash". Some programs have names only. */
function written(row: FileRow): { code: string; name: string } {
  const text = row.code('code');
  if (!/\d/.test(text) && !acc(text)) return { code: '', name: row.text('ar') || text };
  const { code, name } = codeAndName(text) ?? { code: text, name: '' };
  return { code, name: row.text('ar') || name };
}

/** How a row is remembered. */
const keyOf = (row: FileRow): string => {
  const { code, name } = written(row);
  return joined(code, wordsOf(name));
};

/** The words of a name, in one grammatical case: "ذمم الموردين" and "الموردون". */
const plainName = (name: string): string => wordsOf(name).replace(/ين(?= |$)/g, 'ون');

/** The words of a name in one order: "Input VAT" is "VAT input". */
const inOrder = (plain: string): string => plain.split(' ').sort().join(' ');

/** The names by which an account is recognised: the whole one, and what stands before and in its brackets. */
const namesOf = ({ ar, en }: Readonly<Account>): string[] =>
  [ar, en].flatMap((name) => [name, ...name.split(/[()]/)].map(plainName)).filter(Boolean);

/** Names differ in their additions: "Cash" and "Cash on hand". */
const isSimilar = (names: readonly string[], name: string): boolean =>
  name.length > 2 && names.some((own) => own.includes(name) || name.includes(own));

const ACCUMULATED = /مجمع.*هلاك|accum/;
const LONG_TERM = /ثابت|غير متداول|طويل|fixed|non.?current|long.?term/;
const CASH = /(?:^| )(?:بنك|صندوق|خزينه|خزنه|نقد|نقديه|bank|cash)(?= |$)/;

const [CUSTOMER, SUPPLIER] = [/عملاء|عميل|زبائن|customer|client/, /مورد|supplier|vendor/];
/** What customers have paid, or suppliers have got, before there was an invoice. */
export const IN_ADVANCE = /مقدم|عربون|عرابين|تحت حساب|advance|deposit|prepa/;

/**
 * What other programs call the accounts that the system posts to by itself. Money that was paid in advance is part of what
 * customers and suppliers owe or are owed here, whatever its type there.
 */
const CALLED: readonly (readonly [role: string, type: AccountType, names: readonly RegExp[]])[] = [
  ['ar', 'liability', [CUSTOMER, IN_ADVANCE]],
  ['ap', 'asset', [SUPPLIER, IN_ADVANCE]],
  ['inventory', 'asset', [/^(?!.*(?:طريق|اعتماد|transit)).*(?:بضاعه|بضائع|مخزون|inventory|merchandise)/]],
  ['vat_in', 'asset', [/قيمه مضافه|ض ?ق ?م|\bvat\b/, /مشتريات|مدخلات|input|purchase|recoverable/]],
  ['vat_out', 'liability', [/قيمه مضافه|ض ?ق ?م|\bvat\b/, /مبيعات|مخرجات|output|sales/]],
  ['emp_adv', 'asset', [/سلف|advance|loan/, /موظف|عاملين|عاملون|staff|employee/]],
  ['retained', 'equity', [/ارباح (?:مرحله|محتجزه|مبقاه)|خسائر مرحله|retained|accumulated (?:profit|loss)/]],
  ['eosb', 'liability', [/نهايه خدمه|ترك خدمه|end of service|gratuity/]],
  ['gosi_pay', 'liability', [/تامينات اجتماعيه|social (?:insurance|security)/]],
];

/**
 * By type, the account beside which new ones are opened, and the one for those with certain words in their name or above it:
 * long-term debts, and costs of sales.
 */
const BESIDE: Record<AccountType, readonly [role: string, words?: RegExp, other?: string]> = {
  asset: ['ar'],
  liability: ['ap', LONG_TERM, 'eosb'],
  equity: ['capital'],
  revenue: ['sales_rev'],
  expense: ['misc_exp', /تكلفه|cost of/, 'cogs'],
};

/**
 * Headers that a balance can be brought for: their accounts are opened with the register of fixed assets, and hold what the
 * file has in a single account.
 */
export function assetHeaders(): Set<string> {
  const codes = [...S.assetCats.flatMap(({ assetAcc, accAcc }) => [assetAcc, accAcc]), accumulatedHeader()];
  return new Set(codes.flatMap((code) => (code && acc(code)?.postable === false ? code : [])));
}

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

/** What a row of the file is in the chart here. */
export interface FileAccount {
  /** The account, or the header of a new one; empty until somebody has answered. */
  choice: string;
  /** What the preview proposes until somebody has answered. */
  proposal: string;
  /** Sums up the rows below it. */
  isHeader: boolean;
  /** Was recognised, or answered with an earlier file. */
  isKnown: boolean;
  /** Its code and name, for later files. */
  key: string;
  name: string;
}

/** The columns of a trial balance that hold the closing balances. */
export const BALANCE_COLUMNS: readonly ImportColumn[] = [
  { key: 'debit', ar: 'مدين', en: 'Debit', n: 'amount', closing: true },
  { key: 'credit', ar: 'دائن', en: 'Credit', n: 'amount', closing: true },
  { key: 'balance', ar: 'الرصيد', en: 'Balance', n: 'amount', closing: true, insteadOf: ['debit', 'credit'], extra: true },
];

/** The balance of a row, credits as negative. A single column may name the side of its amounts. */
export function balanceOf(row: FileRow): number {
  const [debit, credit] = [row.amount('debit') ?? 0, row.amount('credit') ?? 0];
  if (debit || credit) return r2(debit - credit);
  const [amount, text] = [row.amount('balance') ?? 0, row.text('balance')];
  if (/\bcr\b|دائن/i.test(text)) return -Math.abs(amount);
  return /\bdr\b|مدين/i.test(text) ? Math.abs(amount) : amount;
}

/** The nearest code above each code of the file: 11 above 1101, and 110000 above 110100 when the file pads its codes. */
function codesAbove(codes: readonly string[]): Map<string, string> {
  const known = new Set(codes);
  const isPadded =
    new Set(codes.map(({ length }) => length)).size === 1 && codes.some((code) => code.length > 3 && /^\d0+$/.test(code));
  const stems = new Map(codes.map((code) => [isPadded ? code.replace(/0+$/, '') : code, code]));
  const above = new Map<string, string>();
  for (const code of known) {
    const own = isPadded ? code.replace(/0+$/, '') : code;
    for (let length = own.length - 1; length > 0 && !above.has(code); length--) {
      const header = stems.get(own.slice(0, length));
      if (header) above.set(code, header);
    }
  }
  return above;
}

/**
 * The codes of headers. A header has no balance, or that of the accounts below it: in a plain list of accounts, 1000 may be
 * the petty cash and 1010 a bank. Such an account is taken out of what lies above others.
 */
function headersIn(byCode: ReadonlyMap<string, FileRow>, above: Map<string, string>): Set<string> {
  const below = new Map<string, string[]>();
  for (const [code, header] of above) below.set(header, [...(below.get(header) ?? []), code]);
  const totals = new Map<string, number>();
  const headers = new Set(below.keys());
  function totalOf(code: string): number {
    const known = totals.get(code);
    if (known !== undefined) return known;
    const row = byCode.get(code);
    const own = row ? balanceOf(row) : 0;
    totals.set(code, own);
    const accounts = sum(below.get(code) ?? [], totalOf);
    const isHeader = headers.has(code) && (!own || r2(own) === r2(accounts));
    if (!isHeader) headers.delete(code);
    const total = isHeader ? accounts : r2(own + accounts);
    totals.set(code, total);
    return total;
  }
  for (const code of below.keys()) totalOf(code);
  for (const account of below.keys()) {
    if (headers.has(account)) continue;
    const header = above.get(account);
    for (const [code, nearest] of above)
      if (nearest === account) {
        if (header && header !== code) above.set(code, header);
        else above.delete(code);
      }
  }
  return headers;
}

interface FileChart {
  /** Whether the codes of the file are those of the chart here, as in the template. */
  isOwn: boolean;
  find(row: FileRow): FileAccount;
}

/** Reads the rows of a chart or trial balance. */
export function fileChart(
  rows: readonly FileRow[],
  { choices, confirmed }: Pick<ImportChoices, 'choices' | 'confirmed'>,
): FileChart {
  const byCode = new Map(rows.map((row) => [written(row).code, row]));
  byCode.delete('');
  const above = codesAbove([...byCode.keys()]);
  for (const [code, row] of byCode) if (row.text('parent')) above.set(code, row.text('parent'));
  const headers = headersIn(byCode, above);
  const groups = assetHeaders();
  const isOffered = (account: Readonly<Account> | undefined): account is Readonly<Account> =>
    !!account?.active && (account.postable || groups.has(account.code));

  const names = new Map(S.accounts.map((account) => [account, namesOf(account)]));
  const isCalled = (account: Readonly<Account>, name: string): boolean => isSimilar(names.get(account) ?? [], name);
  const named = new Map<string, Readonly<Account>[]>();
  for (const account of S.accounts.filter(isOffered))
    for (const name of new Set(names.get(account)?.map(inOrder))) named.set(name, [...(named.get(name) ?? []), account]);
  const parties = S.accounts.filter(({ role }) => role === 'ar' || role === 'ap');
  const answers = new Map(S.accounts.flatMap((account) => (account.former ?? []).map((key) => [key, account] as const)));

  /** The rows above one, from the top. */
  function lineage(row: FileRow): FileRow[] {
    const line: FileRow[] = [];
    for (let at = byCode.get(above.get(written(row).code) ?? ''); at && !line.includes(at); ) {
      line.unshift(at);
      at = byCode.get(above.get(written(at).code) ?? '');
    }
    return line;
  }

  /** The type that the row or a row above it names, or that of its parent here. "Liabilities and equity" names none. */
  function typeOf(row: FileRow): AccountType | undefined {
    const [named] = lineage(row).flatMap((header) => {
      const [type, other] = typesNamed(written(header).name);
      return typeIn(header) ?? (other && type !== 'expense' ? [] : (type ?? []));
    });
    return typeIn(row) ?? named ?? acc(row.text('parent'))?.type;
  }

  function recognised(row: FileRow): Readonly<Account> | undefined {
    const { code, name } = written(row);
    const answer = answers.get(keyOf(row));
    if (isOffered(answer)) return answer;
    const same = acc(code);
    // A file with codes alone speaks of the chart here.
    if (!name) return isOffered(same) ? same : undefined;
    const [type, plain] = [typeOf(row), plainName(name)];
    const fits = (account: Readonly<Account>): boolean => !type || account.type === type;
    if (isOffered(same) && fits(same) && isCalled(same, plain)) return same;
    const [found, another] = (named.get(inOrder(plain)) ?? []).filter(fits);
    return another ? undefined : found;
  }

  const leaves = rows.filter((row) => !headers.has(written(row).code));
  const known = new Map(leaves.map((row) => [row, recognised(row)]));
  const groupOf = (row: FileRow): string => {
    const { code } = written(row);
    const header = above.get(code) ?? '';
    // "Revenue" is no group: returns stand beside the sales, not beside other income.
    return header.replace(/0+$/, '').length > 1 ? header : code.slice(0, 2);
  };
  /** Where the recognised accounts of a group stand here, and their types by the first character of their codes. */
  const places = new Map<string, string>();
  const types = new Map<string, Set<AccountType>>();
  for (const [row, account] of known) {
    if (!account) continue;
    const first = written(row).code.slice(0, 1);
    types.set(first, (types.get(first) ?? new Set()).add(account.type));
    const { parent } = account;
    if (parent && groupOf(row) && !groups.has(parent) && !places.has(groupOf(row))) places.set(groupOf(row), parent);
  }

  /** The header below which an account that the chart lacks would be opened. */
  function headerFor(row: FileRow): string {
    const place = places.get(groupOf(row));
    const [usual, other] = types.get(written(row).code.slice(0, 1)) ?? [];
    const type = typeOf(row) ?? (other ? undefined : usual);
    if (place && (!type || acc(place)?.type === type)) return place;
    if (!type) return '';
    const words = [row, ...lineage(row)].map((at) => plainName(`${written(at).name} ${at.text('type')}`)).join(' ');
    if (type === 'asset' && LONG_TERM.test(words)) return acc(S.assetCats[0]?.assetAcc)?.parent ?? '';
    const [role, special, specialRole] = BESIDE[type];
    const beside = special?.test(words) ? specialRole : role;
    return S.accounts.find((account) => account.role === beside)?.parent ?? '';
  }

  function similarTo(row: FileRow): Readonly<Account> | undefined {
    const [plain, type] = [plainName(written(row).name), typeOf(row)];
    const [similar, another] = S.accounts.filter(
      (account) => isOffered(account) && (!type || account.type === type) && plain.length > 3 && isCalled(account, plain),
    );
    return another ? undefined : similar;
  }

  /** For each account, the only row that it is proposed for. Otherwise, two bank accounts would become one. */
  const closest = new Map<Readonly<Account> | undefined, FileRow>();
  for (const [row, account] of known) if (account) closest.set(account, row);
  for (const [row, account] of known) {
    const similar = account ? undefined : similarTo(row);
    if (similar && !closest.has(similar)) closest.set(similar, row);
  }

  function propose(row: FileRow): string {
    const { name } = written(row);
    const [plain, type] = [plainName(name), typeOf(row)];
    // Some programs have an account for each customer, below one that is called so.
    const above = lineage(row).map((header) => plainName(written(header).name));
    const party = parties.find((account) => above.some((header) => !/ و/.test(header) && isCalled(account, header)));
    if (party) return party.code;
    const accumulated = ACCUMULATED.test(plain) && accumulatedHeader();
    if (accumulated) return accumulated;
    const called = CALLED.find(([, own, names]) => (!type || type === own) && names.every((words) => words.test(plain)));
    const used = called && S.accounts.find((account) => account.role === called[0] && isOffered(account));
    if (used) return used.code;
    const similar = similarTo(row);
    if (similar && closest.get(similar) === row) return similar.code;
    const header = headerFor(row);
    const isCash =
      acc(header)?.type === 'asset' && [plain, plainName(row.text('type')), ...above].some((text) => CASH.test(text));
    return header && `+${header}${isCash ? '$' : ''}`;
  }

  /** What somebody has answered for the row, or for a whole group above it. */
  function answered(row: FileRow): string | undefined {
    const own = choices[row.i] ?? known.get(row)?.code;
    if (own) return own;
    const group = lineage(row).findLast((header) => choices[header.i]);
    return group && choices[group.i];
  }

  const means = (row: FileRow): boolean | undefined => {
    const [{ code, name }, same] = [written(row), acc(written(row).code)];
    const elsewhere = known.get(row);
    if (elsewhere && elsewhere.code !== code) return false;
    return same && name ? isCalled(same, plainName(name)) : undefined;
  };
  const agreeing = rows.map(means);
  const isOwn =
    !agreeing.includes(false) && (agreeing.includes(true) || rows.some((row) => row.has('type') || row.has('parent')));

  return {
    isOwn,
    find(row) {
      const isHeader = headers.has(written(row).code);
      const proposal = isHeader ? '' : propose(row);
      const choice = (isHeader ? choices[row.i] : answered(row)) ?? (confirmed ? proposal : '');
      const isKnown = !choices[row.i] && !!known.get(row);
      return { choice, proposal, isHeader, isKnown, key: keyOf(row), name: written(row).name };
    },
  };
}

/** The account with this name, here or in a file that was imported before. */
export function accountCalled(name: string, type: AccountType): Readonly<Account> | undefined {
  const [plain, key] = [plainName(name), joined('', wordsOf(name))];
  const isCalled = (account: Readonly<Account>): boolean =>
    namesOf(account).includes(plain) || !!account.former?.some((former) => former.endsWith(key));
  // A header only carries something when it is that of a category of assets.
  const isUsable = ({ code, postable }: Readonly<Account>): boolean =>
    postable || S.assetCats.some(({ assetAcc }) => assetAcc === code);
  return S.accounts.find(
    (account) =>
      account.active && account.type === type && !account.role && !account.fa && isUsable(account) && isCalled(account),
  );
}

/** The account of fixed assets for a category: "Vehicles" may be "Vehicles and transport" in the chart. */
export function assetAccountCalled(category: string): Readonly<Account> | undefined {
  const [name, header] = [plainName(category), acc(S.assetCats[0]?.assetAcc)?.parent];
  const [similar, another] = S.accounts.filter(
    (account) => account.parent === header && account.postable && account.active && isSimilar(namesOf(account), name),
  );
  return accountCalled(category, 'asset') ?? (another ? undefined : similar);
}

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
