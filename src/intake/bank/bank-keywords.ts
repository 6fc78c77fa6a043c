import { bNorm } from '../../output/import/file/written-values.rules.ts';
import type { BankRule } from './bank.rules.ts';

/** Keywords of saved rules. */

/** Words that say nothing about the other party. */
const EMPTY_WORDS = [
  'from',
  'to',
  'the',
  'من',
  'الى',
  'الي',
  'عن',
  'تحويل',
  'transfer',
  'trf',
  'ref',
  'payment',
  'دفعه',
  'سداد',
  'ايداع',
  'deposit',
];

/** The telling words of a normalised narrative, without the figures and signs between them. */
const tellingWords = (text: string): string[] =>
  text
    .replace(/[^\p{L}\s]+/gu, ' ')
    .split(/\s+/)
    .filter((word) => word.length > 2 && !EMPTY_WORDS.includes(word));

/** The keyword proposed for a rule about lines like this one. */
export const bKw = (narrative: string): string => tellingWords(bNorm(narrative)).slice(0, 3).join(' ');

export interface Keyword {
  rule: Readonly<BankRule>;
  text: string;
}

/** Rules with their normalised keywords, the longest first. */
export const keywordsOf = (rules: readonly Readonly<BankRule>[]): Keyword[] =>
  rules
    .map((rule) => ({ rule, text: bNorm(rule.kw) }))
    .filter(({ text }) => text)
    .sort((a, b) => b.rule.kw.length - a.rule.kw.length);

/** The rule for a normalised narrative. A keyword may also leave out figures and signs of the narrative, as proposed ones do. */
export function ruleFor(keywords: readonly Keyword[], text: string, direction: 'in' | 'out'): Readonly<BankRule> | undefined {
  const telling = tellingWords(text).join(' ');
  return keywords.find(
    (keyword) => (keyword.rule.dir ?? direction) === direction && (text.includes(keyword.text) || telling.includes(keyword.text)),
  )?.rule;
}
