import { openBooks } from '../../../ledger/lookups.ts';
import { PS } from '../../../trading/till/till-settings.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { type AccountBalances, leftFor, takeFrom } from './account-balances.ts';
import { anyOf } from './bank-patterns.ts';
import { UNSURE } from './entry-matches.ts';

/** Cash that was paid into the bank: it comes from a cash box, and is no new revenue. */

const CASH = anyOf(['cash', 'cdm', 'atm dep', 'atm deposit', 'نقد', 'نقدي', 'نقدية', 'نقدا', 'ايداع صراف', 'ايداع آلي']);
/** Words about money that somebody else pays back. */
const NO_DEPOSIT = anyOf(['back', 'cashback', 'margin', 'refund', 'reversal', 'reversed', 'استرداد', 'مسترد', 'تأمين', 'عكس']);

export const isCashDeposit = (amount: number, text: string): boolean => amount > 0 && CASH.test(text) && !NO_DEPOSIT.test(text);

/** The cash boxes, that of the till first. */
export const cashBoxes = (): string[] => [PS().cash, openBooks.role('cash')].flatMap((account) => account || []);

export function fromCashBox(line: Readonly<BankLine>, text: string, balances: AccountBalances): BankSuggestion | undefined {
  const isEnough = (box: string): boolean => box !== line.acc && leftFor(line, balances, box) >= line.amt;
  const box = isCashDeposit(line.amt, text) && cashBoxes().find(isEnough);
  if (!box) return undefined;
  takeFrom(balances, box, line);
  return {
    kind: 'transfer',
    acc: box,
    src: 'pattern',
    conf: UNSURE,
    why: 'إيداع نقدي، وفي الصندوق ما يكفي',
    whyEn: 'A cash deposit, and the cash box holds enough',
  };
}
