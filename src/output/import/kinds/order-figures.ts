import { sum } from '../../../ledger/money.ts';
import type { ColumnMap, Content, Sought } from '../file/import-columns.ts';
import { isVatOf, isVatRate } from './order-amounts.ts';
import {
  type AmountColumn,
  type Amounts,
  amountColumnsOf,
  inNearlyAll,
  isPriceCalledRate,
  type Kind,
  withBillNumbers,
} from './order-columns.ts';
import { AMOUNTS } from './order-rows.ts';

/** Finds the total and the VAT of orders by how the amounts of a file belong together. What isn't certain is asked. */

type Columns = readonly AmountColumn[];

/** A column; `unclear` when only the user can tell which one. */
type Found = AmountColumn | 'unclear' | undefined;

/** Whether two amounts are the same but for rounding. */
const isSame = (one: number, other = 0): boolean => Math.abs(one - other) < 0.0111;
const areSame = (some: Amounts, others: Amounts): boolean => some.every((amount, order) => isSame(amount, others[order]));

/** Whether most amounts are larger than others. */
const isMore = (some: Amounts, others: Amounts): boolean =>
  sum(some.map((amount, order) => Math.sign(amount - (others[order] ?? 0)))) > 0;

/** Whether VAT is that in an amount. */
const isVatIn = (amounts: Amounts, vat: AmountColumn): boolean =>
  inNearlyAll(vat.amounts, (tax, order) => isVatOf((amounts[order] ?? 0) - tax, tax));
/** Whether VAT is that on top of an amount. */
const isVatOn = (amounts: Amounts, vat: AmountColumn): boolean =>
  inNearlyAll(vat.amounts, (tax, order) => isVatOf(amounts[order] ?? 0, tax));
const isVatFor = (amounts: Amounts, vat: AmountColumn): boolean => isVatIn(amounts, vat) || isVatOn(amounts, vat);

/** How many columns may lie between an amount and the total. All ways to combine them are tried. */
const MOST_STEPS = 12;

/** What is added to an amount (1) or taken off it (-1) to get the total. */
type Signs = Partial<Record<Kind, 1 | -1>>;
/** From a subtotal or a payout. */
const PARTS: Signs = { tax: 1, commission: 1, fee: 1, rounding: 1, discount: -1 };
/** From what was paid, too: what is still owed is added, and tips are taken off. */
const PAYMENTS: Signs = { ...PARTS, rest: 1, extra: -1, rounding: -1 };

/**
 * Whether an amount follows from the total: in nearly all orders, they differ by the same columns, by VAT or by the exchange rate of the
 * file. In "Subtotal 110.00, Shipping 25.00, VAT 20.25, Total 155.25", the subtotal does, by shipping and VAT.
 */
function follows(part: AmountColumn, total: AmountColumn, columns: Columns, known: Signs): boolean {
  // An app may pay for discounts itself.
  const { discount, ...others } = known;
  const signs: Signs = columns.some(({ kind }) => kind === 'commission') ? others : known;
  const steps = columns
    .filter(({ at, kind, amounts }) => kind && signs[kind] && amounts.some(Boolean) && ![part.at, total.at].includes(at))
    .slice(0, MOST_STEPS)
    .map(({ kind = 'other', amounts }) =>
      // Balances and rounding may be below 0.
      amounts.map((amount) => (signs[kind] ?? 0) * (['extra', 'rounding'].includes(kind) ? amount : Math.abs(amount))),
    );
  const differences = total.amounts.map((amount, order) => amount - (part.amounts[order] ?? 0));
  const isReached = (taken: readonly Amounts[], left: readonly Amounts[]): boolean => {
    const sumIn = (order: number): number => taken.reduce((total, step) => total + (step[order] ?? 0), 0);
    const isRight = (difference: number, order: number): boolean | undefined =>
      isSame(difference) ? undefined : isSame(difference, sumIn(order));
    return inNearlyAll(differences, isRight) || left.some((step, at) => isReached([...taken, step], left.slice(at + 1)));
  };
  const rates = columns.find(({ kind }) => kind === 'rate')?.amounts;
  const converted = total.amounts.map((amount, order) => amount * (rates?.[order] || 1));
  const isNet = inNearlyAll(part.amounts, (net, order) => isVatOf(net, (total.amounts[order] ?? 0) - net));
  // What is paid on delivery is missing where an order was paid before.
  const isRepeated = part.amounts.every((amount, order) => !amount || isSame(amount, converted[order]));
  return isRepeated || isNet || isReached([], steps);
}

/** A column that may be the total or a part of it. */
interface Candidate extends AmountColumn {
  hasVat: boolean;
  isProven: boolean;
}

/**
 * The sales before VAT, where no column has them with VAT alone: in "Rent 100, VAT 15, Deposit 500, Total 615", the rent. With its VAT,
 * it explains all that could be the total.
 */
function netAmong(candidates: readonly Candidate[], vats: Columns, columns: Columns): Candidate | undefined {
  const explainsAll = (net: Candidate, vat: AmountColumn): boolean => {
    const total = { ...net, amounts: net.amounts.map((amount, order) => amount + (vat.amounts[order] ?? 0)) };
    const couldBeIt = candidates.filter(({ kind, amounts }) => kind === 'total' || isMore(amounts, total.amounts));
    return isVatOn(net.amounts, vat) && couldBeIt.every((other) => follows(other, total, columns, { ...PAYMENTS, deposit: -1 }));
  };
  return candidates.find((net) => vats.some((vat) => explainsAll(net, vat)));
}

/**
 * The total of the orders: of the columns that could be it, the one from which all others follow. In "Sub Total 601.45, VAT 30.07,
 * Net 631.52, Old Balance 832.00, Grand Total 1463.52", that is "Net".
 */
function totalAmong(columns: Columns, vats: Columns, named: ColumnMap): Found {
  const parts = columns
    .filter((column) => !vats.includes(column) && column.amounts.some(Boolean))
    .filter(({ kind }) => !kind || ['commission', 'fee', 'inner', 'payout', 'part', 'total', 'price'].includes(kind));
  const hasParts = (column: AmountColumn, signs: Signs): boolean =>
    parts.some((part) => !areSame(part.amounts, column.amounts) && follows(part, column, columns, signs));
  const candidates = parts.map((column): Candidate => {
    const hasVat = vats.some((vat) => isVatIn(column.amounts, vat));
    return { ...column, hasVat, isProven: hasVat || hasParts(column, PARTS) };
  });
  const possible = candidates.filter(({ kind, isProven }) => kind === 'total' || isProven);
  const isNet = ({ at, kind, amounts }: AmountColumn): boolean =>
    kind === 'part' && (at === named['net'] || vats.some((vat) => isVatFor(amounts, vat)));
  if (!possible.length) return candidates.find(isNet) ?? columns.find(({ at }) => at === named['total']);

  const certain = possible.filter((total) =>
    candidates.every((other) => {
      const isLarger = isMore(other.amounts, total.amounts);
      // A smaller amount without the VAT of the total is a part of it, or of what was paid.
      const couldBeIt = other.kind === 'total' && (isLarger || !total.hasVat);
      // Rents may have a deposit in their total.
      const isWithoutDeposit = !total.hasVat && follows(other, total, columns, { deposit: 1 });
      const speaksAgainst = couldBeIt || isWithoutDeposit || (isLarger && !total.isProven);
      // Beside its VAT, a deposit can't be a part of the total.
      const signs: Signs = total.hasVat ? { ...PAYMENTS, deposit: -1 } : PAYMENTS;
      return !speaksAgainst || other === total || follows(other, total, columns, signs);
    }),
  );
  const best = certain.filter((total) => certain.every((other) => other === total || follows(other, total, columns, PAYMENTS)));
  const found = best.find(({ at }) => at === named['total']) ?? best[0];
  if (found?.isProven) return found;
  const net = netAmong(candidates, vats, columns);
  if (net) return net;
  // What has tips or earlier balances in it isn't the total.
  return found && !hasParts(found, { ...PARTS, extra: 1 }) ? found : 'unclear';
}

/** The columns that may hold the VAT of the orders, not only its rate. */
function vatsAmong(columns: Columns, contents: readonly Content[]): Columns {
  const rates = contents.filter(({ figures }) => inNearlyAll(figures, (figure) => (figure ? isVatRate(figure) : undefined)));
  const isRate = ({ at }: AmountColumn): boolean => rates.some((rate) => rate.at === at);
  const isVat = (vat: AmountColumn): boolean => !isRate(vat) || columns.some(({ amounts }) => isVatFor(amounts, vat));
  const taxes = columns.filter((column) => column.kind === 'tax' && isVat(column));
  if (taxes.length) return taxes;
  // Few orders have a discount, which may be a tenth of the price like the VAT.
  const inMost = columns.filter(({ kind, amounts }) => !kind && 2 * amounts.filter(Boolean).length > amounts.length);
  return inMost.filter((vat) => columns.some(({ amounts }) => isVatFor(amounts, vat)));
}

/** The VAT of the orders, not that of the fees that others keep of them. Those stand behind the total. */
function vatAmong(columns: Columns, vats: Columns, total: AmountColumn, named: ColumnMap): Found {
  const own = vats.find((vat) => isVatFor(total.amounts, vat));
  if (own) return own;
  // Prices may stand there, too.
  const isSmall = ({ amounts }: AmountColumn): boolean =>
    inNearlyAll(amounts, (amount, order) => 2 * amount <= (total.amounts[order] ?? 0));
  const behind = columns.filter(({ at }) => at > total.at);
  const fees = behind.filter(({ kind }) => kind === 'fee' || kind === 'commission');
  const unknown = behind.filter((column) => !column.kind && isSmall(column));
  const together = total.amounts.map((_, order) => sum(fees, ({ amounts }) => amounts[order]));
  const charged = [...[...fees, ...unknown].map(({ amounts }) => amounts), together];
  const others = vats.filter((vat) => !charged.some((amounts) => isVatFor(amounts, vat)));
  if (others.length || !vats.length) return others.length > 1 ? others.find(({ at }) => at === named['tax']) : others[0];
  // An app that pays out the rest has kept its fees with their VAT.
  const isPaidOut = columns.some((column) => column.kind === 'payout' && follows(column, total, columns, PARTS));
  return isPaidOut || fees.some(({ kind }) => kind === 'commission') ? undefined : 'unclear';
}

/** Whether the VAT of most orders comes on top of an amount. */
function isBeforeVat({ amounts }: AmountColumn, vat: AmountColumn): boolean {
  const onTop = vat.amounts.filter((tax, order) => isVatOf(amounts[order] ?? 0, tax));
  return 2 * onTop.length > vat.amounts.filter(Boolean).length;
}

/** The columns with the total and the VAT of orders. Those that the user has chosen stay. */
export const amountColumns: NonNullable<Sought['amounts']> = ({ contents, titles, map: named, chosen, lacking }) => {
  const map = [...lacking, ...Object.keys(named)].includes('order') ? named : withBillNumbers(named, contents, titles);
  const without = (keys: readonly string[]): Record<string, number> =>
    Object.fromEntries(Object.entries(map).filter(([key]) => !keys.includes(key)));
  const columns = amountColumnsOf(contents, titles, without([...AMOUNTS, 'rate']));
  const vats = vatsAmong(columns, contents);
  const isPrice = isPriceCalledRate(titles[map['rate'] ?? -1], map);
  const found = without(['total', 'net', 'tax', ...(isPrice ? ['rate'] : [])].filter((key) => !chosen.includes(key)));
  const known = columns.find(({ at }) => at === (found['total'] ?? found['net']));
  const total = known ?? (lacking.includes('total') ? undefined : totalAmong(columns, vats, map));
  if (!total || total === 'unclear') return { map: found, unclear: total ? ['total'] : [] };

  const hasSaid = found['tax'] !== undefined || lacking.includes('tax');
  const vat = hasSaid ? columns.find(({ at }) => at === found['tax']) : vatAmong(columns, vats, total, map);
  const tax = vat === 'unclear' ? undefined : vat;
  if (tax) found['tax'] = tax.at;
  // Without VAT, the title tells. "Net" may also be what a discount has left.
  const isCalledNet = total.kind === 'part' || (total.at === map['net'] && !total.isProven);
  if (!known) found[(tax ? isBeforeVat(total, tax) : isCalledNet) ? 'net' : 'total'] = total.at;
  return { map: found, unclear: vat === 'unclear' ? ['tax'] : [] };
};
