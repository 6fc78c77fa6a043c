import { S } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { supplierAccounts } from '../../ledger/balances/party-accounts.ts';
import { acc, accLabel, contact, role } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import { filesVat } from '../../ledger/vat/vat-periods.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Money that came back from suppliers. Until their credit note is entered, the purchase stays a cost, or its goods in stock. */

/** The part of a refund that exchange differences may leave on the supplier's account. */
const ROUNDING = 0.02;

interface Refund {
  no: string;
  date: string;
  amount: number;
}

/** What entries by hand have on the account of a supplier. */
interface ByHand {
  refunds: Refund[];
  credited: number;
  /** The balance of an earlier system. */
  opening: number;
}

const isMoney = ({ acc: code }: { acc: string }): boolean => !!acc(code)?.cash;

function entriesByHand(): Map<string, ByHand> {
  const payable = role('ap');
  const suppliers = new Map<string, ByHand>();
  for (const entry of S.entries) {
    const { no, date, lines, status, opening, reversedBy, reversalOf } = entry;
    if (status !== 'posted' || reversedBy || reversalOf || !isManual(entry)) continue;
    const others = lines.filter(({ acc: code }) => code !== payable);
    for (const ct of new Set(lines.flatMap((line) => (line.acc === payable && line.ct ? line.ct : [])))) {
      const own = suppliers.get(ct) ?? { refunds: [], credited: 0, opening: 0 };
      suppliers.set(ct, own);
      const owed = sum(lines, (line) => (line.acc === payable && line.ct === ct ? line.cr - line.dr : 0));
      if (opening) own.opening += owed;
      // Opening balances that were typed in a journal entry have money and suppliers, too, but not alone.
      else if (owed > 0 && others.length && others.every(isMoney)) own.refunds.push({ no, date, amount: owed });
      else if (owed < 0 && !others.some(isMoney)) own.credited -= owed;
    }
  }
  return suppliers;
}

const total = (refunds: readonly Refund[]): number => sum(refunds, ({ amount }) => amount);

/**
 * What is owed to a supplier because of refunds alone. Nothing when more is owed than came back: then it comes from something else, such as
 * purchases that were entered without a bill.
 */
function owedFor(ct: string, { refunds, credited, opening }: ByHand): number {
  const left = r2(total(refunds) - credited);
  const owed = -(supplierAccounts().get(ct)?.onAccount ?? 0);
  // The opening balance may have been paid since.
  return [owed, r2(owed - opening)].find((amount) => amount > left * ROUNDING && amount <= left * (1 + ROUNDING)) ?? 0;
}

function wayOut(): string {
  const [payable, adjustments] = [accLabel(role('ap')), accLabel(role('inv_adj'))];
  const vat = filesVat() && accLabel(role('vat_in'));
  const goods = S.items.some(({ type }) => type === 'stock')
    ? L(
        ` وما رجع من البضاعة أخرجه أولاً بتسوية جرد كميتها سالبة على حساب ${adjustments}، وضع هذا الحساب مكان حساب الفاتورة.`,
        ` If goods went back, first take them out with a stock adjustment of a negative quantity against ${adjustments}, and credit that account instead.`,
      )
    : '';
  return (
    L(
      `أدخل إشعاره الدائن بقيد يومية: ${payable} مدين باسم المورد، وحساب الفاتورة ${vat ? `و${vat} دائنان` : 'دائن'}.`,
      `Enter the credit note as a journal entry: debit ${payable} with the supplier, credit the account of the bill${vat ? ` and ${vat}` : ''}.`,
    ) +
    goods +
    L(' وإن كان المبلغ حوالة إليه لم تُنفذ فادفعها من جديد', ' If it was a transfer to the supplier that has failed, pay it again')
  );
}

export function supplierRefunds({ end }: { end: string }): CloseFinding[] {
  return [...entriesByHand()].flatMap(([ct, byHand]): CloseFinding[] => {
    const refunds = byHand.refunds.filter(({ date }) => date <= end);
    const owed = refunds.length ? owedFor(ct, byHand) : 0;
    if (!owed) return [];
    // Earlier ones have their credit note.
    const numbers = refunds.filter((_, at) => total(refunds.slice(at + 1)) < owed).map(({ no }) => ltr(no));
    return [
      {
        id: `refund-${refunds.at(-1)?.no}`,
        sev: 'warn',
        t: `${L('مبلغ رده مورد بلا إشعار دائن: ', 'Money back from a supplier without a credit note: ')}${nm(contact(ct))}`,
        d: `${listed(numbers)} · ${fmt(owed)} ${cur()}. ${wayOut()}`,
        go: 'journal',
      },
    ];
  });
}
