import type { Account, AccountType } from '../../../ledger/records.ts';
import { wordsOf } from '../file/import-columns.ts';
import { bNorm } from '../file/written-values.rules.ts';

/** What charts of accounts call things, also those of other programs. */

/** The words for each type in the charts of other programs. The first that fits counts: cost of sales is an expense. */
const TYPE_WORDS: readonly (readonly [AccountType, RegExp])[] = [
  ['expense', /مصروف|مصاريف|كلف|تكاليف|expense|cost/],
  ['revenue', /ايراد|مبيعات|revenue|income|sales/],
  ['equity', /حقوق|راس ?ال?مال|equity|capital/],
  ['liability', /خصوم|التزام|مطلوبات|دائنون|دائنين|قروض|liabilit|payable|creditor|\bloans/],
  ['asset', /اصول|اصل|موجودات|مدينون|مدينين|asset|bank|cash|receivable|inventory|debtor/],
];

export const typesNamed = (text: string): AccountType[] =>
  TYPE_WORDS.filter(([, pattern]) => pattern.test(bNorm(text))).map(([type]) => type);

/** What an account can be: its type, and whether a company uses it for years. */
export type Sort = AccountType | 'fixed';

export const ACCUMULATED =
  /(?:مجمع|مخصص).*هلاك|هلاك.* متراكم|\bacc[a-z]* (?:dep|amort)|(?:provision|reserve) for dep|\bdep[a-z]* reserve/;

/** Words that decide what an account is wherever they stand: salaries payable are owed. */
const DECIDING: readonly (readonly [Sort, RegExp])[] = [
  ['fixed', ACCUMULATED],
  ['asset', /مدفوع\S* مقدما|(?:ايجار|تام[يو]ن|مصروف\S*) مقدم|لدي غير|مسترد|شيكات تحت|اوراق قبض|ذمم مدينه/],
  ['asset', /prepa|paid in advance|refundable|receivable|recoverable|(?:loans?|advances?) to\b|due from/],
  ['revenue', /فوائد دائنه|ارباح بيع|مكتسب|income|\bgain\b(?!.*\bloss)|\bearned/],
  ['liability', /مستحق|مقدم|مؤجل|دائن|اوراق دفع/],
  ['liability', /payable|accrued|unearned|deferred|overdraft|provision|due to|credit card|(?:advances?|deposits?) from/],
];

/** What single accounts are called. Where they stand in the file tells the rest. */
const NAMED: readonly (readonly [Sort, RegExp])[] = [
  ['fixed', /^(?:اثاث|معدات|اجهزه|الات|ماكينات|سيار(?:ه|ات)|مركبات|شاحن(?:ه|ات)|مباني|اراضي|عقارات|ديكورات|حاسب)$/],
  ['fixed', /^(?:van|car|truck|vehicle|furniture|fixture|equipment|machine|machinery|computer|building|land|improvement)s?$/],
  ['revenue', /ايراد|(?:^| )دخل|revenue/],
  ['liability', /قرض|قروض|مخصص|\bloans?\b/],
  ['expense', /مصروف|مصاريف|تكاليف|رواتب|مرتبات|(?:^| )اجور|ايجار|كهرباء|هاتف|وقود|صيانه|(?:^| )تام[يو]ن(?: |$)|دعايه|اعلان/],
  ['expense', /عجز|عمول|رسوم|اهلاك|سفر|ضيافه|قرطاسيه|نظافه|غرامات|فوائد|معدومه|خسائر بيع|فروق عمله|شحن|جمارك|مشتريات/],
  ['expense', /expense|\bcosts\b|salar|wages|\brent|electric|fuel|repair|maintenance|insurance|advertis|marketing|commission/],
  ['expense', /charges|\bfees|depreciation|travel|telephone|stationery|cleaning|interest|shortage|customs|bad debt|purchase/],
  ['revenue', /مبيعات|\bsales\b/],
  ['equity', /راس ?(?:ال)?مال|مسحوبات|احتياطي|ارباح|جاري (?:شريك|شركاء)|capital|drawings|reserve|partners? current|\bprofit/],
  ['asset', /(?:^| )(?:بنك|صندوق|خزينه|نقديه|وديعه|عهده?)(?= |$)|\b(?:bank|cash|savings|deposits?|stock)\b/],
];

/** Accounts whose balance is usually on the other side than that of their type: what reduces sales, purchases or capital. */
export const REDUCING = /مردودات|مرتجع|خصم|مسحوبات|خسائر مرحله|returns?\b|discount|drawings|dividends|accumulated loss/;

/** The sort that the name of an account tells. */
export function sortCalled(name: string): Sort | undefined {
  const [plain, [main = '']] = [plainName(name), name.split(/ [-–] |[(:&]/)];
  const thing = plainName(main).replace(/^cost of | (?:at|and|of|for|from|to|on|in|with)\b.*| cost$/g, '');
  // Arabic names begin with the thing, and English ones end with it: petrol for cars is no car.
  const word = thing.split(' ').at(/[a-z]/.test(thing) ? -1 : 0) ?? '';
  const [, called] = CALLED.find(([, , words]) => words.every((pattern) => pattern.test(plain))) ?? [];
  const find = (list: typeof NAMED, text: string): Sort | undefined => list.find(([, words]) => words.test(text))?.[0];
  return called ?? find(DECIDING, plain) ?? find(NAMED, word) ?? find(NAMED, thing);
}

/**
 * The words of a name, in one grammatical case and spelling: "ذمم الموردين" and "الموردون", "كلفة" and "تكلفة". Depreciation
 * has three names.
 */
export const plainName = (name: string): string =>
  wordsOf(name)
    .replace(/ين(?= |$)/g, 'ون')
    .replace(/(^| )كلفه/g, '$1تكلفه')
    .replace(/استهلاك|اهتلاك/g, 'اهلاك');

/** The words of a name in one order: "Input VAT" is "VAT input". */
export const inOrder = (plain: string): string => plain.split(' ').sort().join(' ');

/** The names by which an account is recognised: the whole one, and what stands before and in its brackets. */
export const namesOf = ({ ar, en }: Readonly<Pick<Account, 'ar' | 'en'>>): string[] =>
  [ar, en].flatMap((name) => [name, ...name.split(/[()]/)].map(plainName)).filter(Boolean);

/** A name whose words can be looked for in another one, in the singular or plural. */
const asWords = (name: string): string => ` ${name.replace(/([a-z]{3})s(?= |$)/g, '$1')} `;

/**
 * Names differ in their additions: "Cash" and "Cash on hand". Vehicles and their depreciation stay two accounts, and so do
 * insurance and social insurance.
 */
export function isSimilar(names: readonly string[], name: string): boolean {
  if (name.length <= 2) return false;
  const there = asWords(name);
  return names.some((own) => {
    const here = asWords(own);
    return (
      (here.includes(there) || there.includes(here)) &&
      [ACCUMULATED, /\bsocial\b/].every((word) => word.test(own) === word.test(name))
    );
  });
}

const LONG_TERM = /ثابت|غير متداول|طويل|fixed|non.?current|long.?term/;
/** Whether words name assets that a company has for longer than a year. */
export const isLongTerm = (words: string): boolean =>
  LONG_TERM.test(words) ||
  words.split(/[ ,]/).some((word) => NAMED.some(([sort, pattern]) => sort === 'fixed' && pattern.test(word)));
export const isCurrent = (words: string): boolean => !isLongTerm(words) && /متداول|current/.test(words);

/** What a bank and a cash box are called. Deposits and guarantees are neither. */
export const MONEY: readonly (readonly [role: string, name: RegExp])[] = [
  ['bank', /^(?!.*(?:وديعه|ضمان|deposit|guarantee)).*(?:بنك|\bbank\b)/],
  ['cash', /^(?!.*(?:بنك|\bbank\b)).*(?:صندوق|خزينه|خزنه|نقديه|\bcash\b)/],
];

const [CUSTOMER, SUPPLIER] = [/عملاء|عميل|زبائن|customer|client/, /مورد|supplier|vendor/];
/** What customers have paid, or suppliers have got, before there was an invoice. */
export const IN_ADVANCE = /مقدم|عربون|عرابين|تحت حساب|advance|deposit|prepa/;

/** What all customers and all suppliers are called together, also above an account for each of them. */
export const PARTIES = {
  ar: /\b(?:trade|accounts?|sundry) (?:receivable|debtor)s?\b|ذمم مدينه تجاريه|مدينون تجاريون/,
  ap: /\b(?:trade|accounts?|sundry) (?:payable|creditor)s?\b|ذمم دائنه تجاريه|دائنون تجاريون/,
};
/** "Customers - Dammam" are customers, unlike what they hold back or secure. */
const NOT_HELD = /^(?!.*(?:محتجز|ضمان|شيك|مخصص|retention|cheque|guarantee|provision|allowance))/;

/** What is neither a customer nor a supplier, even below their header. */
export const NO_PARTY =
  /شيكات|اوراق (?:قبض|دفع)|موظف|عامل[يو]ن|\bcheques?\b|\bnotes (?:receivable|payable)|\bstaff\b|\bemployees?\b/;

/** Purchases of goods are spent, and so is what was sold or lost of them. */
const NOT_SPENT = /^(?!.*(?:مشتريات|مبيعات|مباع|عجز|تالف|purchase|sales|sold|shortage|write.?off))/;

const VAT = /قيمه مضافه|ض ?ق ?م|ضريبه (?:عامه علي )?(?:مبيعات|مشتريات|مدخلات|مخرجات)|\bvat\b|(?:sales|input|output) tax/;
const [INPUT, OUTPUT] = [/مشتريات|مدخلات|input|purchase|recoverable/, /مبيعات|مخرجات|output|sales/];

/**
 * What other programs call the accounts that the system posts to by itself. Money that was paid in advance is part of what
 * customers and suppliers owe or are owed here, whatever its type there.
 */
export const CALLED: readonly (readonly [role: string, type: AccountType, names: readonly RegExp[]])[] = [
  ['ar', 'liability', [CUSTOMER, IN_ADVANCE]],
  ['ap', 'asset', [SUPPLIER, IN_ADVANCE]],
  ['ar', 'asset', [PARTIES.ar]],
  ['ar', 'asset', [/^(?:debtors|مدينون)$|^(?:customers|clients|عملاء|زبائن)(?= |$)/, NOT_HELD]],
  ['ap', 'liability', [PARTIES.ap]],
  ['ap', 'liability', [/^(?:creditors|دائنون)$|^(?:suppliers|vendors|موردون)(?= |$)/, NOT_HELD]],
  // A warehouse has goods, but also a cash box, furniture and rent.
  [
    'inventory',
    'asset',
    [/^(?!.*(?:طريق|اعتماد|transit))(?:مخزن|.*(?:بضاعه|بضائع|مخزون|inventory|merchandise|stock in trade))/, NOT_SPENT],
  ],
  ['vat_in', 'asset', [VAT, INPUT]],
  ['vat_in', 'liability', [VAT, INPUT]],
  ['vat_out', 'liability', [VAT, OUTPUT]],
  ['vat_out', 'asset', [VAT, OUTPUT]],
  ['emp_adv', 'asset', [/سلف|ذمم|advance|loan|receivable/, /موظف|عاملين|عاملون|راتب|رواتب|staff|employee|salar/]],
  ['retained', 'equity', [/ارباح (?:مرحله|محتجزه|مبقاه|مدوره)|خسائر مرحله|retained|accumulated (?:profit|loss)/]],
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
  expense: ['misc_exp', /تكلفه|(?:مصاريف|مصروفات|تكاليف) مباشر|cost of|\bdirect\b/, 'cogs'],
};
