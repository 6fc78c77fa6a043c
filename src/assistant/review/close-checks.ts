/*
 * Runs a fixed list of checks over the books as they stand at the end of a month and returns what
 * they find, with a severity, a text in the current language and a screen to go to. closeFindings
 * builds one CloseBooks for the month and passes it to the functions in CHECKS, which return an
 * empty array when there is nothing to tell. They share its bills, already without the void ones,
 * and its cache of totals; other records come straight from S or from ledger functions, mostly
 * limited to dates up to the month's end. The findings are then sorted by severity. closeMonth
 * stands apart and picks the month a review starts with.
 */
import { readingOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { counted, isolated, L, ltr, nm, westernDigits } from '../../kernel/texts.ts';
import { nextDepPeriod, previewDep } from '../../ledger/assets/depreciation.ts';
import { contactBals, invGL, profitFor } from '../../ledger/balances/balances.ts';
import { isBeforeBooks } from '../../ledger/balances/books-begin.ts';
import { deniedClosings, unansweredClosings } from '../../ledger/balances/open-results.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { ctyP } from '../../ledger/countries.ts';
import { addDays, daysBetween, fyStartFor, monLabel, monthEnd, NO_END, ymAdd, ymOf } from '../../ledger/dates.ts';
import { referenceOf } from '../../ledger/documents/bills.ts';
import { acc, accLabel, contact, item, openBooks, role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, SAME_QTY, sum } from '../../ledger/money.ts';
import { empActiveIn } from '../../ledger/payroll/payroll.ts';
import { invAccounts } from '../../ledger/posting/item-accounts.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { Bill, DocTotals, StockDoc } from '../../ledger/records.ts';
import {
  inTransit,
  priceDifferences,
  undeliveredInvoices,
  undeliveredText,
  unreceived,
  unreceivedBills,
  unreceivedText,
} from '../../ledger/stock/awaited-goods.ts';
import { stockMap, unbilledDocs } from '../../ledger/stock/stock.ts';
import { vatEntries } from '../../ledger/vat/vat-entries.ts';
import { filesVat, periodName, periodsDue, vatPeriodOn } from '../../ledger/vat/vat-periods.ts';
import { roundingOf } from '../../management/production/production.rules.ts';
import { cur } from '../../shell/cells.ts';
import { requestsThrough } from '../../tenancy/approvals/period-lock.ts';
import { RTYPES } from '../../tenancy/approvals/requests.rules.ts';
import type { Severity } from '../explanations/analysis-calls.rules.ts';
import { cardRevenue } from './card-revenue.ts';
import type { CloseFinding } from './close-finding.ts';
import { untaxedDeposits } from './deposits.ts';
import { dueEntries, unissued } from './due-checks.ts';
import { feesBilled } from './fees-billed.ts';
import { unsettledLeavers } from './leavers-check.ts';
import { leftOver } from './left-over.ts';
import { loansWithoutInterest } from './loan-interest.ts';
import { billedAhead, unspread } from './other-months.ts';
import { paidAndBilled } from './paid-and-billed.ts';
import { paidAsRevenue } from './paid-as-revenue.ts';
import { paidWithoutCost } from './paid-without-cost.ts';
import { rentTwice } from './rent-twice.ts';
import { salariesTwice } from './salaries-twice.ts';
import { storeOrders } from './store-orders.ts';
import { supplierRefunds } from './supplier-refunds.ts';
import { takeover } from './takeover-check.ts';
import { unallocatedCosts } from './unallocated-costs.ts';
import '../../intake/bank/bank.rules.ts';

/** What should be put right before a month is closed. The checks read the books and change nothing. */

/** The supplier bills that are not void, with what the checks ask about them again and again. */
interface CloseBooks {
  /**
   * Written as YYYY-MM, so that months compare correctly as strings and the first day is the month
   * plus "-01".
   */
  month: string;
  /** The last day of the month. */
  end: string;
  /**
   * Drafts are among them, because only the status void is left out. They cover all dates, so a
   * check has to narrow them to the month itself.
   */
  bills: readonly Readonly<Bill>[];
  /**
   * Keyed by the contact id in ct. The lists reach over all dates, since habits and duplicates can
   * only be seen next to bills of other months.
   */
  bySupplier: ReadonlyMap<string, readonly Readonly<Bill>[]>;
  /**
   * Asks only for a date, so it takes entries as well as bills.
   */
  isInMonth: (document: { date: string }) => boolean;
  /**
   * Worked out at the first request for a bill and then remembered, because several checks ask for
   * the totals of the same bills.
   */
  totals: (bill: Readonly<Bill>) => DocTotals;
}

/**
 * Reads S.bills once and keeps the result for a single run. The object must not outlive that run:
 * neither the lists nor the remembered totals follow later changes to the bills.
 */
function closeBooks(month: string): CloseBooks {
  // Leaving out void bills here spares the checks from asking. A bill that was voided because it
  // was a duplicate is therefore not compared again.
  const bills = S.bills.filter(({ status }) => status !== 'void');
  const known = new Map<string, DocTotals>();
  const bySupplier = new Map<string, Readonly<Bill>[]>();
  for (const bill of bills) {
    const earlier = bySupplier.get(bill.ct);
    if (earlier) earlier.push(bill);
    else bySupplier.set(bill.ct, [bill]);
  }
  return {
    month,
    end: monthEnd(month),
    bills,
    bySupplier,
    // Compares the year and month of the date, so the first and the last day both belong to the
    // month.
    isInMonth: ({ date }) => ymOf(date) === month,
    totals(bill) {
      // The cache goes by bill id, so two bills must not share one, or the second would get the
      // totals of the first.
      const totals = known.get(bill.id) ?? docTotals(bill);
      known.set(bill.id, totals);
      return totals;
    },
  };
}

const listed = (names: readonly string[]): string => names.join(L('، ', ', '));
const money = (amount: number): string => `${fmt(amount)} ${cur()}`;
const supplierName = ({ ct }: Readonly<Bill>): string => nm(contact(ct));
/**
 * A bill without a number is named by its date instead, so that the text still points to something
 * the reader can find.
 */
const numberOf = ({ no, date }: Readonly<Bill>): string => no || L(`مسودة بتاريخ ${ltr(date)}`, `draft of ${date}`);

/**
 * The most days between two bills of the same amount for them to count as duplicates, and also how
 * far beyond the month candidates are taken. The reason shown in duplicates spells out 3 days, so
 * the two must change together.
 */
const CLOSE_DAYS = 3;
/** This many bills within two weeks are deliveries, such as of milk or fuel, if their amounts come again and again. */
const DELIVERIES = 5;
/**
 * The longest time from the first to the fifth of such bills. It also decides how far around the
 * month duplicates has to look to recognise a run of deliveries.
 */
const DELIVERY_DAYS = 14;
/** How often at least. A duplicate alone makes two bills of an amount. */
const REPEATED = 3;

/** A bill with the values by which duplicates are found. */
interface Compared {
  /**
   * Kept for the texts and for its date. The other fields are worked out once, as a bill may be
   * compared with many others.
   */
  bill: Readonly<Bill>;
  /**
   * The supplier's reference as referenceOf gives it. It may be empty, and two empty ones don't
   * count as the same number.
   */
  ref: string;
  /**
   * Compared with a tolerance of half a unit of the currency, not for exact equality.
   */
  total: number;
  /**
   * At least one bill of a pair must have this set. Two bills that both lie outside the month are
   * not reported.
   */
  inMonth: boolean;
  /** Whether it is one of many deliveries for the same few amounts. Of these, only two of one day look like duplicates. */
  isDelivery: boolean;
}

/** A number as people may also type it: without signs and leading zeros. */
const plainNumber = (ref: string): string =>
  westernDigits(ref)
    .replace(/(^|\D)0+(?=\d)/g, '$1')
    .replace(/[^\p{L}\d]/gu, '');

/** Whether two numbers of a supplier are those of two bills. Somebody may have entered one without its first part: "88" for "CL-88". */
function areDifferent(ref: string, other: string): boolean {
  // Signs go and zeros at the start of a group of digits go: "CL-0088" becomes "CL88", while "100"
  // keeps its zeros. "88" is the end of "CL88", so those two may be one bill. "CL-88" and "CL-89"
  // are different. An empty number is the end of any other, so a bill without a reference is never
  // ruled out here.
  const [own, second] = [plainNumber(ref), plainNumber(other)];
  return !own.endsWith(second) && !second.endsWith(own);
}

/** What makes two bills look like duplicates, if they do. */
function sameBy(one: Compared, other: Compared): 'ref' | 'amount' | undefined {
  // The same reference is enough, whatever the amounts and however far apart the dates. This must
  // come before the tests of amount and date, which would turn such pairs away.
  if (one.ref && one.ref === other.ref) return 'ref';
  // Written as a negation so that zero, negative and NaN totals all stop here. Two bills of 0.00
  // would otherwise look like a pair.
  if (!(one.total > 0) || Math.abs(one.total - other.total) >= halfUnit()) return undefined;
  // Two clearly different supplier numbers outweigh an equal amount, as with two separate orders
  // of the same price on one day.
  if (areDifferent(one.ref, other.ref)) return undefined;
  // Between two deliveries the limit is 0 days, so only the same date counts. If just one of them
  // is a delivery, the usual 3 days apply.
  const most = one.isDelivery && other.isDelivery ? 0 : CLOSE_DAYS;
  // The distance is taken without its sign, because the pairs are not ordered by date.
  return Math.abs(daysBetween(one.bill.date, other.bill.date)) <= most ? 'amount' : undefined;
}

/** The bills of a supplier that delivers for the same few amounts again and again. */
function repeatedDeliveries(bills: readonly Readonly<Bill>[], totals: CloseBooks['totals']): Set<Readonly<Bill>> {
  // The keys are exact totals: bills of 200.00 and 200.01 are counted apart.
  const counts = new Map<number, number>();
  for (const bill of bills) counts.set(totals(bill).total, (counts.get(totals(bill).total) ?? 0) + 1);
  // Only bills whose amount comes at least three times stay, though the amounts may differ from
  // each other. They are sorted by date because the next step looks at neighbours. The filter has
  // made a new array, so the caller's list keeps its order.
  const sorted = bills
    .filter((bill) => (counts.get(totals(bill).total) ?? 0) >= REPEATED)
    .sort((a, b) => (a.date < b.date ? -1 : 1));
  return new Set(
    sorted.flatMap((first, at) => {
      // Looks from each bill to the fifth of the run that starts with it. For bills on the 1st,
      // 3rd, 5th, 8th and 12th, the span is 11 days, so all five are deliveries. Near the end of
      // the list there is no fifth bill and nothing is added; those bills can still belong to a
      // run that began earlier. The Set removes the overlaps.
      const last = sorted[at + DELIVERIES - 1];
      return last && daysBetween(first.date, last.date) <= DELIVERY_DAYS ? sorted.slice(at, at + DELIVERIES) : [];
    }),
  );
}

/**
 * Goes through one supplier at a time, so bills of different suppliers are never compared. Three
 * copies of a bill make three pairs and thus three findings.
 */
function duplicates({ month, end, bySupplier, isInMonth, totals }: CloseBooks): CloseFinding[] {
  const findings: CloseFinding[] = [];
  const compare = (one: Compared, other: Compared): void => {
    // The amount in the finding is that of the first bill. When the pair was found by its
    // reference, the other bill may have a different total.
    const by = sameBy(one, other);
    if (!by) return;
    const reason =
      by === 'ref'
        ? L(`نفس رقم فاتورة المورد ${one.bill.supRef}`, `same supplier reference ${one.bill.supRef}`)
        : L('نفس المبلغ خلال 3 أيام', 'same amount within 3 days');
    findings.push({
      id: `dup-${findings.length + 1}`,
      sev: 'bad',
      t: L('فاتورة مورد قد تكون مسجلة مرتين: ', 'Supplier bill may be entered twice: ') + supplierName(one.bill),
      d: `${numberOf(one.bill)} / ${numberOf(other.bill)} · ${money(one.total)} · ${reason}`,
      go: 'bills',
    });
  };
  // Duplicates have the same number or are a few days apart, so most bills of other months need no comparison.
  const within = (days: number): ((bill: Readonly<Bill>) => boolean) => {
    // Dates are compared as strings, which works because they are written year first. Both ends
    // are included.
    const [from, to] = [addDays(`${month}-01`, -days), addDays(end, days)];
    return ({ date }) => date >= from && date <= to;
  };
  // The wider window serves only to recognise deliveries. A bill 3 days before the month may be
  // the last of a run that began 14 days earlier, so the search has to start 17 days before the
  // month.
  const [isClose, isNear] = [within(CLOSE_DAYS), within(CLOSE_DAYS + DELIVERY_DAYS)];
  for (const bills of bySupplier.values()) {
    // References found in the month, without the empty ones. They bring in bills of any date that
    // carry the same number, for example one entered half a year earlier.
    const refs = new Set(bills.filter(isInMonth).map(referenceOf).filter(Boolean));
    const deliveries = repeatedDeliveries(bills.filter(isNear), totals);
    const compared = bills
      .filter((bill) => isClose(bill) || refs.has(referenceOf(bill)))
      .map((bill) => ({
        bill,
        ref: referenceOf(bill),
        total: totals(bill).total,
        inMonth: isInMonth(bill),
        isDelivery: deliveries.has(bill),
      }));
    // Every pair once, if one of the two lies in the month.
    for (const [at, one] of compared.entries())
      for (const other of compared.slice(at + 1)) if (one.inMonth || other.inMonth) compare(one, other);
  }
  return findings;
}

/**
 * The least number of other bills from a supplier before anything is called usual. unusualAmounts
 * counts the others up to the end of the month, unusualAccounts only those dated before the bill.
 */
const FEWEST_BILLS = 3;

/** Bills that carry a balance of an earlier system say nothing about what is usual. */
const isPurchase = ({ opening }: Readonly<Bill>): boolean => !opening;

/** Works something out once for each supplier, from its purchases. */
function forSuppliers<T>({ bySupplier }: CloseBooks, workOut: (purchases: readonly Readonly<Bill>[]) => T) {
  // One map for each call of forSuppliers, so the two checks that use it don't mix their results.
  // Work is done only for suppliers that are asked about.
  const known = new Map<string, T>();
  return ({ ct }: Readonly<Bill>): T => {
    const result = known.get(ct) ?? workOut((bySupplier.get(ct) ?? []).filter(isPurchase));
    known.set(ct, result);
    return result;
  };
}

/**
 * Compares the net amount of a bill with the median of the supplier's purchases up to the end of
 * the month. Later bills are left out, so reviewing an old month doesn't depend on what came after
 * it.
 */
function unusualAmounts(books: CloseBooks): CloseFinding[] {
  const { bills, isInMonth, totals, end } = books;
  const sortedNets = forSuppliers(books, (purchases) =>
    purchases
      .filter(({ date }) => date <= end)
      .map((bill) => totals(bill).net)
      .sort((a, b) => a - b),
  );
  const unusual = bills
    .filter((bill) => isPurchase(bill) && isInMonth(bill))
    .flatMap((bill) => {
      const nets = sortedNets(bill);
      // One less than the list, because the bill itself is in it. With fewer than three others
      // there is no finding.
      const others = nets.length - 1;
      if (others < FEWEST_BILLS) return [];
      // The bill is in the sorted list itself. An unusually high one comes after the median, so it doesn't move it.
      const median = nets[Math.floor(others / 2)] ?? 0;
      // Both limits must be passed. With nets of 400, 500, 600 and 2,500, there are three others
      // and the median is 500: 2,500 is above 1,500 and 2,000 higher, so it is reported. A bill of
      // 400 against a median of 100 is not, as it is only 300 higher.
      const { net } = totals(bill);
      return median > 0 && net > 3 * median && net - median > 1000 ? [{ bill, net, median }] : [];
    });
  return unusual.map(({ bill, net, median }, i) => ({
    id: `amt-${i + 1}`,
    sev: 'warn',
    t: L('مبلغ أعلى من المعتاد لهذا المورد: ', 'Higher than usual for this supplier: ') + supplierName(bill),
    d: `${numberOf(bill)} · ${fmt(net)}${L(' مقابل وسيط ', ' against a median of ')}${fmt(median)}`,
    go: 'bills',
  }));
}

/**
 * Reports a bill with an account that the supplier's earlier purchases didn't use. What counts as
 * earlier is decided for each bill by its date, so a new account is reported on the first day it
 * appears and is usual for bills dated after that.
 */
function unusualAccounts(books: CloseBooks): CloseFinding[] {
  const { bills, isInMonth } = books;
  const habits = forSuppliers(books, (purchases) => {
    // Holds the earliest date on which each account was used. The bills needn't be in order of
    // date, so an earlier one found later replaces the date.
    const since = new Map<string, string>();
    for (const { date, lines } of purchases)
      for (const { acc } of lines) if (acc && !(date >= (since.get(acc) ?? NO_END))) since.set(acc, date);
    return { days: purchases.map(({ date }) => date).sort(), since: [...since] };
  });
  // Read once for the whole check, since the accounts of goods are the same for all suppliers.
  const [received, inventory] = [role('grni'), invAccounts()];
  /** Goods of one supplier are billed before they come or with their receipt, each on an account of its own. */
  const isOtherAccountOfGoods = (code: string, usual: readonly string[]): boolean =>
    code === received ? usual.some((one) => inventory.includes(one)) : inventory.includes(code) && usual.includes(received);
  const accountNames = (codes: readonly string[]): string => listed(codes.map((code) => nm(acc(code)) || code));
  const unusual = bills
    .filter((bill) => isPurchase(bill) && isInMonth(bill))
    .flatMap((bill) => {
      // The sorted dates show how many purchases came before the bill: if the third is earlier
      // than the bill, there are at least three. Where there are fewer, NO_END stands in and the
      // test fails.
      const { days, since } = habits(bill);
      if (!((days[FEWEST_BILLS - 1] ?? NO_END) < bill.date)) return [];
      // Strictly earlier, so an account first used on this bill, or on another of the same day,
      // doesn't count as usual.
      const usual = since.flatMap(([code, day]) => (day < bill.date ? [code] : []));
      // Lines with an item are left out, so only accounts on lines without one are judged.
      const own = bill.lines.filter((line) => !line.item && line.acc).map((line) => line.acc);
      const unknown = [...new Set(own)].filter((code) => !usual.includes(code) && !isOtherAccountOfGoods(code, usual));
      // If the earlier bills name no account on their lines, there is no habit to compare with,
      // and the bill is passed over.
      return usual.length && unknown.length ? [{ bill, unknown, usual }] : [];
    });
  return unusual.map(({ bill, unknown, usual }, i) => ({
    id: `acc-${i + 1}`,
    sev: 'warn',
    t: L('حساب غير معتاد لهذا المورد: ', 'Unusual account for this supplier: ') + supplierName(bill),
    d: `${numberOf(bill)} · ${accountNames(unknown)} · ${L('المعتاد: ', 'usual: ')}${accountNames(usual.slice(0, 3))}`,
    go: 'bills',
  }));
}

/**
 * Makes one finding for all such bills. The number in it counts bills, while the names are those
 * of up to five suppliers, each once; the VAT is the sum over all the bills.
 */
function vatNumbers({ bills, isInMonth, totals }: CloseBooks): CloseFinding[] {
  const without = bills.filter((bill) => isInMonth(bill) && totals(bill).vat > 0 && !contact(bill.ct)?.vat);
  if (!without.length) return [];
  const names = [...new Set(without.map(supplierName))].slice(0, 5);
  return [
    {
      id: 'vatno',
      sev: 'warn',
      t: counted(
        without.length,
        [
          'فاتورة بضريبة من مورد بلا رقم ضريبي',
          'فاتورتان بضريبة من موردين بلا رقم ضريبي',
          '# فواتير بضريبة من موردين بلا رقم ضريبي',
          '# فاتورة بضريبة من موردين بلا رقم ضريبي',
        ],
        ['1 bill with VAT from a supplier with no VAT number', '# bills with VAT from suppliers with no VAT number'],
      ),
      d: `${listed(names)} · ${L('ضريبة ', 'VAT ')}${fmt(sum(without, (bill) => totals(bill).vat))}`,
      go: 'suppliers',
    },
  ];
}

/**
 * The pair in f names the list and the status to filter it by, so that the screen opens on the
 * drafts.
 */
const draftsIn = (route: string): Pick<CloseFinding, 'go' | 'f'> => ({ go: route, f: [route, 'draft'] });

/**
 * Takes in drafts of earlier months too, because the test is only that the date is not after the
 * month's end. The findings are first built for all kinds, even those with nothing to report.
 */
function drafts({ end, bills, totals }: CloseBooks): CloseFinding[] {
  const isDue = ({ status, date }: { status: string; date: string }): boolean => status === 'draft' && date <= end;
  const sales = S.sales.filter(isDue);
  const unapproved = bills.filter(isDue);
  const entries = S.entries.filter(isDue);
  const vouchers = S.vouchers.filter(isDue);
  const requests = requestsThrough(end);
  // The count n is needed only to drop the empty kinds at the end and is not part of a finding.
  const findings: (CloseFinding & { n: number })[] = [
    {
      id: 'dr-s',
      sev: 'bad',
      n: sales.length,
      t: counted(
        sales.length,
        [
          'فاتورة مبيعات مسودة لم تصدر',
          'فاتورتا مبيعات مسودتان لم تصدرا',
          '# فواتير مبيعات مسودة لم تصدر',
          '# فاتورة مبيعات مسودة لم تصدر',
        ],
        ['1 draft sales invoice not issued', '# draft sales invoices not issued'],
      ),
      d: money(sum(sales, (sale) => docTotals(sale).total)),
      ...draftsIn(sales.some(({ kind }) => kind === 'inv') ? 'sales' : 'credits'),
    },
    {
      id: 'dr-b',
      sev: 'bad',
      n: unapproved.length,
      t: counted(
        unapproved.length,
        [
          'فاتورة مورد مسودة لم تُعتمد',
          'فاتورتا موردين مسودتان لم تُعتمدا',
          '# فواتير موردين مسودة لم تُعتمد',
          '# فاتورة مورد مسودة لم تُعتمد',
        ],
        ['1 draft supplier bill not approved', '# draft supplier bills not approved'],
      ),
      d: money(sum(unapproved, (bill) => totals(bill).total)),
      ...draftsIn('bills'),
    },
    {
      id: 'dr-j',
      sev: 'bad',
      n: entries.length,
      t: counted(
        entries.length,
        ['قيد يومية مسودة لم يُرحّل', 'قيدا يومية مسودتان لم يُرحّلا', '# قيود يومية مسودة لم تُرحّل', '# قيد يومية مسودة لم يُرحّل'],
        ['1 draft journal entry not posted', '# draft journal entries not posted'],
      ),
      d: '',
      ...draftsIn('journal'),
    },
    {
      id: 'dr-v',
      sev: 'warn',
      n: vouchers.length,
      t: counted(
        vouchers.length,
        ['سند مسودة لم يُرحّل', 'سندان مسودتان لم يُرحّلا', '# سندات مسودة لم تُرحّل', '# سنداً مسودة لم يُرحّل'],
        ['1 draft voucher not posted', '# draft vouchers not posted'],
      ),
      d: '',
      go: vouchers[0]?.kind === 'rcpt' ? 'receipts' : 'payments',
    },
    {
      id: 'dr-a',
      sev: 'bad',
      n: requests.length,
      t: counted(
        requests.length,
        ['طلب بانتظار الاعتماد', 'طلبان بانتظار الاعتماد', '# طلبات بانتظار الاعتماد', '# طلباً بانتظار الاعتماد'],
        ['1 request awaits approval', '# requests await approval'],
      ),
      d: listed(requests.map(({ type, no }) => `${nm(RTYPES[type])} ${ltr(no)}`)),
      go: 'approvals',
    },
  ];
  // Taking n out by destructuring leaves a plain CloseFinding.
  return findings.filter(({ n }) => n > 0).map(({ n, ...finding }) => finding);
}

/**
 * Includes open lines from before the month, since they keep the bank account from agreeing just
 * as well.
 */
function bankLines({ end }: CloseBooks): CloseFinding[] {
  const open = S.bankLines.filter(({ status, date }) => status === 'open' && date <= end);
  const [first] = open;
  if (!first) return [];
  return [
    {
      id: 'bank',
      sev: 'bad',
      t: counted(
        open.length,
        [
          'حركة في كشف البنك لم تُطابق',
          'حركتان في كشف البنك لم تُطابقا',
          '# حركات في كشف البنك لم تُطابق',
          '# حركة في كشف البنك لم تُطابق',
        ],
        ['1 bank statement line not matched', '# bank statement lines not matched'],
      ),
      d: L('إجمالي ', 'Total ') + money(sum(open, ({ amt }) => Math.abs(amt))),
      go: 'bankrec',
      f: ['bkacc', first.acc],
    },
  ];
}

/**
 * Names the next period to be posted, which may be earlier than the month under review. If March
 * is next and May is reviewed, the finding speaks of March, with the charges of March alone.
 */
function depreciation({ month }: CloseBooks): CloseFinding[] {
  if (!S.assets.some(({ status }) => status === 'active')) return [];
  const next = nextDepPeriod();
  // A next period after the month means the month is already done. An empty preview also ends the
  // check, as there is nothing to post.
  const charges = next <= month ? previewDep(next) : [];
  if (!charges.length) return [];
  const name = monLabel(next, true);
  return [
    {
      id: 'dep',
      sev: 'bad',
      t: L(`إهلاك ${name} لم يُرحّل`, `Depreciation for ${name} is not posted`),
      d: L('القيمة المتوقعة ', 'Expected ') + money(sum(charges, ({ amt }) => amt)),
      go: 'depreciation',
    },
  ];
}

function payroll({ month, end }: CloseBooks): CloseFinding[] {
  // The salaries were paid elsewhere.
  if (isBeforeBooks(end)) return [];
  // Counts the employees active in this month, not those of today, so a past month is judged by
  // its own staff.
  const active = S.employees.filter((employee) => empActiveIn(employee, month)).length;
  // Cancelled runs count as if they didn't exist. One posted run is enough to end the check; if
  // there are only unposted ones, the text says that approval is awaited rather than that nothing
  // was run.
  const runs = S.payrolls.filter(({ period, status }) => period === month && status !== 'cancelled');
  if (!active || runs.some(({ status }) => status === 'posted')) return [];
  const name = monLabel(month, true);
  const [t, d] = runs.length
    ? [L(`مسير رواتب ${name} بانتظار الاعتماد والترحيل`, `Payroll for ${name} is awaiting approval and posting`), '']
    : [
        L(`مسير رواتب ${name} لم يُعدّ`, `Payroll for ${name} has not been run`),
        counted(
          active,
          ['موظف واحد على رأس العمل', 'موظفان على رأس العمل', '# موظفين على رأس العمل', '# موظفاً على رأس العمل'],
          ['1 active employee', '# active employees'],
        ),
      ];
  return [{ id: 'pay', sev: 'bad', t, d, go: 'payroll' }];
}

/**
 * unbilledDocs is asked without a date, so the documents of later months are removed here. Older
 * ones stay until they are billed.
 */
function openStockDocs({ end }: CloseBooks): CloseFinding[] {
  const upToEnd = ({ date }: StockDoc): boolean => date <= end;
  const [receipts, deliveries] = [unbilledDocs('grn').filter(upToEnd), unbilledDocs('dn').filter(upToEnd)];
  const findings: CloseFinding[] = [];
  if (receipts.length)
    findings.push({
      id: 'grn',
      sev: 'warn',
      t: counted(
        receipts.length,
        [
          'سند استلام لم يُفوتر من المورد',
          'سندا استلام لم يُفوترا من المورد',
          '# سندات استلام لم تُفوتر من المورد',
          '# سند استلام لم يُفوتر من المورد',
        ],
        ['1 goods receipt not billed by the supplier', '# goods receipts not billed by the supplier'],
      ),
      d:
        L('قيمة ', 'Value ') +
        money(sum(receipts, ({ total }) => total)) +
        L(' · التزام غير مسجل في ذمم الموردين', ' · a liability not yet in payables'),
      go: 'grn',
    });
  if (deliveries.length)
    findings.push({
      id: 'dn',
      sev: 'warn',
      t: counted(
        deliveries.length,
        [
          'سند تسليم لم تصدر له فاتورة',
          'سندا تسليم لم تصدر لهما فاتورة',
          '# سندات تسليم لم تصدر لها فاتورة',
          '# سند تسليم لم تصدر له فاتورة',
        ],
        ['1 delivery not invoiced', '# deliveries not invoiced'],
      ),
      d: L(
        'إيراد قد يخص هذا الشهر. أما البديل المجاني فألغِ سند تسليمه، وأخرجه بتسوية جرد',
        'Revenue that may belong to this month. For a free replacement, cancel the delivery and enter a stock adjustment instead',
      ),
      go: 'dn',
    });
  return findings;
}

/**
 * The count in each title covers all documents, while the details name the first five. The sum for
 * bills takes only what unreceived gives for each, over all of them.
 */
function awaitedGoods({ end }: CloseBooks): CloseFinding[] {
  const [invoices, bills] = [undeliveredInvoices(end), unreceivedBills(end)];
  const findings: CloseFinding[] = [];
  if (invoices.length)
    findings.push({
      id: 'undelivered',
      sev: 'bad',
      t: undeliveredText(invoices.length),
      d: `${L('بيعها في الربح بلا تكلفتها: ', 'The profit has the sale without its cost: ')}${listed(invoices.slice(0, 5).map(({ no }) => no))}`,
      go: 'sales',
    });
  if (bills.length)
    findings.push({
      id: 'unreceived',
      sev: 'warn',
      t: unreceivedText(bills.length),
      d: `${listed(bills.slice(0, 5).map(({ no }) => no))} · ${money(sum(bills, (bill) => unreceived(bill)))}`,
      go: 'bills',
    });
  return findings;
}

/**
 * Tells the reader how to clear a difference. The direction decides the way: higher bills lead to
 * an allocation to the goods, lower ones to a journal entry, and the text and the screen must
 * agree on it.
 */
function pricedDifferently({ end }: CloseBooks): CloseFinding[] {
  const day = openDate(end);
  // The review of a later month names the same difference, and may have been followed.
  if ([day, NO_END].some((to) => Math.abs(priceDifferences(to)) <= halfUnit())) return [];
  // Taken at the same day that the text proposes for the entry, so that the amount fits the date.
  const by = priceDifferences(day);
  const [account, sold] = [accLabel(role('grni')), accLabel(role('cogs'))];
  return [
    {
      id: 'price',
      sev: 'warn',
      t: `${L('فرق بين سندات الاستلام وفواتيرها: ', 'Goods receipts and their bills differ: ')}${money(Math.abs(by))}`,
      d:
        by > 0
          ? L(
              `زادت الفواتير. وزّع الفرق على البضاعة بتاريخ ${ltr(day)}، وحسابه الدائن ${account}`,
              `Bills were higher. Allocate the difference to the goods, dated ${day}, with the credit account ${account}`,
            )
          : L(
              `نقصت الفواتير. أدخل بالفرق قيد يومية بتاريخ ${ltr(day)}: ${account} مدين، و${sold} دائن`,
              `Bills were lower. Enter the difference as a journal entry, dated ${day}: debit ${account}, credit ${sold}`,
            ),
      go: by > 0 ? 'landed' : 'journal',
    },
  ];
}

/** The accounts of the stock should hold what the stock is worth, and what is billed but still on its way. */
function stockDifference({ end }: CloseBooks): CloseFinding[] {
  // The value of all items together, so a surplus on one and an equal shortfall on another cancel
  // out.
  const stock = sum([...stockMap(end).values()], ({ value }) => value);
  // Products have a rounded unit cost. An entry moves the rest of what they cost to the account.
  const rounded = sum(
    S.prodOrders,
    (order) => roundingOf(order, openBooks) * periodCount({ je: order.rj, date: order.date }, { from: '', to: end }),
  );
  // The ledger balance is reduced by what cannot be in the stock yet. With 10,500 on the accounts,
  // 400 in transit and 0.30 of rounding, 10,099.70 should match the stock. A negative amount in
  // transit counts as 0, so it never raises the balance.
  const booked = r2(invGL({ to: end }) - Math.max(0, inTransit(end)) - rounded);
  // Positive when the accounts hold more than the stock is worth. The text shows the size without
  // the sign and gives both values beside it.
  const by = r2(booked - stock);
  // Without stock items, the account is kept by hand.
  if (Math.abs(by) <= halfUnit() || !S.items.some(({ type }) => type === 'stock')) return [];
  return [
    {
      id: 'stock',
      sev: 'bad',
      t: `${L('فرق بين المخزون وحسابه: ', 'Stock and its account differ: ')}${money(Math.abs(by))}`,
      d: `${L('المخزون ', 'Stock ')}${fmt(stock)} · ${L('الحساب ', 'account ')}${fmt(booked)}`,
      go: 'stock',
    },
  ];
}

function negativeStock({ end }: CloseBooks): CloseFinding[] {
  // The tolerance keeps tiny remainders of calculation from counting as negative stock. An item
  // without a name is shown by its id.
  const negative = [...stockMap(end)].filter(([, { qty }]) => qty < -SAME_QTY).map(([id]) => nm(item(id)) || id);
  if (!negative.length) return [];
  return [
    {
      id: 'neg',
      sev: 'bad',
      t: counted(
        negative.length,
        ['صنف رصيده بالسالب', 'صنفان رصيدهما بالسالب', '# أصناف رصيدها بالسالب', '# صنفاً رصيده بالسالب'],
        ['1 item with negative stock', '# items with negative stock'],
      ),
      d: listed(negative.slice(0, 5)),
      go: 'stock',
    },
  ];
}

/**
 * Adds up all deposits but names at most four customers. The sentence becomes part of the customer
 * finding in unapplied.
 */
function untaxed(deposits: ReturnType<typeof untaxedDeposits>, end: string): string {
  const names = listed(deposits.slice(0, 4).map(({ customer }) => nm(customer)));
  const paid = money(sum(deposits, ({ amount }) => amount));
  return L(
    `قُبض من ${names} ${paid} بلا فاتورة ضريبية. إن كان عن بيع قادم فضريبته مستحقة منذ القبض: أصدر به فاتورة بتاريخ ${ltr(end)} أو قبله، وبالباقي لاحقاً`,
    `${names} paid ${paid} without a tax invoice. If it is for a sale to come, its VAT is already due: issue an invoice for it, dated ${end} or earlier, and one for the rest later`,
  );
}

function unapplied({ end }: CloseBooks): CloseFinding[] {
  // A balance below zero means a credit for a customer and a debit for a supplier, so one test
  // serves both. Differences of up to 0.50 are ignored.
  const balances = contactBals({ to: end });
  const names = (kind: 'customer' | 'supplier'): string[] =>
    S.contacts.filter((party) => party.kind === kind && (balances.get(party.id) ?? 0) < -0.5).map(nm);
  const [customers, suppliers] = [names('customer'), names('supplier')];
  // Deposits raise the customer finding from info to warn and add their own sentence to it. They
  // make no finding of their own, so they show only when some customer has a credit balance.
  const deposits = untaxedDeposits(end);
  const findings: CloseFinding[] = [];
  if (customers.length)
    findings.push({
      id: 'adv-c',
      sev: deposits.length ? 'warn' : 'info',
      t: counted(
        customers.length,
        ['عميل برصيد دائن', 'عميلان برصيد دائن', '# عملاء برصيد دائن', '# عميلاً برصيد دائن'],
        ['1 customer with a credit balance', '# customers with a credit balance'],
      ),
      d:
        L(
          'دفعات مقدمة أو سندات قبض أو إشعارات دائنة لم تُخصص على فواتير: ',
          'Advances, receipts or credit notes not applied to invoices: ',
        ) +
        listed(customers.slice(0, 4)) +
        (deposits.length ? `. ${untaxed(deposits, end)}` : ''),
      go: 'customers',
    });
  if (suppliers.length)
    findings.push({
      id: 'adv-s',
      sev: 'info',
      t: counted(
        suppliers.length,
        ['مورد برصيد مدين', 'موردان برصيد مدين', '# موردون برصيد مدين', '# مورداً برصيد مدين'],
        ['1 supplier with a debit balance', '# suppliers with a debit balance'],
      ),
      d: listed(suppliers.slice(0, 4)),
      go: 'suppliers',
    });
  return findings;
}

/**
 * Reports a return that becomes due with the end of this month.
 */
function vatSettlement({ end }: CloseBooks): CloseFinding[] {
  // The VAT period must end on the very last day of the month. With a period from January to
  // March, only the review of March can report it.
  const isDue = !!ctyP().vatDue && filesVat() && vatPeriodOn(end).to === end;
  // Without an issued sale or output VAT up to this date, there is no reminder. Opening balances
  // don't count as sales of these books.
  const hasSold =
    S.sales.some(({ status, date, opening }) => status === 'issued' && date <= end && !opening) ||
    vatEntries().some(({ entry, out }) => out > 0 && entry.date <= end && !entry.opening);
  // Asks as of the following day, when the period that ends with the month is over. Only the first
  // period returned is named, even if several are open.
  const [due] = isDue && hasSold ? periodsDue(addDays(end, 1)) : [];
  if (!due) return [];
  return [
    {
      id: 'vat',
      sev: 'warn',
      t: L(`إقرار ضريبة ${periodName(due)} لم يُسوَّ`, `VAT return for ${periodName(due)} is not settled`),
      d: '',
      go: 'vat',
    },
  ];
}

/** An entry that closes a year counts as costs, or as revenue that was taken back, until somebody says so. */
const closingsOfYears = ({ end }: CloseBooks): CloseFinding[] =>
  unansweredClosings(end).map((entry) => ({
    id: `closing-${entry.no}`,
    sev: 'warn',
    t: L(`هل يُقفل القيد ${ltr(entry.no)} سنة مالية؟`, `Does entry ${entry.no} close a year?`),
    d: [ltr(entry.date), money(sum(entry.lines, ({ dr }) => dr)), entry.memo && isolated(entry.memo)].filter(Boolean).join(' · '),
    go: 'journal',
    closing: entry,
  }));

/** A closing that was answered "No" takes revenue and costs out of the income statement: all of them, or its own part. */
function wrongAnswers({ end, isInMonth }: CloseBooks): CloseFinding[] {
  // The year to look at runs from its start to the end of the month, not over the month alone.
  const from = fyStartFor(end);
  const { rev, exp } = profitFor({ from, to: end });
  // Both sides must be below 1. Revenue and costs that are equal but not zero are an ordinary
  // result and don't count as empty.
  const isEmpty = Math.abs(rev) < 1 && Math.abs(exp) < 1;
  const denied = isEmpty
    ? S.entries.filter(({ status, date, closes }) => status === 'posted' && closes === false && date >= from && date <= end)
    : deniedClosings(end);
  // At least one of the entries must lie in the month, so the question comes up in the review of
  // that month. The list below still names the others.
  if (!denied.some(isInMonth)) return [];
  const numbers = listed(denied.map(({ no }) => ltr(no)));
  return [
    {
      id: 'no-results',
      sev: 'warn',
      t: isEmpty
        ? L(`قائمة الدخل من ${ltr(from)} إلى ${ltr(end)} صفر`, `The income statement from ${from} to ${end} shows 0.00`)
        : L('قد تنقص قائمة الدخل مبالغ أُقفلت', 'The income statement may lack amounts that were closed'),
      d: L(
        `إذا كان أحد هذه القيود يُقفل السنة فافتحه واختر «تعيين كقيد إقفال سنة»: ${numbers}`,
        `If one of these entries closes the year, open it and choose “Mark as year-end closing”: ${numbers}`,
      ),
      go: 'journal',
    },
  ];
}

/**
 * The order matters for the reader: sorting by severity is stable, so findings of the same
 * severity stay in the order of this list. A new check must be added here to run at all.
 */
const CHECKS: readonly ((books: CloseBooks) => CloseFinding[])[] = [
  duplicates,
  paidAndBilled,
  paidAsRevenue,
  feesBilled,
  supplierRefunds,
  rentTwice,
  unusualAmounts,
  unusualAccounts,
  vatNumbers,
  drafts,
  bankLines,
  leftOver,
  cardRevenue,
  // Assets that aren't registered yet come before the depreciation of the month.
  takeover,
  depreciation,
  dueEntries,
  unissued,
  billedAhead,
  unspread,
  payroll,
  paidWithoutCost,
  salariesTwice,
  loansWithoutInterest,
  unsettledLeavers,
  openStockDocs,
  awaitedGoods,
  pricedDifferently,
  unallocatedCosts,
  stockDifference,
  storeOrders,
  negativeStock,
  unapplied,
  vatSettlement,
  closingsOfYears,
  wrongAnswers,
];

/**
 * The position is the rank, so the first comes out on top.
 */
const ORDER: readonly Severity[] = ['bad', 'warn', 'info'];

/** The findings of a month, the most serious first. When one check fails, the others still report. */
export function closeFindings(month: string): CloseFinding[] {
  // Built outside the try below, so an error here reaches the caller and is not taken for a month
  // without findings.
  const books = closeBooks(month);
  const run = (check: (typeof CHECKS)[number]): CloseFinding[] => {
    try {
      // A check that throws loses all its own findings, and an empty array takes their place. The
      // try covers only what happens during the call, so checks must be synchronous.
      return check(books);
    } catch (error) {
      console.error('[closecheck]', error);
      return [];
    }
  };
  // flatMap runs the checks to the end within the callback, so they all share what readingOnce
  // provides.
  const found = readingOnce(() => CHECKS.flatMap(run));
  return found.sort((a, b) => ORDER.indexOf(a.sev) - ORDER.indexOf(b.sev));
}

/** The month to review: the chosen one, else the first that is not locked, at most this one, else last month. */
export function closeMonth(chosen: string | undefined, today: string): string {
  // A chosen month is returned as it is, even if it is locked or still to come.
  if (chosen) return chosen;
  const { lockDate } = S.settings;
  const afterLock = lockDate && ymAdd(ymOf(lockDate), 1);
  // With a lock date of 31 March and today in May, the answer is April. If the books are locked to
  // the end of May and today is in May, June would be too late, so it falls back to April, the
  // last month. Without a lock date it is also the last month.
  return afterLock && afterLock <= ymOf(today) ? afterLock : ymAdd(ymOf(today), -1);
}
