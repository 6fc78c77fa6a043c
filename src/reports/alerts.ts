/*
 * Gathers alerts from registered functions into one list for a given date. `install` registers the
 * three givers of this module, and other modules add theirs through `addAlerts`; `alertsList` then
 * calls them in the order of their places. A giver reads the current records each time and returns
 * one alert, several or none. The checks on the books skip costly maps and balances when no record
 * could raise an alert. Dates are compared as ISO text, so `asOf` has to be a full date such as
 * 2025-03-10.
 */
import { S } from '../kernel/state.ts';
import { L, ltr, nm } from '../kernel/texts.ts';
import { contactBals } from '../ledger/balances.ts';
import { billBalance } from '../ledger/bills.ts';
import { ctyP } from '../ledger/countries.ts';
import { addDays, fyStartFor, monLabel, monthEnd, quarterOf, ymAdd, ymOf } from '../ledger/dates.ts';
import { nextDepPeriod, previewDep } from '../ledger/depreciation.ts';
import { isFx } from '../ledger/exchange.ts';
import { contact } from '../ledger/lookups.ts';
import { fmt, fmtQ, sum } from '../ledger/money.ts';
import { CENT } from '../ledger/posting.ts';
import { projectMap } from '../ledger/projects.ts';
import type { Bill, Sale } from '../ledger/records.ts';
import { saleBalance } from '../ledger/sales.ts';
import { type Settled, settled } from '../ledger/settled.ts';
import { stockMap } from '../ledger/stock.ts';
import { cur } from '../shell/cells.ts';
import { ratioAlerts, type Severity } from './ratio-alerts.ts';
import { ratioPlain } from './ratios.ts';
import { finSnap } from './snapshot.ts';

/** What needs somebody's attention: the list on the dashboard. Nothing is stored; an alert goes when its reason does. */

export interface DashboardAlert {
  /**
   * Does not affect the order: the list follows the givers' places, not severity.
   */
  s: Severity;
  ic: string;
  /** Title and detail in the viewer's language. */
  t: string;
  d: string;
  /** The route that it leads to, with a filter of that list or a report. */
  go: string;
  /**
   * For example, `['sales', 'overdue']` opens the sales list showing the overdue ones.
   */
  f?: readonly [list: string, value: string];
  /**
   * Set along with the route `reports`, to name the report to open there.
   */
  rep?: string;
}

/**
 * The loose shape lets a check return what suits it; callers replace undefined with an empty array
 * and let `flatMap` flatten the rest.
 */
type Given = readonly DashboardAlert[] | DashboardAlert | undefined;

/** The order of the list; alerts of modules that are not named here come after these. */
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
] as const;

/**
 * Keyed by place. A Map keeps insertion order, which decides the sequence of places that `ORDER`
 * does not name.
 */
const givers = new Map<string, (asOf: string) => Given>();

/** Adds a module's alerts, in their place in the list. */
export function addAlerts(place: (typeof ORDER)[number] | (string & {}), give: (asOf: string) => Given): void {
  // Without this check a second registration would silently replace the first module's alerts.
  if (givers.has(place)) throw new Error(`The alerts "${place}" are already there`);
  givers.set(place, give);
}

/** All alerts. A module that fails leaves out its own only. */
export function alertsList(asOf: string): DashboardAlert[] {
  // A Set keeps the first position of a repeated name. So `books` stays fourth however late it is
  // registered, while a name outside `ORDER` follows `budgets`.
  const places = new Set<string>([...ORDER, ...givers.keys()]);
  return [...places].flatMap((place) => {
    try {
      // Places in `ORDER` whose module has registered nothing give an empty result.
      return givers.get(place)?.(asOf) ?? [];
    } catch (error) {
      // The failure covers the whole place: if one check in `fromBooks` throws, the alerts of its
      // other checks are missing too.
      console.error(error);
      return [];
    }
  });
}

/** More than this many names nobody reads here: the list that the alert leads to has them all. */
const NAMED = 12;
/**
 * With 14 names the first 12 are joined and an ellipsis follows; with exactly 12 there is no
 * ellipsis.
 */
const list = <T>(ones: readonly T[], nameOf: (one: T) => string): string =>
  ones.slice(0, NAMED).map(nameOf).join(L('، ', ', ')) + (ones.length > NAMED ? ' …' : '');
const money = (amount: number): string => `${fmt(amount)} ${cur()}`;
/**
 * A document without a due date, or with an empty one, is due on its own date.
 */
const dueOf = (d: Sale | Bill): string => d.due || d.date;

interface Open<T> {
  d: T;
  balance: number;
}

/**
 * A balance has to exceed `CENT` to count as open, so a remainder of that size raises no alert.
 * Each balance is worked out once and kept beside its document for the totals.
 */
const openOnes = <T extends Sale | Bill>(documents: readonly T[], balanceOf: (d: T) => number): Open<T>[] =>
  documents.map((d) => ({ d, balance: balanceOf(d) })).filter(({ balance }) => balance > CENT);

function overdueSales(asOf: string, paid: Settled): Given {
  // The comparison is strict: on 2025-03-10 a document due that day is not late, one due on
  // 2025-03-09 is. Filtering by date first saves working out the other balances.
  const late = openOnes(
    S.sales.filter((d) => dueOf(d) < asOf),
    (d) => saleBalance(d, paid),
  );
  return late.length
    ? {
        s: 'bad',
        ic: 'clock',
        t: L(`${late.length} فواتير مبيعات متأخرة السداد`, `${late.length} overdue sales invoices`),
        d: L('إجمالي متأخر ', 'Overdue total ') + money(sum(late, ({ balance }) => balance)),
        go: 'sales',
        f: ['sales', 'overdue'],
      }
    : undefined;
}

function creditLimits(): Given {
  // A limit that is missing or 0 means that the customer is not watched, not that no credit is
  // allowed.
  const limited = S.contacts.filter((one) => one.kind === 'customer' && (one.limit ?? 0) > 0);
  if (!limited.length) return undefined;
  const balances = contactBals();
  // Gives one alert for each customer above the limit; a balance equal to the limit raises none. A
  // customer without an entry in the map counts as 0.
  return limited
    .map((one) => ({ name: nm(one), limit: one.limit ?? 0, balance: balances.get(one.id) ?? 0 }))
    .filter(({ limit, balance }) => balance > limit)
    .map(({ name, limit, balance }) => ({
      s: 'bad',
      ic: 'alert',
      t: L('تجاوز حد الائتمان: ', 'Credit limit exceeded: ') + name,
      d: `${L('الرصيد ', 'Balance ')}${fmt(balance)} / ${L('الحد ', 'limit ')}${fmt(limit)}`,
      go: 'customers',
    }));
}

function reorderLevels(): Given {
  // Only an explicit `false` makes an item inactive; a missing flag counts as active.
  const watched = S.items.filter((one) => one.type === 'stock' && one.active !== false && (one.reorder ?? 0) > 0);
  if (!watched.length) return undefined;
  const stock = stockMap();
  // An item that the stock map does not know has quantity 0 and is therefore low. With a reorder
  // level of 10, a quantity of 10 is already reported and 11 is not.
  const low = watched
    .map((one) => ({ one, qty: stock.get(one.id)?.qty ?? 0 }))
    .filter(({ one, qty }) => qty <= (one.reorder ?? 0));
  return low.length
    ? {
        s: 'warn',
        ic: 'box',
        t: L(`${low.length} أصناف عند حد إعادة الطلب أو أقل`, `${low.length} items at or below reorder level`),
        d: list(low, ({ one, qty }) => `${nm(one)} (${fmtQ(qty)})`),
        go: 'stock',
      }
    : undefined;
}

function unbilledStock(): Given {
  // Receipts and deliveries are reported apart, since they lead to different lists. Documents in
  // any other status are left out of both.
  const posted = S.stockDocs.filter((one) => one.status === 'posted');
  const received = posted.filter((one) => one.kind === 'grn' && !one.billed);
  const delivered = posted.filter((one) => one.kind === 'dn' && !one.invoiced);
  const found: DashboardAlert[] = [];
  if (received.length)
    found.push({
      s: 'warn',
      ic: 'down',
      t: L(`${received.length} سندات استلام لم تُفوتر من المورد`, `${received.length} goods receipts not yet billed`),
      d: L('قيمة ', 'Value ') + money(sum(received, (one) => one.total)),
      go: 'grn',
    });
  if (delivered.length)
    found.push({
      s: 'warn',
      ic: 'up',
      t: L(`${delivered.length} سندات تسليم لم تُصدر لها فاتورة`, `${delivered.length} deliveries not yet invoiced`),
      d: list(delivered, (one) => `${one.no} · ${nm(contact(one.ct))}`),
      go: 'dn',
    });
  return found;
}

function depreciationDue(asOf: string): Given {
  if (!S.assets.some((one) => one.status === 'active')) return undefined;
  const month = nextDepPeriod();
  // A month is due from its last day on: March 2025 is reported from 2025-03-31, not before. A
  // preview without lines gives no alert. Only the month from `nextDepPeriod` is looked at, so the
  // alert never adds up several months.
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

function drafts(): Given {
  const found: DashboardAlert[] = [];
  const runs = S.payrolls.filter((one) => one.status === 'draft');
  if (runs.length)
    found.push({
      s: 'info',
      ic: 'wallet',
      t: L('مسير رواتب بانتظار الاعتماد', 'Payroll awaiting approval'),
      d: list(runs, (run) => monLabel(run.period, true)),
      go: 'payroll',
    });
  const count = (documents: readonly { status: string }[]): number => documents.filter((one) => one.status === 'draft').length;
  // Kinds without drafts drop out, and the order here decides where the alert leads. With 0 sales,
  // 2 bills and 3 entries the English detail is "2 bills · 3 journals" and the route is `bills`.
  const waiting = (
    [
      ['sales', count(S.sales), 'فاتورة مبيعات', 'sales'],
      ['bills', count(S.bills), 'فاتورة مورد', 'bills'],
      ['journal', count(S.entries), 'قيد يومية', 'journals'],
    ] as const
  ).filter(([, n]) => n);
  const [first] = waiting;
  if (first)
    found.push({
      s: 'info',
      ic: 'edit',
      t: L('مسودات غير مرحّلة', 'Unposted drafts'),
      d: waiting.map(([, n, ar, en]) => `${n} ${L(ar, en)}`).join(' · '),
      go: first[0],
    });
  return found;
}

function billsDue(asOf: string, paid: Settled): Given {
  // The seventh day is included: on 2025-03-10 the horizon is 2025-03-17. Bills already late also
  // pass the filter, and a single one of them raises the whole alert from `warn` to `bad`.
  const horizon = addDays(asOf, 7);
  const due = openOnes(
    S.bills.filter((d) => dueOf(d) <= horizon),
    (d) => billBalance(d, paid),
  );
  return due.length
    ? {
        s: due.some(({ d }) => dueOf(d) < asOf) ? 'bad' : 'warn',
        ic: 'out',
        t: L(
          `${due.length} فواتير موردين مستحقة خلال 7 أيام أو متأخرة`,
          `${due.length} supplier bills due within 7 days or overdue`,
        ),
        d: money(sum(due, ({ balance }) => balance)),
        go: 'bills',
      }
    : undefined;
}

/** The return of the last whole calendar quarter, where the country has one. */
function vatReturnDue(asOf: string): Given {
  if (!ctyP().vatDue) return undefined;
  // Goes from the first month of the current quarter back by one. For 2025-05-14 that is April,
  // then March, so `end` is 2025-03-31.
  const end = monthEnd(ymAdd(quarterOf(ymOf(asOf)), -1));
  const settledThen = S.vatReturns.some((one) => one.status === 'posted' && one.to === end);
  // An issued sale on or before `end` is enough, also one from before that quarter. Without such a
  // sale no return is asked for.
  return !settledThen && S.sales.some((one) => one.status === 'issued' && one.date <= end)
    ? {
        s: 'warn',
        ic: 'percent',
        t: L(`إقرار ضريبة الربع المنتهي في ${ltr(end)} لم يُسوَّ`, `VAT return for quarter ending ${end} is not settled`),
        d: L('آخر موعد للتقديم نهاية الشهر التالي للربع', 'Due by the end of the month after the quarter'),
        go: 'vat',
      }
    : undefined;
}

function projectBudgets(): Given {
  const planned = S.projects.filter((one) => one.status !== 'closed' && (one.budget ?? 0) > 0);
  if (!planned.length) return undefined;
  // Built only when an open project has a budget. A project that is missing from the map has cost
  // 0, and a cost equal to the budget raises no alert.
  const earned = projectMap();
  return planned
    .map((one) => ({ name: nm(one), budget: one.budget ?? 0, cost: earned.get(one.id)?.cost ?? 0 }))
    .filter(({ budget, cost }) => cost > budget)
    .map(({ name, budget, cost }) => ({
      s: 'bad',
      ic: 'folder',
      t: L('تجاوز ميزانية المشروع ', 'Project over budget: ') + name,
      d: `${fmt(cost)} / ${fmt(budget)}`,
      go: 'projects',
    }));
}

/** What the books themselves tell. A missing system account is told to whoever asks for the list. */
function fromBooks(asOf: string): DashboardAlert[] {
  // Worked out once and shared by the sales and bills checks, so both see the same payments.
  const paid = settled();
  return [
    overdueSales(asOf, paid),
    creditLimits(),
    reorderLevels(),
    unbilledStock(),
    depreciationDue(asOf),
    drafts(),
    billsDue(asOf, paid),
    vatReturnDue(asOf),
    projectBudgets(),
  ].flatMap((given) => given ?? []);
}

/** With fewer entries ratios say nothing yet. */
const ENOUGH = 20;

/** The gravest of the year's ratios, the last of them first. */
function fromRatios(asOf: string): DashboardAlert[] {
  let n = 0;
  // Drafts stop at the first condition and do not raise `n`. The search ends at the twentieth
  // other entry, so a long journal is not read to its end.
  if (!S.entries.some((one) => one.status !== 'draft' && ++n === ENOUGH)) return [];
  const year = finSnap(fyStartFor(asOf), asOf);
  // Written as a negation so that a revenue that is not a number also ends here.
  if (!(year.rev > 0)) return [];
  // The filter comes before the cut, so milder alerts take none of the three places. Bad ones A,
  // B, C, D come out as C, B, A.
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

/** From this day of the month on open balances in other currencies are to be revalued. */
const MONTH_END = '25';

function fromCurrencies(asOf: string): Given {
  const foreign = (d: Sale | Bill): boolean => isFx(d);
  // Compares the two digits of the day as text: on 2025-03-24 both lists are empty, from
  // 2025-03-25 on they hold the foreign documents. Empty lists end the check before the payments
  // are worked out.
  const [sales, bills] = asOf.slice(8) < MONTH_END ? [[], []] : [S.sales.filter(foreign), S.bills.filter(foreign)];
  if (!sales.length && !bills.length) return undefined;
  const paid = settled();
  // Counts sales and bills together; documents paid down to `CENT` or less are left out.
  const count = openOnes(sales, (d) => saleBalance(d, paid)).length + openOnes(bills, (d) => billBalance(d, paid)).length;
  return count
    ? {
        s: 'info',
        ic: 'trend',
        t: L('أرصدة بعملات أجنبية: أعد تقييمها في نهاية الشهر', 'Foreign-currency balances: revalue them at month end'),
        d: L(`${count} مستند مفتوح`, `${count} open documents`),
        go: 'setup',
      }
    : undefined;
}

/**
 * Must run once only, as `addAlerts` throws on a repeated name. The order of these calls does not
 * matter, because `ORDER` names all three.
 */
export function install(): void {
  addAlerts('books', fromBooks);
  addAlerts('ratios', fromRatios);
  addAlerts('currencies', fromCurrencies);
}
