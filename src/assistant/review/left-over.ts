import { amountKey } from '../../intake/bank/bank.rules.ts';
import { type BankBookItem, bLinked, bookOn, itemsOn } from '../../intake/bank/bank-book.ts';
import { payerIn } from '../../intake/bank/bank-keywords.ts';
import { bRecData } from '../../intake/bank/bank-reconciliation.ts';
import { CARD_ROLE } from '../../intake/bank/card-sales.rules.ts';
import { addTo } from '../../intake/bank/matching/line-names.ts';
import { DAYS_TO_PAYOUT } from '../../intake/bank/matching/link-payouts.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { addDays, daysBetween } from '../../ledger/dates.ts';
import { accLabel, openBooks, role, voucher } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import type { Voucher } from '../../ledger/records.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';
import { revenueFromBank } from './paid-as-revenue.ts';

/** Money that should have arrived by now: in the books, but not on the bank statement, or still on the account of card payments. */

/** How many days the bank may take for money in, for payments, and for cheques. */
const DAYS_IN = 7;
const DAYS_OUT = 14;
const DAYS_CHEQUE = 31;

/** How many days payments by card may take to reach the bank. */
const DAYS_CARDS = 14;
/** The share of card payments that is kept as a commission: by banks, and at most by companies that offer instalments. */
const USUAL_COMMISSION = 0.04;
const HIGHEST_COMMISSION = 0.15;

const MOST_LISTED = 5;
/** Among more entries than these, some come to a difference by chance. */
const MOST_BEFORE = 8;

const voucherOf = ({ entry: { src } }: BankBookItem) => (src?.t === 'voucher' ? voucher(src.id) : undefined);

/** Whether an amount may be that of a cheque. Some write a word or the bank before its number. */
const isCheque = (item: BankBookItem): boolean => /\d{4,}$/.test(voucherOf(item)?.ref ?? '');

/** Whether the bank should have shown an amount until a day. */
const isLate = (item: BankBookItem, until: string): boolean =>
  item.entry.date < addDays(until, -(isCheque(item) ? DAYS_CHEQUE : item.amt > 0 ? DAYS_IN : DAYS_OUT));

/** Whether payments from before the first line come to the difference: the bank shows them later. */
function isOnItsWay(account: string, start: string, diff: number): boolean {
  const taken = bLinked();
  const sums = new Set([0]);
  const from = addDays(start, -DAYS_CHEQUE);
  const payments = bookOn(account).filter(
    ({ entry: { id, date }, amt }) => amt < 0 && date < start && date >= from && !taken.has(amountKey(account, id, amt)),
  );
  for (const { amt } of payments.slice(-MOST_BEFORE)) for (const some of [...sums]) sums.add(r2(some + amt));
  return sums.has(diff);
}

const reconciliation = readOnce((account = '') => bRecData(account));

function notOnStatement(account: string, month: string, end: string): CloseFinding[] {
  const { asOf, start, deposits, cheques, unposted, diff } = reconciliation(account);
  // An open line may be the one of an earlier entry.
  const until = unposted[0]?.date ?? asOf;
  const waiting = [...deposits, ...cheques];
  const isTakenBack = (item: BankBookItem): boolean => waiting.some(({ amt }) => amt === -item.amt);
  // Some set a line aside whose payment they have entered by hand.
  const setAside = S.bankLines.filter(({ acc, status }) => acc === account && status === 'ignored');
  const isSetAside = ({ entry: { date }, amt }: BankBookItem): boolean =>
    setAside.some((line) => r2(line.amt) === amt && Math.abs(daysBetween(line.date, date)) <= DAYS_CHEQUE);
  // What is older was named in earlier months.
  const from = addDays(`${month}-01`, -DAYS_CHEQUE);
  const late = waiting.filter(
    (item) => item.entry.date >= from && item.entry.date <= end && isLate(item, until) && !isTakenBack(item) && !isSetAside(item),
  );
  const go = { go: 'bankrec', f: ['bkacc', account] } as const;
  if (late.length) {
    const listed = late.slice(0, MOST_LISTED).map((item) => `${voucherOf(item)?.no ?? item.entry.no} ${fmt(item.amt)}`);
    const rest = late.length > MOST_LISTED ? L(' … والباقي في «تقرير التسوية»', ' … and the rest under “Reconciliation”') : '';
    const cash = accLabel(role('cash'));
    const cards = late.some(({ amt }) => amt > 0) && openBooks.role(CARD_ROLE);
    const byCard = cards
      ? L(`. وما دُفع بالبطاقة فمكانه ${accLabel(cards)}`, `. What was paid by card belongs on ${accLabel(cards)}`)
      : '';
    const byCheque = late.some(isCheque)
      ? L('. أما الشيك الذي لم يُصرف بعد فاتركه كما هو', ". Leave a cheque that hasn't been cashed yet as it is")
      : '';
    return [
      {
        id: `left-${account}`,
        sev: 'bad',
        t: L(
          `مبالغ في الدفاتر لم تظهر في كشف ${accLabel(account)}: ${ltr(fmt(sum(late, ({ amt }) => amt)))} ${cur()}`,
          `Money in the books that the statement of ${accLabel(account)} doesn't show: ${fmt(sum(late, ({ amt }) => amt))} ${cur()}`,
        ),
        d:
          L(
            `${listed.map(ltr).join('، ')}${rest}. إن كانت حركتها في الكشف قد سُجلت مرة أخرى فألغِ سندها الثاني، ثم اختر للحركة «قيد موجود». وما دُفع نقداً فمكانه ${cash}: عدّل سنده واختر هذا الحساب. وألغِ ما لم يُدفع أصلاً وما سُجل مرتين`,
            `${listed.join(', ')}${rest}. If their lines on the statement were entered once more, cancel that second voucher, then choose “Existing entry” for the line. What was paid in cash belongs on ${cash}: edit its voucher and choose this account. Cancel what was never paid or is there twice`,
          ) +
          byCheque +
          byCard,
        ...go,
      },
    ];
  }
  if (unposted.length || setAside.length || !diff || isOnItsWay(account, start, diff)) return [];
  return [
    {
      id: `diff-${account}`,
      sev: 'warn',
      t:
        L(`فرق بين الدفاتر وكشف ${accLabel(account)}: `, `The books differ from the statement of ${accLabel(account)}: `) +
        `${fmt(diff)} ${cur()}`,
      d: L(
        `أدخل رصيد الحساب قبل ${ltr(start)} إن كان ناقصاً، واستورد ما ينقص بين الكشوف`,
        `Enter the balance from before ${start} if it is missing, and import what is missing between the statements`,
      ),
      ...go,
    },
  ];
}

/** Receipts of one payer that were entered as revenue and come to an amount, less a commission. */
function enteredBefore(owed: number): readonly string[] {
  const byPayer = new Map<string, Readonly<Voucher>[]>();
  for (const [receipt, { desc }] of revenueFromBank()) addTo(byPayer, payerIn(bNorm(desc)), receipt);
  const isPaid = (receipts: readonly Readonly<Voucher>[]): boolean => {
    const paid = sum(receipts, ({ amount }) => amount);
    return paid <= owed + halfUnit() && paid >= owed * (1 - HIGHEST_COMMISSION);
  };
  return ([...byPayer.values()].find(isPaid) ?? []).map(({ no }) => no);
}

function adviceFor(account: string, balance: number, received: number): string {
  const label = accLabel(account);
  if (balance < 0)
    return L(
      `إن دفع عميل فاتورة بالبطاقة فاختر ${label} في سند قبضها بدل البنك`,
      `If a customer has paid an invoice by card, choose ${label} in its receipt instead of the bank`,
    );
  const receipts = enteredBefore(balance);
  if (!receipts.length && balance <= received * HIGHEST_COMMISSION)
    return L(
      `إن كان الفرق عمولة فأدخل سند صرف من ${label} إلى ${accLabel(role('bank_chg'))}`,
      `If this is a commission, enter a payment from ${label} to ${accLabel(role('bank_chg'))}`,
    );
  const cancel = L(
    `. قد تكون دفعاتها مسجلة إيراداً، فألغِ هذه السندات أولاً: ${receipts.map(ltr).join('، ')}`,
    `. Its payments may be entered as revenue, so cancel these receipts first: ${receipts.join(', ')}`,
  );
  const choose = L(
    `إن دفعتها شركة تقسيط أو شركة مدفوعات فاختر لحركاتها في شاشة البنك الحساب ${label}`,
    `If a payment company has paid them, choose ${label} for its lines on the bank page`,
  );
  return receipts.length ? choose + cancel : choose;
}

/** What customers have paid by card or link and the bank should have shown by now, or has shown without a payment. */
function onTheWay(system: string, days: number, end: string): CloseFinding[] {
  const account = openBooks.role(system);
  if (!account || !S.bankLines.length) return [];
  const items = [...itemsOn(account)];
  // Statements of other accounts may be imported earlier than the one with these payments.
  const banks = new Set(items.flatMap(({ entry, amt }) => (amt < 0 ? entry.lines.map(({ acc }) => acc) : [])));
  const paid = S.bankLines.filter(({ acc }) => banks.has(acc));
  const last = (paid.length ? paid : S.bankLines).reduce((latest, { date }) => (date > latest ? date : latest), '');
  const until = addDays(last, -days);
  const balance = sum(items, ({ amt }) => amt);
  const received = sum(items, ({ amt }) => Math.max(amt, 0));
  const isNew = ({ entry: { date }, amt }: BankBookItem): boolean => amt > 0 && (date > until || date > end);
  const late = balance < 0 ? -balance : r2(balance - sum(items.filter(isNew), ({ amt }) => amt));
  if (late <= (balance < 0 ? halfUnit() : received * USUAL_COMMISSION)) return [];
  const title =
    balance < 0
      ? L('دفع البنك عن البطاقات أكثر مما سُجل: ', 'The bank has paid more for cards than was entered: ')
      : L('مدفوعات بالبطاقة لم تصل إلى البنك حتى الآن: ', 'Payments by card that have not reached the bank yet: ');
  return [
    {
      id: `way-${account}`,
      sev: 'bad',
      t: `${title}${fmt(late)} ${cur()}`,
      d: adviceFor(account, balance, received),
      go: 'bankrec',
    },
  ];
}

export function leftOver({ month, end }: { month: string; end: string }): CloseFinding[] {
  const accounts = new Set(S.bankStmts.map(({ acc }) => acc));
  return [
    ...[...accounts].flatMap((account) => notOnStatement(account, month, end)),
    ...onTheWay(CARD_ROLE, DAYS_CARDS, end),
    ...onTheWay('pay_clear', DAYS_TO_PAYOUT, end),
  ];
}
