import { fail } from '../../kernel/texts.ts';
import { acc, accLabel, assetCat } from '../lookups.ts';
import { r2, roundTo } from '../money.ts';
import type { BillLine, Cents, CreditedPart, DocTotals, Item, KeptRate, SaleLine } from '../records.ts';
import { tax } from '../taxes.ts';
import { faCatSub } from './asset-accounts.ts';

/** Amounts of the lines of invoices and bills. Tax is computed and rounded line by line. */

export interface CountedLine extends KeptRate, CreditedPart {
  qty: number;
  price: number;
  disc?: number;
  tax: string;
}

/** The rate stored on the line when it was issued, if the tax code is still the same; else the current rate. */
const rateOf = (line: KeptRate & { tax?: string }, { rate } = tax(line.tax ?? '')): number =>
  line.rate !== undefined && line.rateTax === line.tax ? line.rate : rate;

/** Stores the current tax rates on the lines, so that later rate changes don't affect the document. */
export const withRates = <T extends KeptRate & { tax?: string }>(lines: readonly T[]): T[] =>
  lines.map((line) => ({ ...line, rate: rateOf(line), rateTax: line.tax }));

export function lineCalc(line: CountedLine): DocTotals {
  const worth = (Number(line.qty) || 0) * (Number(line.price) || 0);
  const percent = Number(line.disc) || 0;
  const code = tax(line.tax);
  const rate = rateOf(line, code);
  let gross = r2(worth);
  const disc = r2((gross * percent) / 100);
  let net = r2(gross - disc);
  let due = r2((net * rate) / 100);
  if (line.withVat && rate) {
    // The customer pays what was agreed, and VAT is its share of that.
    const paid = r2(worth * (1 - percent / 100) * (1 + rate / 100));
    net = r2(paid / (1 + rate / 100));
    due = r2(paid - net);
    gross = r2(net + disc);
  }
  if (line.cents) return withCents({ gross, disc, vat: due }, line.cents);
  return code.rc
    ? { gross, disc, net, vat: 0, rcv: due, total: net }
    : { gross, disc, net, vat: due, rcv: 0, total: r2(net + due) };
}

function withCents(amounts: Cents, cents: Cents): DocTotals {
  const [gross, disc, vat] = [r2(amounts.gross + cents.gross), r2(amounts.disc + cents.disc), r2(amounts.vat + cents.vat)];
  const net = r2(gross - disc);
  return { gross, disc, net, vat, rcv: 0, total: r2(net + vat) };
}

/** The value of lines before discount, VAT and rounding. */
export const exactValue = (lines: readonly Pick<CountedLine, 'qty' | 'price'>[]): number =>
  lines.reduce((value, { qty, price }) => value + qty * price, 0);

export function docTotals(d: { lines: readonly CountedLine[] }): DocTotals {
  let [gross, disc, net, vat, rcv, total] = [0, 0, 0, 0, 0, 0];
  for (const line of d.lines) {
    const own = lineCalc(line);
    gross += own.gross;
    disc += own.disc;
    net += own.net;
    vat += own.vat;
    rcv += own.rcv;
    total += own.total;
  }
  return { gross: r2(gross), disc: r2(disc), net: r2(net), vat: r2(vat), rcv: r2(rcv), total: r2(total) };
}

/** What one piece of a line costs with VAT, before its discount. */
export const pieceWithVat = (line: CountedLine): number => lineCalc({ ...line, qty: 1, disc: 0 }).total;

/**
 * A line of which one piece costs an amount with VAT. It keeps its price when that is right; otherwise the price gets as many
 * decimals as it takes.
 */
export function pricedWithVat<T extends CountedLine>(line: T, amount: number): T {
  const priced = (price: number): T => ({ ...line, price, withVat: true });
  // Rounded up, so that half a cent of the total is rounded up as well.
  const exact = Math.ceil((amount / (1 + tax(line.tax).rate / 100)) * 1e8 - 0.01) / 1e8;
  const amounts = lineCalc(priced(exact));
  const isRight = (price: number): boolean => {
    const { vat, total } = lineCalc(priced(price));
    return vat === amounts.vat && total === amounts.total && pieceWithVat(priced(price)) === amount;
  };
  const rounded = [1e2, 1e3, 1e4, 1e6].map((factor) => roundTo(exact, factor));
  return priced([line.price, ...rounded].find(isRight) ?? exact);
}

/** What a consumer pays for an item, with VAT: at the till and on the labels of the shelves. */
export const consumerPrice = ({ price = 0, tax }: Pick<Item, 'price' | 'tax'>, qty = 1): number =>
  r2(qty * pieceWithVat({ qty: 1, price, tax: tax || 'S', withVat: true }));

/** Why a line is refused: money moves by receipts and payments only. */
const CASH_LINE = [
  'بنود الفاتورة لا تكون على صندوق أو بنك',
  'The lines of an invoice cannot post to a cash or bank account',
] as const;

/** Refuses invalid lines. With `needAcc`, each line needs an account that can be posted to. */
export function checkLines(lines: readonly (SaleLine | BillLine)[], needAcc: boolean): void {
  if (!lines.length) fail('أضف سطراً واحداً على الأقل', 'Add at least one line');
  lines.forEach((line, i) => {
    const n = i + 1;
    if (!(line.qty > 0)) fail(`الكمية يجب أن تكون أكبر من صفر في السطر ${n}`, `Quantity must be greater than zero on line ${n}`);
    if (line.price < 0) fail(`السعر لا يمكن أن يكون سالباً في السطر ${n}`, `Price cannot be negative on line ${n}`);
    if ((line.disc ?? 0) < 0 || (line.disc ?? 0) > 100) fail('نسبة الخصم بين 0 و100', 'Discount must be between 0 and 100');
    if (!needAcc) return;
    // An asset of such a category gets an account of its own.
    if ('asset' in line && line.asset && faCatSub(assetCat(line.assetCat))) return;
    const account = acc(line.acc);
    if (!account?.postable || account.active === false)
      fail(`اختر حساباً صالحاً في السطر ${n}`, `Choose a valid account on line ${n}`);
    if (account.cash) fail(...CASH_LINE);
    if (account.role === 'ar' || account.role === 'ap')
      fail(
        `حساب ${accLabel(account.code)} يُسجّل باسم عميل أو مورد، فلا يكون في بند فاتورة`,
        `${accLabel(account.code)} is kept by customer or supplier: an invoice line cannot post to it`,
      );
  });
}
