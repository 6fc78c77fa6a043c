import { L, ltr } from '../kernel/texts.ts';
import { lastYearsDay } from '../ledger/dates.ts';

/** What is asked before a document is posted: about its date, when that has probably got the wrong year, after another question. */
export function withDateQuestion(date: string, question = ''): string {
  const meant = lastYearsDay(date);
  if (!meant) return question;
  const own = L(
    `هل التاريخ ${ltr(date)} صحيح؟ تاريخ السنة الماضية هو ${ltr(meant)}.`,
    `Is ${date} right? Last year's would be ${meant}.`,
  );
  return `${question} ${own}`.trim();
}
