import { S } from '../../../kernel/state.ts';
import { cashAccounts, openBooks } from '../../../ledger/lookups.ts';
import type { Account } from '../../../ledger/records.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import { PS } from '../../../trading/till/till-settings.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { type AccountBalances, leftFor, takeFrom } from './account-balances.ts';
import { anyOf, CASH, REFUND } from './bank-patterns.ts';
import { UNSURE } from './entry-matches.ts';

/** Cash that was paid into the bank: it comes from a cash box, and is no new revenue. */

const DEPOSIT = anyOf([CASH, 'atm dep', 'atm deposit', 'ايداع صراف', 'ايداع آلي']);
/** Words about money that somebody else pays back. */
const BACK = anyOf([REFUND, 'back', 'cashback', 'margin', 'تأمين']);

export const isCashDeposit = (amount: number, text: string): boolean => amount > 0 && DEPOSIT.test(text) && !BACK.test(text);

/** How cash boxes are called, and accounts with other money: that at the bank, and petty cash, which is spent. */
const BOX = anyOf(['cash', 'cashier', 'till', 'drawer', 'safe', 'كاش', 'كاشير', 'نقد', 'نقدية', 'صندوق', 'خزنة', 'خزينة']);
const NO_BOX = anyOf(['bank', 'card', 'petty', 'transit', 'بنك', 'مصرف', 'بطاقة', 'عهدة', 'نثرية', 'نثريات', 'في الطريق']);

function isBox({ code, role, emp, en, ar }: Readonly<Account>): boolean {
  if (code === PS().cash) return true;
  const name = bNorm(`${en} ${ar}`);
  if (emp || NO_BOX.test(name)) return false;
  return role === 'cash' || (!role && BOX.test(name) && !S.bankStmts.some(({ acc }) => acc === code));
}

/** The cash boxes of all shops. Some companies have no other than their petty cash. */
export function cashBoxes(): string[] {
  const boxes = cashAccounts().filter(isBox);
  return boxes.length ? boxes.map(({ code }) => code) : [openBooks.role('cash') ?? ''];
}

/** The cash boxes from which a line may come. */
export const boxesFor = (amount: number, text: string): string[] => (isCashDeposit(amount, text) ? cashBoxes() : []);

export function fromCashBox(
  line: Readonly<BankLine>,
  text: string,
  { boxes, balances }: { boxes: readonly string[]; balances: AccountBalances },
): BankSuggestion | undefined {
  if (!isCashDeposit(line.amt, text)) return undefined;
  const isEnough = (box: string): boolean => box !== line.acc && leftFor(line, balances, box) >= line.amt;
  const [box, ...others] = boxes.filter(isEnough);
  // Any of several shops may have paid it in.
  if (!box || others.length) return undefined;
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
