import type { Account, AccountType } from '../../../ledger/records.ts';
import { wordsOf } from '../file/import-columns.ts';
import { bNorm } from '../file/written-values.rules.ts';

/** What charts of accounts call things, also those of other programs. */

/** What an account can be: its type, and whether a company uses it for years. */
export type Sort = AccountType | 'fixed';

/** In the order of the balance sheet. */
export const SORTS: readonly Sort[] = ['asset', 'fixed', 'liability', 'equity', 'revenue', 'expense'];

const LONG_TERM = /ثابت|غير (?:ال)?متداول|طويل|fixed|non.?current|long.?term/;

/** The words for each sort in headers and types. */
const HEADERS: readonly (readonly [AccountType, RegExp])[] = [
  ['expense', /مصروف|مصاريف|كلف|تكاليف|expense|cost/],
  ['revenue', /ايراد|مبيعات|revenue|income|sales/],
  ['equity', /حقوق|راس ?ال?مال|equity|capital/],
  ['liability', /خصوم|التزام|مطلوبات|دائنون|دائنين|قروض|liabilit|payable|creditor|\bloans/],
  ['asset', /اصول|اصل|موجودات|مدينون|مدينين|asset|bank|cash|receivable|inventory|debtor/],
];

/** Words that say nothing of their sort: equipment at cost, prepaid and accrued expenses, loans that employees owe. */
const MISLEADING =
  /بالتكلفه|(?:مصروفات|مصاريف)(?= (?:ال)?(?:مدفوع|مقدم|مستحق))|قروض(?= (?:ال)?(?:موظف|عامل))|\bat cost\b|\b(?:prepaid|accrued) expenses?|\b(?:staff|employees?) loans/;

export const typesNamed = (text: string): AccountType[] =>
  HEADERS.flatMap(([type, words]) => (words.test(bNorm(text).replace(MISLEADING, '')) ? type : []));

/** The sorts that a header or type may mean: "Assets" are of both sorts. Cost of sales is an expense. */
export function sortsNamed(text: string): Sort[] {
  const [types, plain] = [typesNamed(text), bNorm(text)];
  if (types[0] === 'expense') return ['expense'];
  const isAsset = types.includes('asset');
  if ((isAsset && LONG_TERM.test(plain)) || /^(?:ال|\S+ و)*(?:ممتلكات|معدات)|property|equipment/.test(plain)) return ['fixed'];
  return isAsset && !/متداول|current/.test(plain) ? [...types, 'fixed'] : types;
}

export const ACCUMULATED =
  /(?:مجمع|مخصص).*هلاك|هلاك.* متراكم|\bacc[a-z]* (?:dep|amort)|(?:provision|reserve) for dep|\bdep[a-z]* reserve/;

const [CUSTOMER, SUPPLIER] = [/عملاء|عميل|زبائن|customer|client/, /مورد|supplier|vendor/];
/** What customers have paid, or suppliers have got, before there was an invoice. */
export const IN_ADVANCE = /مقدم|عربون|عرابين|تحت حساب|advance|deposit|prepa/;
/** What all customers and all suppliers are called together, also above an account for each of them. */
const RECEIVABLE =
  /^(?:debtors|receivables|مدينون|ذمم مدينه)(?= تجار|$)|\b(?:trade|accounts?|sundry) (?:receivable|debtor)|(?:^|ables from |ذمم |حسابات |مدينه |مراقبه )(?:customers|clients|customer accounts|عملاء|زبائن)(?= |$)/;
const PAYABLE =
  /^(?:creditors|payables|دائنون|ذمم دائنه)(?= تجار|$)|\b(?:trade|accounts?|sundry) (?:payable|creditor)|(?:^|ables to |ذمم |حسابات |دائنه |مراقبه )(?:suppliers|vendors|supplier accounts|موردون)(?= |$)/;
/** What customers and suppliers hold back or secure. */
const HELD = 'محتجز|ضمان|شيك(?!ول)|مخصص|retention|cheque|guarantee|provision|allowance';
/** "Customers - Dammam" are customers, unlike what they hold back or secure. */
const NOT_HELD = new RegExp(`^(?!.*(?:${HELD}))`);
/** What is on no list of open invoices or goods: prepaid, accrued or held back, a tax, a note or letter of credit, goods on their way. */
export const UNLISTED = new RegExp(
  `${HELD}|مقدما(?= |$)|(?:ايجار|تام[يو]ن|مصروف\\S*|مصاريف) مقدم|(?:ايراد|دخل|فوائد)\\S* مستحق|مؤجل|زكاه|ضريب|اوراق (?:قبض|دفع|مالي|تجاري)|^اعتماد|اعتماد(?:ات| مستندي)|(?:في |بال)طريق|prepa[iy]|accru|deferred|unearned|zakat|\\btax(?:es)?\\b|\\bnotes\\b|letters? of credit|transit`,
);
/** Debts without a bill. Rents and fees that are due to the company are on the invoices of its customers. */
export const ACCRUED = /مستحقه?(?![^ ]| (?:ل|من |علي ))/;
/** What employees owe is on none either, also when their names stand below a header that says so, unlike "ذمم وموظفون". */
export const OF_STAFF = /(?:^| )(?:(?:لل?)?موظف|(?:عاملون|عمال|عهده?)(?= |$))|\bstaff\b|employee|custody/;
/** Purchases of goods are spent, and so is what was sold or lost of them. Others are on their way. */
const IN_STOCK = /^(?!.*(?:مشتريات|مبيعات|مباع|عجز|تالف|طريق|اعتماد|purchase|sales|sold|shortage|write.?off|transit))/;
const VAT = /قيمه مضافه|ض ?ق ?م|ضريبه (?:عامه علي )?(?:مبيعات|مشتريات|مدخلات|مخرجات)|\bvat\b|(?:sales|input|output) tax/;

/** What an account is called, its sort, and the system's own account that it is here. */
type Named = readonly [sort: Sort, names: readonly RegExp[], role?: string];

/**
 * Words that decide what an account is wherever they stand: salaries payable are owed. Money that was paid in advance is part of
 * what customers and suppliers owe or are owed here.
 */
const DECIDING: readonly Named[] = [
  ['liability', [CUSTOMER, IN_ADVANCE], 'ar'],
  ['asset', [SUPPLIER, IN_ADVANCE], 'ap'],
  ['asset', [RECEIVABLE, NOT_HELD], 'ar'],
  ['liability', [PAYABLE, NOT_HELD], 'ap'],
  // A warehouse has goods, but also a cash box, furniture and rent.
  ['asset', [/^مخزن|^مستودع(?!ات)|بضاعه|بضائع|مخزون|inventory|merchandise|stock in trade/, IN_STOCK], 'inventory'],
  ['asset', [VAT, /مشتريات|مدخلات|input|purchase|recoverable/], 'vat_in'],
  ['liability', [VAT, /مبيعات|مخرجات|output|sales/], 'vat_out'],
  ['asset', [/سلف|ذمم(?! دائنه)|advance|loan|receivable/, /موظف|عاملين|عاملون|راتب|رواتب|staff|employee|salar/], 'emp_adv'],
  ['equity', [/ارباح (?:مرحله|محتجزه|مبقاه|مدوره)|خسائر مرحله|retained|accumulated (?:profit|loss)/], 'retained'],
  ['liability', [/نهايه خدمه|ترك خدمه|end of service|gratuity/], 'eosb'],
  ['liability', [/\bindemnity\b/, /provision|accrued|payable|reserve/], 'eosb'],
  ['revenue', [/^(?:مبيعات|sales)$/], 'sales_rev'],
  ['expense', [/تكلفه (?:مبيعات|بضاعه|بضائع)|cost of (?:sales|goods)/], 'cogs'],
  ['liability', [/تامينات اجتماعيه|social (?:insurance|security)/], 'gosi_pay'],
  ['fixed', [ACCUMULATED]],
  ['expense', [/^(?:مصروف|مصروفات|مصاريف)? ?اهلاك|^depreciation|depreciation expense/], 'dep_exp'],
  ['asset', [/مدفوع\S* مقدما|(?:ايجار|تام[يو]ن|مصروف\S*) مقدم|لدي غير|مسترد|شيكات تحت|اوراق قبض|ذمم مدينه/]],
  ['asset', [/prepa|paid in advance|refundable|receivable|recoverable|(?:loans?|advances?) to\b|due from/]],
  ['revenue', [/فوائد دائنه|ارباح بيع|مكتسب|income|\bgain\b(?!.*\bloss)|\bearned/]],
  ['liability', [/مستحق|مقدم|مؤجل|دائن|اوراق دفع/]],
  [
    'liability',
    [/payable|accrued|unearned|deferred|overdraft|provisions?(?= for|$)|due to|credit card|(?:advances?|deposits?) from/],
  ],
];

/** What single accounts are called. Where they stand in the file tells the rest. */
const NAMED: readonly Named[] = [
  ['fixed', [/^(?:اثاث|معدات|اجهزه|الات|ماكينات|سيار(?:ه|ات)|مركبات|شاحن(?:ه|ات)|مباني|اراضي|عقارات|ديكورات|حاسب)$/]],
  ['fixed', [/^(?:van|car|truck|vehicle|furniture|fixture|equipment|machine|machinery|computer|building|land|improvement)s?$/]],
  ['revenue', [/ايراد|(?:^| )دخل|revenue/]],
  ['liability', [/قرض|قروض|مخصص|\bloans?\b/]],
  ['expense', [/مصروف|مصاريف|تكاليف|رواتب|مرتبات|(?:^| )اجور|ايجار|كهرباء|هاتف|وقود|صيانه|(?:^| )تام[يو]ن(?: |$)|دعايه|اعلان/]],
  ['expense', [/عجز|عمول|رسوم|اهلاك|سفر|ضيافه|قرطاسيه|نظافه|غرامات|فوائد|معدومه|خسائر بيع|فروق عمله|شحن|جمارك|مشتريات/]],
  ['expense', [/expense|\bcosts\b|salar|wages|\brent|electric|fuel|repair|maintenance|insurance|advertis|marketing|commission/]],
  ['expense', [/charges|\bfees|depreciation|travel|telephone|stationery|cleaning|interest|shortage|customs|bad debt|purchase/]],
  ['revenue', [/مبيعات|\bsales\b/]],
  [
    'equity',
    [
      /راس ?(?:ال)?مال|مسحوبات|احتياطي|ارباح|جاري (?:شريك|شركاء|مالك)|capital|drawings|reserve|(?:partner|owner)\W?s?\W? current|\bprofit/,
    ],
  ],
  ['asset', [/(?:^| )(?:بنك|صندوق|خزينه|نقديه|وديعه|عهده?)(?= |$)|\b(?:bank|cash|savings|deposits?|stock)\b/]],
];

/** Accounts whose balance is usually on the other side than that of their type: what reduces sales, purchases or capital. */
export const REDUCING = /مردودات|مرتجع|خصم|مسحوبات|خسائر مرحله|returns?\b|discount|drawings|dividends|accumulated loss/;

/** Expenses that turn into gains as easily. */
export const EITHER_SIDE = /فروق|ارباح|adjust|differ|gain/;

const findIn = (list: readonly Named[], text: string): Named | undefined =>
  list.find(([, names]) => names.every((pattern) => pattern.test(text)));

/** What a name says wherever its words stand. */
export const decided = (name: string): Named | undefined => findIn(DECIDING, plainName(name));

/** What a name is about, without its additions. */
function mainPart(name: string): string {
  const [main = ''] = name.split(/ [-–] |[(:&]/);
  return plainName(main).replace(/^cost of | (?:at|and|of|for|from|to|on|in|with)\b.*| cost$/g, '');
}

/** The word for the thing: Arabic names begin with it, and English ones end with it. Petrol for cars is no car. */
export function thingIn(name: string): string {
  const main = mainPart(name);
  return main.split(' ').at(/[a-z]/.test(main) ? -1 : 0) ?? '';
}

/** The sort that the name of an account tells. */
export const sortCalled = (name: string): Sort | undefined =>
  (decided(name) ?? findIn(NAMED, thingIn(name)) ?? findIn(NAMED, mainPart(name)))?.[0];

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
  const there = asWords(name);
  return names.some((own) => {
    const here = asWords(own);
    return (
      (here.includes(there) || there.includes(here)) &&
      [ACCUMULATED, /\bsocial\b/].every((word) => word.test(own) === word.test(name))
    );
  });
}

/** Words that mean the same in the names of accounts. */
const SAME_WORDS = [
  'salary salaries wage wages payroll راتب رواتب مرتب مرتبات',
  'rent rents rental ايجار ايجارات',
  'utilities utility electricity water telephone phone mobile telecom internet كهرباء مياه ماء هاتف تليفون جوال انترنت اتصالات',
  'charges charge fees fee commission commissions رسوم عموله عمولات اجور',
  'bank banks بنك بنكيه بنوك بنكي',
  'travel transport transportation سفر انتقالات تنقلات مواصلات',
  'other sundry misc miscellaneous متنوعه نثريه نثريات اخري متفرقه',
  'partner partners owner owners shareholder shareholders شريك شركاء مالك ملاك',
  'current جاري جاريه',
  'capital راسمال',
  'sales sale مبيعات',
  'services service خدمات خدمه',
  'goods stock inventory merchandise مخزون بضاعه بضائع',
  'furniture fixtures fittings furnishings اثاث مفروشات تجهيزات',
  'equipment devices device معدات اجهزه',
  'computer computers حاسب حاسوب كمبيوتر',
  'vehicles vehicle cars car سيارات سياره مركبات مركبه',
  'prepaid prepayments prepayment مقدم مقدما مقدمه',
  'due payable accrued accruals outstanding مستحق مستحقه مستحقات',
  'government governmental حكوميه حكومي',
  'subcontractors subcontractor مقاولو مقاولون',
].map((words) => words.split(' '));
const MEANING = new Map(SAME_WORDS.flatMap((words) => words.map((word) => [word, words[0] as string] as const)));

/** Words that tell no account from another. */
const GENERAL = new Set(
  'expense expenses cost account accounts revenue revenues income office general administrative admin paid and of the for on s الي مصروف مصروفات مصاريف حساب ايراد ايرادات اداره اداريه عامه عموميه مكتب محل مدفوع مدفوعه دفع staff employee employees workers drivers موظفون موظف عاملون عمال سائقون فنيون'.split(
    ' ',
  ),
);

/** What the words of a name mean, in either language. */
function meaningOf(plain: string): ReadonlySet<string> {
  const words = plain
    .replace(/راس ?(?:ال)?مال(?: (?:مالك|شريك|شركاء))?|(?:owner|partner)\W?s?\W? capital/g, 'capital')
    // Those of a carrier or a bank are charges.
    .replace(/^اجور(?= (?:عمال|عاملون|موظفون|سائقون|فنيون|مستحقه)|$)/, 'salary')
    .replace(/تامينات اجتماعيه|social (?:insurance|security)/g, 'gosi')
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);
  return new Set(
    words.flatMap((written) => {
      // "And" is written together with the next word.
      const word = written.replace(/^وال/, '');
      const known = [word, word.replace(/^و/, '')].find((form) => MEANING.has(form) || GENERAL.has(form)) ?? word;
      return GENERAL.has(known) ? [] : (MEANING.get(known) ?? known);
    }),
  );
}

/** A name with what its words mean. */
interface Meaning {
  plain: string;
  words: ReadonlySet<string>;
}
export const withMeaning = (plain: string): Meaning => ({ plain, words: meaningOf(plain) });

/**
 * How near a name is to those of an account here: 4 when it means the same, 3 when it says a part of it, 2 when it has the same
 * words, 1 when it says more. Only what is earned or spent may say more: a receivable from a bank is no bank.
 */
export function nearness(names: readonly Meaning[], { plain, words }: Meaning, isResult: boolean): number {
  const ranks = names.map((own) => {
    const isPart = words.size > 0 && [...words].every((word) => own.words.has(word));
    if (isPart) return words.size === own.words.size ? 4 : 3;
    if (isSimilar([own.plain], plain)) return 2;
    const says = [...own.words];
    return Number(isResult && says.some((word) => word !== 'other') && says.every((word) => words.has(word)));
  });
  return Math.max(0, ...ranks);
}

/** What a bank and a cash box are called. Deposits and guarantees are neither. */
const MONEY: readonly Named[] = [
  ['asset', [/^(?!.*(?:وديعه|ضمان|deposit|guarantee)).*(?:بنك|\bbank\b)/], 'bank'],
  ['asset', [/^(?!.*(?:بنك|\bbank\b)).*(?:صندوق|خزينه|خزنه|نقديه|\bcash\b)/], 'cash'],
];
export const moneyIn = (name: string): string | undefined => findIn(MONEY, plainName(name))?.[2];

/** The account beside which new ones are opened, by their sort and certain words in their name or above it. */
export const BESIDE: readonly (readonly [Sort, role: string, words?: RegExp])[] = [
  ['asset', 'ar'],
  ['liability', 'eosb', LONG_TERM],
  ['liability', 'ap'],
  ['equity', 'capital'],
  ['revenue', 'other_income', /ايراد[^ ]* (?:اخري|متنوعه)|(?:other|sundry|misc[a-z]*) (?:income|revenue)/],
  ['revenue', 'sales_rev'],
  ['expense', 'cogs', /تكلفه|(?:مصاريف|مصروفات|تكاليف) مباشر|cost of|\bdirect\b/],
  ['expense', 'misc_exp'],
];
