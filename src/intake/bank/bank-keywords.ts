import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import type { BankRule } from './bank.rules.ts';
import { namesCards } from './card-sales.ts';
import { anyOf, CASH, CHEQUE, FEES, PURCHASE, PURCHASES } from './matching/bank-patterns.ts';
import { namesOf, partiesIn } from './matching/line-names.ts';

/** Keywords of saved rules. */

/** Words that say nothing about the other party. */
const EMPTY_WORDS = 'from to the من الى الي عن تحويل transfer trf ref payment دفعه سداد ايداع deposit'.split(' ');

/** The telling words of a normalised narrative, without the figures and signs between them. */
const tellingWords = (text: string): string[] =>
  text
    .replace(/[^\p{L}\s]+/gu, ' ')
    .split(/\s+/)
    .filter((word) => word.length > 2 && !EMPTY_WORDS.includes(word));

/** Words that only tell how money was sent: they stand in the lines of all customers. */
const WAY = anyOf([
  ...[CHEQUE, CASH, PURCHASE],
  'incoming|outgoing|inward|outward|local|domestic|international|instant|wire|remittance|transfers|swift|sarie|rtgs',
  'ach|eft|ipp|funds|clearing|atm|pos|reference',
  'حوالة|حوالات|تحويلات|محلي|محلية|داخلي|داخلية|دولي|دولية|خارجية|فوري|فورية|سريع|سريعة|وارد|واردة|صادر|صادرة|بنكي',
  'بنكية|مصرفية|مقاصة|عملية|نقاط|بيع|عبر|رقم|مرجع|المرجع',
]);

/** Words that may be a part of a name, and without one only tell how money was sent: "credit transfer", "mobile banking". */
const CHANNEL = anyOf([
  ...['account', 'aani', 'bank', 'banking', 'credit', 'fawran', 'fawri', 'internet', 'mobile', 'online', 'received', 'wamd'],
  ...['بنك', 'حساب', 'مصرف'],
]);

/** What these are for belongs to them: "swift charges" are no other charges. */
const WHOLE = [...FEES, 'withdrawal', 'wdl', 'سحب'];

/** What a normalised narrative says about the other party, without how the money was sent. */
function partyWords(text: string): string[] {
  const words = tellingWords(text);
  const isWhole = namesCards(text) || words.some((word) => WHOLE.includes(word));
  const from = isWhole ? 0 : words.findIndex((word) => !WAY.test(word));
  const others = from < 0 ? [] : words.slice(from);
  return others.every((word) => CHANNEL.test(word)) ? [] : others;
}

/** Words that stand in the lines of all paid bills. */
const BILLS = anyOf('sadad bill bills direct debit standing order فاتورة فواتير خصم مباشر أمر مستديم'.split(' '));

/** Whether a narrative names an employee: a rule would take the salary, too. Shops may be called like somebody's first name. */
function namesEmployee(text: string, words: readonly string[]): boolean {
  if (PURCHASES.test(text)) return false;
  return partiesIn(text, completed(namesOf(S.employees))).some(({ ar, en }) => {
    const name = bNorm(`${ar} ${en}`).split(' ');
    return words.length === 1 || words.filter((word) => name.includes(word)).length > 1;
  });
}

/** The keyword proposed for a rule about lines like this one; empty when the narrative names nobody whom a rule could be about. */
export function bKw(narrative: string): string {
  const text = bNorm(narrative);
  const words = partyWords(text);
  const keyword = words.slice(0, 3);
  const isForAll = keyword.every((word) => CHANNEL.test(word) || BILLS.test(word));
  return isForAll || namesEmployee(text, words) ? '' : keyword.join(' ');
}

/** The name of the payer in a normalised narrative, known or not. */
export const payerIn = (text: string): string => partyWords(text).join(' ');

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

/** The saved keyword in a normalised narrative. A keyword may also leave out figures and signs of the narrative, as proposed ones do. */
export function keywordIn(keywords: readonly Keyword[], text: string, direction: 'in' | 'out'): Keyword | undefined {
  if (!keywords.length) return undefined;
  const telling = tellingWords(text).join(' ');
  return keywords.find(
    (keyword) => (keyword.rule.dir ?? direction) === direction && (text.includes(keyword.text) || telling.includes(keyword.text)),
  );
}
