import { fxTotals } from '../../documents/currencies/currencies.ts';
import { append } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { type Open, openInvoices } from '../../ledger/balances/past-balances.ts';
import { todayISO } from '../../ledger/dates.ts';
import { inCurrency, isFx } from '../../ledger/documents/exchange.ts';
import { saleBalance } from '../../ledger/documents/sales.ts';
import { contact } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import { mayChange } from '../../tenancy/rights.ts';
import { type MessageKind, type Reminder, WA_DEF, waFill } from './messages.rules.ts';
import { isDead } from './payment-links.rules.ts';
import { dueDate } from './payment-links.ts';

/** The texts of invoice messages and reminders. */

export const waTpl = (kind: MessageKind): string => S.settings.wa?.[kind] || WA_DEF[kind];

const currencyWord = (): string => (cur() === 'SAR' ? L('ريال', 'SAR') : cur());

/** The address at which the invoice can still be paid. */
const payAddress = ({ pay }: Readonly<Sale>): string => (pay && pay.status !== 'paid' && !isDead(pay.status) ? pay.url : '');

/** The total in the currency of the invoice, with the word for that currency. */
function totalOf(invoice: Readonly<Sale>): { total: string; cur: string } {
  const foreign = fxTotals(invoice);
  if (!foreign || !isFx(invoice)) return { total: fmt(docTotals(invoice).total), cur: currencyWord() };
  const code = invoice.fc.cur;
  return { total: inCurrency(code, () => fmt(foreign.total)), cur: code };
}

export function waInvText(invoice: Readonly<Sale>): string {
  const address = payAddress(invoice);
  return waFill(waTpl('inv'), {
    name: nm(contact(invoice.ct)),
    no: invoice.no,
    date: invoice.date,
    due: dueDate(invoice),
    ...totalOf(invoice),
    amount: fmt(saleBalance(invoice)),
    link: address && L('للدفع الإلكتروني: ', 'Pay online: ') + address,
    company: nm(S.settings.company),
  });
}

/** The invoices that a reminder lists: the overdue ones, or all that are open. */
export const invoicesToRemind = (customer: string, all: boolean): Open<Sale>[] =>
  openInvoices().filter(([invoice]) => invoice.ct === customer && (all || dueDate(invoice) < todayISO()));

export function reminderText(customer: string, invoices: readonly Open<Sale>[]): string {
  const links = invoices.flatMap(([invoice]) => (payAddress(invoice) ? [`${invoice.no}: ${payAddress(invoice)}`] : []));
  return waFill(waTpl('rem'), {
    name: nm(contact(customer)),
    cur: currencyWord(),
    amount: fmt(sum(invoices, ([, balance]) => balance)),
    list: invoices.map(([{ no }, balance]) => `${no} (${fmt(balance)})`).join(L('، ', ', ')),
    link: links.length ? [L('للدفع الإلكتروني:', 'Pay online:'), ...links].join('\n') : '',
    company: nm(S.settings.company),
  });
}

/** Records a message that was opened. Returns false for users who only read. */
export function recordMessage(fields: Pick<Reminder, 'ct' | 'kind' | 'doc' | 'docs'>): boolean {
  if (!mayChange()) return false;
  append(S.reminders, { id: uid(), ...fields, at: nowISO(), by: CURU?.username ?? '', via: 'wa' });
  return true;
}
