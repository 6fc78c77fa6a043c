import { L } from '../../kernel/texts.ts';
import { creditedFor, creditNotesOf } from '../balances/credited.ts';
import { halfUnit, r2, roundTo, smallestUnit } from '../money.ts';
import { type CountedLine, docTotals, exactValue, lineCalc } from '../posting/lines.ts';
import type { Cents, Sale, SaleLine } from '../records.ts';

/**
 * The lines of credit notes. Amounts are rounded line by line, and parts that are rounded one by one seldom add up to the
 * whole. So each part is all that is credited so far, less what was credited before.
 */

type CreditLine = CountedLine & Partial<Pick<SaleLine, 'item' | 'desc' | 'acc'>>;

/**
 * The places of credited lines in the invoice; -1 when one can't be found. Notes of earlier releases don't name them, but have
 * copies of the lines.
 */
function placesIn(invoice: Readonly<Sale>, credited: readonly CreditLine[]): number[] {
  const taken = new Set(credited.map(({ of }) => of));
  return credited.map(({ of, item, desc, acc, price }) => {
    const isCopied = (line: SaleLine, n: number): boolean =>
      !taken.has(n) && (line.item || '') === (item || '') && line.desc === desc && line.acc === acc;
    const samePrice = invoice.lines.findIndex((line, n) => line.price === price && isCopied(line, n));
    const place = of ?? (samePrice < 0 ? invoice.lines.findIndex(isCopied) : samePrice);
    taken.add(place);
    return place;
  });
}

const worthOf = ({ qty, price }: CountedLine): number => qty * price;

/** How many of the currency's smallest units rounding adds to an amount of a line, or takes from it. */
const MOST = 5;

/** The most that rounding changes the total of a credit note by. */
export const mostCents = (lines: readonly unknown[]): number => MOST * smallestUnit() * lines.length;

/** What was credited of a line: the exact value, and the amounts to which it was rounded. */
type Credited = Cents & { value: number };

const AMOUNTS = ['gross', 'disc', 'vat'] as const;

const keyOf = (place: number, { disc, tax }: CreditLine): string => [place, disc || 0, tax].join();

/** What the credit notes of an invoice have taken of its lines, by place, discount and tax code. */
function creditedLines(invoice: Readonly<Sale>): Map<string, Credited> {
  const credited = new Map<string, Credited>();
  for (const { lines } of creditNotesOf(invoice.id)) {
    const places = placesIn(invoice, lines);
    for (const [n, line] of lines.entries()) {
      const key = keyOf(places[n] ?? -1, line);
      const { value = 0, gross = 0, disc = 0, vat = 0 } = credited.get(key) ?? {};
      const own = lineCalc(line);
      credited.set(key, {
        value: value + worthOf(line),
        gross: r2(gross + own.gross),
        disc: r2(disc + own.disc),
        vat: r2(vat + own.vat),
      });
    }
  }
  return credited;
}

/** Gives the lines of a credit note the cents that earlier notes have left. */
function afterEarlier<T extends CreditLine>(invoice: Readonly<Sale>, lines: readonly T[]): T[] {
  const credited = creditedLines(invoice);
  const places = placesIn(invoice, lines);
  return lines.map((given, n) => {
    const { cents: _, ...line } = given;
    // What was sold on an invoice of another system isn't known, so no line of it is found.
    const place = places[n] ?? -1;
    const before = place < 0 ? undefined : credited.get(keyOf(place, line));
    if (!before) return line as T;
    const own = lineCalc(line);
    const all = lineCalc({ ...line, qty: 1, price: before.value + worthOf(line) });
    const [gross = 0, disc = 0, vat = 0] = AMOUNTS.map((name) => {
      const difference = r2(all[name] - before[name] - own[name]);
      return Math.abs(difference) <= MOST * smallestUnit() ? difference : 0;
    });
    return (gross || disc || vat ? { ...line, cents: { gross, disc, vat } } : line) as T;
  });
}

/** What payments and other credit notes have left of an invoice. */
export interface Left {
  open: number;
  /** What the other notes have credited: their totals, and the value of their lines before discount and VAT. */
  credited: number;
  value: number;
}

/**
 * Changes the VAT of a credit note by a few cents, so that it takes all that is open. Nothing else may be left to credit, unless
 * it has too much, or something was paid: who has paid for what he keeps, at its own price, leaves a few cents more or less
 * open than the note has.
 */
export function takeOpen<T extends CreditLine>(invoice: Readonly<Sale>, lines: readonly T[], left: Left): T[] {
  const { open, credited, value } = left;
  const { total } = docTotals({ lines });
  const isPaid = docTotals(invoice).total - credited - open > halfUnit();
  const isLast = exactValue(invoice.lines) - value - exactValue(lines) < halfUnit();
  if (open <= 0 || !(isPaid || isLast || total > open)) return [...lines];

  const unit = smallestUnit();
  const units = Math.round((open - total) / unit);
  // Each line of the invoice may be off by one unit, and a single one with a discount by three.
  if (Math.abs(units) > invoice.lines.length + 2 || Math.abs(units) * unit > mostCents(lines)) return [...lines];
  const taken = [...lines];
  const byVat = lines.map((line, n) => ({ n, ...lineCalc(line) })).sort((a, b) => b.vat - a.vat || b.net - a.net);
  for (let i = 0; i < Math.abs(units); i++) {
    const { n = 0, vat = 0 } = byVat[i % byVat.length] ?? {};
    const line = taken[n] as T;
    const { cents = { gross: 0, disc: 0, vat: 0 } } = line;
    const name = vat ? 'vat' : 'gross';
    taken[n] = { ...line, cents: { ...cents, [name]: r2(cents[name] + Math.sign(units) * unit) } };
  }
  return taken;
}

/** The lines of a credit note with their amounts to the cent. */
export const toTheCent = <T extends CreditLine>(invoice: Readonly<Sale>, lines: readonly T[], open: number): T[] =>
  takeOpen(invoice, afterEarlier(invoice, lines), {
    open,
    credited: creditedFor(invoice.id),
    value: exactValue(creditNotesOf(invoice.id).flatMap((note) => note.lines)),
  });

/** What is left of the lines of an invoice after earlier credit notes. Pieces that are left have their price. */
export function linesLeft(invoice: Readonly<Sale>, open: number): SaleLine[] {
  const credited = creditNotesOf(invoice.id).flatMap(({ lines }) => {
    const places = placesIn(invoice, lines);
    return lines.map((line, n) => ({ ...line, of: places[n] }));
  });
  // A credit note is not loaded from a delivery.
  const lines = invoice.lines.map(({ from: _, ...line }) => line);
  const left = lines.flatMap((line, of) => {
    const earlier = credited.filter((part) => part.of === of);
    const [pieces, amounts] = [true, false].map((atPrice) => earlier.filter(({ price }) => (price === line.price) === atPrice));
    const qty = roundTo(line.qty - (pieces ?? []).reduce((total, part) => total + part.qty, 0), 1e8);
    const lowered = (amounts ?? []).reduce((total, part) => total + worthOf(part), 0);
    const price = lowered ? roundTo(line.price - lowered / qty, 1e8) : line.price;
    return qty > 0 && (price > 0 || !line.price) ? [{ ...line, of, qty, price }] : [];
  });
  if (left.length) return left;
  // Notes of earlier releases have left some cents.
  const { acc = '' } = invoice.lines[0] ?? {};
  const rounding: SaleLine = { desc: L('فرق تقريب', 'Rounding'), qty: 1, price: open, tax: 'O', acc };
  return open <= mostCents(lines) ? [rounding] : lines;
}
