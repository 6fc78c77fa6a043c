import { fxTotals } from '../../documents/currencies/currencies.ts';
import { append } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import type { L, Named } from '../../kernel/texts.ts';
import { accountOf, dueOf } from '../../ledger/balances/party-accounts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { inCurrency, isFx } from '../../ledger/documents/exchange.ts';
import { askedOf, openPartOf } from '../../ledger/documents/offsets.ts';
import { contact } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import { mayChange } from '../../tenancy/rights.ts';
import { type MessageKind, type Reminder, WA_DEF, waFill } from './messages.rules.ts';
import { isDead, isTooHigh } from './payment-links.rules.ts';

/** The texts of invoice messages and reminders. */

export const waTpl = (kind: MessageKind): string => S.settings.wa?.[kind] || WA_DEF[kind];

/** What is filled into a message has the language of its text, whatever that of the page is. */
const wordsOf =
  (kind: MessageKind): typeof L =>
  (ar, en) =>
    /[\u0621-\u064A]/.test(waTpl(kind)) ? ar : en;

const nameOf = ({ ar = '', en = '' }: Named = {}, say: typeof L): string => say(ar || en, en || ar);

const currencyWord = (say: typeof L): string => (cur() === 'SAR' ? say('ريال', 'SAR') : cur());

/** The address at which the invoice can still be paid, unless it asks for more than is owed by now. */
const payAddress = ({ pay }: Readonly<Sale>, owed: number): string =>
  pay && pay.status !== 'paid' && !isDead(pay.status) && !isTooHigh(pay, owed) ? pay.url : '';

/** The total in the currency of the invoice, with the word for that currency. */
function totalOf(invoice: Readonly<Sale>, say: typeof L): { total: string; cur: string } {
  const foreign = fxTotals(invoice);
  if (!foreign || !isFx(invoice)) return { total: fmt(docTotals(invoice).total), cur: currencyWord(say) };
  const code = invoice.fc.cur;
  return { total: inCurrency(code, () => fmt(foreign.total)), cur: code };
}

/** What is left to pay of an invoice, if the customer has something on account. */
function leftText(balance: number, owed: number, say: typeof L): string {
  const used = r2(balance - owed);
  if (used <= halfUnit()) return '';
  const [amount, left] = [used, owed].map((figure) => `${fmt(figure)} ${currencyWord(say)}`);
  return say(
    ` المتبقي منها ${left} بعد خصم ${amount} من رصيدكم لدينا.`,
    ` Left to pay: ${left}, after ${amount} on your account.`,
  );
}

export function waInvText(invoice: Readonly<Sale>): string {
  const { balance = 0, owed = 0 } = openPartOf(invoice) ?? {};
  const address = payAddress(invoice, owed);
  const say = wordsOf('inv');
  return waFill(waTpl('inv'), {
    name: nameOf(contact(invoice.ct), say),
    no: invoice.no,
    date: invoice.date,
    due: dueOf(invoice),
    ...totalOf(invoice, say),
    amount: fmt(owed),
    left: leftText(balance, owed, say),
    link: address && say('للدفع الإلكتروني: ', 'Pay online: ') + address,
    company: nameOf(S.settings.company, say),
  });
}

/** A reminder with the invoices that it lists: the overdue ones, or all that are open. */
interface ReminderText {
  text: string;
  docs: string[];
}

export function reminderOf(customer: string, all: boolean): ReminderText {
  const { documents, onAccount } = askedOf(customer, accountOf(customer));
  const say = wordsOf('rem');
  const listed = documents.filter(({ document, owed }) => owed > halfUnit() && (all || dueOf(document) < todayISO()));
  const links = listed.flatMap(({ document, owed }) => {
    const address = payAddress(document as Sale, owed);
    return address ? [`${document.no}: ${address}`] : [];
  });
  // What is owed without an invoice has no date on which it is due.
  const other = all ? Math.max(0, -onAccount) : 0;
  const used = sum(listed, ({ balance, owed }) => balance - owed);
  const list = [
    ...listed.map(({ document: { no }, balance }) => `${no} (${fmt(balance)})`),
    other > 0 && say(`أرصدة أخرى (${fmt(other)})`, `other balances (${fmt(other)})`),
    used > 0 && say(`بعد خصم ${fmt(used)} من رصيدكم لدينا`, `less ${fmt(used)} on your account`),
  ];
  const text = waFill(waTpl('rem'), {
    name: nameOf(contact(customer), say),
    cur: currencyWord(say),
    amount: fmt(other + sum(listed, ({ owed }) => owed)),
    list: list.filter(Boolean).join(say('، ', ', ')),
    link: links.length ? [say('للدفع الإلكتروني:', 'Pay online:'), ...links].join('\n') : '',
    company: nameOf(S.settings.company, say),
  });
  return { text, docs: listed.map(({ document }) => document.id) };
}

/** Records a message that was opened. Returns false for users who only read. */
export function recordMessage(fields: Pick<Reminder, 'ct' | 'kind' | 'doc' | 'docs'>): boolean {
  if (!mayChange()) return false;
  append(S.reminders, { id: uid(), ...fields, at: nowISO(), by: CURU?.username ?? '', via: 'wa' });
  return true;
}
