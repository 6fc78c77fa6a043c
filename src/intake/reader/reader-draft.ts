import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { acc, role } from '../../ledger/lookups.ts';
import { r2, roundTo, sum } from '../../ledger/money.ts';
import { tax } from '../../ledger/taxes.ts';
import type { AiReadLine, AiReadResult } from '../ai/ai-calls.rules.ts';
import type { AiDocument, AiDraft, AiDraftLine } from './reader.rules.ts';
import { aiFindContact } from './reader-party.ts';

/** Proposes a bill or an invoice from what was read in a document. */

type Direction = AiDraft['dir'];

/** The account of lines for which nothing better is known. */
const defaultAccount = (dir: Direction): string => role(dir === 'sale' ? 'service_rev' : 'misc_exp');

/** The tax code for a rate in percent: not an exemption, unless there is no other. */
export function aiTaxFor(rate: number | null | undefined): string {
  if (rate === null || rate === undefined) return 'S';
  const fitting = S.settings.taxes.filter(({ code }) => tax(code).rate === Math.round(rate));
  return (fitting.find(({ code }) => code !== 'E' && code !== 'O') ?? fitting[0])?.code ?? 'S';
}

/** The other party of a document, with the record that it seems to be. */
function partyOf(read: AiReadResult, dir: Direction): Pick<AiDraft, 'ct' | 'pname' | 'pvat'> {
  const [name, vat] = dir === 'sale' ? [read.buyer_name, read.buyer_vat] : [read.seller_name, read.seller_vat];
  const pname = name ?? '';
  const pvat = vat ?? '';
  return { pname, pvat, ct: aiFindContact(pname, pvat, dir === 'sale' ? 'customer' : 'supplier')?.id ?? '' };
}

function rateOf({ vat_rate, subtotal, vat_amount }: AiReadResult): number {
  if (typeof vat_rate === 'number') return vat_rate;
  return subtotal && typeof vat_amount === 'number' ? Math.round((100 * vat_amount) / subtotal) : tax('S').rate;
}

const amountOf = ({ subtotal, total, vat_amount }: AiReadResult): number =>
  subtotal ?? (typeof total === 'number' && typeof vat_amount === 'number' ? r2(total - vat_amount) : (total ?? 0));

/** Whether the lines can stand for the document: they add up to it, about, and a discount is not among them. */
function areSound(lines: readonly AiDraftLine[], { subtotal }: AiReadResult): boolean {
  if (!lines.length || lines.some(({ price }) => price < 0)) return false;
  const difference = Math.abs(sum(lines, ({ qty, price }) => qty * price) - (subtotal ?? 0));
  return !subtotal || r2(difference) <= Math.max(1, Math.abs(subtotal) * 0.02);
}

/** A company with a standard rate of 0% claims no VAT: what a document charges is part of its prices. */
function withVatAsCost(read: AiReadResult): AiReadResult {
  const [net, vat] = [amountOf(read), read.vat_amount ?? 0];
  if (tax('S').rate || !(vat > 0)) return read;
  const lines = (read.lines ?? []).map((line): AiReadLine => {
    const withVat = (amount: AiReadLine['total']): AiReadLine['total'] =>
      amount && roundTo(amount * (1 + (line.vat_rate ?? rateOf(read)) / 100), 1e6);
    return { ...line, unit_price: withVat(line.unit_price), total: withVat(line.total) };
  });
  return { ...read, lines, subtotal: r2(net + vat) };
}

export function aiDraft({ res = {} }: Readonly<AiDocument>): AiDraft {
  const read = withVatAsCost(res);
  const dir = read.direction === 'sale' ? 'sale' : 'purchase';
  const rate = rateOf(read);
  const common = {
    acc: acc(read.account_code ?? '')?.postable ? (read.account_code ?? '') : defaultAccount(dir),
    asset: dir === 'purchase' && read.is_fixed_asset === true,
  };
  const lineOf = ({ desc, qty, unit_price, total, vat_rate }: AiReadLine): AiDraftLine[] => {
    const price = unit_price ?? (typeof total === 'number' ? r2(total / (qty || 1)) : undefined);
    return desc && price !== undefined ? [{ desc, qty: qty || 1, price, tax: aiTaxFor(vat_rate ?? rate), ...common }] : [];
  };
  const lines = (read.lines ?? []).flatMap(lineOf);
  const whole: AiDraftLine = {
    desc: read.summary_ar || L('حسب المستند المرفق', 'As per the attached document'),
    qty: 1,
    price: amountOf(read),
    tax: aiTaxFor(rate),
    ...common,
  };
  return {
    dir,
    ...partyOf(read, dir),
    no: read.invoice_no ?? '',
    date: read.date || todayISO(),
    due: read.due_date ?? '',
    lines: areSound(lines, read) ? lines : [whole],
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
  lines: draft.lines.map((line) => ({ ...line, acc: defaultAccount(dir), asset: false })),
});
