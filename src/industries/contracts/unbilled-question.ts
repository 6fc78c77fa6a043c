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

const neverBill = (contract: Contract, billings: readonly Billing[]): string =>
  L(`عدم فوترة ${billed(contract, billings)} نهائياً؟`, `Never bill ${billed(contract, billings)}?`);

const billFirst = (): string => L('لفوترتها أولاً اضغط «إصدار المستحق».', 'To bill it first, press "Issue what is due".');

function beforeEnd(contract: Contract, today: string): string {
  const unbilled = unbilledOn(today, contract);
  if (!unbilled.length) return '';
  const isDue = unbilled.every(({ date }) => date <= today);
  const endFirst = L(
    `لفوترتها أولاً عدّل نهاية العقد إلى ${ltr(today)} ثم اضغط «إصدار المستحق».`,
    `To bill it first, change the end of the contract to ${today}, then press "Issue what is due".`,
  );
  return `${neverBill(contract, unbilled)} ${isDue ? billFirst() : endFirst}`;
}

function beforePause(contract: Contract, today: string): string {
  // Periods whose draft was deleted are still billed after the pause.
  const unbilled = unbilledOn(today, { ...contract, open: [] });
  const due = unbilled.filter(({ date }) => date <= today);
  const running = unbilled.find(({ date }) => date > today);
  const sentences = [
    due.length > 0 && `${neverBill(contract, due)} ${billFirst()}`,
    running &&
      L(
        `إذا بقي العقد موقوفاً في ${ltr(running.date)}، فلن تصدر فاتورة ${billed(contract, [running])}.`,
        `If the contract is still paused on ${running.date}, the invoice for ${billed(contract, [running])} is skipped.`,
      ),
  ];
  return sentences.filter(Boolean).join(' ');
}

/** Asks in the open dialog of the contract. Returns whether there is something to ask. */
export function asksAboutUnbilled(contract: Contract, status: ServiceContract['status']): boolean {
  if (status === 'active') return false;
  const isEnd = status === 'ended';
  const question = (isEnd ? beforeEnd : beforePause)(contract, todayISO());
  if (!question) return false;
  askWith(html`
    <span>${question}</span>
    <button class="btn sm danger" data-a="conpause" data-id="${contract.id}" data-v="${status}" data-anyway>
      ${isEnd ? L('إنهاء على أي حال', 'End anyway') : L('إيقاف على أي حال', 'Pause anyway')}
    </button>
  `);
  return true;
}
