import { S } from '../../../kernel/state.ts';
import type { OpenDocument } from '../../../ledger/documents/allocation.ts';
import { contact, entry } from '../../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../../ledger/money.ts';
import type { Contact } from '../../../ledger/records.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import { type BankLine, type BankSuggestion, entryOf } from '../bank.rules.ts';
import { inDateOrder } from '../bank-book.ts';
import { payerIn } from '../bank-keywords.ts';
import { numberOf } from '../bank-suggestion.ts';
import { isCardPayment, mayPaySale } from '../card-sales.ts';
import { highestTransferFee } from './bank-fees.ts';
import { anyOf, CHEQUE } from './bank-patterns.ts';
import type { Context } from './bank-sources.ts';
import { isCashDeposit } from './cash-deposits.ts';
import { UNSURE } from './entry-matches.ts';
import { areRound } from './entry-sums.ts';
import { addTo, type ReadLine, type Side } from './line-names.ts';
import { isWholeWord, Phrases } from './phrases.ts';

/** Finds the customers of payments whose text doesn't name them, and whose amount isn't that of an invoice. */

/** Another invoice this near to an amount, as a part of it, may be meant as well: among many, some balance is near any amount. */
const ALIKE = 0.1;
/** Only the amount speaks for the invoice. */
const BY_AMOUNT = 0.7;

/** Of more open invoices than these, some come to any amount. */
const FEW_INVOICES = 20;

/** Money that pays no invoice. */
export const OTHER_INCOME = anyOf([
  ...['capital', 'loan', 'finance', 'financing', 'interest', 'profit', 'dividend', 'insurance', 'subsidy', 'support'],
  ...['رأس مال', 'رأس المال', 'قرض', 'تمويل', 'فائدة', 'فوائد', 'أرباح', 'عوائد', 'تأمين', 'تعويض', 'دعم'],
]);
/** A bank and its services stand in the texts of all customers. */
const BANK = anyOf(['bank', 'banking', 'بنك', 'مصرف', 'حساب']);

/** Whether the words about a payer tell who it is. A single one may be a way of payment, or the first name of several people. */
const isName = (payer: string): boolean => payer.includes(' ') && !BANK.test(payer);

type Payments = readonly Readonly<BankLine>[];

/** Cheques have the place or the bank of their clearing in the text: it is the same for everybody. */
const CHEQUES = anyOf([CHEQUE, 'clearing', 'clg', 'مقاصة']);

/** The customer of each earlier payment by these payers; an empty one where it was no customer's money. */
function* knownPayers(payers: readonly string[]): Generator<void, Map<string, string[]>> {
  const phrases = new Phrases<string>();
  for (const payer of payers) phrases.add(payer, payer);
  const customers = new Map<string, string[]>();
  for (const line of S.bankLines) {
    yield;
    const posted = line.amt > 0 ? entry(entryOf(line)) : undefined;
    if (!posted) continue;
    const text = bNorm(line.desc);
    const known = CHEQUES.test(text) ? [] : phrases.in(text, isWholeWord);
    for (const payer of known) addTo(customers, payer, posted.lines.find(({ ct }) => ct)?.ct ?? '');
  }
  return customers;
}

/** The open invoices by their balance. */
class OpenInvoices {
  readonly #open: readonly OpenDocument[];

  constructor(documents: readonly OpenDocument[]) {
    this.#open = documents.filter(({ balance }) => balance > 0).sort((a, b) => a.balance - b.balance);
  }

  /** The only one whose balance is an amount, or at most so much more. */
  only(amount: number, more = 0): OpenDocument | undefined {
    let [from, to] = [0, this.#open.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if ((this.#open[middle]?.balance ?? 0) < amount - halfUnit()) from = middle + 1;
      else to = middle;
    }
    const [only, next] = this.#open.slice(from, from + 2);
    const most = amount + more + halfUnit();
    return only && only.balance <= most && !(next && next.balance <= most) ? only : undefined;
  }
}

const receiptFor = ({ document }: OpenDocument, why: string, whyEn: string): BankSuggestion => ({
  kind: 'customer_receipt',
  ct: document.ct,
  src: 'match',
  conf: BY_AMOUNT,
  prefer: document.id,
  why: `${why}: ${numberOf(document)}`,
  whyEn: `${whyEn}: ${numberOf(document)}`,
});

function* receiptsFrom(payer: string, customer: Readonly<Contact>, paid: Payments, owed: number) {
  let left = owed;
  for (const { id, amt } of paid) {
    if (amt > left + halfUnit()) continue;
    left = r2(left - amt);
    const suggestion: BankSuggestion = {
      kind: 'customer_receipt',
      ct: customer.id,
      src: 'match',
      conf: UNSURE,
      why: `سبق أن دفع «${payer}» عن ${customer.ar || customer.en}`,
      whyEn: `“${payer}” has paid for ${customer.en || customer.ar} before`,
    };
    yield [id, suggestion] as const;
  }
}

/** What several invoices of one customer in a row come to, with the first of them. Sums of two customers don't count. */
function invoicesTogether({ documents, byParty }: Side): Map<number, OpenDocument | undefined> {
  const sums = new Map<number, OpenDocument | undefined>();
  const isOpen = ({ balance }: OpenDocument): boolean => balance > 0;
  if (documents.filter(isOpen).length > FEW_INVOICES) return sums;
  for (const own of byParty.values()) {
    const open = own.filter(isOpen);
    for (const [at, first] of open.entries()) {
      const amounts = [first.balance];
      for (const { balance } of open.slice(at + 1)) {
        amounts.push(balance);
        const total = sum(amounts);
        sums.set(total, sums.has(total) || areRound(amounts) ? undefined : first);
      }
    }
  }
  return sums;
}

/** Several open invoices of an amount that are all one customer's, the oldest last. */
function equalInvoices({ byAmount }: Side, amount: number): OpenDocument[] {
  const equal = (byAmount.get(amount) ?? []).filter(({ balance }) => balance === amount);
  const customers = new Set(equal.map(({ document }) => document.ct));
  return equal.length < 2 || customers.size > 1 ? [] : equal.sort((a, b) => inDateOrder(a.document, b.document)).reverse();
}

export function* findOtherPayers(lines: readonly ReadLine[], { found, sideOf }: Context): Generator<void, void> {
  const mayPay = ({ line, text }: ReadLine): boolean =>
    mayPaySale(line, text) && !isCardPayment(line, text) && !isCashDeposit(line.amt, text) && !OTHER_INCOME.test(text);
  const payments = lines.filter(mayPay);
  if (!payments.length) return;
  const byPayer = new Map<string, Readonly<BankLine>[]>();
  for (const { line, text } of payments) addTo(byPayer, payerIn(text), line);

  const side = sideOf(1);
  const { documents, byParty, byWord } = side;
  const invoices = new OpenInvoices(documents);
  const customers = yield* knownPayers([...byPayer.keys()].filter(isName));
  const mayBeFrom = (payer: string, { document }: OpenDocument): boolean =>
    (customers.get(payer) ?? []).every((known) => known === document.ct);
  for (const [payer, paid] of byPayer) {
    yield;
    const [known = '', ...others] = customers.get(payer) ?? [];
    // Once may be by chance, as with words that aren't a name.
    const customer = others.length && others.every((other) => other === known) ? contact(known) : undefined;
    if (customer) {
      const owed = sum(byParty.get(known) ?? [], ({ balance }) => balance);
      for (const [id, suggestion] of receiptsFrom(payer, customer, paid, owed)) found.set(id, suggestion);
      continue;
    }
    const invoice = paid.length > 1 ? invoices.only(sum(paid, ({ amt }) => amt)) : undefined;
    if (!invoice || !mayBeFrom(payer, invoice)) continue;
    const suggestion = receiptFor(invoice, 'دفعات مجموعها رصيد الفاتورة', 'Payments that come to the balance of');
    for (const { id } of paid) found.set(id, suggestion);
  }

  const equal = new Map<number, OpenDocument[]>();
  const together = invoicesTogether(side);
  const lessFee = new Map<OpenDocument, Readonly<BankLine>[]>();
  for (const { line, text } of payments) {
    yield;
    // A part of a customer's name may be that of somebody else.
    if (found.has(line.id) || byWord.in(text).length) continue;
    const payer = payerIn(text);
    const left = equal.get(line.amt) ?? equalInvoices(side, line.amt);
    equal.set(line.amt, left);
    const oldest = left.at(-1);
    if (oldest && mayBeFrom(payer, oldest)) {
      left.pop();
      found.set(
        line.id,
        receiptFor(oldest, 'أقدم فواتير عميل واحد بهذا المبلغ', "The oldest of one customer's invoices for this amount"),
      );
      continue;
    }
    const first = together.get(line.amt);
    if (first && mayBeFrom(payer, first)) {
      found.set(line.id, receiptFor(first, 'فواتير مجموعها هذا المبلغ، أولها', 'Invoices that come to this amount, from'));
      together.delete(line.amt);
      continue;
    }
    const invoice = invoices.only(line.amt * (1 - ALIKE), line.amt * ALIKE * 2);
    const fee = (invoice?.balance ?? 0) - line.amt;
    const isFee = fee > 0 && fee <= highestTransferFee(line.amt);
    if (invoice && isFee && mayBeFrom(payer, invoice)) addTo(lessFee, invoice, line);
  }
  for (const [invoice, [line, ...others]] of lessFee) {
    if (!line || others.length) continue;
    const fee = fmt(invoice.balance - line.amt);
    found.set(line.id, receiptFor(invoice, `رصيد الفاتورة بعد رسوم ${fee}`, `The balance of an invoice less a fee of ${fee}`));
  }
}
