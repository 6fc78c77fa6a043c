import { hasDecimalCommas, writtenAmount } from '../../kernel/written-amounts.ts';
import { r2, sum } from '../../ledger/money.ts';
import { isDay, isFigure } from '../../output/import/file/column-contents.ts';
import {
  type ColumnMap,
  columnsIn,
  type ImportColumn,
  type Sought,
  type Title,
  titleOf,
  wordsOf,
} from '../../output/import/file/import-columns.ts';
import { withWeekAsMeant } from '../../output/import/file/turned-days.ts';
import { currencyCalled, isCurrency } from '../../output/import/file/written-currencies.ts';
import { bDate, bDigits, dateOrder } from '../../output/import/file/written-values.rules.ts';
import type { CellContent, FileSheet } from '../../output/workbooks/file-sheet.ts';
import { cur } from '../../shell/cells.ts';
import { type RunningColumns, runningColumns, waysThrough } from './running-balance.ts';
import { isKind, isPaidOut, isReversed, seemsPaid, sideOf } from './side-words.ts';
import type { StatementAnswers } from './statement.rules.ts';

/**
 * Finds out what the columns of a bank statement hold. A known title decides; only of the other columns do the cells and the running
 * balance tell it.
 */

export type StatementColumn =
  'date' | 'value' | 'desc' | 'more' | 'ref' | 'debit' | 'credit' | 'amount' | 'gross' | 'fee' | 'side' | 'balance' | 'status';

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
    'post date, posting, completed date, posted, posted on, posted date, booking date, book date, booked, entry date, تاريخ الترحيل, تاريخ التسجيل, تاريخ التقييد, القيد',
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
    'value, value dt, val date, value day, effective date, settlement date, القيمة, تاريخ الحق, حق, تاريخ الاستحقاق, تاريخ السريان, تاريخ التسوية',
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
    'transaction amount, txn amount, net amount, amount in account currency, sum, value, net, مبلغ العملية, قيمة العملية, مبلغ الحركة, قيمة الحركة, المبلغ بعملة الحساب, صافي المبلغ, القيمة, الصافي',
  ),
  column(
    'balance',
    'الرصيد',
    'Balance',
    'running balance, account balance, available balance, balance after, ledger balance, bal, book balance, الرصيد الجاري, رصيد الحساب, الرصيد المتاح, الرصيد بعد, الرصيد بعد العملية, الرصيد بعد الحركة, الرصيد الدفتري',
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
    'more',
    'تفاصيل إضافية',
    'Additional details',
    'notes, additional information, beneficiary, remitter, counterparty, معلومات أخرى, المستفيد, المحول, الطرف الآخر',
  ),
  column(
    'aside',
    'الفرع',
    'Branch',
    'channel, currency, ccy, branch name, branch code, user, teller, time, القناة, العملة, عملة, رمز الفرع, اسم الفرع, المستخدم, الوقت',
  ),
];

/** The titles of a column with words that tell the side of an amount. */
const SIDES = [
  column(
    'side',
    'نوع القيد',
    'Dr/Cr',
    'type, sign, indicator, direction, debit or credit, debit/credit, d/c, مدين/دائن, م/د, النوع, طبيعة الحركة, اتجاه العملية, اتجاه الحركة, الإشارة, الاتجاه',
  ),
];

export const textIn = (cell: CellContent | undefined): string => String(cell ?? '').trim();

/** What is looked for in columns with days, in those with figures or nothing, and in those with texts. */
const IN_DAYS: Sought = { cols: DAYS };
const IN_FIGURES: Sought = { cols: [...SIDES, ...MONEY, ...REFERENCES, ...TEXTS] };
const IN_TEXTS: Sought = { cols: [...SIDES, ...REFERENCES, ...TEXTS] };
const FEES: Sought = {
  cols: [
    column(
      'fee',
      'الرسوم',
      'Fee',
      'fees, charge, charges, commission, bank charges, bank fee, bank fees, transaction fee, transaction fees, transfer fee, transfer fees, service charge, service charges, رسم, عمولة, عمولات, رسوم بنكية, رسوم البنك, رسوم التحويل, رسوم العملية, عمولة البنك',
    ),
  ],
};

const isText = (cell: CellContent): boolean => typeof cell === 'string' && /\p{L}|#/u.test(cell) && !isDay(cell);

/** Whether another column has the same title. */
const isRepeated = (row: Row, at: number): boolean =>
  row.some((cell, other) => other !== at && textIn(cell) && wordsOf(cell) === wordsOf(row[at]));

/** What a column holds in the lines of a statement. */
interface Column {
  at: number;
  title: Title;
  /** Its cells that aren't empty. */
  filled: readonly CellContent[];
  /** How many different ones there are. */
  different: number;
  kind: 'day' | 'figure' | 'text';
  /** What its title says, if that is known: a key of the columns above. */
  is: string | undefined;
}

function columnAt(lines: Rows, at: number, titles: Row): Column {
  const title = titleOf(titles[at] ?? '');
  const filled = lines.flatMap((row) => (/^-?$/.test(textIn(row[at])) ? [] : (row[at] as CellContent)));
  const isMostly = (test: (cell: CellContent) => boolean): boolean => filled.filter(test).length > 0.8 * filled.length;
  const titled = Object.keys(columnsIn([title], IN_FIGURES))[0];
  // "POS 4417" is no amount, but "15 DR" may be one.
  const areWords =
    !MONEY.some(({ key }) => key === titled) &&
    filled.every((cell) => typeof cell === 'string' && /\p{L}/u.test(cell) && !/\d[.,٫]\d/.test(bDigits(cell)));
  const isOfFigures = !filled.length || (isMostly(isFigure) && !areWords);
  const kind = isMostly(isDay) ? 'day' : isOfFigures ? 'figure' : 'text';
  // "Transaction" may stand above texts or amounts. Two columns called "Amount" may be the sides, or in two currencies.
  const known = titled === 'desc' || (titled === 'amount' && isRepeated(titles, at)) ? undefined : titled;
  const is = kind === 'figure' ? known : Object.keys(columnsIn([title], kind === 'day' ? IN_DAYS : IN_TEXTS))[0];
  return { at, title, filled, different: new Set(filled.map(textIn)).size, kind, is };
}

/** Titles of amounts in the currency of the account, of statuses, and of the two sides of a card. */
const BILLED =
  /^(?:billing|billed) amount|^amount (?:billed|in (?:account|local) currency)|^مبلغ (?:فوتره|مفوتر|بعمله حساب|بالعمله محليه)/;
const STATUS =
  /^(?:(?:transaction|trans|txn|trx|transfer|payment|posting) )?(?:status|state)$|^حاله(?: (?:عمليه|حركه|معامله|حواله|تحويل|دفع|تنفيذ))?$/;
const PURCHASES = /^(?:purchases?|charges|مشتريات)(?: (?:&|and|و) ?(?:fees|charges|رسوم))?$/;
const PAYMENTS = /^(?:payments?|مدفوعات)(?: (?:&|and|و) ?(?:refunds|credits|مرتجعات))?$/;

/** Titles of a column with kinds of transactions, and of cards, accounts and other means of payment, which have kinds as well. */
const KINDS =
  /^(?:(?:transaction|trans|txn|trx|tran|entry|operation) )?type$|^(?:transaction|trans|txn|trx|tran|entry) (?:code|kind)$|^نوع(?: (?:عمليه|حركه|معامله|اشعار))?$/;
const MEANS =
  /\b(?:card|account) (?:type|kind|brand|scheme)$|^card$|\b(?:funding|method)$|نوع (?:بطاقه|حساب)|(?:طريقه|وسيله) دفع/;

const isCalled = ({ parts }: Title, name: RegExp): boolean => parts.some((part) => name.test(part));

/** Whether a title says that its amounts are in the currency of the account: "Billing amount", "Amount in SAR". */
export function isBilled(title: Title): boolean {
  const [name = '', currency] = title.text.split(/ in | بال| ?[()]| (?=[a-z]{3}$)/);
  const isOwn = !!currency && currencyCalled(currency) === cur();
  return isCalled(title, BILLED) || (isOwn && /^(?:transaction )?amount$|^مبلغ(?: عمليه)?$/.test(name));
}

/** Whether a column numbers the rows of the file, from either end. */
const isNumbered = ({ filled }: Column): boolean =>
  filled.some((cell) => Number(cell) === 1) &&
  filled.every((cell, i) => !i || Math.abs(Number(cell) - Number(filled[i - 1])) === 1);

/** The positions of the columns that titles name. */
function columnsNamed(columns: readonly Column[], sought: Sought): ColumnMap {
  const found = Object.entries(
    columnsIn(
      columns.map(({ title }) => title),
      sought,
    ),
  );
  return Object.fromEntries(found.map(([key, i]) => [key, (columns[i] as Column).at]));
}

const filledIn = (row: Row = []): number => row.filter((cell) => textIn(cell)).length;
const isOfTitles = (row: Row = []): boolean => filledIn(row) > 1 && row.every((cell) => !textIn(cell) || isText(cell));

/** How many columns a row names, if a day and an amount or a balance are among them. */
function titlesIn(row: Row): number {
  const titles = isOfTitles(row) ? row.map((cell) => titleOf(cell)) : [];
  const days = Object.keys(columnsIn(titles, IN_DAYS));
  const others = Object.keys(columnsIn(titles, IN_FIGURES));
  return days.length && MONEY.some(({ key }) => others.includes(key)) ? days.length + others.length : 0;
}

/** Whether several columns share a title, repeated or in merged cells, so that only the ones below it name them. */
const isShared = (row: Row, at: number, below: Row): boolean =>
  isRepeated(row, at) ||
  (!!textIn(below[at]) && !textIn(row[at + 1]) && !!textIn(below[at + 1]) && isRepeated(below, at) === isRepeated(below, at + 1));

/** The titles of two rows. Of "Amount" above "Debit" and "Credit", or below them, only the sides count. */
const titlesOfBoth = (above: Row, below: Row, between: string): string[] =>
  Array.from({ length: Math.max(above.length, below.length) }, (_, at) => {
    const [first, second] = [textIn(above[at]), textIn(below[at])];
    const own = [isShared(above, at, below) ? '' : first, isRepeated(below, at) ? '' : second].filter(Boolean);
    return (own.length ? own : [first, second].filter(Boolean)).join(between);
  });

/** Whether a row names columns that have no title of their own in the one above it. */
const namesOthers = (above: Row, below: Row): boolean =>
  below.some((cell, at) => textIn(cell) && (!textIn(above[at]) || isShared(above, at, below)));

/** The rows with a day and a figure, and the titles above them, which may take several rows. */
function tableIn(rows: Rows): Pick<StatementHead, 'hdr' | 'titles'> & { lines: Row[] } {
  const counts = rows.map(titlesIn);
  let hdr = counts.indexOf(Math.max(1, ...counts));
  const below = rows.slice(hdr + 1);
  const width = Math.max(0, ...below.map((row) => row.length));
  const days = Array.from({ length: width }, (_, at) => below.filter((row) => isDay(row[at] ?? '')).length);
  const dayAt = days.indexOf(Math.max(...days));
  const isLine = (row: Row): boolean => isDay(row[dayAt] ?? '') && row.some(isFigure);
  if (hdr < 0)
    for (const [at, row] of rows.entries())
      if (isOfTitles(row) && filledIn(row) > filledIn(rows[hdr]) && rows.slice(at + 1, at + 3).some(isLine)) hdr = at;
  let titles = (rows[hdr] ?? []).map(textIn);
  const above = rows[hdr - 1];
  if (above && isOfTitles(above) && titles.some((_, at) => isRepeated(titles, at))) {
    const both = titlesOfBoth(above, titles, ' ');
    if (titlesIn(both) > titlesIn(titles)) titles = both;
  }
  const isMore = (row: Row): boolean =>
    isOfTitles(row) && !row.some(isFigure) && (filledIn(row) === filledIn(titles) || namesOthers(titles, row));
  for (let next = rows[hdr + 1]; hdr >= 0 && next && isMore(next); next = rows[hdr + 1]) {
    titles = titlesOfBoth(titles, next, ' / ');
    hdr++;
  }
  return { hdr, titles, lines: rows.filter((row, at) => at > hdr && isLine(row)) };
}

export interface StatementHead {
  /** The position of the row with the titles; -1 without one. */
  hdr: number;
  titles: readonly string[];
  map: StatementColumnMap;
  /** Whether amounts that were paid have a minus. */
  hasSigns: boolean;
  /** How many lines change the running balance by their amount. */
  agreeing: number;
}

/** Whether lines can be read with these columns. */
export const isUsable = ({ date, amount, debit, credit }: StatementColumnMap): boolean =>
  date !== undefined && (amount ?? debit ?? credit) !== undefined;

/** The day of a line is that of its posting. Lines stand in its order, but not in that of other days. */
function daysAmong(all: readonly Column[]): StatementColumnMap {
  const order = dateOrder(all.flatMap(({ filled }) => filled));
  const readable = all.filter(({ filled }) => filled.some((cell) => bDate(cell, order)));
  const columns = readable.length ? readable : all;
  const { posted, date, valued } = columnsNamed(columns, IN_DAYS);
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

/** Whether a column has an amount of the same sign wherever another one has an amount. */
const hasAllOf = (lines: Rows, one: number, other: number): boolean =>
  lines.every((row) => {
    const amount = writtenAmount(row[other]);
    return !amount || amount * (writtenAmount(row[one]) ?? 0) > 0;
  });

/** Titles of fees, and of what is left after them. */
const FEE = /\b(?:fees?|charges?|commissions?|mdr|discounts?|deductions?)\b|رسوم|رسم|عمول|خصم|استقطاع/;
const LEFT = /\b(?:after|before|net)\b|\S less\b|بعد|قبل|صافي/;
/** Titles of a part of an order, besides which all the rest arrives as well, and of amounts that were sent to others. */
const PART = /\bsub ?total|\b(?:order|items?|products?|goods|price|principal)\b|فرعي|طلب|منتجات|اصناف|سعر|اصل/;
const SENT = /\b(?:debited|withdrawn|sent|recipient|beneficiary)\b|مخصوم|مسحوب|مرسل|مستفيد/;

/** Titles of what was paid with its fee. */
const TOTAL = /^(?:total|اجمالي|مجموع)(?: (?:amount|paid|مبلغ|مدفوع))?$/;

const isFee = ({ title: { text } }: Column): boolean => FEE.test(text) && !LEFT.test(text);

/** A column with its amounts, their total, and that without signs. */
type Amounts = Column & { cells: readonly number[]; total: number; size: number };

/** Whether a line has what is left of an amount after charges, or nothing yet. A refund may have its sign only there. */
function isLeft(line: number, gross: Amounts, charges: readonly Amounts[], net: Amounts): boolean {
  const [whole = 0, left = 0, ...parts] = [gross, net, ...charges].map(({ cells }) => cells[line] ?? 0);
  const taken = [whole - left, ...(left < 0 ? [whole + left] : [])].map(Math.abs);
  const totals = [sum(parts, Math.abs), Math.abs(sum(parts))];
  return !left || taken.some((one) => totals.some((total) => Math.abs(one - total) < 0.015));
}

/**
 * The columns with sales and with what has arrived of them after fees, in every line that has arrived. The charges are a fee, a fee and
 * another column such as its VAT, or all that stand between the two. Where several columns fit, the one with least has arrived. In
 * payments to others (`isSent`), a total has the fee as well.
 */
function netAmong(figures: readonly Column[], lines: Rows, isSent: boolean): { gross: number; net: number } | undefined {
  const money = figures.filter(({ filled, is }) => filled.length && is !== 'balance');
  const [debit, credit] = ['debit', 'credit'].map((side) => money.find(({ is }) => is === side)?.at);
  const areBoth = (row: Row): boolean => !!writtenAmount(row[debit ?? -1]) && !!writtenAmount(row[credit ?? -1]);
  const isOfSides = debit !== undefined && credit !== undefined && !lines.some(areBoth);
  if (!money.some(isFee) || isOfSides) return undefined;

  const decimalCommas = hasDecimalCommas(lines.flatMap((row) => money.map(({ at }) => row[at])));
  const columns = money.map((column): Amounts => {
    const cells = lines.map((row) => writtenAmount(row[column.at], decimalCommas) ?? 0);
    return { ...column, cells, total: sum(cells), size: sum(cells, Math.abs) };
  });
  const fees = columns.filter((column) => isFee(column) && column.size);
  const sales = columns.filter((column) => !isFee(column) && column.size && !SENT.test(column.title.text));
  const nets = sales
    .filter(({ title, cells }) => !PART.test(title.text) && 2 * cells.filter(Boolean).length > lines.length)
    .sort((a, b) => a.total - b.total);
  for (const net of nets)
    for (const gross of sales) {
      // The title "Deposited" is enough where no other one is known.
      if (gross.total <= net.total || (net.is === 'credit' && !gross.is)) continue;
      // "Paid out" may be what a payment service has paid, or a payment of the company beside its total.
      if ((isSent || net.is === 'debit') && isCalled(gross.title, TOTAL)) continue;
      const others = columns.filter((column) => column !== gross && column !== net && column.size < net.size);
      const between = others.filter(({ at }) => at > gross.at !== at > net.at);
      const ways = [...fees.flatMap((fee) => others.map((other) => [...new Set([fee, other])])), between];
      const areCharges = (charges: readonly Amounts[]): boolean =>
        charges.some((column) => fees.includes(column)) && net.cells.every((_, i) => isLeft(i, gross, charges, net));
      if (ways.some(areCharges)) return { gross: gross.at, net: net.at };
    }
  return undefined;
}

/** The columns, after titles whose meaning depends on the other columns have been read, too. */
function withTitlesBeside(columns: readonly Column[], lines: Rows): Column[] {
  const figures = columns.filter(({ kind }) => kind === 'figure');
  const isNamed = (name: string): boolean => figures.some(({ is }) => is === name);
  const isOfCard =
    !isNamed('credit') && [PURCHASES, PAYMENTS].every((name) => figures.some(({ title }) => isCalled(title, name)));
  const foreign = figures.filter(({ is, title }) => is === 'amount' && !isBilled(title));
  const isSent = columns.some(({ title }) => SENT.test(title.text));
  const { gross, net } = netAmong(figures, lines, isSent) ?? {};
  const meaningOf = (column: Column): string | undefined => {
    const { at, title, is } = column;
    // Unless the balance changes by the whole amount, since fees are taken once a month.
    if (at === net) return 'billed';
    if (at === gross) return 'gross';
    if (isBilled(title) && foreign.some((other) => hasAllOf(lines, at, other.at))) return 'billed';
    // The amounts that are paid to a card come in.
    if (isOfCard && isCalled(title, PURCHASES)) return 'debit';
    if (isOfCard && isCalled(title, PAYMENTS)) return 'credit';
    // "Amount in SAR" isn't "Amount in", unless "Amount out SAR" stands beside it.
    if (is !== 'credit' || isNamed('debit') || !/^amount in \S/.test(title.text)) return is;
    return figures.some((other) => other.filled.length && areSides(lines, at, other.at)) ? is : 'amount';
  };
  return columns.map((column) => (figures.includes(column) ? { ...column, is: meaningOf(column) } : column));
}

type Count = (column: number) => number;

/** How often the figures of a column are added to the balance and taken from it, and which column has most of something. */
function effectsOn(running: RunningColumns | undefined): {
  added: Count;
  taken: Count;
  all: Count;
  most(columns: readonly number[], count: Count): number | undefined;
} {
  const added: Count = (at) => running?.amounts.get(at)?.added ?? 0;
  const taken: Count = (at) => running?.amounts.get(at)?.taken ?? 0;
  // The amount in the currency of the account stands closest to its balance.
  const distance: Count = (at) => (running ? Math.abs(at - running.balance) : 0);
  return {
    added,
    taken,
    all: (at) => added(at) + taken(at),
    most: (columns, count) => columns.toSorted((a, b) => count(b) - count(a) || distance(a) - distance(b))[0],
  };
}

/** The amounts in columns without a known title, or in one of them and in the only one with a known title: `debit` or `credit`. */
function untitledAmounts(
  lines: Rows,
  untitled: readonly number[],
  running: RunningColumns | undefined,
  { debit, credit }: StatementColumnMap,
): StatementColumnMap {
  const { added, taken, all, most } = effectsOn(running);
  const isNamed = (debit ?? credit) !== undefined;
  // One column may have all amounts.
  const whole = untitled.filter((at) => running && all(at) === running.signs.size);
  const byEffect = (effect: Count): number | undefined =>
    most(whole.length ? [most(whole, all) as number].filter(effect) : untitled.filter(effect), effect);
  const [out, into] = isNamed ? [debit, credit] : [byEffect(taken), byEffect(added)];
  if (out === into) {
    const [only, another] = untitled.filter((at) => lines.some((row) => writtenAmount(row[at])));
    return { amount: out ?? (another === undefined ? only : undefined) };
  }
  if (out !== undefined && into !== undefined) return { debit: out, credit: into };

  const one = (out ?? into) as number;
  // Without the rows that only state a balance.
  const filled = lines.filter((row) => [one, ...untitled].some((at) => writtenAmount(row[at])));
  const isSide = isNamed || filled.some((row) => !writtenAmount(row[one]));
  const sides = untitled.filter((at) => isSide && at !== one && areSides(filled, one, at));
  const other = most(sides, all);
  if (other !== undefined) return { debit: out ?? other, credit: into ?? other };
  // More than a few of either sign are no reversals: "Payment" may stand above all amounts.
  const negative = filled.filter((row) => (writtenAmount(row[one]) ?? 0) < 0).length / filled.length;
  const areSigned = (added(one) && taken(one)) || (negative > 0.2 && negative < 0.8);
  return isNamed && !areSigned ? { debit, credit } : { amount: one };
}

/**
 * The columns with the balance and with amounts, and how the balance runs. Known titles decide. The running balance tells the others,
 * and which one counts where several have the same title.
 */
function moneyAmong(
  money: readonly Column[],
  lines: Rows,
  dayOf: (row: Row) => string,
): { map: StatementColumnMap; running: RunningColumns | undefined } {
  const named = Object.values(columnsNamed(money, IN_FIGURES));
  const having = (...keys: (string | undefined)[]): number[] => {
    const found = money.filter(({ is }) => keys.includes(is)).map(({ at }) => at);
    return found.sort((a, b) => Number(named.includes(b)) - Number(named.includes(a)));
  };
  const billed = having('billed');
  const titled = [having('debit'), having('credit'), having('billed', 'amount', 'gross', 'side')];
  const isOfCodes = ({ filled }: Column): boolean => filled.some((cell) => typeof cell === 'string' && /^0\d/.test(cell));
  const others = money.filter((column) => isNumbered(column) || isOfCodes(column)).map(({ at }) => at);
  const [balances, untitled] = [having('balance'), having(undefined).filter((at) => !others.includes(at))];
  const isComplete = !!titled[2]?.length || (!!titled[0]?.length && !!titled[1]?.length);
  const running = runningColumns(
    waysThrough(lines.slice(0, 500), dayOf),
    balances.length ? balances : untitled,
    [...titled.flat(), ...(isComplete ? [] : untitled)],
    hasDecimalCommas(lines.flatMap((row) => money.map(({ at }) => row[at]))),
  );
  const balance = running?.balance ?? balances[0];
  const { all, most } = effectsOn(running);
  // Where others fit the balance as well, the billed amounts count.
  const [debit, credit, amount] = titled.map((columns) => most(columns, (at) => all(at) + (billed.includes(at) ? 0.5 : 0)));
  const amounts =
    debit !== undefined && credit !== undefined
      ? { debit, credit }
      : amount !== undefined
        ? { amount }
        : untitledAmounts(
            lines,
            untitled.filter((at) => at !== balance),
            running,
            { debit, credit },
          );
  return { map: { ...amounts, balance }, running };
}

const length = ({ filled }: Column): number => filled.reduce<number>((total, cell) => total + textIn(cell).length, 0);

/** Whether all words in a column tell by themselves what was paid. */
const hasSides = ({ filled }: Column): boolean => filled.every((cell) => isPaidOut(cell) !== undefined);

/** What earlier statements with the same titles tell of the sides of amounts. */
type EarlierSides = Pick<StatementAnswers, 'paid' | 'signed'>;

/**
 * The column that says of each amount whether it was paid: by known words such as "Dr", by those of which the user has said it before, by
 * what they do to the balance, or by kinds of transactions such as "POS Purchase", of which the user then says it. Such kinds are also a
 * text of the line.
 */
function sideColumn(
  lines: Rows,
  texts: readonly Column[],
  signs: RunningColumns['signs'] | undefined,
  { paid = {}, signed }: EarlierSides,
): { at: number; isText: boolean } | undefined {
  const areCurrencies = ({ filled }: Column): boolean => filled.every((cell) => isCurrency(textIn(cell)));
  const columns = texts
    .filter((column) => column.filled.length && !isCalled(column.title, MEANS))
    .sort((a, b) => Number(a.is === 'desc') - Number(b.is === 'desc') || length(a) - length(b));
  // A few short words that return, whatever they mean.
  const ofFewWords = columns.filter(({ different, filled }) => different < 5 && filled.every((cell) => textIn(cell).length < 15));
  const marks = ofFewWords.filter((column) => (!column.is || column.is === 'side') && !areCurrencies(column));
  const isTelling = ({ at }: Column): boolean => {
    const told = [...(signs ?? [])].map(([row, sign]) => ({ word: textIn(row[at]), sign }));
    const numbers = [told.map(({ word }) => word), told.map(({ sign }) => sign), told.map(({ word, sign }) => word + sign)];
    return numbers.every((list) => new Set<unknown>(list).size === 2);
  };
  // "Transfer" is known by "Transfer to".
  const isAnswered = (cell: CellContent): boolean => Object.keys(paid).some((word) => `${word} `.startsWith(`${textIn(cell)} `));
  // A narrative may name them as well, but says more.
  const longest = Math.max(...columns.map(length));
  const areMostly = ({ filled }: Column, test: (text: string) => boolean): boolean =>
    2 * filled.filter((cell) => test(textIn(cell))).length > filled.length;
  const isOfKinds = (column: Column): boolean =>
    (!column.is || column.is === 'desc') &&
    (length(column) < longest || areMostly(column, (text) => text.split(' ').length < 3)) &&
    column.filled.some((cell) => seemsPaid(textIn(cell))) &&
    areMostly(column, isKind);
  const hasTwoWords = ({ different, filled }: Column): boolean =>
    different === 2 && filled.length === lines.length && filled.every((cell) => /^\p{L}+$/u.test(textIn(cell)));
  const isSide = (column: Column): boolean => marks.includes(column) && (column.is === 'side' || hasTwoWords(column));
  // Beside signs, "Credit" may be the kind of a card.
  const known = columns.find((column) => hasSides(column) && (!signed || column.is === 'side'));
  if (known || signed) return known && { at: known.at, isText: false };
  const found =
    columns.find(({ filled }) => filled.some(isAnswered)) ??
    marks.find(isTelling) ??
    marks.find(({ is }) => is === 'side') ??
    columns.find(({ title }) => isCalled(title, KINDS)) ??
    columns.find((column) => !column.is && isOfKinds(column)) ??
    marks.find(hasTwoWords) ??
    columns.find(isOfKinds) ??
    ofFewWords.find(
      ({ different, filled }) => !signs && 2 * different <= filled.length && filled.some((cell) => isReversed(textIn(cell))),
    );
  return found && { at: found.at, isText: !isSide(found) };
}

/** The reference, and the narrative, which may stand in two columns. */
function textsAmong(columns: readonly Column[], lines: Rows, status: number | undefined): StatementColumnMap {
  const isFull = ({ filled }: Column): boolean => 2 * filled.length > lines.length;
  // Not a branch.
  const isOfCodes = (column: Column): boolean =>
    !column.is &&
    column.different > 0.8 * column.filled.length &&
    column.filled.every((cell) => /^(?=.*\d)[\p{L}\d/_-]+$/u.test(textIn(cell))) &&
    !isNumbered(column);
  const titled = columnsNamed(columns, IN_TEXTS);
  const references = [
    ...columns.filter(({ at }) => at === titled['ref']),
    ...columns.filter(isOfCodes),
    ...columns.filter(({ at }) => at === titled['cheque']),
  ];
  const ref = (references.find(isFull) ?? references[0])?.at;

  const texts = columns.filter(({ at, kind }) => at !== ref && kind === 'text').sort((a, b) => length(b) - length(a));
  const { desc = texts[0]?.at } = columnsNamed(texts, IN_TEXTS);
  const isEmptySomewhere = (at: number | undefined): boolean => lines.some((row) => !textIn(row[at ?? -1]));
  // Besides a full narrative, a branch or a currency says nothing of a line.
  const other = texts.find(
    ({ at, is, different }) =>
      at !== desc &&
      is !== 'aside' &&
      (is === 'more' || is === 'desc' || different > 2 || isEmptySomewhere(at) || isEmptySomewhere(desc)),
  );
  const chosen = [desc, other?.at].filter((at) => at !== undefined).sort((a, b) => a - b);
  // The status may change until the next import, so it is no part of the narrative. Nor does a third column take its place: lines that
  // were imported with it must be recognised.
  const [first, second] = chosen.filter((at) => at !== status || chosen.length === 1);
  return { desc: first, more: second, ref };
}

/** How many rows tell what a statement holds. */
const SAMPLE = 1000;

/** Finds the titles of a statement and what its columns hold. Beside an amount that the user has chosen may stand its side. */
export function bDetect(rows: Rows, { columns: columnsChosen = {}, ...earlier }: Partial<StatementAnswers> = {}): StatementHead {
  const { hdr, titles, lines } = tableIn(rows.slice(0, SAMPLE));
  const width = Math.max(titles.length, ...lines.map((row) => row.length));
  const columns = withTitlesBeside(
    Array.from({ length: width }, (_, at) => columnAt(lines, at, titles)),
    lines,
  );
  const of = (...kinds: Column['kind'][]): Column[] => columns.filter(({ kind }) => kinds.includes(kind));

  const days = daysAmong(of('day'));
  const order = dateOrder(lines.map((row) => row[days.date ?? -1]));
  // Kinds of transactions may have numbers.
  const figures = of('figure').filter(({ title }) => !isCalled(title, KINDS));
  const { map: found, running } = moneyAmong(figures, lines, (row) => bDate(row[days.date ?? -1], order) ?? '');
  const chosen = columnsChosen['amount'] ?? -1;
  const money: StatementColumnMap = chosen < 0 ? found : { amount: chosen, balance: found.balance };
  const { amount, debit, credit, balance } = money;
  const cells = lines.map((row) => row[amount ?? -1]);
  const hasSigns = cells.some((cell) => (writtenAmount(cell) ?? 0) < 0);
  const isSigned = hasSigns || cells.some((cell) => typeof cell === 'string' && sideOf(cell) !== undefined);
  const sides = { ...earlier, ...(isSigned && { signed: true }) };
  const side = amount === undefined ? undefined : sideColumn(lines, of('text'), running?.signs, sides);
  // When nothing else tells what was paid, the title of the column has to.
  const isTold = !!running || isSigned || side !== undefined || columns[amount ?? -1]?.is;
  const amounts = isTold ? money : { debit, credit, balance };
  const gross = figures.find(({ is }) => is === 'gross')?.at;
  const used = [...Object.values(amounts), gross, side?.isText ? undefined : side?.at];
  const free = of('text', 'figure').filter(({ at, filled }) => filled.length && !used.includes(at));
  const unused = columns.filter(({ at }) => !used.includes(at));
  const { fee } = (amount ?? balance) === undefined ? {} : columnsNamed(unused, FEES);
  const status = of('text').find(({ title }) => isCalled(title, STATUS))?.at;
  const map = { ...days, ...amounts, gross, fee, side: side?.at, status, ...textsAmong(free, lines, status) };
  return { hdr, titles, map, hasSigns, agreeing: running?.signs.size ?? 0 };
}

/**
 * The columns with other positions for some of them; -1 for those that are missing. Amounts stand in one column or in two. Only kinds of
 * transactions may be a text as well.
 */
export function withColumns(map: StatementColumnMap, columns: Readonly<Record<string, number>>): StatementColumnMap {
  const isText = map.side !== undefined && [map.desc, map.more].includes(map.side);
  return Object.entries(columns).reduce((earlier, [column, at]) => {
    const instead = column === 'amount' ? ['debit', 'credit'] : ['debit', 'credit'].includes(column) ? ['amount', 'side'] : [];
    const isShared = (key: string): boolean => isText && key === 'side' && ['desc', 'more'].includes(column);
    const others = Object.entries(earlier).filter(
      ([key, other]) => (other !== at || isShared(key)) && !(at >= 0 && instead.includes(key)),
    );
    return { ...Object.fromEntries(others), [column]: at < 0 ? undefined : at };
  }, map);
}

const DIGITS_OF_DAY = /^((?:19|20)\d\d)(0[1-9]|1[0-2])(0[1-9]|[12]\d|3[01])(?!\d)/;

/** The rows with days like 20261213 written with dashes. Only the title of the column tells them from codes and amounts. */
function withDashedDays(rows: Rows): Rows {
  const { hdr, titles } = tableIn(rows.slice(0, SAMPLE));
  const below = rows.slice(hdr + 1);
  const isDigits = (cell: CellContent | undefined): boolean => DIGITS_OF_DAY.test(bDigits(textIn(cell)));
  const columns = titles.flatMap((title, at) => {
    const figures = Object.keys(columnsIn([titleOf(title)], IN_DAYS)).length
      ? below.flatMap((row) => row[at] ?? []).filter(isFigure)
      : [];
    // Below the lines may stand "Page 1".
    return 2 * figures.filter(isDigits).length > figures.length ? at : [];
  });
  const dashed = (cell: CellContent, at: number): CellContent =>
    columns.includes(at) && isDigits(cell) ? bDigits(textIn(cell)).replace(DIGITS_OF_DAY, '$1-$2-$3') : cell;
  return columns.length ? [...rows.slice(0, hdr + 1), ...below.map((row) => row.map(dashed))] : rows;
}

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

const VAT = /\b(?:vat|tax)\b|ضريبه/;

/**
 * The rows with amounts after their fees, if only these change the balance: -300.00 with a fee of 1.50 takes 301.50 from it. The VAT of
 * the fee may have a column of its own, and amounts without signs may have gone out.
 */
function withFees(rows: Rows): Rows {
  const { hdr, titles, map, agreeing } = bDetect(rows);
  const { amount, debit, credit, side, balance, fee } = map;
  if (balance === undefined || fee === undefined) return rows;

  const others = titles.flatMap((title, at) => (at !== fee && VAT.test(titleOf(title).text) ? at : []));
  const money = [amount, debit, credit, balance, fee, ...others];
  const decimalCommas = hasDecimalCommas(rows.slice(hdr + 1).flatMap((row) => money.map((at = -1) => row[at])));
  const figure = (row: Row, at = -1): number => writtenAmount(row[at], decimalCommas) ?? 0;
  if (!rows.some((row, i) => i > hdr && figure(row, fee))) return rows;
  const after = (some: Rows, charges: readonly number[], isOut: boolean): Rows =>
    some.map((row, i) => {
      const at = amount ?? (figure(row, credit) ? credit : debit) ?? -1;
      if (i <= hdr || !figure(row, fee) || !(at in row)) return row;
      const [whole, charged] = [figure(row, at), sum(charges, (charge) => Math.abs(figure(row, charge)))];
      const isAdded = whole >= 0 && (at === debit || (isPaidOut(row[side ?? -1]) ?? isOut));
      return row.with(at, r2(isAdded ? whole + charged : whole - charged)).with(fee, r2(charged));
    });
  const sample = rows.slice(0, SAMPLE);
  const ways = [[fee], ...others.map((at) => [fee, at])].flatMap((charges) =>
    [false, true].map((isOut) => ({ charges, isOut, agreeing: bDetect(after(sample, charges, isOut)).agreeing })),
  );
  const best = ways.reduce((one, other) => (other.agreeing > one.agreeing ? other : one));
  return best.agreeing > agreeing ? after(rows, best.charges, best.isOut) : rows;
}

/** A table of a file. */
export interface StatementSheet {
  name: string;
  rows: Rows;
}

/** The tables of a file, without blank rows: that with the most columns of a statement, or the longest, and others that have lines. */
export function statementSheets(sheets: readonly FileSheet[]): StatementSheet[] {
  const tables = sheets.map(({ name, rows: all }) => {
    const rows = withFees(withOverdrafts(withDashedDays(all.filter((row) => row.length))));
    const { hdr, map } = bDetect(rows);
    const days = [map.date, map.value].filter((at) => at !== undefined);
    const columns = Object.values(map).filter((at) => at !== undefined).length;
    const above = rows.slice(0, hdr + 1);
    return {
      name,
      columns,
      hasLines: isUsable(map),
      rows: [...above, ...withWeekAsMeant(rows.slice(hdr + 1), days, above)],
    };
  });
  const sorted = tables.sort((a, b) => b.columns - a.columns || b.rows.length - a.rows.length);
  return sorted.filter(({ hasLines }, i) => !i || hasLines);
}
