/*
 * Breaks a dashboard figure down into the accounts or parties behind it and compares two periods.
 * whyFacts collects the parts through partsOf, from account balances for profit, revenue and
 * expenses and from documents for sales and purchases. The totals are added up from these same
 * parts, and driversOf ranks them and merges the small ones, so the drivers' effects and the
 * totals rest on the same amounts. The books are read from the shared S and not changed.
 */
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { contact } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { withoutOpening } from '../../ledger/posting/opening-documents.ts';
import type { AccountType, Bill, Sale } from '../../ledger/records.ts';
import type { WhyDriver, WhyFacts } from './analysis-calls.rules.ts';

/** What moved a figure of the dashboards: its accounts or parties, against the period before. */

interface WhyMetric {
  ar: string;
  en: string;
  /** A fall is favourable. */
  cost?: true;
}

export const WHY = {
  net: { ar: 'صافي الربح', en: 'Net profit' },
  rev: { ar: 'الإيرادات', en: 'Revenue' },
  exp: { ar: 'المصروفات والتكاليف', en: 'Expenses and costs', cost: true },
  sales: { ar: 'صافي المبيعات', en: 'Net sales' },
  purch: { ar: 'المشتريات', en: 'Purchases', cost: true },
} satisfies Record<string, WhyMetric>;

export type WhyKey = keyof typeof WHY;

/**
 * Tests own keys only, so that a name every object inherits, such as toString, is not taken for a
 * metric.
 */
export const isWhyKey = (key: string): key is WhyKey => Object.hasOwn(WHY, key);

export interface WhyPeriods {
  from: string;
  to: string;
  /** The period before. */
  pFrom: string;
  pTo: string;
}

/**
 * The amounts don't yet say which way they move the figure: an expense of 3000 is 3000 here, also
 * for the net profit. Whatever adds parts up has to multiply by the sign first.
 */
interface Part {
  name: string;
  kind: string;
  current: number;
  prior: number;
  /** -1: it lowers the figure. */
  sign: 1 | -1;
}

/** Amounts up to this one are ignored. */
const TRIFLE = 0.5;
const MOST_DRIVERS = 8;

const TYPES: Readonly<Record<'net' | 'rev' | 'exp', readonly AccountType[]>> = {
  net: ['revenue', 'expense'],
  rev: ['revenue'],
  exp: ['expense'],
};

/**
 * Revenue and expenses both come out positive on their usual side, so only the net profit, which
 * mixes the two, needs -1 for expenses. An account stays if either period reaches the threshold,
 * so one that has fallen to zero still shows up as a driver.
 */
function accountParts(key: 'net' | 'rev' | 'exp', { from, to, pFrom, pTo }: WhyPeriods): Part[] {
  const [now, before] = [balMap({ from, to }), balMap({ from: pFrom, to: pTo })];
  return S.accounts
    .filter(({ postable, type }) => postable && TYPES[key].includes(type))
    .map((account) => ({
      name: nm(account),
      kind: account.type === 'revenue' ? L('إيراد', 'revenue') : L('مصروف', 'expense'),
      current: signed(account.code, now.get(account.code)),
      prior: signed(account.code, before.get(account.code)),
      sign: key === 'net' && account.type === 'expense' ? (-1 as const) : (1 as const),
    }))
    .filter(({ current, prior }) => Math.abs(current) >= TRIFLE || Math.abs(prior) >= TRIFLE);
}

function partyParts(documents: readonly (Sale | Bill)[], kind: string, { from, to, pFrom, pTo }: WhyPeriods): Part[] {
  const parties = new Map<string, Part>();
  for (const document of documents) {
    const { ct } = document;
    // The count is a factor for the amount, taken for each period separately, so a document can
    // add to one period, to both or to neither. Those with neither are skipped before their party
    // gets an entry.
    const current = periodCount(document, { from, to });
    const prior = periodCount(document, { from: pFrom, to: pTo });
    if (!current && !prior) continue;
    const part = parties.get(ct) ?? { name: nm(contact(ct)) || ct, kind, current: 0, prior: 0, sign: 1 };
    parties.set(ct, part);
    const { net } = docTotals(document);
    // A credit note lowers its customer's amount instead of forming a part of its own: an invoice
    // of 300 and a credit note of 120 leave 180.
    const amount = 'kind' in document && document.kind === 'cn' ? -net : net;
    part.current = r2(part.current + current * amount);
    part.prior = r2(part.prior + prior * amount);
  }
  return [...parties.values()];
}

/** The parts of a figure. Opening invoices and bills carry balances of an earlier system: they are no sales or purchases. */
function partsOf(key: WhyKey, periods: WhyPeriods): Part[] {
  switch (key) {
    case 'sales':
      return partyParts(withoutOpening(S.sales), L('عميل', 'customer'), periods);
    case 'purch':
      return partyParts(
        S.bills.filter(({ opening }) => !opening),
        L('مورد', 'supplier'),
        periods,
      );
    default:
      return accountParts(key, periods);
  }
}

/** The largest drivers, and one with the total of all others. */
function driversOf(parts: readonly Part[], hasPrior: boolean): WhyDriver[] {
  // Ranked by size whatever the direction: for the net profit, revenue up by 150 and rent up by
  // 1000 give effects of 150 and -1000, and rent comes first. Without a prior period the current
  // amount itself is the effect.
  const ranked = parts
    .map((part) => ({ ...part, effect: r2(part.sign * (hasPrior ? part.current - part.prior : part.current)) }))
    .sort((a, b) => Math.abs(b.effect) - Math.abs(a.effect));
  const rest = ranked.slice(MOST_DRIVERS);
  const drivers = ranked
    .slice(0, MOST_DRIVERS)
    .map(({ name, kind, current, prior, effect }) => ({ name, kind, current, prior, effect }));
  if (!rest.length) return drivers;
  // Eleven parts give eight named drivers and one for the other three. That one may mix revenue
  // with expenses, so its amounts are signed before they are added, while a named driver keeps its
  // amounts unsigned.
  return [
    ...drivers,
    {
      name: L(`بنود أخرى (${rest.length})`, `Other items (${rest.length})`),
      kind: '',
      current: sum(rest, ({ sign, current }) => sign * current),
      prior: sum(rest, ({ sign, prior }) => sign * prior),
      effect: sum(rest, ({ effect }) => effect),
    },
  ];
}

/** The facts cover the whole company. */
export function whyFacts(key: WhyKey, periods: WhyPeriods): WhyFacts {
  const metric: WhyMetric = WHY[key];
  const parts = partsOf(key, periods);
  const value = sum(parts, ({ sign, current }) => sign * current);
  const prior = sum(parts, (part) => part.sign * part.prior);
  const change = r2(value - prior);
  // Looks at the single parts, not at their total: prior revenue of 500 and prior expenses of 500
  // cancel out to 0, yet there was a period to compare with.
  const hasPrior = parts.some((part) => Math.abs(part.prior) > TRIFLE);
  // The percentage has one decimal and is taken from the size of the prior amount, so that its
  // sign follows the change: from -200 to 100 is a change of 300 and gives 150, not -150. A prior
  // of 0 gives null.
  return {
    metric: L(metric.ar, metric.en),
    currency: S.settings.currency,
    period: { from: periods.from, to: periods.to },
    prior_period: { from: periods.pFrom, to: periods.pTo },
    value,
    prior,
    change,
    change_pct: prior ? Math.round((change / Math.abs(prior)) * 1000) / 10 : null,
    prior_available: hasPrior,
    effect_meaning: metric.cost ? 'a positive effect means the figure rose (more cost)' : 'a positive effect raised the figure',
    drivers: driversOf(parts, hasPrior),
  };
}

/** Whether a change of the figure is good news. */
export const isFavourable = (key: WhyKey, change: number): boolean => ((WHY[key] as WhyMetric).cost ? change <= 0 : change >= 0);
