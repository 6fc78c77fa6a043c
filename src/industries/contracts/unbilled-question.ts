import { html } from '../../kernel/html.ts';
import { L, ltr, periodText } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { fmt } from '../../ledger/money.ts';
import { askWith } from '../../shell/dialog.ts';
import { type Billing, conTotal, type ServiceContract, unbilledOn } from './contracts.rules.ts';

/** The question before a contract ends or pauses with something left to bill. */

type Contract = Readonly<ServiceContract>;

/** The days that invoices of a contract bill, neighbours joined, and their total. */
function billed(contract: Contract, billings: readonly Billing[]): string {
  const periods: Pick<Billing, 'from' | 'to'>[] = [];
  for (const { from, to } of billings) {
    const last = periods.at(-1);
    if (last && addDays(last.to, 1) === from) last.to = to;
    else periods.push({ from, to });
  }
  const days = periods.map(({ from, to }) => periodText(from, to)).join(L('، ', ', '));
  const total = fmt(billings.length * conTotal(contract));
  return `${days} (${L(ltr(total), total)})`;
}

/** What to ask before a contract ends or pauses; empty when nothing is left to bill. */
function questionBefore(isEnd: boolean, contract: Contract): string {
  const today = todayISO();
  // Periods whose draft was deleted are still billed after a pause.
  const unbilled = unbilledOn(today, isEnd ? contract : { ...contract, open: [] });
  const due = unbilled.filter(({ date }) => date <= today);
  const [running] = unbilled;
  if (!running) return '';

  if (!due.length && !isEnd)
    return L(
      `تستحق فاتورة ${billed(contract, [running])} في ${ltr(running.date)}، ولا تصدر ما دام العقد موقوفاً.`,
      `The invoice for ${billed(contract, [running])} falls due on ${running.date}, and isn't issued while the contract is paused.`,
    );
  const left = billed(contract, isEnd ? unbilled : due);
  const neverBill = L(`ترك ${left} دون فوترة نهائياً؟`, `Never bill ${left}?`);
  const billFirst = due.length
    ? L('لفوترة المستحق أولاً اضغط «إصدار المستحق».', 'To bill what is due first, press "Issue what is due".')
    : L(
        `لفوترتها كاملةً عدّل نهاية العقد إلى ${ltr(today)} ثم اضغط «إصدار المستحق».`,
        `To bill it in full, change the end of the contract to ${today}, then press "Issue what is due".`,
      );
  return `${neverBill} ${billFirst}`;
}

/** Asks in the open dialog of the contract. Returns whether there is something to ask. */
export function asksAboutUnbilled(contract: Contract, status: ServiceContract['status']): boolean {
  if (status === 'active') return false;
  const isEnd = status === 'ended';
  const question = questionBefore(isEnd, contract);
  if (!question) return false;
  askWith(html`
    <span>${question}</span>
    <button class="btn sm danger" data-a="conpause" data-id="${contract.id}" data-v="${status}" data-anyway>
      ${isEnd ? L('إنهاء على أي حال', 'End anyway') : L('إيقاف على أي حال', 'Pause anyway')}
    </button>
  `);
  return true;
}
