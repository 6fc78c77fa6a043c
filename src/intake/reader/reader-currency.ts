import { isCurrency, neededCurrency } from '../../output/import/file/written-currencies.ts';
import { cur } from '../../shell/cells.ts';
import type { AiDocument, AiDraft } from './reader.rules.ts';

const CODES = new Set(Intl.supportedValuesOf('currency'));

/** The currency of a document, unless the user has said another. Names that several countries use stand for that of the company. */
export function currencyOf({ res }: Readonly<AiDocument>, draft?: Pick<AiDraft, 'cur'>): string {
  const printed = res?.currency?.trim() ?? '';
  const code = printed.toUpperCase();
  return draft?.cur ?? (CODES.has(code) ? code : isCurrency(printed) ? neededCurrency(printed) : cur());
}

export const noRate = (code: string): readonly [ar: string, en: string] => [
  `المبالغ بعملة ${code}. أضف هذه العملة وسعرها في الإعدادات أولاً`,
  `The amounts are in ${code}. Add this currency with its rate in Settings first`,
];
