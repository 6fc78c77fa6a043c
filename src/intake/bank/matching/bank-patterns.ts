import { S } from '../../../kernel/state.ts';
import { bal } from '../../../ledger/balances/balances.ts';
import { acc, openBooks } from '../../../ledger/lookups.ts';
import { curDP, r2 } from '../../../ledger/money.ts';
import type { JournalEntry } from '../../../ledger/records.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import type { BankSuggestion } from '../bank.rules.ts';

/** What common narratives of banks in the region stand for. All are money out. */

interface BankPattern {
  kind: string;
  words: readonly string[];
  /** The system role of the counter account. */
  role: string;
  /** The role of its cost, where nothing is owed on the first. */
  cost?: string;
  label: readonly [ar: string, en: string];
  /** The smallest and the largest amount, in riyals. */
  least?: number;
  most?: number;
}

/** What an amount is worth in riyals, roughly. Currencies with three decimals are worth some ten of them. */
export const inRiyals = (amount: number): number => amount * (curDP() === 3 ? 10 : 1);

/** Fees for a payroll file, and the VAT of a fee, are smaller. */
const SMALL = 100;

export const FEES = ['رسوم', 'عمولة', 'fee', 'fees', 'charge', 'charges', 'commission'].map(bNorm);

/** Patterns of what banks write for these, in the letters of `bNorm`. */
export const CHEQUE = 'cheques?|cheq|checks?|chqs?|chks?|شيك|شيكات';
export const CASH = 'cash|cdm|نقد|نقدي|نقديه|نقدا';
export const PURCHASE = 'purchases?|شراء|مشتريات';
export const REFUND = 'refund|refunds|refunded|reversal|reversed|استرداد|مسترد|مسترده|استرجاع|عكس';

/** Finds words that stand alone, in texts from `bNorm`. Arabic ones may follow a preposition or the article. */
export const anyOf = (words: readonly string[]): RegExp =>
  new RegExp(`(?:^|[^\\p{L}])و?(?:لل|[بل]?(?:ال)?)(?:${words.map(bNorm).join('|')})(?!\\p{L})`, 'u');

/** What the company buys by card. */
export const PURCHASES = anyOf([PURCHASE, 'pos', 'نقاط (?:ال)?بيع']);

const BK_PAT = (
  [
    {
      kind: 'expense',
      words: [
        'مقيم',
        'muqeem',
        'الجوازات',
        'jawazat',
        'aljawazat',
        'قوى',
        'qiwa',
        'مدد',
        'mudad',
        'بلدي',
        'بلدية',
        'balady',
        'سداد حكومي',
        'رسوم حكومية',
        'اقامات',
        'رخصة',
      ],
      role: 'fees',
      label: ['رسوم حكومية', 'government fees'],
    },
    {
      kind: 'payroll',
      words: ['رواتب', 'راتب', 'payroll', 'salary', 'salaries', 'wps', 'حماية الاجور'],
      role: 'sal_pay',
      cost: 'pay_admin',
      label: ['رواتب', 'salaries'],
    },
    {
      kind: 'gosi',
      words: ['تامينات', 'gosi'],
      role: 'gosi_pay',
      cost: 'gosi_exp',
      label: ['التأمينات الاجتماعية', 'social insurance'],
    },
    {
      kind: 'vat',
      words: ['هيئة الزكاة', 'زكاة وضريبة', 'zatca', 'vat payment', 'سداد ضريبة القيمة'],
      role: 'vat_pay',
      label: ['ضريبة القيمة المضافة للهيئة', 'VAT paid to the authority'],
    },
    {
      kind: 'vat',
      words: ['ضريبة القيمة'],
      least: SMALL,
      role: 'vat_pay',
      label: ['ضريبة القيمة المضافة للهيئة', 'VAT paid to the authority'],
    },
    {
      kind: 'expense',
      words: ['كهرباء', 'sec', 'electricity', 'stc', 'موبايلي', 'mobily', 'زين', 'zain', 'مياه', 'water bill'],
      role: 'utilities',
      label: ['كهرباء ومياه واتصالات', 'electricity, water and telecom'],
    },
    {
      kind: 'expense',
      words: ['ايجار', 'ايجارات', 'ايجارية', 'rent', 'rental', 'rentals'],
      role: 'rent',
      label: ['إيجار', 'rent'],
    },
    {
      kind: 'bank_fee',
      words: [...FEES, 'ضريبة القيمة'],
      role: 'bank_chg',
      label: ['رسوم بنكية', 'bank charges'],
      most: 1000,
    },
  ] satisfies BankPattern[]
).map((pattern: BankPattern) => ({ ...pattern, text: anyOf(pattern.words) }));

/** Names of the authority, which also collects VAT. Whatever else is called zakat is no VAT. */
const AUTHORITY = /(?:هيئه|فاتوره) الزكاه|زكاه (?:وال?ضريبه|والدخل)|zakat\W+(?:and )?tax/g;
const ZAKAT = anyOf(['زكاة', 'zakat']);
/** Tax withheld from suppliers: the same authority collects it. «استقطاع» alone is any deduction. */
export const WITHHELD = anyOf(['withholding', 'wht', 'ضريبة الاستقطاع', 'ضريبة استقطاع']);

const listed = (words: string): Set<string> => new Set(words.split(' ').map(bNorm));

/** What banks charge for, word by word. */
const SERVICES = listed(
  'transfer trf tfr remittance swift tt eft rtgs ach sarie ipp cliq instapay account acct card cheque cheques chq check sms atm ' +
    'pos mada knet terminal merchant interchange overlimit bank banking wps payroll salary credit guarantee lc lg loan overdraft statement balance withdrawal ' +
    'cash deposit transaction purchase conversion exchange token sadad txn trx mdr ledger telex bal ' +
    'حوالة حوالات تحويل تحويلات سويفت حساب بطاقة صراف شيك شيكات رسائل نقاط جهاز اجهزة تاجر مدى اعتماد ضمان بنك بنكية مصرفية رواتب حماية رصيد سحب ايداع قرض',
);
/** Words that don't tell what a fee is for. */
const EMPTY = listed(
  'a c for of on and the monthly annual yearly admin maintenance processing service payment alert return returned late book issuance amendment ' +
    'outward outgoing inward local international vat services file message direct debit instant discount replacement closing low below min minimum ' +
    'من عن على مع شامل خدمة عملية عمليات سداد خصم ملف دفتر كشف خطاب اصدار تجديد ادارة ادارية صيانة شهرية سنوية صادرة واردة ضريبة قيمة مضافة خدمات استلام دولية حد ادنى انخفاض',
);

/** Whether a fee is one of the bank: "school fees", «رسوم مدرسه» are not. In Arabic, what it is for comes after it. */
function isOfBank(text: string): boolean {
  const words = text
    .split(/[^\p{L}\d]+/u)
    .map((word) => word.replace(/^و?(?:لل|[بل]?ال)/, ''))
    .filter((word) => word && !/\d/.test(word) && !EMPTY.has(word));
  const at = words.findIndex((word) => FEES.includes(word));
  const [before, after] = [words[at - 1], words[at + 1]];
  const purpose = /[a-z]/.test(words[at] ?? '') ? (before ?? after) : (after ?? before);
  return !purpose || SERVICES.has(purpose);
}

/**
 * Whether a payment settles what the books owe. Where payroll is done elsewhere, salaries may enter the books only when they
 * are paid.
 */
function isOwed(account: string, amount: number): boolean {
  const isAccrual = ({ status, lines }: Readonly<JournalEntry>): boolean =>
    status === 'posted' &&
    lines.some((line) => line.acc === account && line.cr > 0) &&
    lines.some((line) => line.dr > 0 && acc(line.acc)?.type === 'expense');
  return S.employees.length > 0 || S.entries.some(isAccrual) || bal(account) >= amount;
}

/** What a normalised narrative says about money that went out. */
export function fromNarrative(text: string, amount: number): BankSuggestion | undefined {
  if (ZAKAT.test(text.replace(AUTHORITY, ''))) return undefined;
  const worth = inRiyals(amount);
  const patterns = WITHHELD.test(text) ? BK_PAT.filter(({ kind }) => kind !== 'vat') : BK_PAT;
  const found = patterns.filter((each) => worth >= (each.least ?? 0) && worth <= (each.most ?? worth) && each.text.test(text));
  const [first] = found;
  // What the bank takes for a payroll file.
  const fee = first?.kind === 'payroll' && worth < SMALL && found.find(({ kind }) => kind === 'bank_fee');
  const pattern = fee || first;
  const owed = pattern && openBooks.role(pattern.role);
  if (!owed) return undefined;
  // The authority collects both: `findTaxes` tells by the amount.
  if (pattern.kind === 'vat' && r2(openBooks.sum('credit balance', openBooks.role('zakat_pay') ?? '')) === amount)
    return undefined;
  const cost = pattern.cost && !isOwed(owed, amount) && openBooks.role(pattern.cost);
  return {
    kind: pattern.kind,
    acc: cost || owed,
    src: 'pattern',
    conf: pattern.kind === 'bank_fee' && worth < 500 && isOfBank(text) ? 0.88 : 0.7,
    why: `نص البنك يدل على ${pattern.label[0]}`,
    whyEn: `The bank narrative suggests ${pattern.label[1]}`,
  };
}
