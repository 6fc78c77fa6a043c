import { S } from '../../../kernel/state.ts';
import { contactBals } from '../../../ledger/balances/balances.ts';
import { r2 } from '../../../ledger/money.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import type { Contact } from '../../../ledger/records.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { REFUNDS } from '../card-sales.ts';
import { anyOf } from './bank-patterns.ts';
import { UNSURE } from './entry-matches.ts';
import { type Names, namesOf, partiesIn } from './line-names.ts';

/** Money that goes back to a customer, or comes back from a supplier: no cost, and no revenue. */

export interface Credits extends Names<Contact> {
  /** What customers have paid above their invoices, and suppliers got above their bills; less than zero when it is owed. */
  left: Map<string, number>;
}

export function* openCredits(): Generator<void, Credits> {
  const left = new Map([...contactBals()].map(([id, balance]) => [id, -balance]));
  return { ...(yield* namesOf(S.contacts)), left };
}

/** A receipt or a payment that is proposed adds to the credit of its party. */
export function addCredit({ left }: Credits, { amt }: Readonly<BankLine>, { kind = '', ct = '' }: BankSuggestion): void {
  if (['customer_receipt', 'supplier_payment'].includes(kind)) left.set(ct, r2((left.get(ct) ?? 0) + Math.abs(amt)));
}

/**
 * Whether a customer has a credit note of an amount, or a supplier gives back a whole bill, or a part of one if the text says so: a
 * delivery service also pays out sales.
 */
function mayGetBack(id: string, amount: number, text: string): boolean {
  const isBack = (total: number): boolean => total === amount || (total > amount && REFUNDS.test(text));
  return (
    S.sales.some(
      (sale) => sale.ct === id && sale.kind === 'cn' && sale.status === 'issued' && docTotals(sale).total === amount,
    ) || S.bills.some((bill) => bill.ct === id && bill.status === 'approved' && isBack(docTotals(bill).total))
  );
}

/** What is bought at a customer's shop is no refund to that customer. */
export const PURCHASES = anyOf(['pos', 'purchase', 'شراء', 'مشتريات', 'نقاط بيع', 'نقاط البيع']);

export function fromCredit({ amt }: Readonly<BankLine>, text: string, credits: Credits): BankSuggestion | undefined {
  if (amt < 0 && PURCHASES.test(text)) return undefined;
  const amount = Math.abs(amt);
  const isRefund = ({ id, kind }: Readonly<Contact>): boolean =>
    kind === (amt < 0 ? 'customer' : 'supplier') && ((credits.left.get(id) ?? 0) >= amount || mayGetBack(id, amount, text));
  const [party, ...others] = partiesIn(text, credits).filter(isRefund);
  if (!party || others.length) return undefined;
  credits.left.set(party.id, r2((credits.left.get(party.id) ?? 0) - amount));
  return {
    kind: 'refund',
    ct: party.id,
    src: 'match',
    conf: UNSURE,
    why: `رد مبلغ: ${amt < 0 ? 'العميل' : 'المورد'} ${party.ar || party.en} في البيان`,
    whyEn: `A refund: the narrative names the ${party.kind} ${party.en || party.ar}`,
  };
}
