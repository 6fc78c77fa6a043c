import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { inCurrency } from '../../ledger/documents/exchange.ts';
import { acc, role } from '../../ledger/lookups.ts';
import { r2, roundTo, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { usualTax } from '../../ledger/posting/usual-tax.ts';
import { tax } from '../../ledger/taxes.ts';
import type { AiReadResult } from '../ai/ai-calls.rules.ts';
import type { AiDocument, AiDraft, AiDraftLine } from './reader.rules.ts';
import { isNear } from './reader-checks.ts';
import { currencyOf } from './reader-currency.ts';
import { aiFindContact } from './reader-party.ts';

/** Proposes a bill or an invoice from what was read in a document. */

type Direction = AiDraft['dir'];

/** The account of lines for which nothing better is known. */
const defaultAccount = (dir: Direction): string => role(dir === 'sale' ? 'service_rev' : 'misc_exp');

/** The tax code for a rate in percent: not an exemption, unless there is no other. VAT at any other rate is part of the price. */
export function aiTaxFor(rate: number): string {
  const codesFor = (percent: number): string[] =>
    S.settings.taxes.flatMap(({ code }) => (tax(code).rate === Math.round(percent) ? code : []));
  const codes = [...codesFor(rate), ...codesFor(0)];
  return codes.find((code) => code !== 'E' && code !== 'O') ?? codes[0] ?? 'S';
}

/** The other party of a document, with the record that it seems to be. */
function partyOf(read: AiReadResult, dir: Direction): Pick<AiDraft, 'ct' | 'pname' | 'pvat'> {
  const [name, vat] = dir === 'sale' ? [read.buyer_name, read.buyer_vat] : [read.seller_name, read.seller_vat];
  const pname = name ?? '';
  const pvat = vat ?? '';
  return { pname, pvat, ct: aiFindContact(pname, pvat, dir === 'sale' ? 'customer' : 'supplier')?.id ?? '' };
}

/** The VAT that a document names, or that lies between its amounts before and after it. */
function vatOf({ vat_amount, vat_rate, subtotal, total }: AiReadResult): number | undefined {
  if (typeof vat_amount === 'number' || !subtotal || !total) return vat_amount ?? undefined;
  const difference = r2(total - subtotal);
  return difference > 0 && isNear(difference - (subtotal * (vat_rate ?? tax('S').rate)) / 100) ? difference : undefined;
}

/** The rate of a document in percent. One that names no VAT, not even on its lines, has none. */
function rateOf({ vat_rate, subtotal, total, lines }: AiReadResult, vat: number | undefined): number {
  if (vat === 0) return 0;
  if (typeof vat_rate === 'number') return vat_rate;
  if (!vat) return lines?.find((line) => line.vat_rate)?.vat_rate ?? 0;
  // A subtotal may stand before a discount, and a total may include earlier debts.
  const printed = sum(lines ?? [], (line) => line.total);
  const nets = [subtotal ?? 0, (total ?? 0) - vat, printed, printed - vat].filter((net) => net > 0);
  const rates = nets.map((net) => Math.round((100 * vat) / net));
  return rates.find((rate) => rate === tax('S').rate) ?? rates[0] ?? tax('S').rate;
}

/** A line as it is printed, with its rate in percent. */
interface PrintedLine extends Pick<AiDraftLine, 'desc' | 'qty' | 'price'> {
  rate: number;
}

const amountOf = ({ qty, price }: PrintedLine): number => qty * price;
const withVat = (line: PrintedLine): number => amountOf(line) * (1 + line.rate / 100);

/** Whether amounts differ by a small discount or charge at most. */
const isClose = (amount: number, other: number): boolean => Math.abs(amount - other) <= Math.max(1, Math.abs(other) * 0.02);

/**
 * What a document comes to with VAT. Lines that bear its VAT are all of it, and so is such a subtotal: the total may be unread, include
 * earlier debts, or be what a payment has left.
 */
function totalOf(
  { subtotal, total }: AiReadResult,
  lines: readonly PrintedLine[],
  rate: number,
  vat: number | undefined,
): number {
  const [printed, gross] = [sum(lines, amountOf), sum(lines, withVat)];
  const before = subtotal ?? printed;
  const after = r2(before + (vat ?? (before * rate) / 100));
  const whole = total ?? 0;
  const readings = [
    [whole, (whole * rate) / (100 + rate)],
    [gross, gross - printed],
    [printed, sum(lines, (line) => amountOf(line) - amountOf(line) / (1 + line.rate / 100))],
    [after, (before * rate) / 100],
  ] as const;
  // Without VAT, a total above its own lines and subtotal includes something else.
  const own = vat
    ? readings.find(([, borne]) => isNear(borne - vat))?.[0]
    : !rate && subtotal === printed && whole > printed
      ? printed
      : undefined;
  // Withholding tax, which Egyptian invoices take off their total, is owed as well.
  const isReduced = own !== undefined && r2(own - whole) > 1;
  return own === undefined || (isClose(whole, own) && !isReduced) ? (total ?? after) : own;
}

/** Divides a total with VAT among lines. It is rounded as a whole, so that nothing is left over. */
function shared(total: number, lines: readonly PrintedLine[], amount: (line: PrintedLine) => number) {
  const all = sum(lines, amount);
  let [counted, given] = [0, 0];
  return lines.map(({ rate, ...line }) => {
    counted += amount({ rate, ...line });
    const share = r2(r2(all && (total * counted) / all) - given);
    given += share;
    const code = aiTaxFor(rate);
    return { ...line, price: roundTo(share / (1 + tax(code).rate / 100) / line.qty, 1e6), tax: code, withVat: true };
  });
}

function linesOf(read: AiReadResult): Pick<AiDraftLine, 'desc' | 'qty' | 'price' | 'tax' | 'withVat'>[] {
  const vat = vatOf(read);
  const rate = rateOf(read, vat);
  // Lines without a rate have no VAT when the others bear all of it, like the duties on the bill of a clearing agent.
  const borne = sum(read.lines ?? [], (line) => ((line.total ?? 0) * (line.vat_rate ?? 0)) / 100);
  const usual = borne && isNear(borne - (vat ?? 0)) ? 0 : rate;
  const printed = (read.lines ?? []).flatMap(({ desc, qty, unit_price, total, vat_rate }): PrintedLine[] => {
    const pieces = qty || 1;
    // A line may have a discount of its own.
    const price = typeof total === 'number' && r2(pieces * (unit_price ?? 0)) !== total ? total / pieces : unit_price;
    return desc && typeof price === 'number' ? [{ desc, qty: pieces, price, rate: vat === 0 ? 0 : (vat_rate ?? usual) }] : [];
  });
  const total = totalOf(read, printed, rate, vat);
  const areLines = printed.length > 0 && printed.every(({ price }) => price >= 0);
  const plain = printed.map(({ rate, ...line }) => ({ ...line, tax: aiTaxFor(rate) }));
  if (areLines && docTotals({ lines: plain }).total === total) return plain;
  // Receipts print their prices with VAT.
  const distance = (amount: typeof withVat): number => Math.abs(sum(printed, amount) - total);
  const amount = distance(amountOf) < distance(withVat) ? amountOf : withVat;
  if (areLines && isClose(sum(printed, amount), total)) return shared(total, printed, amount);
  const desc = read.summary_ar || L('حسب المستند المرفق', 'As per the attached document');
  return shared(total, [{ desc, qty: 1, price: total, rate }], amountOf);
}

export function aiDraft(document: Readonly<AiDocument>): AiDraft {
  const { res: read = {} } = document;
  const dir = read.direction === 'sale' ? 'sale' : 'purchase';
  const common = {
    acc: acc(read.account_code ?? '')?.postable ? (read.account_code ?? '') : defaultAccount(dir),
    asset: dir === 'purchase' && read.is_fixed_asset === true,
  };
  const party = partyOf(read, dir);
  // What a supplier abroad charges without VAT has the same tax code as on a bill that is typed.
  const usual = dir === 'sale' || read.vat_amount ? 'S' : usualTax(common, party.ct);
  const taxed = (code: string): string => (usual === 'S' || tax(code).rate ? code : usual);
  return {
    dir,
    ...party,
    no: read.invoice_no ?? '',
    date: read.date || todayISO(),
    due: read.due_date ?? '',
    lines: inCurrency(currencyOf(document), () => linesOf(read)).map((line) => ({ ...line, ...common, tax: taxed(line.tax) })),
    cat: S.assetCats[0]?.id ?? '',
  };
}

export const blankDraftLine = (dir: Direction): AiDraftLine => ({
  desc: '',
  qty: 1,
  price: 0,
  tax: 'S',
  acc: defaultAccount(dir),
  asset: false,
});

/** The draft for the other direction: with its party and its accounts. */
export const turned = (draft: AiDraft, { res: read = {} }: Readonly<AiDocument>, dir: Direction): AiDraft => ({
  ...draft,
  dir,
  ...partyOf(read, dir),
  lines: draft.lines.map((line) => ({
    ...line,
    acc: defaultAccount(dir),
    asset: false,
    tax: tax(line.tax).buy ? 'Z' : line.tax,
  })),
});
