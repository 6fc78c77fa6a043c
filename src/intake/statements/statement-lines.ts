import { completed } from '../../kernel/steps.ts';
import { fail } from '../../kernel/texts.ts';
import { writtenAmount } from '../../kernel/written-amounts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { r2 } from '../../ledger/money.ts';
import { type ColumnMap, type ImportColumn, wordsOf } from '../../output/import/file/import-columns.ts';
import { type FileRow, tableRows } from '../../output/import/file/import-rows.ts';
import {
  type FileStyle,
  type ReadTable,
  type Unclear,
  type WrittenStyle,
  writtenStyle,
} from '../../output/import/file/written-style.ts';
import { bDate, bNorm, type DateOrder, MONTHS, orderOfRun } from '../../output/import/file/written-values.rules.ts';
import type { CellContent } from '../../output/workbooks/file-sheet.ts';
import { agreementOf, isNext, oldestFirst, openingOf, signByBalance } from './running-balance.ts';
import {
  arePurchases,
  areSales,
  countsDebt,
  isEither,
  isPaidOut,
  kindOf,
  mayBeReceived,
  refundIn,
  saysPaid,
  saysThanks,
  sideOf,
} from './side-words.ts';
import type { StatementAnswers, StatementLineDraft } from './statement.rules.ts';
import { isUsable, type Rows, type StatementColumnMap, textIn } from './statement-columns.ts';
import { isPending, undoneRows } from './undone-rows.ts';

/** Reads the lines of a bank statement from the rows of a table. */

/** The text of a cell in one line. */
export const lineText = (cell: CellContent | null | undefined, longest: number): string =>
  String(cell ?? '')
    .replace(/\p{Cc}+/gu, ' ')
    .trim()
    .slice(0, longest);

export interface StatementTable {
  rows: Rows;
  /** The position of the row with the titles; -1 without one. */
  hdr: number;
  map: StatementColumnMap;
}

export interface StatementLines {
  lines: StatementLineDraft[];
  order: DateOrder | undefined;
  /** How many rows are left out because their status says that they changed nothing, or haven't yet. */
  undone: number;
  /** The lines of those that are pending. */
  pending: StatementLineDraft[];
  /** Whether its balance is a debt, such as that of a card. */
  owed: boolean;
  /**
   * What only the user can tell: also whether amounts went out, by the words beside them, with the answers so far, and whether the
   * statement counts a debt. `lines` are those that are asked about instead of a word. Among `sales`, refunds went out.
   */
  unclear: Unclear & {
    words?: Readonly<Record<string, boolean | undefined>>;
    lines?: Readonly<Record<string, StatementLineDraft>>;
    sales?: boolean;
    debt?: boolean;
  };
  /** Whether the user has yet to say it. */
  isOpen: boolean;
}

const COLUMNS: readonly ImportColumn[] = [
  { key: 'date', ar: '', en: '', day: 'past', required: true },
  { key: 'value', ar: '', en: '', day: 'any' },
  ...['debit', 'credit', 'amount', 'balance'].map((key) => ({ key, ar: '', en: '', n: 'amount' as const })),
];

/** A line with its row, and with what tells the side of its amount. */
interface MarkedLine extends StatementLineDraft {
  row: Rows[number];
  mark: string;
  /** Whether a column or a known word tells it. */
  isSure: boolean;
  /** The word in the column beside the amount. */
  word: string;
  /** Whether its day can only be that of the line above, and no balance tells that it is a line at all. */
  isUndated?: boolean;
}

/** The signed amount of a row; nothing when there is none. `word` stands beside it. */
function amountIn(row: FileRow, word: string): Pick<MarkedLine, 'amt' | 'mark' | 'isSure' | 'word'> | undefined {
  if (row.has('debit') || row.has('credit')) {
    const [paid, received] = [row.amount('debit') ?? 0, row.amount('credit') ?? 0];
    return paid || received ? { amt: r2(received - paid), mark: paid ? 'debit' : 'credit', isSure: true, word } : undefined;
  }
  const amount = row.amount('amount');
  if (!amount) return undefined;
  const isPaid = isPaidOut(word) ?? sideOf(row.text('amount'));
  if (isPaid === undefined) return { amt: r2(amount), mark: `${word} ${Math.sign(amount)}`, isSure: false, word };
  return { amt: r2(isPaid ? -amount : amount), mark: isPaid ? 'debit' : 'credit', isSure: true, word };
}

type Words = NonNullable<StatementLines['unclear']['words']>;
/** What the user has said of the signs of amounts. */
type StatementSigns = Pick<StatementAnswers, 'out' | 'paid' | 'signed' | 'owed'>;

/** What the headings of cards and loans say. Their balance is a debt. */
const DEBT =
  /\b(?:credit card|card statement|loan (?:account|statement))\b|^outstanding(?: balance| amount)?$|بطاقه (?:ائتمان|فيزا)|كشف (?:حساب )?(?:بطاقه|تمويل)|(?:كشف|حساب|رصيد) قرض/m;
/**
 * Companies may be called so, shops are paid for what they have sold by card, and some cards only spend what is there. "Merchant" alone
 * is the title of the shops where a card was used.
 */
const NO_DEBT = /\b(?:name|sales|merchant(?!$)|pre ?paid|debit card|mada)\b|\bsettle|اسم|مبيعات|تسوي|تاجر(?!$)|مسبق|بطاقه مدي/m;

/** The balances that some statements list like lines, even with a total or an amount beside them: "Opening balance as of 1 Nov". */
const BALANCE = new RegExp(
  `^(?:(?:opening|closing|beginning|ending|previous) balance|balance(?= (?:brought|carried))|رصيد (?:افتتاحي|ختامي|مرحل|سابق|اول|اخر))(?: (?:\\d+|[a-z]{1,3}|brought|carried|forward|account|statement|period|month|year|page|من|في|حتي|بتاريخ|حساب|يوم|مده|فتره|شهر|سنه|صفحه|${MONTHS.join('|')}))*$`,
);

/**
 * Gives amounts the sign that their column or the amounts around them imply. In a column of debits, negative ones are reversals
 * unless most of them are negative. Amounts without a mark are payments where the marked ones were received, and on the statement of a
 * card or a loan unless most of them are negative. `isTurned` tells whether amounts without a mark count what is owed, if
 * that is known.
 */
function signByColumn(lines: readonly MarkedLine[], isDebt: boolean, isTurned: boolean | undefined): void {
  const turn = (some: readonly MarkedLine[]): void => {
    for (const line of some) line.amt = -line.amt;
  };
  const areMostly = (some: readonly MarkedLine[], sign: number): number =>
    some.filter(({ amt }) => amt * sign > 0).length / some.length;
  const [debits, credits] = ['debit', 'credit'].map((key) => lines.filter(({ mark }) => mark === key)) as [
    MarkedLine[],
    MarkedLine[],
  ];
  if (areMostly(debits, 1) > 0.5) turn(debits);
  if (areMostly(credits, -1) > 0.5) turn(credits);

  const [marked, plain] = [lines.filter(({ isSure }) => isSure), lines.filter(({ isSure, word }) => !isSure && !word)];
  const isReceived = areMostly(marked, 1) === 1;
  const areOwed = areMostly(plain, 1) >= (isReceived ? 1 : 0.5) && (isReceived || (isDebt && !marked.length));
  if (isTurned ?? areOwed) turn(isTurned ? plain : plain.filter(({ desc }) => !saysThanks(desc)));
}

/** How many lines a user may be asked about. */
const MOST_LINES = 200;

/** The question about a single line. Unlike a word, it doesn't return in later statements. */
const questionOf = ({ date, amt, desc }: StatementLineDraft): string => `${date} ${Math.abs(amt)} ${desc}`;
export const isOfLine = (question: string): boolean => /^\d{4}-\d\d-\d\d \d/.test(question);

/**
 * What the user is asked about each amount without a sign of which nothing else tells whether it went out: the word beside it, such as
 * "POS Purchase". It is the line itself, "2026-03-01 100 Alnoor Trading Est", where the balance shows that others like it went either
 * way, or where only a narrative says that money went out. Narratives that return are asked about like words. Beside other narratives,
 * only "Refund" is asked about.
 */
function questionsOf(lines: readonly MarkedLine[], open: readonly MarkedLine[], isSigned: boolean): Map<MarkedLine, string> {
  const left = new Set(open);
  const told = new Set(lines.flatMap((line) => (left.has(line) ? [] : line.mark)));
  // Deposits alone came in.
  if (open.every(({ isSure, word }) => isSure || saysPaid(word) === false)) return new Map();
  const isMixed = !lines.some(({ isSure, word }) => isSure || word) && lines.some(({ desc }) => saysPaid(desc));
  const narratives = new Set(lines.map(({ desc }) => desc));
  const areKinds = isMixed && 2 * narratives.size <= lines.length && ![...narratives].some(isEither);
  return new Map(
    open.flatMap((line): [MarkedLine, string][] => {
      if (line.isSure) return [];
      if (line.word && !told.has(line.mark)) return [[line, line.word]];
      if (isSigned) return [];
      if (isMixed || told.has(line.mark)) return [[line, areKinds ? line.desc : questionOf(line)]];
      const refund = refundIn(line.desc);
      return refund ? [[line, refund]] : [];
    }),
  );
}

/**
 * What the user has said of words beside amounts. Earlier releases only asked for one that means money out, and didn't tell "Transfer to"
 * from "Transfer from".
 */
function answersTo(questions: readonly string[], lines: readonly MarkedLine[], { paid = {}, out }: StatementSigns): Words {
  const words = new Set(lines.flatMap(({ isSure, word }) => (isSure || !word ? [] : word)));
  const earlier = (word: string): boolean | undefined =>
    out !== undefined && words.size < 3 && words.has(word) && !word.startsWith(`${out} `) ? word === out : undefined;
  return Object.fromEntries(questions.map((word) => [word, paid[word] ?? earlier(word)]));
}

/** Gives amounts that the balance leaves `open` the signs that the user has said. Tells what is asked about, with the answers so far. */
function signByAnswers(
  lines: readonly MarkedLine[],
  open: readonly MarkedLine[],
  isSigned: boolean,
  answers: StatementSigns,
): Pick<StatementLines['unclear'], 'words' | 'lines' | 'sales'> {
  const questions = questionsOf(lines, open, isSigned || !!answers.signed);
  if (!questions.size) return {};
  const words = answersTo([...questions.values()], lines, answers);
  for (const [line, word] of questions) if (words[word] !== undefined) line.amt = Math.abs(line.amt) * (words[word] ? -1 : 1);
  // A single line says more than its word.
  const asked = [...questions].flatMap(([line, word]) => (isOfLine(word) || questions.size === 1 ? [[word, line] as const] : []));
  const others = lines.filter((line) => !questions.has(line));
  const areReceived =
    others.length > 0 && others.every(({ amt, bal, isSure, word }) => amt > 0 && bal === null && !isSure && !word);
  const sales = areReceived || areSales(lines.map(({ word, desc }) => word || desc));
  return { words, lines: Object.fromEntries(asked), sales };
}

/**
 * Puts lines in order and gives their amounts the signs by which they change the balance, or that the user has said. `stated` are the
 * figures of other rows, one of which may be the opening balance. Where nothing else tells the side of the first line, one of those that
 * the account had before may.
 */
function signLines(
  lines: readonly MarkedLine[],
  stated: readonly number[],
  isDebt: boolean,
  answers: StatementSigns,
  balancesBefore: (line: StatementLineDraft) => readonly number[],
): { sorted: MarkedLine[]; owed: boolean; unclear: Omit<StatementLines['unclear'], keyof Unclear> } {
  const isSigned = lines.some(({ amt, isSure }) => amt < 0 && !isSure);
  // What a card was used for isn't asked about, unless other lines may have come in.
  const areSpent =
    (isDebt || answers.owed) && lines.every(({ word, desc }) => word === desc && (saysThanks(desc) || !mayBeReceived(desc)));
  if (areSpent) for (const line of lines) line.word = '';
  // Neither a missing sign nor "Transfer" tells the side.
  if (!isSigned) for (const line of lines) if (!line.isSure && (!line.word || isEither(line.word))) line.mark = '';
  const hasBalance = lines.some(({ bal }) => typeof bal === 'number');
  const isTurned = isDebt && isSigned ? countsDebt(lines, true) : (answers.owed && !hasBalance) || undefined;
  signByColumn(lines, isDebt, isTurned);

  const sorted = oldestFirst(lines, answers.owed ?? isDebt);
  const found = openingOf(sorted, stated);
  const agreement = agreementOf(sorted, found, ({ isSure, word }) => isSure || isSigned || (isDebt && !word));
  // A total may fit by chance: then it turns a known side round that all others keep.
  const isChance = !!sorted[0]?.isSure && agreementOf(sorted.slice(0, 1), found) * agreement < 0;
  const opening = isChance ? undefined : found;
  const isPositive = sorted.some(({ bal }) => bal) && sorted.every(({ bal }) => (bal ?? 0) >= 0);
  const owed = answers.owed ?? (isDebt && (agreement ? agreement < 0 : isPositive));
  if (owed) for (const line of sorted) if (line.bal) line.bal = -line.bal;

  const [first] = sorted;
  const isUnsure = !!first && !first.isSure && (!isSigned || owed);
  const earlier = isUnsure ? openingOf(sorted, balancesBefore(first)) : undefined;
  const open = signByBalance(sorted, opening === undefined ? earlier : owed ? -opening : opening);
  const isAsked = !isDebt && (answers.owed !== undefined || agreement < 0 || !!countsDebt(sorted));
  const asked = signByAnswers(sorted, open, isSigned, answers);
  return { sorted, owed: owed && hasBalance, unclear: { ...asked, ...(isAsked && { debt: true }) } };
}

/** How many balances are the one before with the amounts of a whole day. `stated` are figures that may be the opening balance. */
function agreeingDays(lines: readonly MarkedLine[], stated: readonly number[]): number {
  const days: { amt: number; bal: number | null }[] = [];
  for (const { amt, bal = null, isUndated } of lines) {
    const day = days.at(-1);
    if (day && isUndated) Object.assign(day, { amt: r2(day.amt + amt), bal: day.bal ?? bal });
    else days.push({ amt, bal });
  }
  const [first, last] = [days[0], days.at(-1)];
  const isOpening = (bal: number): boolean =>
    !!first && !!last && (isNext({ amt: 0, bal }, first) || isNext(last, { amt: 0, bal }));
  return days.filter((day, at) => at && isNext(days[at - 1] ?? day, day)).length + Number(stated.some(isOpening));
}

/**
 * The lines without those rows that only seemed to be some. Banks that write the day and the balance once a day have lines without
 * either; the balance tells them. Where there is none, such rows are lines if they stand between two days and no day is written twice.
 */
function withoutFooters(lines: readonly MarkedLine[], stated: readonly number[]): readonly MarkedLine[] {
  const lastDay = lines.findLastIndex(({ isUndated }) => !isUndated);
  const dated = lines.filter(({ isUndated }) => !isUndated);
  if (lines.every(({ bal }) => bal === null)) {
    const isOnce = dated.length <= lastDay && new Set(dated.map(({ date }) => date)).size === dated.length;
    return isOnce ? lines : dated;
  }
  const ways = [dated, lines, lines.slice(0, lastDay + 1)];
  const agreeing = ways.map((way) => agreeingDays(way, stated));
  return ways[agreeing.indexOf(Math.max(...agreeing))] ?? dated;
}

/** How a statement writes its days and figures. */
function styleOf(table: ReadTable, answers: WrittenStyle): FileStyle {
  const { rows, hdr } = table;
  const { date = -1 } = table.map;
  const headings = rows
    .filter((row, at) => at <= hdr || !textIn(row[date]))
    .flat()
    .join(' ');
  const { unclear, ...written } = completed(writtenStyle({ ...table, headings, until: todayISO(), written: answers }));
  const { decimalCommas, order = orderOfRun(rows.slice(hdr + 1).map((row) => row[date])) } = written;
  return { unclear, ...(decimalCommas !== undefined && { decimalCommas }), ...(order && { order }) };
}

/** Whether a row only states a balance. A payment for an earlier balance stands among others, and changes that of the account. */
function isStated(row: FileRow, desc: string, last: MarkedLine | undefined, { rows, map }: ReadTable): boolean {
  const words = wordsOf(desc)
    .replace(/[^\p{L}\d]+/gu, ' ')
    .trim();
  if (!BALANCE.test(words)) return false;
  const { date = -1 } = map;
  const isAmong = last && rows.slice(row.i).some((below) => textIn(below[date]));
  const [bal, ...amounts] = ['balance', 'debit', 'credit', 'amount'].map((key) => row.amount(key));
  return !isAmong || (typeof bal === 'number' && [last?.bal, ...amounts].includes(bal));
}

/** What a row adds to the account or takes from it; nothing for balances and totals. `last` is the line above. */
function changeIn(
  row: FileRow,
  desc: string,
  last: MarkedLine | undefined,
  table: ReadTable,
  amountOf: (row: FileRow) => ReturnType<typeof amountIn>,
): ReturnType<typeof amountIn> {
  const change = isStated(row, desc, last, table) ? undefined : amountOf(row);
  // "Total salaries" may be what was paid: then it changes the balance.
  const isPaid = row.none === 'total' && last && change && agreementOf([last, { ...change, bal: row.amount('balance') }]);
  return row.none && !isPaid ? undefined : change;
}

/** The day of a line, which some banks write only once. The balance then closes the day. */
function dayOf(row: FileRow, amt: number, above: MarkedLine | undefined): { date: string | undefined; isUndated: boolean } {
  const bal = row.amount('balance');
  const isUndated = !!above && (above.bal === null || (bal === null && !above.isUndated));
  const isSameDay = isUndated || (!!above && isNext(above, { amt, bal }));
  return { date: isSameDay ? above?.date : row.date('date'), isUndated };
}

/** The lines of a table. Rows without a date or an amount are titles, totals and further texts of a line. */
function linesIn(table: ReadTable, style: WrittenStyle): MarkedLine[] {
  const { date: dayAt = -1, desc: descAt, more, ref = -1, gross, fee: feeAt = -1, side = -1 } = table.map;
  const texts = [descAt, more].filter((at) => at !== undefined).sort((a, b) => a - b);
  const amountOf = (row: FileRow): ReturnType<typeof amountIn> => amountIn(row, textIn(row.cells[side]));
  const lines: MarkedLine[] = [];
  let last: MarkedLine | undefined;
  for (const row of completed(tableRows(table, style))) {
    const { cells } = row;
    const desc = [...new Set(texts.map((at) => lineText(cells[at], 300)))].filter(Boolean).join(' ');
    const change = changeIn(row, desc, last, table, amountOf);
    const day = change && dayOf(row, change.amt, textIn(cells[dayAt]) ? undefined : last);
    if (change && day?.date) {
      const value = row.date('value');
      const figureIn = (at: number): number => Math.abs(writtenAmount(cells[at], style.decimalCommas) ?? 0);
      const fee = gross === undefined ? figureIn(feeAt) : Math.max(r2(Math.sign(change.amt) * figureIn(gross) - change.amt), 0);
      last = {
        row: cells,
        date: day.date,
        desc,
        ref: lineText(cells[ref], 60),
        bal: row.amount('balance'),
        ...change,
        word: kindOf(change.word, desc),
        ...(value && { value }),
        ...(fee && { fee }),
        ...(day.isUndated && { isUndated: true }),
      };
      lines.push(last);
    } else if (row.none === 'total') last = undefined;
    else if (last && desc && cells.every((cell, at) => texts.includes(at) || !textIn(cell)))
      last.desc = `${last.desc} ${desc}`.trim().slice(0, 300);
  }
  return lines;
}

/** Whether the headings are those of a card or a loan. */
const isOfDebt = (headings: Rows): boolean =>
  headings.map((row) => row.map(wordsOf).join('\n')).some((text) => DEBT.test(text) && !NO_DEBT.test(text));

/** Whether lines on a card's account are purchases that the file writes without a sign. */
const areUnsignedPurchases = (lines: readonly MarkedLine[]): boolean =>
  lines.every(({ amt, isSure }) => amt > 0 && !isSure) && arePurchases(lines.map(({ desc }) => desc));

/**
 * The lines of a statement, oldest first. `balancesBefore` tells those that the account may have had before one, `isCard` whether the
 * books call it a credit card.
 */
export function bBuild(
  { rows, hdr, map }: StatementTable,
  answers: Omit<StatementAnswers, 'columns'> = {},
  balancesBefore: (line: StatementLineDraft) => readonly number[] = () => [],
  isCard = false,
): StatementLines {
  if (!isUsable(map)) return { lines: [], undone: 0, pending: [], order: answers.order, owed: false, unclear: {}, isOpen: false };
  const columns = Object.fromEntries(Object.entries(map).filter(([, at]) => at !== undefined)) as ColumnMap;
  const table = { rows, hdr, map: columns, cols: COLUMNS };
  const { unclear, ...style } = styleOf(table, answers);
  const { order, decimalCommas } = style;

  /** The figures of the rows that aren't among these lines. */
  const figuresBeside = (lines: readonly MarkedLine[]): number[] => {
    const own = new Set(lines.map(({ row }) => row));
    return rows.flatMap((row) => (own.has(row) ? [] : row.flatMap((cell) => writtenAmount(cell, decimalCommas) ?? [])));
  };
  const all = linesIn(table, style);
  const lines = withoutFooters(all, figuresBeside(all));
  const stated = figuresBeside(lines);
  const isDebt = isOfDebt(rows.slice(0, hdr + 1)) || (isCard && !answers.signed && areUnsignedPurchases(lines));
  const signed = (some: readonly MarkedLine[]): ReturnType<typeof signLines> =>
    signLines(
      some.map((line) => ({ ...line })),
      stated,
      isDebt,
      answers,
      balancesBefore,
    );
  const whole = signed(lines);
  const undone = undoneRows(rows, map, whole.sorted);
  const { sorted, owed, unclear: signs } = undone.size ? signed(lines.filter(({ row }) => !undone.has(row))) : whole;
  // Until it is known what days and figures mean, the balance tells nothing.
  const isReadable = (!unclear.day || !!order) && (!unclear.comma || decimalCommas !== undefined);
  if (isReadable && Object.keys(signs.lines ?? {}).length > MOST_LINES)
    fail(
      'ليس للمبالغ إشارة، ولا شيء في الملف يبين ما خرج من الحساب. نزّل الكشف بعمودين للمدين والدائن',
      'The amounts have no sign, and nothing in the file says which went out. Download the statement with debits and credits',
    );
  return {
    lines: sorted.map(({ row: _, mark: __, isSure: ___, word: ____, isUndated: _____, ...line }) => line),
    order,
    undone: undone.size,
    pending: whole.sorted.filter(({ row }) => undone.has(row) && isPending(row[map.status ?? -1])),
    owed,
    unclear: { ...unclear, ...(isReadable && signs) },
    isOpen: !isReadable || Object.values(signs.words ?? {}).includes(undefined) || (!!signs.debt && answers.owed === undefined),
  };
}

/** The dates of rows with an amount that can't be read, such as those of the Hijri calendar. */
export const unreadDates = ({ rows, hdr, map }: StatementTable, order?: DateOrder): string[] =>
  rows.slice(hdr + 1).flatMap((row) => {
    const date = lineText(row[map.date ?? -1], 30);
    const hasAmount = [map.debit, map.credit, map.amount].some((at) => at !== undefined && /\p{Nd}/u.test(textIn(row[at])));
    return /\p{Nd}/u.test(date) && hasAmount && !bDate(row[map.date ?? -1], order) ? [date] : [];
  });

/** The key by which a line is recognised when it is imported again. */
export const bHash = (acc: string, { date, amt, desc, ref }: StatementLineDraft): string =>
  [acc, date, r2(amt).toFixed(2), bNorm(desc).replace(/\s/g, '').slice(0, 60), ref.trim()].join('|');
