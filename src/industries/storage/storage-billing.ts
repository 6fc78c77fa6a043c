import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { errMsg, fail, L, nm, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { type Books, booksOf } from '../../ledger/books.ts';
import { addDays, MONTHS_AR, monLabel, monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { contact, role } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { itemAccs } from '../../ledger/posting/item-accounts.ts';
import type { Item, SaleLine } from '../../ledger/records.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { isBilled } from './custody.rules.ts';
import { nextTurn, wClients, wHandling, wPalletDays } from './custody.ts';
import { type ByTemperature, type StorageSettings, TEMPS, type Temperature } from './storage.rules.ts';
import type { ChargedDocs, StorageBill, StorageDoc } from './storage-records.rules.ts';

/** The monthly invoice for storage and handling, and its prices. */

/** The prices for a client: own ones first, then the company's. */
export function wRates(ct: string): StorageSettings & { own: boolean } {
  const presets = S.settings.wms;
  const own = S.wmsRates.find((rates) => rates.id === ct);
  return {
    rates: { ambient: 0, chilled: 0, frozen: 0, ...presets?.rates, ...own?.rates },
    handIn: own?.handIn ?? presets?.handIn ?? 0,
    handOut: own?.handOut ?? presets?.handOut ?? 0,
    min: own?.min ?? presets?.min ?? 0,
    own: !!own,
  };
}

type ChargeKey = `sto-${Temperature}` | 'hin' | 'hout' | 'min' | 'late';

export interface ChargeLine {
  key: ChargeKey;
  qty: number;
  price: number;
  /** Percent. */
  disc?: number;
  ar: string;
  en: string;
}

interface LateCharge extends ChargedDocs {
  amount: number;
}

/** What a client owes for a month, before VAT. */
export interface StorageCharge {
  ct: string;
  ym: string;
  pd: ByTemperature;
  inP: number;
  outP: number;
  lines: ChargeLine[];
  total: number;
  /** What it charges or takes off for documents that were entered after their month was billed. */
  late: LateCharge[];
  /** The earlier months that were billed too high by more than this month comes to. */
  tooHigh: string[];
  /** The bill for this month, if it is billed. */
  bill?: StorageBill;
}

/** The order of storage on invoices. */
const BILLED_TEMPS: readonly Temperature[] = ['chilled', 'frozen', 'ambient'];

type Measured = Pick<StorageCharge, 'pd' | 'inP' | 'outP'>;

function measure(ct: string, ym: string, documents: readonly StorageDoc[]): Measured {
  const [from, to] = [`${ym}-01`, monthEnd(ym)];
  return { pd: wPalletDays(ct, from, to, documents), ...wHandling(ct, from, to, documents) };
}

const monthAr = (ym: string): string => `${MONTHS_AR[Number(ym.slice(5)) - 1]} ${ym.slice(0, 4)}`;

function chargeLines(ym: string, { pd, inP, outP }: Measured, ct: string): ChargeLine[] {
  const { rates, handIn, handOut, min } = wRates(ct);
  const month = monthAr(ym);
  const line = (key: ChargeKey, qty: number, price: number, ar: string, en: string): ChargeLine => ({
    key,
    qty,
    price,
    ar: `${ar} - ${month}`,
    en: `${en} - ${ym}`,
  });
  const lines = BILLED_TEMPS.filter((temp) => pd[temp] > 0).map((temp) =>
    line(`sto-${temp}`, pd[temp], rates[temp] || 0, `تخزين ${TEMPS[temp][0]}`, `${TEMPS[temp][1]} storage`),
  );
  if (inP > 0 && handIn > 0) lines.push(line('hin', inP, handIn, 'مناولة دخول', 'Inbound handling'));
  if (outP > 0 && handOut > 0) lines.push(line('hout', outP, handOut, 'مناولة خروج', 'Outbound handling'));
  const subtotal = totalOf(lines);
  if (subtotal > 0 && subtotal < min)
    lines.push(line('min', 1, r2(min - subtotal), 'استكمال الحد الأدنى الشهري', 'Monthly minimum top-up'));
  return lines;
}

/** Rounded line by line, as on the invoice. */
const totalOf = (lines: readonly ChargeLine[]): number =>
  sum(lines, ({ qty, price, disc = 0 }) => r2(qty * price) - r2((r2(qty * price) * disc) / 100));

/** Whether a bill charges a document for a month. */
function charges({ ym, at, late = [] }: Readonly<StorageBill>, month: string, { id, postedAt = '' }: StorageDoc): boolean {
  const isNamed = late.some((other) => other.ym === month && other.docs.includes(id));
  return ym === month ? postedAt <= at && !isNamed : isNamed;
}

/** When the first client was billed for each month that was over by then. */
function firstBills(): Map<string, string> {
  const first = new Map<string, string>();
  for (const { ym, at } of S.wmsBills) {
    const earlier = first.get(ym) ?? '9999';
    first.set(ym, at.slice(0, 7) > ym && at < earlier ? at : earlier);
  }
  return first;
}

/**
 * What documents that were entered after their month was billed change in its charge. The month is priced as today with them and
 * without them, as its bill may have had other prices.
 */
function lateCharges(ct: string, ym: string, bills: readonly StorageBill[], documents: readonly StorageDoc[]): LateCharge[] {
  return [...firstBills()].flatMap(([month, first]): LateCharge[] => {
    if (month >= ym) return [];
    const end = monthEnd(month);
    const ofMonth = bills.filter((bill) => bill.ym === month || bill.late?.some((late) => late.ym === month));
    const isLate = (document: StorageDoc): boolean =>
      document.date <= end && !ofMonth.some((bill) => charges(bill, month, document));
    const late = documents.filter(isLate);
    if (!late.length) return [];
    const priced = (of: readonly StorageDoc[]): number => totalOf(chargeLines(month, measure(ct, month, of), ct));
    // A month that could have been billed with those of other clients still gets a bill of its own.
    const isOpen = !ofMonth.some((bill) => bill.ym === month);
    if (isOpen && priced(documents.filter(({ postedAt = '' }) => postedAt <= first))) return [];
    const amount = r2(priced(documents) - priced(documents.filter((document) => !late.includes(document))));
    return [{ ym: month, docs: late.map(({ id }) => id), amount }];
  });
}

/** The months of which the charge changes. */
export const monthsOf = (late: readonly LateCharge[]): string[] => late.filter(({ amount }) => amount).map(({ ym }) => ym);

const lateTexts = (months: readonly string[]): { ar: string; en: string } => ({
  ar: `أذونات سُجلت بعد فوترة شهرها - ${months.map(monthAr).join('، ')}`,
  en: `Documents entered after their month was billed - ${months.join(', ')}`,
});

/** Adds an amount as a line of its own. Lines can't be negative, so what was charged too much is a discount on the others. */
function withLate(lines: readonly ChargeLine[], amount: number, months: readonly string[]): ChargeLine[] {
  if (amount > 0) return [...lines, { key: 'late', qty: 1, price: amount, ...lateTexts(months) }];
  let left = -amount;
  return lines.map((line) => {
    const worth = r2(line.qty * line.price);
    const less = Math.min(left, worth);
    left = r2(left - less);
    return less > 0 ? { ...line, disc: (less / worth) * 100 } : line;
  });
}

/** The charge of a client for a month. For many clients use `wCharges`, which reads the books once. */
export function wCharge(
  ct: string,
  ym: string,
  books: Books = booksOf(S),
  all: readonly StorageDoc[] = S.wmsDocs,
): StorageCharge {
  const documents = all.filter((document) => document.ct === ct && document.status === 'posted');
  const bills = S.wmsBills.filter((one) => one.ct === ct && isBilled(one, books));
  const bill = bills.find((one) => one.ym === ym);
  const elsewhere = bill ? [] : documents.filter((document) => bills.some((one) => charges(one, ym, document)));
  const rest = documents.filter((document) => !elsewhere.includes(document));
  const measured = measure(ct, ym, rest);
  const own = chargeLines(ym, measured, ct);
  const changes = bill ? [] : lateCharges(ct, ym, bills, documents);
  const change = sum(changes, ({ amount }) => amount);
  const fits = totalOf(own) + change > 0;
  const lines = fits && change ? withLate(own, change, monthsOf(changes)) : own;
  const late = fits ? changes : [];
  if (elsewhere.length) late.push({ ym, docs: elsewhere.map(({ id }) => id), amount: 0 });
  const tooHigh = fits ? [] : monthsOf(changes);
  return { ct, ym, ...measured, lines, total: totalOf(lines), late, tooHigh, ...(bill && { bill }) };
}

/** The charges of all clients for a month. */
export function wCharges(ym: string): StorageCharge[] {
  const books = booksOf(S);
  const byClient = new Map<string, StorageDoc[]>();
  for (const document of S.wmsDocs) {
    const documents = byClient.get(document.ct);
    if (documents) documents.push(document);
    else byClient.set(document.ct, [document]);
  }
  return wClients().map(({ id }) => wCharge(id, ym, books, byClient.get(id) ?? []));
}

export const isUnbilled = ({ bill, total }: StorageCharge): boolean => !bill && total > 0;

/** The months since the last bill of a client for which there is something to charge. */
export function unbilledMonths(ct: string): string[] {
  const books = booksOf(S);
  const documents = S.wmsDocs.filter((document) => document.ct === ct && document.status === 'posted');
  const billed = S.wmsBills.filter((bill) => bill.ct === ct && isBilled(bill, books)).map(({ ym }) => ymAdd(ym, 1));
  const months: string[] = [];
  let ym = billed.sort().at(-1) ?? documents.map(({ date }) => ymOf(date)).sort()[0] ?? '9999-12';
  for (const today = ymOf(todayISO()); ym <= today; ym = ymAdd(ym, 1))
    if (isUnbilled(wCharge(ct, ym, books, documents))) months.push(ym);
  return months;
}

const ITEMS: Partial<Record<ChargeKey, string>> = {
  'sto-ambient': 'STO-AMB',
  'sto-chilled': 'STO-CHL',
  'sto-frozen': 'STO-FRZ',
  hin: 'HND-IN',
  hout: 'HND-OUT',
};

/** The service item of a charge line, which the add-on has brought. */
const wItemFor = (key: ChargeKey): Item | undefined => S.items.find(({ id, code }) => [id, code].includes(ITEMS[key] ?? ''));

function invoiceLines(lines: readonly ChargeLine[]): SaleLine[] {
  const books = booksOf(S);
  const storage = books.role('stor_rev') ?? role('service_rev', books);
  const handling = books.role('handl_rev') ?? storage;
  return lines.map(({ key, qty, price, disc = 0, ar, en }) => {
    const service = wItemFor(key);
    const account = key === 'hin' || key === 'hout' ? handling : storage;
    return {
      item: service?.id ?? '',
      desc: ar,
      descEn: en,
      qty,
      price,
      disc,
      tax: 'S',
      acc: service ? itemAccs(service.id).rev : account,
    };
  });
}

/** Bills a client for a month. The invoice is issued, or waits for its approval as a draft; the month counts as billed. */
export const wIssueBill = (ct: string, ym: string): ReturnType<typeof gate> =>
  atomic(() => {
    const { lines, total, bill: earlier, pd, inP, outP, late } = wCharge(ct, ym);
    if (earlier) fail('صدرت فاتورة هذا الشهر للعميل من قبل', 'This month is already invoiced for the client');
    if (!(total > 0)) fail('لا توجد رسوم', 'Nothing to charge');
    const former = S.wmsBills.filter((bill) => bill.ct === ct && bill.ym === ym && bill.status !== 'void');
    const last = former.find(({ id }) => !former.some(({ after }) => after === id));

    const client = contact(ct);
    const date = monthEnd(ym) > todayISO() ? todayISO() : monthEnd(ym);
    const no = nextNo('wb');
    const notes = L('رسوم التخزين والمناولة عن ', 'Storage and handling charges for ') + monLabel(ym, true);
    const invoice = saveSale({
      kind: 'inv',
      ct,
      date,
      due: addDays(date, Number(client?.terms ?? S.settings.paymentTerms) || 0),
      ref: no,
      notes: lines.some(({ disc }) => disc) ? `${notes}\n${L('الخصم: ', 'Discount: ')}${nm(lateTexts(monthsOf(late)))}` : notes,
      lines: invoiceLines(lines),
    });
    keep(S.wmsBills).push({
      id: `WB${uid()}`,
      no,
      ct,
      ym,
      pd,
      inP,
      outP,
      total,
      sale: invoice.id,
      status: 'open',
      at: nowISO(),
      by: CURU?.username ?? '',
      ...(late.length > 0 && { late: late.map(({ ym: month, docs }) => ({ ym: month, docs })) }),
      ...(last && { after: last.id }),
      turn: nextTurn(ct),
    });
    audit('create', 'storage billing', `${no} ${nm(client)} ${ym}`);
    const description = `${L('فاتورة تخزين ', 'Storage invoice ')}${nm(client)} · ${ym}`;
    return gate('sales', invoice, description, () => issueSale(invoice.id));
  });

/** Bills every client that is not billed for the month yet, or files requests for it. A refusal leaves out that client only. */
export function issueAllBills(ym: string): { issued: number; waiting: number; refused: string[] } {
  let issued = 0;
  let waiting = 0;
  const refused: string[] = [];
  for (const { ct } of wCharges(ym).filter(isUnbilled)) {
    try {
      if ('pendingRequest' in wIssueBill(ct, ym)) waiting++;
      else issued++;
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      refused.push(`${nm(contact(ct))}: ${errMsg(error)}`);
    }
  }
  return { issued, waiting, refused };
}

/** Saves the prices of a client, or the company's when none is given. */
export function saveStorageRates(prices: StorageSettings, ct = ''): void {
  const own = S.wmsRates.find(({ id }) => id === ct);
  if (!ct) keep(S.settings).wms = { ...S.settings.wms, ...prices };
  else if (own) Object.assign(keep(own), prices);
  else keep(S.wmsRates).push({ id: ct, ct, ...prices });
  audit('edit', 'storage rates', ct || 'default');
}

/** Removes a client's own prices. */
export function dropStorageRates(ct: string): void {
  keep(S.wmsRates).splice(0, S.wmsRates.length, ...S.wmsRates.filter(({ id }) => id !== ct));
}
