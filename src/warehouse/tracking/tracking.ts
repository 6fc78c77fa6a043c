import { atomic } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { booksOf, joined } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { item as itemById, wh } from '../../ledger/lookups.ts';
import { fmtQ, r4 } from '../../ledger/money.ts';
import { comesIn } from '../../ledger/posting/stock-entry.ts';
import type { Item, StockDocLine } from '../../ledger/records.ts';
import { cancelStockDoc, movesOf, postStockDoc, type StockInput, trkPrep } from '../../ledger/stock/stock.ts';
import { type Taken, trkAlloc } from './picking.ts';
import { activeBins, lotExp, snWhere } from './slots.ts';
import { wrongTracking } from './tracking.rules.ts';

/** Checks and completes the bins, lots and serial numbers of a stock document that is being posted. */

/** The distinct serial numbers of a list, or of a text that was typed or scanned. */
export const serialsIn = (typed: readonly string[] | string | undefined): string[] => {
  const parts = typeof typed === 'string' ? typed.split(/[\n,;]/) : (typed ?? []);
  return [...new Set(parts.map((sn) => String(sn).trim()).filter(Boolean))];
};

/** What stands in an empty field for serial numbers. */
export const serialsHint = (): string => L('امسح القطع أو اكتب رقماً في كل سطر', 'Scan units or type one per line');

type TextField = 'bin' | 'bin2' | 'lot' | 'exp';

/** Sets the fields that have a value and drops the others. */
function withFields(line: StockDocLine, fields: Partial<Record<TextField, string>>): StockDocLine {
  const changed = { ...line };
  for (const [name, value] of Object.entries(fields) as [TextField, string | undefined][])
    if (value) changed[name] = value;
    else delete changed[name];
  return changed;
}

function cleaned(line: Readonly<StockDocLine>): StockDocLine {
  const text = (value: string | undefined): string => String(value ?? '').trim();
  const { bin, bin2, lot, exp } = line;
  const clean = withFields(line, { bin: text(bin), bin2: text(bin2), lot: text(lot), exp: text(exp) });
  const sns = serialsIn(line.sns);
  if (sns.length) clean.sns = sns;
  else delete clean.sns;
  delete clean.picked;
  return clean;
}

/** Drops what the item is not tracked by. */
function onlyTracked(line: StockDocLine, { track }: Readonly<Item>, { kind }: StockInput): StockDocLine {
  const tracked = { ...line, qty: r4(line.qty) };
  if (track !== 'lot') {
    delete tracked.lot;
    delete tracked.exp;
  }
  if (track !== 'serial') delete tracked.sns;
  if (kind !== 'trn') delete tracked.bin2;
  return tracked;
}

function checkBin(bin: string | undefined, whId: string | undefined): void {
  if (!bin || activeBins(whId).some(({ code }) => code === bin)) return;
  const where = nm(wh(whId));
  fail(`الموقع ${bin} غير موجود في ${where}`, `Bin ${bin} does not exist in ${where}`);
}

/** A stock document while its lines are prepared. */
interface Run {
  doc: StockInput;
  taken: Taken;
  serials: Set<string>;
}

function checkSerials({ sns = [], qty }: StockDocLine, item: Readonly<Item>, { serials }: Run): void {
  const name = nm(item);
  if (!sns.length) fail(`أدخل الأرقام التسلسلية للصنف ${name}`, `Enter the serial numbers of ${name}`);
  const count = fmtQ(Math.abs(qty));
  if (sns.length !== Math.abs(qty))
    fail(
      `عدد الأرقام التسلسلية (${sns.length}) لا يساوي الكمية (${count}) للصنف ${name}`,
      `The number of serials (${sns.length}) does not match the quantity (${count}) of ${name}`,
    );
  for (const sn of sns) {
    if (serials.has(sn)) fail(`الرقم التسلسلي ${sn} مكرر في المستند`, `Serial ${sn} is repeated in the document`);
    serials.add(sn);
  }
}

function checkNotInStock({ sns = [], item }: StockDocLine): void {
  for (const sn of sns)
    if (snWhere(sn, item)) fail(`الرقم التسلسلي ${sn} موجود في المخزون بالفعل`, `Serial ${sn} is already in stock`);
}

/** Splits an issue of units by the places in which they are. */
function unitLines(line: StockDocLine, { doc }: Run): StockDocLine[] {
  const groups = new Map<string, StockDocLine & { sns: string[] }>();
  for (const sn of line.sns ?? []) {
    const place = snWhere(sn, line.item);
    const where = nm(wh(doc.wh));
    if (place?.wh !== doc.wh) fail(`الرقم التسلسلي ${sn} غير موجود في ${where}`, `Serial ${sn} is not in ${where}`);
    if (line.bin && place.bin !== line.bin)
      fail(`الرقم التسلسلي ${sn} ليس في الموقع ${line.bin}`, `Serial ${sn} is not in bin ${line.bin}`);
    const { bin, lot, exp } = place;
    const key = joined(bin, lot);
    const group = groups.get(key) ?? { ...withFields(line, { bin, lot, exp }), sns: [] };
    groups.set(key, group);
    group.sns.push(sn);
    group.qty = Math.sign(line.qty) * group.sns.length;
  }
  return [...groups.values()];
}

/** A receipt names its lot. The expiry date can follow from an earlier receipt of the lot, or from the shelf life. */
function lotLine(line: StockDocLine, item: Readonly<Item>, { doc }: Run): StockDocLine {
  const name = nm(item);
  if (!line.lot) fail(`أدخل رقم التشغيلة للصنف ${name}`, `Enter the lot number of ${name}`);
  const { shelf = 0 } = item;
  // A receipt may have been cancelled for its quantity: without a shelf life, its date is better than none.
  const earlier = () => movesOf(item.id).findLast(({ lot, exp }) => lot === line.lot && exp)?.exp;
  const usual = shelf > 0 ? addDays(doc.date, shelf) : earlier();
  return withFields(line, { exp: line.exp || lotExp(item.id, line.lot) || usual || '' });
}

function preparedLine(given: Readonly<StockDocLine>, run: Run): StockDocLine[] {
  const { doc, taken } = run;
  const clean = cleaned(given);
  const item = itemById(clean.item);
  // The ledger refuses these.
  if (item?.type !== 'stock' || !Number(clean.qty)) return [clean];

  const line = onlyTracked(clean, item, doc);
  checkBin(line.bin, doc.wh);
  checkBin(line.bin2, doc.wh2);
  if (line.exp && !/^\d{4}-\d\d-\d\d$/.test(line.exp))
    fail(`تاريخ الانتهاء غير صحيح للصنف ${nm(item)}`, `Invalid expiry date for ${nm(item)}`);

  const incoming = comesIn(doc, line);
  if (item.track === 'serial') {
    checkSerials(line, item, run);
    if (!incoming) return unitLines(line, run);
    checkNotInStock(line);
    return [line];
  }
  if (incoming) return [item.track === 'lot' ? lotLine(line, item, run) : line];
  if (item.track !== 'lot' && !line.bin && !activeBins(doc.wh).length) return [line];
  const { lot, bin } = line;
  const portions = trkAlloc(
    item,
    doc.wh,
    Math.abs(line.qty),
    { lot, bin, date: doc.date, skipExpired: doc.kind !== 'adj' },
    taken,
  );
  const picked = !line.bin && !line.lot && { picked: true };
  return portions.map(({ qty, bin, lot, exp }) =>
    withFields({ ...line, ...picked, qty: Math.sign(line.qty) * qty }, { bin, lot, exp }),
  );
}

/** Gives a document the lines that are posted: checked, completed, and split by the places from which they are taken. */
function prepareTracking(doc: StockInput): void {
  const run: Run = { doc, taken: new Map(), serials: new Set() };
  doc.lines = doc.lines.flatMap((line) => preparedLine(line, run));
}

/** Refuses what would overdraw a lot or leave a unit in two places, such as cancelling the receipt of goods that are gone. */
const checked =
  <A extends unknown[], R>(earlier: (...args: A) => R) =>
  (...args: A): R =>
    atomic(() => {
      const from = S.moves.length;
      const result = earlier(...args);
      const wrong = wrongTracking(S.moves.slice(from), booksOf(S));
      if (wrong) fail(wrong.ar, wrong.en);
      return result;
    });

export function install(): void {
  trkPrep.wrap('tracking', () => prepareTracking);
  postStockDoc.wrap('tracking', checked);
  cancelStockDoc.wrap('tracking', checked);
}
