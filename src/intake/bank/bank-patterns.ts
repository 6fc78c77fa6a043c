/*
 * Guesses from the wording of a bank narrative which account money that went out belongs to. The
 * pattern table is normalised once, when the module loads, and is then searched from top to bottom
 * for the first pattern whose words and amount limit fit. The role of that pattern is looked up in
 * the open books, and the account found becomes a suggestion with a confidence and a reason in
 * both languages. The narrative must already be normalised as the words are, or equal words may
 * not meet.
 */
import { openBooks } from '../../ledger/lookups.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import type { BankSuggestion } from './bank.rules.ts';
import { isWholeWord } from './phrases.ts';

/** What common narratives of banks in the region stand for. All are money out. */

interface BankPattern {
  kind: string;
  /** Letters and digits as `bNorm` gives them. */
  words: readonly string[];
  /** The system role of the counter account. */
  role: string;
  label: readonly [ar: string, en: string];
  /** The largest amount. */
  most?: number;
  /** Latin words count only when they stand alone: "coffee" is no fee. */
  alone?: true;
}

/**
 * Order decides, as the first fit wins. Bank charges stand last because their plain word for fees
 * is also part of the phrase for government fees further up.
 */
const BK_PAT: readonly BankPattern[] = (
  [
    {
      kind: 'expense',
      words: [
        'مقيم',
        'muqeem',
        'الجوازات',
        'jawazat',
        'قوى',
        'qiwa',
        'مدد',
        'mudad',
        'بلدي',
        'balady',
        'سداد حكومي',
        'رسوم حكوميه',
        'اقامات',
        'رخصه',
      ],
      role: 'fees',
      label: ['رسوم حكومية', 'government fees'],
    },
    {
      kind: 'payroll',
      words: ['رواتب', 'راتب', 'payroll', 'salary', 'salaries', 'wps', 'حمايه الاجور'],
      role: 'sal_pay',
      label: ['رواتب', 'salaries'],
    },
    {
      kind: 'gosi',
      words: ['التامينات', 'تامينات', 'gosi'],
      role: 'gosi_pay',
      label: ['التأمينات الاجتماعية', 'social insurance'],
    },
    {
      kind: 'vat',
      words: ['هيئه الزكاه', 'زكاه وضريبه', 'zatca', 'vat payment', 'ضريبه القيمه'],
      role: 'vat_pay',
      label: ['ضريبة القيمة المضافة للهيئة', 'VAT paid to the authority'],
    },
    {
      kind: 'expense',
      words: ['كهرباء', 'الكهرباء', 'sec ', 'electricity', 'stc', 'موبايلي', 'mobily', 'زين', 'zain', 'مياه', 'water bill'],
      role: 'utilities',
      label: ['كهرباء ومياه واتصالات', 'electricity, water and telecom'],
    },
    { kind: 'expense', words: ['ايجار', 'rent'], role: 'rent', label: ['إيجار', 'rent'] },
    {
      kind: 'bank_fee',
      words: ['رسوم', 'عموله', 'fee', 'fees', 'charge', 'charges', 'commission', 'service charge'],
      role: 'bank_chg',
      label: ['رسوم بنكية', 'bank charges'],
      most: 1000,
      alone: true,
    },
  ] satisfies BankPattern[]
).map((pattern) => ({ ...pattern, words: pattern.words.map(bNorm) }));

function contains(text: string, word: string, alone: boolean | undefined): boolean {
  if (!alone || !/^[a-z]/.test(word)) return text.includes(word);
  // An occurrence inside a longer word doesn't end the search: in "coffee fee" the hit at 3 is
  // rejected and the one at 7 counts.
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1))
    if (isWholeWord(text, at, at + word.length)) return true;
  return false;
}

/** What a normalised narrative says about money that went out. */
export function fromNarrative(text: string, amount: number): BankSuggestion | undefined {
  // The limit is inclusive and expects an amount without its minus sign, since a negative one
  // would pass any limit. A charge of 1000 still fits, 1001 doesn't.
  const pattern = BK_PAT.find(
    ({ words, most, alone }) => (!most || amount <= most) && words.some((word) => contains(text, word, alone)),
  );
  const acc = pattern && openBooks.role(pattern.role);
  // Without an account for the role there is no suggestion, and later patterns aren't tried.
  if (!acc) return undefined;
  // A bank fee of 499 gets 0.88; from 500 up it gets 0.7 like the other kinds.
  return {
    kind: pattern.kind,
    acc,
    src: 'pattern',
    conf: pattern.kind === 'bank_fee' && amount < 500 ? 0.88 : 0.7,
    why: `نص البنك يدل على ${pattern.label[0]}`,
    whyEn: `The bank narrative suggests ${pattern.label[1]}`,
  };
}
