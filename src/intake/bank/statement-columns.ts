import { hasDecimalCommas, writtenAmount } from '../../kernel/written-amounts.ts';
import { isDay, isFigure } from '../../output/import/file/column-contents.ts';
import { type ColumnMap, columnsIn, type ImportColumn, titleOf, wordsOf } from '../../output/import/file/import-columns.ts';
import { withDaysAsMeant } from '../../output/import/file/turned-days.ts';
import { bDate, bDigits, dateOrder } from '../../output/import/file/written-values.rules.ts';
import type { CellContent, FileSheet } from '../../output/workbooks/file-sheet.ts';
import { type RunningColumns, runningColumns } from './running-balance.ts';

/**
 * Finds out what the columns of a bank statement hold. What a column can be follows from its cells: days, figures or texts. Which
 * of them it is, the running balance tells for figures, and titles for the rest.
 */

export type StatementColumn = 'date' | 'value' | 'desc' | 'more' | 'ref' | 'debit' | 'credit' | 'amount' | 'side' | 'balance';

/** The position of each column; those that the statement lacks are absent. */
export type StatementColumnMap = { readonly [column in StatementColumn]?: number | undefined };

type Row = readonly CellContent[];
export type Rows = readonly Row[];

const column = (key: string, ar: string, en: string, titles: string): ImportColumn => ({
  key,
  ar,
  en,
  titles: titles.split(', '),
});

/** The day of the posting counts before others. */
const DAYS = [
  column(
    'posted',
    'تاريخ القيد',
    'Posting date',
    'post date, posted, posted on, posted date, booking date, book date, booked, entry date, تاريخ الترحيل, تاريخ التسجيل, تاريخ التقييد',
  ),
  column(
    'date',
    'التاريخ',
    'Date',
    'transaction date, txn date, tran date, trans date, trx date, day, statement date, process date, processing date, تاريخ العملية, تاريخ الحركة, تاريخ المعاملة, تاريخ التنفيذ, اليوم',
  ),
  column(
    'valued',
    'تاريخ القيمة',
    'Value date',
    'value, value dt, val date, value day, effective date, settlement date, تاريخ الحق, حق, تاريخ الاستحقاق, تاريخ السريان, تاريخ التسوية',
  ),
];

const MONEY = [
  column(
    'debit',
    'مدين',
    'Debit',
    'withdrawal, withdrawals, withdrawn, withdrawal amount, paid out, money out, amount out, out, outflow, outgoing, payment, payments, paid, spent, سحب, سحوبات, مسحوبات, مسحوب, خصم, خصومات, مدفوع, مدفوعات, منصرف, مصروف, صادر, منه, عليه',
  ),
  column(
    'credit',
    'دائن',
    'Credit',
    'deposit, deposits, deposited, deposit amount, paid in, money in, amount in, in, inflow, incoming, receipt, receipts, received, lodgement, lodgements, إيداع, إيداعات, مودع, إضافة, إضافات, مقبوض, مقبوضات, وارد, له',
  ),
  column(
    'amount',
    'المبلغ',
    'Amount',
    'transaction amount, txn amount, net amount, amount in account currency, sum, value, مبلغ العملية, قيمة العملية, مبلغ الحركة, قيمة الحركة, المبلغ بعملة الحساب, صافي المبلغ, القيمة',
  ),
  column(
    'balance',
    'الرصيد',
    'Balance',
    'running balance, account balance, available balance, balance after, ledger balance, bal, book balance, الرصيد الجاري, رصيد الحساب, الرصيد المتاح, الرصيد بعد العملية, الرصيد بعد الحركة, الرصيد الدفتري',
  ),
];

const REFERENCES = [
  column(
    'ref',
    'المرجع',
    'Reference',
    'reference no, reference number, ref no, ref, ref number, bank reference, transaction id, transaction no, transaction number, transaction reference, txn no, txn id, trx no, document no, document number, voucher no, journal no, رقم المرجع, الرقم المرجعي, رقم العملية, رقم الحركة, مرجع البنك, مرجع العملية, رقم المستند, رقم السند, رقم القيد, رقم المعاملة, ref/cheque no, رقم المرجع/الشيك',
  ),
  column(
    'cheque',
    'رقم الشيك',
    'Cheque no.',
    'cheque, chq no, check number, check no, cheque number, instrument no, الشيك, شيك رقم, رقم الورقة',
  ),
];

const TEXTS = [
  column(
    'desc',
    'البيان',
    'Description',
    'transaction details, transaction description, narrative, narration, details, particulars, payment details, memo, text, remarks, transaction, تفاصيل العملية, وصف العملية, بيان الحركة, بيان العملية, الوصف, التفاصيل, الشرح, النص, ملاحظات, العملية',
  ),
  column(
    'aside',
    'الفرع',
    'Branch',
    'channel, currency, ccy, branch name, branch code, user, teller, time, القناة, العملة, عملة, رمز الفرع, اسم الفرع, المستخدم, الوقت',
  ),
];

/** Words beside amounts that were paid out, and that came in. */
const OUT = /^(?:d|dr|db|debit|-|مدين|سحب|منه|عليه|خصم|صادر|withdrawal|out)$/;
const IN = /^(?:c|cr|credit|\+|دائن|ايداع|له|اضافه|وارد|deposit|in)$/;
/** The titles of a column with such words. */
const SIDES = [
  column(
    'side',
    'نوع القيد',
    'Dr/Cr',
    'type, sign, indicator, direction, debit or credit, النوع, طبيعة الحركة, اتجاه العملية, اتجاه الحركة, الإشارة, الاتجاه',
  ),
];

export const textIn = (cell: CellContent | undefined): string => String(cell ?? '').trim();

/** Whether a cell beside an amount says that it was paid out; undefined when it says neither. */
export function isPaidOut(cell: CellContent | undefined): boolean | undefined {
  const text = textIn(cell);
  const word = /^[-+]$/.test(text) ? text : wordsOf(text);
  return OUT.test(word) || (IN.test(word) ? false : undefined);
}

const isText = (cell: CellContent): boolean => typeof cell === 'string' && /\p{L}|#/u.test(cell) && !isDay(cell);

/** What a column holds in the lines of a statement. */
interface Column {
  at: number;
  /** Its cells that aren't empty. */
  filled: readonly CellContent[];
  /** How many different ones there are. */
  different: number;
  kind: 'day' | 'figure' | 'code' | 'text' | 'none';
}

function columnAt(lines: Rows, at: number): Column {
  const cells = lines.flatMap((row) => (/^-?$/.test(textIn(row[at])) ? [] : (row[at] as CellContent)));
  const different = new Set(cells.map(textIn)).size;
  const isMostly = (test: (cell: CellContent, i: number) => boolean): boolean => cells.filter(test).length > 0.8 * cells.length;
  // The number of the row in the file, from either end.
  const isNumbered =
    cells.some((cell) => Number(cell) === 1) && isMostly((cell, i) => !i || Math.abs(Number(cell) - Number(cells[i - 1])) === 1);
  const isOfCodes =
    different > 0.8 * cells.length &&
    cells.every((cell) => /^(?=.*\d)[\p{L}\d/_-]+$/u.test(textIn(cell))) &&
    isMostly((cell) => typeof cell === 'string' && /^0\d|\p{L}|\d{5}/u.test(cell));
  // "POS 4417" is no amount.
  const areWords = cells.every((cell) => typeof cell === 'string' && /\p{L}/u.test(cell) && !/\d[.,٫]\d/.test(bDigits(cell)));
  const isOfFigures = isMostly(isFigure) && !areWords;
  const kind =
    isNumbered || !cells.length ? 'none' : isMostly(isDay) ? 'day' : isOfCodes ? 'code' : isOfFigures ? 'figure' : 'text';
  return { at, filled: cells, different, kind };
}

/** The rows with a day and a figure, and the titles above them; in two languages, these may take two rows. */
function tableIn(rows: Rows): Pick<StatementHead, 'hdr' | 'titles'> & { lines: Row[] } {
  const width = Math.max(0, ...rows.map((row) => row.length));
  const days = Array.from({ length: width }, (_, at) => rows.filter((row) => isDay(row[at] ?? '')).length);
  const dayAt = days.indexOf(Math.max(...days));
  const isLine = (row: Row): boolean => isDay(row[dayAt] ?? '') && row.some(isFigure);
  const filledIn = (row: Row = []): number => row.filter((cell) => textIn(cell)).length;
  const isOfTitles = (row: Row = []): boolean => filledIn(row) > 1 && row.every((cell) => !textIn(cell) || isText(cell));
  let hdr = -1;
  for (const [at, row] of rows.entries())
    if (isOfTitles(row) && filledIn(row) > filledIn(rows[hdr]) && rows.slice(at + 1, at + 3).some(isLine)) hdr = at;
  const titles = (rows[hdr] ?? []).map(textIn);
  const next = rows[hdr + 1];
  if (hdr >= 0 && isOfTitles(next) && filledIn(next) === filledIn(rows[hdr])) {
    hdr++;
    for (const [at, cell] of next?.entries() ?? []) titles[at] = `${titles[at] ?? ''} / ${textIn(cell)}`;
  }
  return { hdr, titles, lines: rows.filter((row, at) => at > hdr && isLine(row)) };
}

export interface StatementHead {
  /** The position of the row with the titles; -1 without one. */
  hdr: number;
  titles: readonly string[];
  map: StatementColumnMap;
  /** How many lines change the running balance by their amount. */
  agreeing: number;
}

/** Whether lines can be read with these columns. */
export const isUsable = ({ date, amount, debit, credit }: StatementColumnMap): boolean =>
  date !== undefined && (amount ?? debit ?? credit) !== undefined;

type Naming = (cols: readonly ImportColumn[], columns: readonly Column[]) => ColumnMap;

/** The day of a line is that of its posting. Lines stand in its order, but not in that of other days. */
function daysAmong(all: readonly Column[], named: Naming): StatementColumnMap {
  const order = dateOrder(all.flatMap(({ filled }) => filled));
  const readable = all.filter(({ filled }) => filled.some((cell) => bDate(cell, order)));
  const columns = readable.length ? readable : all;
  const { posted, date, valued } = named(DAYS, columns);
  const isOrdered = ({ filled }: Column): boolean => {
    const days = filled.map((cell) => bDate(cell, order) ?? '');
    return [days, days.toReversed()].some((list) => list.every((day, i) => !i || day >= (list[i - 1] ?? '')));
  };
  const others = columns.filter(({ at }) => at !== valued);
  const own = posted ?? date ?? (others.find(isOrdered) ?? others[0])?.at ?? valued;
  const second = date !== own && date !== undefined ? date : columns.find(({ at }) => at !== own)?.at;
  return { ...(own !== undefined && { date: own }), ...(second !== undefined && { value: second }) };
}

/** Whether each line has a figure in one of two columns only. */
const areSides = (lines: Rows, one: number, other: number): boolean =>
  lines.every((row) => !writtenAmount(row[one]) !== !writtenAmount(row[other]));

/** The columns with amounts, by what they do to the balance. */
function amountsBeside(
  { balance, signs, amounts }: RunningColumns,
  lines: Rows,
  money: readonly Column[],
  named: ColumnMap,
): StatementColumnMap {
  const sums = [...amounts].map(([at, { added, taken }]) => ({ at, added, taken, all: added + taken }));
  // The amount in the currency of the account stands closest to its balance.
  const [most] = sums.sort((a, b) => b.all - a.all || Math.abs(a.at - balance) - Math.abs(b.at - balance));
  if (!most) return { balance };
  if (most.all < signs.size) {
    const sides = sums.sort((a, b) => b.taken - b.added - a.taken + a.added).map(({ at }) => at);
    const [debit, credit] = [sides[0], sides.at(-1)];
    // What is paid with a card or from a loan adds to the balance, which is owed.
    const isOwed = named['debit'] === credit && named['credit'] === debit;
    return isOwed ? { debit: credit, credit: debit, balance } : { debit, credit, balance };
  }
  // One column has all amounts, or all lines but some are on the same side.
  const amount = most.at;
  const others = money.filter(({ at }) => at !== amount && at !== balance).map(({ at }) => at);
  // Without the rows that only state a balance.
  const filled = lines.filter((row) => [amount, ...others].some((at) => writtenAmount(row[at])));
  const other = others.find((at) => areSides(filled, amount, at));
  const isSide = [named['debit'], named['credit']].includes(amount) || filled.some((row) => !writtenAmount(row[amount]));
  if ((most.added && most.taken) || !isSide || other === undefined) return { amount, balance };
  return most.added ? { debit: other, credit: amount, balance } : { debit: amount, credit: other, balance };
}

/** The columns with amounts by their titles. Nothing when these leave open what was paid and what came in. */
function amountsNamed(lines: Rows, money: readonly Column[], named: ColumnMap): StatementColumnMap {
  const { debit, credit, amount, balance } = named;
  if (debit !== undefined && credit !== undefined) return { debit, credit, balance };
  if (amount !== undefined) return { amount, balance };
  const free = money.filter(({ at, kind }) => kind === 'figure' && !Object.values(named).includes(at)).map(({ at }) => at);
  const side = debit ?? credit;
  const [only, another] = side === undefined ? free : free.filter((at) => areSides(lines, side, at));
  if (side === undefined) return { amount: another === undefined ? only : undefined, balance };
  if (only !== undefined && another === undefined) return { debit: debit ?? only, credit: credit ?? only, balance };
  return free.length ? { balance } : { amount: side, balance };
}

const length = ({ filled }: Column): number => filled.reduce<number>((total, cell) => total + textIn(cell).length, 0);

/** The column that says of each amount whether it was paid: by known words, by what they do to the balance, or by its title. */
function sideColumn(lines: Rows, texts: readonly Column[], signs: RunningColumns['signs'], named: Naming): number | undefined {
  const short = texts
    .filter(({ different, filled }) => different < 4 && filled.every((cell) => textIn(cell).length < 15))
    .sort((a, b) => length(a) - length(b));
  const isKnown = ({ filled }: Column): boolean => filled.every((cell) => isPaidOut(cell) !== undefined);
  const isTelling = ({ at }: Column): boolean => {
    const told = [...signs].map(([row, sign]) => ({ word: textIn(row[at]), sign }));
    const numbers = [told.map(({ word }) => word), told.map(({ sign }) => sign), told.map(({ word, sign }) => word + sign)];
    return numbers.every((list) => new Set<unknown>(list).size === 2);
  };
  const isEither = ({ different, filled }: Column): boolean => different === 2 && filled.length === lines.length;
  return (short.find(isKnown) ?? short.find(isTelling))?.at ?? named(SIDES, short)['side'] ?? short.find(isEither)?.at;
}

/** The reference, and the narrative, which may stand in two columns. */
function textsAmong(columns: readonly Column[], lines: Rows, named: Naming): StatementColumnMap {
  const isFull = ({ filled }: Column): boolean => 2 * filled.length > lines.length;
  const titled = named(REFERENCES, columns);
  const references = [
    ...columns.filter(({ at }) => at === titled['ref']),
    ...columns.filter(({ kind }) => kind === 'code'),
    ...columns.filter(({ at }) => at === titled['cheque']),
  ];
  const ref = (references.find(isFull) ?? references[0])?.at;

  const texts = columns.filter(({ at, kind }) => at !== ref && kind === 'text').sort((a, b) => length(b) - length(a));
  const { desc = texts[0]?.at, aside } = named(TEXTS, texts);
  const isEmptySomewhere = (at: number | undefined): boolean => lines.some((row) => !textIn(row[at ?? -1]));
  // Besides a full narrative, a branch or a currency says nothing of a line.
  const other = texts.find(
    ({ at, different }) => at !== desc && at !== aside && (different > 2 || isEmptySomewhere(at) || isEmptySomewhere(desc)),
  );
  const [first, second] = [desc, other?.at].filter((at) => at !== undefined).sort((a, b) => a - b);
  return { desc: first, more: second, ref };
}

/** How many rows tell what a statement holds. */
const SAMPLE = 1000;

/** Finds the titles of a statement and what its columns hold. */
export function bDetect(rows: Rows): StatementHead {
  const { hdr, titles, lines } = tableIn(rows.slice(0, SAMPLE));
  const width = Math.max(titles.length, ...lines.map((row) => row.length));
  const columns = Array.from({ length: width }, (_, at) => columnAt(lines, at));
  const named: Naming = (cols, among) => {
    const own = titles.map((title, at) => (among.some((column) => column.at === at) ? title : ''));
    return columnsIn(
      own.map((title) => titleOf(title)),
      { cols },
    );
  };
  const of = (...kinds: Column['kind'][]): Column[] => columns.filter(({ kind }) => kinds.includes(kind));

  const money = of('figure', 'none');
  const figures = of('figure', 'code').map(({ at }) => at);
  const decimalCommas = hasDecimalCommas(lines.flatMap((row) => money.map(({ at }) => row[at])));
  const running = runningColumns(lines, figures, decimalCommas);
  const titled = named(MONEY, money);
  const found = running ? amountsBeside(running, lines, money, titled) : amountsNamed(lines, money, titled);
  const { amount, balance } = found;
  const isSigned = lines.some((row) => (writtenAmount(row[amount ?? -1]) ?? 0) < 0);
  const side = amount === undefined || isSigned ? undefined : sideColumn(lines, of('text'), running?.signs ?? new Map(), named);
  // When nothing else tells what was paid, the title of the column has to.
  const isTold = !!running || isSigned || side !== undefined || amount === undefined;
  const title = Object.keys(titled).find((key) => titled[key] === amount);
  const amounts: StatementColumnMap = isTold ? found : { balance, ...(title && { [title]: amount }) };
  const used = [...Object.values(amounts), side];
  const free = of('text', 'code', 'figure').filter(({ at }) => !used.includes(at));
  const map = { ...daysAmong(of('day'), named), ...amounts, side, ...textsAmong(free, lines, named) };
  return { hdr, titles, map, agreeing: running?.signs.size ?? 0 };
}

/** The columns with other positions for some of them; -1 for those that are missing. Amounts stand in one column or in two. */
export const withColumns = (map: StatementColumnMap, columns: Readonly<Record<string, number>>): StatementColumnMap =>
  Object.entries(columns).reduce((earlier, [column, at]) => {
    const instead = column === 'amount' ? ['debit', 'credit'] : ['debit', 'credit'].includes(column) ? ['amount', 'side'] : [];
    const others = Object.entries(earlier).filter(([key, other]) => other !== at && !(at >= 0 && instead.includes(key)));
    return { ...Object.fromEntries(others), [column]: at < 0 ? undefined : at };
  }, map);

/** The rows with a minus before overdrawn balances, when only a word in the next column tells them: "1,200.00", "Dr". */
function withOverdrafts(rows: Rows): Rows {
  const { agreeing } = bDetect(rows);
  const words = new Set(rows.slice(0, SAMPLE).flatMap((row) => row.flatMap((cell, at) => (at && isPaidOut(cell) ? at : []))));
  for (const at of words) {
    const signed = rows.map((row) => {
      const balance = row[at - 1] ?? '';
      const isOverdrawn = isPaidOut(row[at]) && isFigure(balance) && (writtenAmount(balance) ?? 0) > 0;
      return isOverdrawn ? row.with(at - 1, typeof balance === 'number' ? -balance : `-${textIn(balance)}`) : row;
    });
    if (bDetect(signed).agreeing > agreeing) return signed;
  }
  return rows;
}

/** The rows of a statement file, without blank ones: those of the sheet with the most columns of a statement, or the longest. */
export function statementRows(sheets: readonly FileSheet[]): Rows {
  const tables = sheets
    .map(({ rows }) => withOverdrafts(rows.filter((row) => row.length)))
    .map((rows) => ({ rows, columns: Object.values(bDetect(rows).map).filter((at) => at !== undefined).length }));
  const { rows } = tables.reduce((best, table) =>
    (table.columns - best.columns || table.rows.length - best.rows.length) > 0 ? table : best,
  );
  const { hdr, map } = bDetect(rows);
  const days = [map.date, map.value].filter((at) => at !== undefined);
  return [...rows.slice(0, hdr + 1), ...withDaysAsMeant(rows.slice(hdr + 1), days)];
}
