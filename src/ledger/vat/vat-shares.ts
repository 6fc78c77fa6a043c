import { halfUnit, r2 } from '../money.ts';
import type { VatPeriod } from './vat.ts';
import { hasMoney, type Taxes, type VatEntry } from './vat-entries.ts';

/** Which periods an entry settles or pays, and how much of each. */

/** A period with its VAT, with what was paid of that, and with the taxes that are still on their accounts. */
export interface TaxPeriod extends VatPeriod, Taxes {
  vat: number;
  paid: number;
}

/** By how much an entry lowers the taxes of a period on their accounts, and how much it pays for the period. */
export interface Share extends Taxes {
  period: TaxPeriod;
  paid: number;
}

type Amount = (period: Readonly<TaxPeriod>) => number;

export const isOpen = (amount: number): boolean => Math.abs(amount) > halfUnit();

/** What is still on the tax accounts. */
const leftOf = ({ out, inn }: Readonly<Taxes>): number => r2(out - inn);

/** What is still to be paid; negative for a refund. */
export const owedFor: Amount = ({ vat, paid }) => r2(vat - paid);

/** What is on the account for VAT payable. */
const payableFor: Amount = (period) => r2(owedFor(period) - leftOf(period));

/** Whether entries have taken all tax of a period from its accounts, or paid it. What was paid too much leaves nothing to settle. */
export const isTaken = (period: Readonly<TaxPeriod>): boolean =>
  [leftOf(period), owedFor(period)].some((left) => !isOpen(left) || (left < 0 && period.vat >= 0));

export function addTax(period: TaxPeriod, out: number, inn: number): void {
  period.vat = r2(period.vat + out - inn);
  period.out = r2(period.out + out);
  period.inn = r2(period.inn + inn);
}

/** An amount for a period. */
type Part = readonly [TaxPeriod, number];

const takes = (period: TaxPeriod, { out, inn }: Taxes): Share => ({ period, out, inn, paid: 0 });
const pays = ([period, paid]: Part): Share => ({ period, out: 0, inn: 0, paid });

/** The periods that an entry can be for: up to the one that it names, or that had begun. */
interface Begun {
  periods: readonly TaxPeriod[];
  isNamed: boolean;
}

/** The last period of which exactly this is open, by itself or together with all that is open before it. */
function exactly({ out, inn }: Taxes, { periods, isNamed }: Begun, open: (period: TaxPeriod) => Taxes): readonly TaxPeriod[] {
  let found: readonly TaxPeriod[] = [];
  const unpaid: TaxPeriod[] = [];
  const total = { out: 0, inn: 0 };
  for (const period of out || inn ? periods : []) {
    const own = open(period);
    if (!own.out && !own.inn) continue;
    if (!isNamed || period === periods.at(-1)) {
      if (own.out === out && own.inn === inn) found = [period];
      else if (r2(total.out + own.out) === out && r2(total.inn + own.inn) === inn) found = [...unpaid, period];
    }
    if (!isOpen(owedFor(period))) continue;
    unpaid.push(period);
    total.out += own.out;
    total.inn += own.inn;
  }
  return found;
}

/** Divides an amount for a period: what is more than it has open is for those before it. A later invoice changes nothing in that. */
function spread(amount: number, { periods }: Begun, period: TaxPeriod, open: Amount): readonly Part[] {
  const sign = Math.sign(amount);
  const parts: Part[] = [];
  let left = amount * sign;
  for (const earlier of periods.filter(({ to }) => to < period.to).reverse()) {
    const part = Math.min(left - open(period) * sign, open(earlier) * sign);
    if (part <= 0) continue;
    parts.push([earlier, part * sign]);
    left -= part;
  }
  return [...parts, [period, left * sign]];
}

const net = (amount: number): Taxes => ({ out: amount, inn: 0 });

/**
 * The shares of an entry, that of its own period last. That is the last one of which it takes all tax from the accounts on which it
 * is, or else pays exactly what is owed, by itself or together with all that is open before it. With any other amount, the entry is
 * for the `likely` period.
 */
export function sharesOf({ entry, taken, paid }: Readonly<VatEntry>, begun: Begun, likely: TaxPeriod): readonly Share[] {
  // Each of the two taxes may be moved by an entry of its own. Money pays the output tax less the input tax, which may stay on its
  // account.
  const isMoved = !hasMoney(entry.lines);
  const ownTaxes = ({ out, inn }: Taxes): Taxes => (isMoved ? { out: taken.out && out, inn: taken.inn && inn } : { out, inn });
  const emptied = exactly(taken, begun, ownTaxes);
  const settled = emptied.length ? emptied : exactly(net(leftOf(taken)), begun, (period) => net(leftOf(period)));
  const last = settled.at(-1);
  if (last) {
    const shares = settled.map((period) => takes(period, emptied.length ? ownTaxes(period) : period));
    const isPaid = paid === leftOf(taken);
    const payment = isPaid ? shares.map((share): Part => [share.period, leftOf(share)]) : spread(paid, begun, last, owedFor);
    return [...shares, ...payment.map(pays)];
  }
  const payment = [payableFor, owedFor]
    .map((open) => exactly(net(paid), begun, (period) => net(open(period))).map((period): Part => [period, open(period)]))
    .find(({ length }) => length);
  const [own] = payment?.at(-1) ?? [likely];
  return [
    ...spread(leftOf(taken), begun, own, leftOf).map(([period, amount]) => takes(period, net(amount))),
    ...(payment ?? spread(paid, begun, own, owedFor)).map(pays),
  ];
}

/** The shares of a settlement by the page: all that is on the tax accounts up to its last day. */
export const settledShares = (periods: readonly TaxPeriod[], to: string): readonly Share[] =>
  periods.filter((period) => period.to <= to).map((period) => takes(period, period));

/** The shares of an entry that takes another one back. */
export const opposite = (shares: readonly Share[]): readonly Share[] =>
  shares.map(({ period, out, inn, paid }) => ({ period, out: -out, inn: -inn, paid: -paid }));

export function applyShares(shares: readonly Share[]): void {
  for (const { period, out, inn, paid } of shares) {
    period.out = r2(period.out - out);
    period.inn = r2(period.inn - inn);
    period.paid = r2(period.paid + paid);
  }
}
