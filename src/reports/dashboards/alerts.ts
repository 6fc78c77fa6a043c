/*
 * Collects what needs the user's attention on a given day. Modules register a producer for a fixed
 * place, and the list is made by calling the producers in the declared order, whatever the order
 * of registration. A producer gets the date and returns nothing, one alert or several. The code
 * below supplies three of them: one for the ledger and its documents, one for financial ratios and
 * one for foreign currencies. They read the shared company state without changing it.
 */
import { S } from '../../kernel/state.ts';
import { counted, L, ltr, nm } from '../../kernel/texts.ts';
import { nextDepPeriod, previewDep } from '../../ledger/assets/depreciation.ts';
import { contactBals } from '../../ledger/balances/balances.ts';
import { draftEntries } from '../../ledger/balances/journal.ts';
import { dueOf, owedBills, owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { openBills, openInvoices } from '../../ledger/balances/past-balances.ts';
import { projectMap } from '../../ledger/balances/projects.ts';
import { ctyP } from '../../ledger/countries.ts';
import { addDays, fyStartFor, monLabel, monthEnd } from '../../ledger/dates.ts';
import { isFx } from '../../ledger/documents/exchange.ts';
import { contact } from '../../ledger/lookups.ts';
import { fmt, fmtQ, sum } from '../../ledger/money.ts';
import type { Approvable, Bill, Sale } from '../../ledger/records.ts';
import {
  undeliveredInvoices,
  undeliveredText,
  unreceived,
  unreceivedBills,
  unreceivedText,
} from '../../ledger/stock/awaited-goods.ts';
import { stockMap, unbilledDocs } from '../../ledger/stock/stock.ts';
import { filesVat, monthsIn, openPeriods, periodName, vatReturnDue } from '../../ledger/vat/vat-periods.ts';
import { cur } from '../../shell/cells.ts';
import { ratioAlerts, type Severity } from '../ratios/ratio-alerts.ts';
import { ratioPlain } from '../ratios/ratios.ts';
import { finSnap } from '../snapshot.ts';

/** The "Needs attention" list of the dashboards. Computed on each draw, never stored. */

export interface DashboardAlert {
  /**
   * Sets how urgent the alert looks: "bad", "warn" or "info" here. It doesn't affect the position
   * in the list.
   */
  s: Severity;
  ic: string;
  /** Title and detail in the viewer's language. */
  t: string;
  d: string;
  /** The route that a click opens, with a filter for its list or the id of a report. */
  go: string;
  f?: readonly [list: string, value: string];
  /**
   * Goes with the route "reports", as in the ratio alerts, where it is "ratios".
   */
  rep?: string;
}

/**
 * Lets a producer return what is simplest for it; alertsOf turns each form into a list.
 */
type Alerts = readonly DashboardAlert[] | DashboardAlert | undefined;

/** Who adds alerts, in the order of the list. */
const ORDER = [
  'compliance',
  'lots',
  'ratios',
  'books',
  'sales reps',
  'bank',
  'read documents',
  'online payments',
  'stock counts',
  'currencies',
  'budgets',
  'expense claims',
  'cash forecast',
  'leases',
  'prepaid costs',
  'recurring entries',
  'sales pipeline',
] as const;

/**
 * Derived from the list above, so a misspelt place fails to compile and a new one has to be given
 * its position first.
 */
type Place = (typeof ORDER)[number];

/**
 * Lives as long as the module and isn't cleared when another company is opened. Producers must
 * therefore read the current state at each call and not keep records from an earlier one.
 */
const producers = new Map<Place, (asOf: string) => Alerts>();

/** Adds a module's alerts at their place in the list. */
export function addAlerts(place: Place, produce: (asOf: string) => Alerts): void {
  // Replacing a producer silently would make another module's alerts vanish, so a second
  // registration stops with an error.
  if (producers.has(place)) throw new Error(`The alerts "${place}" are already there`);
  producers.set(place, produce);
}

/** The alerts of one module. */
export const alertsOf = (place: Place, asOf: string): readonly DashboardAlert[] => [producers.get(place)?.(asOf) ?? []].flat();

/** All alerts. When a module fails, the alerts of the others are still shown. */
export function alertsList(asOf: string): DashboardAlert[] {
  // Places without a producer add nothing.
  return ORDER.flatMap((place) => {
    // The guard is inside the loop, around one place. If a producer throws halfway, all alerts of
    // its own place are missing, while later places still run.
    try {
      return alertsOf(place, asOf);
    } catch (error) {
      console.error(error);
      return [];
    }
  });
}

/** How many names an alert lists. The screen that it opens shows all of them. */
const NAMED = 12;
/**
 * Up to 12 names appear in full. With 13 records the first 12 are followed by an ellipsis.
 */
export const listed = <T>(records: readonly T[], nameOf: (record: T) => string): string =>
  records.slice(0, NAMED).map(nameOf).join(L('، ', ', ')) + (records.length > NAMED ? ' …' : '');
const money = (amount: number): string => `${fmt(amount)} ${cur()}`;

function overdueSales(asOf: string): Alerts {
  // Strictly before the date: an invoice due on 10 May is late from 11 May on. The date decides
  // lateness alone; owedInvoices isn't given it for the balances.
  const late = owedInvoices().filter(([invoice]) => dueOf(invoice) < asOf);
  // The four Arabic forms are for one, two, a few and many, as the language requires; English
  // needs two. The # stands for the number.
  return late.length
    ? {
        s: 'bad',
        ic: 'clock',
        t: counted(
          late.length,
          [
            'فاتورة مبيعات متأخرة السداد',
            'فاتورتا مبيعات متأخرتا السداد',
            '# فواتير مبيعات متأخرة السداد',
            '# فاتورة مبيعات متأخرة السداد',
          ],
          ['1 overdue sales invoice', '# overdue sales invoices'],
        ),
        d: L('إجمالي متأخر ', 'Overdue total ') + money(sum(late, ([, balance]) => balance)),
        go: 'sales',
        f: ['sales', 'overdue'],
      }
    : undefined;
}

function creditLimits(): Alerts {
  // A missing limit and a limit of 0 both mean that the customer has none.
  const limited = S.contacts.filter((customer) => customer.kind === 'customer' && (customer.limit ?? 0) > 0);
  // Returns before the balances of the contacts are computed, which saves that work on each draw
  // when no limits are in use.
  if (!limited.length) return undefined;
  const balances = contactBals();
  // One alert per customer. The balance must be above the limit: 115 against 115 is still fine,
  // 230 against 114.99 is not.
  return limited
    .map((customer) => ({ name: nm(customer), limit: customer.limit ?? 0, balance: balances.get(customer.id) ?? 0 }))
    .filter(({ limit, balance }) => balance > limit)
    .map(({ name, limit, balance }) => ({
      s: 'bad',
      ic: 'alert',
      t: L('تجاوز حد الائتمان: ', 'Credit limit exceeded: ') + name,
      d: `${L('الرصيد ', 'Balance ')}${fmt(balance)} / ${L('الحد ', 'limit ')}${fmt(limit)}`,
      go: 'customers',
    }));
}

function reorderLevels(): Alerts {
  // An item counts as active unless it is explicitly switched off, and a reorder level of 0 or
  // none means it isn't watched.
  const watched = S.items.filter((item) => item.type === 'stock' && item.active !== false && (item.reorder ?? 0) > 0);
  if (!watched.length) return undefined;
  const stock = stockMap();
  // An item that never moved has no stock record and counts as 0, so it is reported. Equality is
  // enough: 5 left at a level of 5 is low.
  const low = watched
    .map((item) => ({ item, qty: stock.get(item.id)?.qty ?? 0 }))
    .filter(({ item, qty }) => qty <= (item.reorder ?? 0));
  return low.length
    ? {
        s: 'warn',
        ic: 'box',
        t: counted(
          low.length,
          [
            'صنف عند حد إعادة الطلب أو أقل',
            'صنفان عند حد إعادة الطلب أو أقل',
            '# أصناف عند حد إعادة الطلب أو أقل',
            '# صنفاً عند حد إعادة الطلب أو أقل',
          ],
          ['1 item at or below reorder level', '# items at or below reorder level'],
        ),
        d: listed(low, ({ item, qty }) => `${nm(item)} (${fmtQ(qty)})`),
        go: 'stock',
      }
    : undefined;
}

function unbilledStock(): Alerts {
  // Receipts and deliveries get separate alerts, as they open different screens. Receipts are
  // summed up by value, while deliveries are listed by number and customer.
  const [received, delivered] = [unbilledDocs('grn'), unbilledDocs('dn')];
  const alerts: DashboardAlert[] = [];
  if (received.length)
    alerts.push({
      s: 'warn',
      ic: 'down',
      t: counted(
        received.length,
        [
          'سند استلام لم يُفوتر من المورد',
          'سندا استلام لم يُفوترا من المورد',
          '# سندات استلام لم تُفوتر من المورد',
          '# سند استلام لم يُفوتر من المورد',
        ],
        ['1 goods receipt not yet billed', '# goods receipts not yet billed'],
      ),
      d: L('قيمة ', 'Value ') + money(sum(received, (doc) => doc.total)),
      go: 'grn',
    });
  if (delivered.length)
    alerts.push({
      s: 'warn',
      ic: 'up',
      t: counted(
        delivered.length,
        [
          'سند تسليم لم تصدر له فاتورة',
          'سندا تسليم لم تصدر لهما فاتورة',
          '# سندات تسليم لم تُصدر لها فاتورة',
          '# سند تسليم لم تصدر له فاتورة',
        ],
        ['1 delivery not yet invoiced', '# deliveries not yet invoiced'],
      ),
      d: listed(delivered, (doc) => `${doc.no} · ${nm(contact(doc.ct))}`),
      go: 'dn',
    });
  return alerts;
}

/** Goods that are invoiced but still here, or billed but not yet in stock: profit and stock are wrong until they move. */
function awaitedGoods(): Alerts {
  // Two independent checks, so none, one or both alerts can result.
  const [invoices, bills] = [undeliveredInvoices(), unreceivedBills()];
  const alerts: DashboardAlert[] = [];
  if (invoices.length)
    alerts.push({
      s: 'warn',
      ic: 'up',
      t: undeliveredText(invoices.length),
      d: `${L('تكلفتها ليست في الربح: ', 'Their cost is not in the profit: ')}${listed(invoices, ({ no }) => no)}`,
      go: 'sales',
    });
  // Adds up what unreceived returns for each bill, not the bills' totals, so the amount shown is
  // about the goods still to come.
  if (bills.length)
    alerts.push({
      s: 'warn',
      ic: 'down',
      t: unreceivedText(bills.length),
      d: `${L('قيمة ', 'Value ')}${money(sum(bills, (bill) => unreceived(bill)))}`,
      go: 'bills',
    });
  return alerts;
}

function depreciationDue(asOf: string): Alerts {
  // Without an active asset there is nothing to depreciate, and the preview isn't computed.
  if (!S.assets.some((asset) => asset.status === 'active')) return undefined;
  const month = nextDepPeriod();
  // A month is due from its last day on: on 10 May that holds for April but not for May. Just the
  // next open month is checked, so with several months behind, the alert names one at a time. An
  // empty preview gives no alert.
  const due = monthEnd(month) <= asOf ? previewDep(month) : [];
  return due.length
    ? {
        s: 'info',
        ic: 'trend',
        t: L(`إهلاك شهر ${monLabel(month, true)} مستحق التشغيل`, `Depreciation for ${monLabel(month, true)} is due`),
        d: L('القيمة المتوقعة ', 'Expected ') + fmt(sum(due, ({ amt }) => amt)),
        go: 'depreciation',
      }
    : undefined;
}

function drafts(): Alerts {
  const alerts: DashboardAlert[] = [];
  // Payroll has its own alert because it opens another screen; the other kinds of drafts share one
  // below.
  const runs = S.payrolls.filter((run) => run.status === 'draft');
  if (runs.length)
    alerts.push({
      s: 'info',
      ic: 'wallet',
      t: L('مسير رواتب بانتظار الاعتماد', 'Payroll awaiting approval'),
      d: listed(runs, (run) => monLabel(run.period, true)),
      go: 'payroll',
    });
  // Reduces the different documents to the fields that matter for approval, so that the rows below
  // can be handled alike.
  const draftsOf = (documents: readonly (Sale | Bill)[]): readonly Approvable[] =>
    documents.filter(({ status }) => status === 'draft');
  // Each row holds a route, its drafts and the Arabic and English forms for counting them. The
  // order matters: the first kind that has drafts becomes the target of the click. Kinds without
  // drafts are dropped.
  const waiting = (
    [
      [
        'sales',
        draftsOf(S.sales.filter(({ kind }) => kind === 'inv')),
        ['فاتورة مبيعات واحدة', 'فاتورتا مبيعات', '# فواتير مبيعات', '# فاتورة مبيعات'],
        ['1 sales invoice', '# sales invoices'],
      ],
      [
        'credits',
        draftsOf(S.sales.filter(({ kind }) => kind === 'cn')),
        ['إشعار دائن واحد', 'إشعاران دائنان', '# إشعارات دائنة', '# إشعاراً دائناً'],
        ['1 credit note', '# credit notes'],
      ],
      [
        'bills',
        draftsOf(S.bills),
        ['فاتورة مورد واحدة', 'فاتورتا موردين', '# فواتير موردين', '# فاتورة مورد'],
        ['1 bill', '# bills'],
      ],
      [
        'journal',
        draftEntries(),
        ['قيد يومية واحد', 'قيدا يومية', '# قيود يومية', '# قيد يومية'],
        ['1 journal entry', '# journal entries'],
      ],
    ] as const
  ).filter(([, documents]) => documents.length);
  // With one invoice and two bills the detail reads "1 sales invoice · 2 bills" and the click
  // opens the sales. The list has no first element when nothing waits, and then no alert is added.
  const [first] = waiting;
  if (first) {
    // The filter is chosen from the documents of this first kind, since that is the list being
    // opened.
    const [route, documents] = first;
    alerts.push({
      s: 'info',
      ic: 'edit',
      t: L('مسودات غير مرحّلة', 'Unposted drafts'),
      d: waiting.map(([, { length }, ar, en]) => counted(length, ar, en)).join(' · '),
      go: route,
      // The filter "Drafts" leaves out what is waiting for approval.
      f: [route, documents.some(({ pending }) => pending) ? 'all' : 'draft'],
    });
  }
  return alerts;
}

function billsDue(asOf: string): Alerts {
  // The seventh day is included: on 10 May a bill due on the 17th counts and one due on the 18th
  // doesn't. There is no lower end, so overdue bills are always in.
  const horizon = addDays(asOf, 7);
  const due = owedBills().filter(([bill]) => dueOf(bill) <= horizon);
  // A single overdue bill makes the whole alert "bad"; the amount covers all bills found, overdue
  // or not.
  return due.length
    ? {
        s: due.some(([bill]) => dueOf(bill) < asOf) ? 'bad' : 'warn',
        ic: 'out',
        t: counted(
          due.length,
          [
            'فاتورة مورد مستحقة خلال 7 أيام أو متأخرة',
            'فاتورتا موردين مستحقتان خلال 7 أيام أو متأخرتان',
            '# فواتير موردين مستحقة خلال 7 أيام أو متأخرة',
            '# فاتورة مورد مستحقة خلال 7 أيام أو متأخرة',
          ],
          ['1 supplier bill due within 7 days or overdue', '# supplier bills due within 7 days or overdue'],
        ),
        d: money(sum(due, ([, balance]) => balance)),
        go: 'bills',
        f: ['bills', 'open'],
      }
    : undefined;
}

/** The first complete period with VAT to settle or to pay, in countries with a filing deadline. */
function vatOpen(asOf: string): Alerts {
  const { vatDue } = ctyP();
  // A period counts while an amount is owed, settled or not. One that owes nothing still counts if
  // it is unsettled and the company files VAT, because a return is then expected all the same. A
  // country without a deadline gives no period, so the function ends at the next line.
  const period = vatDue && openPeriods(asOf).find(({ owed, isSettled }) => owed > 0 || (!isSettled && filesVat()));
  if (!period) return undefined;
  const due = vatReturnDue(period.to);
  // Settling comes before paying, so the title depends on which of the two steps is still to do.
  // The deadline is put in words for a quarter due at the end of the next month; other cases show
  // the date, such as "Due by 2026-01-28".
  return {
    s: 'warn',
    ic: 'percent',
    t: period.isSettled
      ? L(`ضريبة ${periodName(period)} لم تُسدد`, `VAT for ${periodName(period)} is not paid`)
      : L(`إقرار ضريبة ${periodName(period)} لم يُسوَّ`, `VAT return for ${periodName(period)} is not settled`),
    d:
      vatDue === 'eom1' && monthsIn(period) === 3
        ? L('آخر موعد للتقديم نهاية الشهر التالي للربع', 'Due by the end of the month after the quarter')
        : L(`آخر موعد للتقديم ${ltr(due)}`, `Due by ${due}`),
    go: 'vat',
  };
}

function projectBudgets(): Alerts {
  // Closed projects and those without a budget are skipped, and if none remain, the costs aren't
  // computed.
  const planned = S.projects.filter((project) => project.status !== 'closed' && (project.budget ?? 0) > 0);
  if (!planned.length) return undefined;
  // Called without a period, as a budget applies to the project and not to the period chosen on
  // the dashboard.
  const earned = projectMap();
  // One alert per project, and just when the cost is above the budget: 100 against 99 is reported,
  // 100 against 100 isn't.
  return planned
    .map((project) => ({ name: nm(project), budget: project.budget ?? 0, cost: earned.get(project.id)?.cost ?? 0 }))
    .filter(({ budget, cost }) => cost > budget)
    .map(({ name, budget, cost }) => ({
      s: 'bad',
      ic: 'folder',
      t: L('تجاوز ميزانية المشروع ', 'Project over budget: ') + name,
      d: `${fmt(cost)} / ${fmt(budget)}`,
      go: 'projects',
    }));
}

/** Alerts from the ledger and its documents. */
function fromBooks(asOf: string): DashboardAlert[] {
  // The order here is the order on the screen. Checks that found nothing return undefined, which
  // becomes an empty list; single alerts and lists end up side by side. These checks share one
  // place, so an error in one of them removes the others too.
  return [
    overdueSales(asOf),
    creditLimits(),
    reorderLevels(),
    unbilledStock(),
    awaitedGoods(),
    depreciationDue(asOf),
    drafts(),
    billsDue(asOf),
    vatOpen(asOf),
    projectBudgets(),
  ].flatMap((alerts) => alerts ?? []);
}

/** Ratios are computed from this number of posted entries on; with fewer they mislead. */
const ENOUGH = 20;

/** The three most severe ratio alerts of the fiscal year. */
function fromRatios(asOf: string): DashboardAlert[] {
  let n = 0;
  // Counts posted entries and stops at the twentieth instead of walking through the whole journal.
  // The draft test must come first, as the counter would otherwise go up for drafts too.
  if (!S.entries.some((entry) => entry.status !== 'draft' && ++n === ENOUGH)) return [];
  // From the start of the fiscal year up to the given date, regardless of the period shown on the
  // dashboard.
  const year = finSnap(fyStartFor(asOf), asOf);
  // Without revenue there are no ratio alerts. Written as a negation, the test also stops when the
  // figure isn't a number.
  if (!(year.rev > 0)) return [];
  // Takes the first three bad ones in the order of ratioAlerts and then turns them round, so the
  // third is shown first. Cutting after the reversal would keep a different three.
  return ratioAlerts(year)
    .filter(({ s }) => s === 'bad')
    .slice(0, 3)
    .reverse()
    .map(({ s, r, v, msg: [ar, en] }) => ({
      s,
      ic: 'percent',
      t: `${L('إنذار مالي: ', 'Financial alert: ')}${nm(r)} ${ratioPlain(v, r.unit)}`,
      d: L(ar, en),
      go: 'reports',
      rep: 'ratios',
    }));
}

/** The day of the month from which open foreign-currency balances need a revaluation. */
const MONTH_END = '25';

function fromCurrencies(asOf: string): Alerts {
  // The day is the last two characters of the date. Comparing it as text works because it has two
  // digits: "24" is below "25", and "05" is too.
  if (asOf.slice(8) < MONTH_END) return undefined;
  // Open invoices and open bills count alike, since both carry a balance in the foreign currency.
  const count = [...openInvoices(), ...openBills()].filter(([document]) => isFx(document)).length;
  return count
    ? {
        s: 'info',
        ic: 'trend',
        t: L('أرصدة بعملات أجنبية: أعد تقييمها في نهاية الشهر', 'Foreign-currency balances: revalue them at month end'),
        d: counted(
          count,
          ['مستند مفتوح واحد', 'مستندان مفتوحان', '# مستندات مفتوحة', '# مستنداً مفتوحاً'],
          ['1 open document', '# open documents'],
        ),
        go: 'setup',
      }
    : undefined;
}

/**
 * Must run once: a second call throws at the first place. The order of these lines has no effect
 * on the list, where ratios come before the books.
 */
export function install(): void {
  addAlerts('books', fromBooks);
  addAlerts('ratios', fromRatios);
  addAlerts('currencies', fromCurrencies);
}
