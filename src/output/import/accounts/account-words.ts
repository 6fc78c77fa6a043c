import type { Account, AccountType } from '../../../ledger/records.ts';
import { wordsOf } from '../file/import-columns.ts';
import { bNorm } from '../file/written-values.rules.ts';

/** What charts of accounts call things, also those of other programs. */

/** The words for each type in the charts of other programs. The first that fits counts: cost of sales is an expense. */
const TYPE_WORDS: readonly (readonly [AccountType, RegExp])[] = [
  ['expense', /مصروف|مصاريف|تكلف|تكاليف|expense|cost/],
  ['revenue', /ايراد|مبيعات|revenue|income|sales/],
  ['equity', /حقوق|راس ?ال?مال|equity|capital/],
  ['liability', /خصوم|التزام|مطلوبات|دائنون|دائنين|قروض|liabilit|payable|creditor|\bloans/],
  ['asset', /اصول|اصل|موجودات|مدينون|مدينين|asset|bank|cash|receivable|inventory|debtor/],
];

export const typesNamed = (text: string): AccountType[] =>
  TYPE_WORDS.filter(([, pattern]) => pattern.test(bNorm(text))).map(([type]) => type);

/** The words of a name, in one grammatical case: "ذمم الموردين" and "الموردون". */
export const plainName = (name: string): string => wordsOf(name).replace(/ين(?= |$)/g, 'ون');

/** The words of a name in one order: "Input VAT" is "VAT input". */
export const inOrder = (plain: string): string => plain.split(' ').sort().join(' ');

/** The names by which an account is recognised: the whole one, and what stands before and in its brackets. */
export const namesOf = ({ ar, en }: Readonly<Account>): string[] =>
  [ar, en].flatMap((name) => [name, ...name.split(/[()]/)].map(plainName)).filter(Boolean);

export const ACCUMULATED = /(?:مجمع|مخصص).*هلاك|\bacc[a-z]* (?:dep|amort)|provision for dep/;

/** Names differ in their additions: "Cash" and "Cash on hand". Vehicles and their depreciation stay two accounts. */
export const isSimilar = (names: readonly string[], name: string): boolean =>
  name.length > 2 &&
  names.some((own) => (own.includes(name) || name.includes(own)) && ACCUMULATED.test(own) === ACCUMULATED.test(name));

export const LONG_TERM = /ثابت|غير متداول|طويل|fixed|non.?current|long.?term/;
export const CASH = /(?:^| )(?:بنك|صندوق|خزينه|خزنه|نقد|نقديه|bank|cash)(?= |$)/;

const [CUSTOMER, SUPPLIER] = [/عملاء|عميل|زبائن|customer|client/, /مورد|supplier|vendor/];
/** What customers have paid, or suppliers have got, before there was an invoice. */
export const IN_ADVANCE = /مقدم|عربون|عرابين|تحت حساب|advance|deposit|prepa/;

/**
 * What other programs call the accounts that the system posts to by itself. Money that was paid in advance is part of what
 * customers and suppliers owe or are owed here, whatever its type there.
 */
export const CALLED: readonly (readonly [role: string, type: AccountType, names: readonly RegExp[]])[] = [
  ['ar', 'liability', [CUSTOMER, IN_ADVANCE]],
  ['ap', 'asset', [SUPPLIER, IN_ADVANCE]],
  ['ar', 'asset', [/\b(?:trade|accounts?|sundry) (?:receivable|debtor)s?\b|ذمم مدينه تجاريه|مدينون تجاريون/]],
  ['ap', 'liability', [/\b(?:trade|accounts?|sundry) (?:payable|creditor)s?\b|ذمم دائنه تجاريه|دائنون تجاريون/]],
  ['inventory', 'asset', [/^(?!.*(?:طريق|اعتماد|transit)).*(?:بضاعه|بضائع|مخزون|inventory|merchandise)/]],
  ['vat_in', 'asset', [/قيمه مضافه|ض ?ق ?م|\bvat\b/, /مشتريات|مدخلات|input|purchase|recoverable/]],
  ['vat_out', 'liability', [/قيمه مضافه|ض ?ق ?م|\bvat\b/, /مبيعات|مخرجات|output|sales/]],
  ['emp_adv', 'asset', [/سلف|advance|loan/, /موظف|عاملين|عاملون|staff|employee/]],
  ['retained', 'equity', [/ارباح (?:مرحله|محتجزه|مبقاه)|خسائر مرحله|retained|accumulated (?:profit|loss)/]],
  ['eosb', 'liability', [/نهايه خدمه|ترك خدمه|end of service|gratuity/]],
  ['cogs', 'expense', [/تكلفه (?:مبيعات|بضاعه|بضائع)|cost of (?:sales|goods)/]],
  ['gosi_pay', 'liability', [/تامينات اجتماعيه|social (?:insurance|security)/]],
];

/**
 * By type, the account beside which new ones are opened, and the one for those with certain words in their name or above it:
 * long-term debts, other income and costs of sales.
 */
export const BESIDE: Record<AccountType, readonly [role: string, words?: RegExp, other?: string]> = {
  asset: ['ar'],
  liability: ['ap', LONG_TERM, 'eosb'],
  equity: ['capital'],
  revenue: ['sales_rev', /ايراد[^ ]* (?:اخري|متنوعه)|(?:other|sundry|misc[a-z]*) (?:income|revenue)/, 'other_income'],
  expense: ['misc_exp', /تكلفه|cost of/, 'cogs'],
};
