import { S } from '../../kernel/state.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { PS } from '../../trading/till/till-settings.ts';
import type { BankLine, BankSuggestion } from './bank.rules.ts';
import { itemsOn } from './bank-book.ts';
import { anyOf } from './bank-patterns.ts';
import { UNSURE } from './entry-matches.ts';

/** Cash that was paid into the bank: it comes from a cash box, and is no new revenue. */

const CASH = anyOf(['cash', 'cdm', 'atm dep', 'atm deposit', 'نقد', 'نقدي', 'نقدية', 'نقدا', 'ايداع صراف', 'ايداع آلي']);
/** Words about money that somebody else pays back. */
const NO_DEPOSIT = anyOf(['back', 'cashback', 'margin', 'refund', 'reversal', 'reversed', 'استرداد', 'مسترد', 'تأمين', 'عكس']);

export const isCashDeposit = (amount: number, text: string): boolean => amount > 0 && CASH.test(text) && !NO_DEPOSIT.test(text);

/** What came into each cash box by day, less what went out. Cash that lines take is taken out on their day. */
export type CashBoxes = ReadonlyMap<string, Map<string, number>>;

/** The cash boxes without what open lines take, except for lines that get a new suggestion. */
export function* cashBoxes(lines: readonly Readonly<BankLine>[]): Generator<void, CashBoxes> {
  const boxes = new Map<string, Map<string, number>>();
  const renewed = new Set(lines);
  for (const account of [PS().cash, openBooks.role('cash')]) {
    if (!account || boxes.has(account)) continue;
    const days = new Map<string, number>();
    boxes.set(account, days);
    for (const { entry, amt } of itemsOn(account)) {
      yield;
      days.set(entry.date, (days.get(entry.date) ?? 0) + amt);
    }
    for (const line of S.bankLines)
      if ((line.status === 'open' || line.status === 'pending') && line.sug?.acc === account && !renewed.has(line))
        days.set(line.date, (days.get(line.date) ?? 0) - line.amt);
  }
  return boxes;
}

/** Proposes the cash box that held the money on the day of the line and isn't short of it now. */
export function fromCashBox({ acc, amt, date }: Readonly<BankLine>, boxes: CashBoxes): BankSuggestion | undefined {
  for (const [account, days] of boxes) {
    const left = (some: readonly (readonly [string, number])[]): number => sum(some, ([, amount]) => amount);
    const all = [...days];
    const held = Math.min(left(all), left(all.filter(([day]) => day <= date)));
    if (account === acc || held < amt - halfUnit()) continue;
    days.set(date, r2((days.get(date) ?? 0) - amt));
    return {
      kind: 'transfer',
      acc: account,
      src: 'pattern',
      conf: UNSURE,
      why: 'إيداع نقدي، وفي الصندوق ما يكفي',
      whyEn: 'A cash deposit, and the cash box holds enough',
    };
  }
  return undefined;
}
