/*
 * Turns the rows of a trial balance or template into one opening entry. The check first studies
 * all rows together, for subtotals and for the sign of a single balance column, and then judges
 * them one by one: a row is refused, skipped with a reason, or given an account with a debit or
 * credit. The totals show what would stay on the opening balance account, and posting books that
 * difference there before the entry passes the approval gate.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { balMap } from '../../ledger/balances/balances.ts';
import { role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { checkDate, normLines, postDraft, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { Account } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { OPENING } from '../../tenancy/approvals/needed-approval.rules.ts';
import { type ImportedRow, importTemplate } from './import-kind.ts';
import type { FileRow } from './import-rows.ts';
import { DETAILS, openingEntry } from './opening-details.ts';
import { bNorm } from './written-values.rules.ts';

/**
 * Both sides come from one signed amount, so at most one is above zero: -250 becomes dr 0 and cr
 * 250.
 */
interface OpeningBalance extends ImportedRow {
  acc: string;
  dr: number;
  cr: number;
}

/** Total debits less total credits. */
const openingDifference = (rows: readonly OpeningBalance[]): number =>
  r2(sum(rows, (row) => row.dr) - sum(rows, (row) => row.cr));

/** What will stay on the opening balance account: nothing, when all balances have come, with their details or here. */
function remainder(rows: readonly OpeningBalance[]): number {
  const { dr, cr } = balMap().get(role('opening')) ?? { dr: 0, cr: 0 };
  // Positive means a credit. If details have left a credit of 500 there and this file has 500 more
  // credits than debits, nothing remains.
  return r2(cr - dr + openingDifference(rows));
}

function balanceLine(rows: readonly OpeningBalance[]): Html {
  const [debits, credits] = [sum(rows, (row) => row.dr), sum(rows, (row) => row.cr)];
  const left = remainder(rows);
  const account = L('يبقى على حساب الأرصدة الافتتاحية:', 'Left on opening balance equity:');
  // With nothing left, the remainder still appears when debits and credits differ: the zero tells
  // that the gap closes against what is already on the account.
  return html`
    <div class="${left ? 'warn' : 'note'}">
      ${L('مجموع المدين', 'Debits')} ${M(debits)} · ${L('مجموع الدائن', 'Credits')} ${M(credits)}
      ${(left !== 0 || debits !== credits) && html` · ${account} ${M(left)}`}
    </div>
  `;
}

/**
 * Posting creates another entry and leaves the first as it is, so the user is told its number
 * beforehand.
 */
function earlierWarning(): Html | false {
  const earlier = openingEntry();
  if (!earlier) return false;
  const advice = L(
    'هذا الملف يُضاف إليها ولا يحل محلها. لاستبدالها اعكس القيد أولاً',
    'This file is added to them, it does not replace them. To replace them, reverse that entry first',
  );
  return html`
    <div class="warn">
      ${L('استُوردت أرصدة افتتاحية من قبل بالقيد', 'Opening balances were imported before, with entry')}
      ${' '}<span class="num">${earlier.no}</span>. ${advice}
    </div>
  `;
}

interface FoundAccount {
  account: Readonly<Account>;
  /** Tells which account it is, when code and name of the file don't say the same. */
  warn?: string;
}

/** Names differ in their additions: "Customers" and "Customers (receivables)". */
const isSameName = (own: string, name: string): boolean => !!own && (own.includes(name) || name.includes(own));

/** Finds accounts by code and name. Another program may use the same code for something else. */
function accountFinder(): (row: FileRow) => FoundAccount | undefined {
  // Header accounts are included, so that a row with such a code gets its own refusal and isn't
  // reported as not found.
  const codes = new Map(S.accounts.map((account) => [account.code, account]));
  // Several accounts may share a name, so each name keeps a list. An account whose two names
  // normalise alike is listed once and doesn't look ambiguous.
  const names = new Map<string, Readonly<Account>[]>();
  for (const account of S.accounts.filter(({ postable }) => postable))
    for (const name of new Set([bNorm(account.ar), bNorm(account.en)])) names.set(name, [...(names.get(name) ?? []), account]);
  return (row) => {
    const text = row.code('code');
    // Code and name often share a column: "1101 - Cash".
    const [, first = text, rest = ''] = codes.has(text) ? [] : (/^([\w.]+)[\s·–-]+(.*)$/.exec(text) ?? []);
    // The name column goes before the words behind the code: for “1101 - Cash” without a name,
    // “Cash” is used.
    const name = bNorm(row.text('ar') || rest);
    const byCode = codes.get(first);
    // Without a name the code is enough. With one, the name in either language must contain it or
    // be contained in it.
    if (byCode && (!name || [byCode.ar, byCode.en].some((own) => isSameName(bNorm(own), name)))) return { account: byCode };
    const [byName, another] = names.get(name) ?? [];
    // A name that belongs to one account beats the code; one shared by several decides nothing,
    // and the account with the code is taken. Either way the user is warned.
    const account = another ? byCode : (byName ?? byCode);
    return account && { account, warn: `${L('الحساب هنا: ', 'Account here: ')}${account.code} ${nm(account)}` };
  };
}

/** The balance of a row, credits as negative. A single column may name the side of its amounts. */
function balanceOf(row: FileRow): number {
  const [debit, credit] = [row.amount('debit') ?? 0, row.amount('credit') ?? 0];
  // Separate debit and credit columns go before a single balance; the balance is read only when
  // both are zero or blank.
  if (debit || credit) return r2(debit - credit);
  const [amount, text] = [row.amount('balance') ?? 0, row.text('balance')];
  // The named side sets the sign, whatever sign the amount has: 500 and -500 marked “Cr” both give
  // -500.
  if (/\bcr\b|دائن/i.test(text)) return -Math.abs(amount);
  return /\bdr\b|مدين/i.test(text) ? Math.abs(amount) : amount;
}

/** The codes of rows that only sum up others: 11 with the total of 1101 and 1102. */
function subtotals(rows: readonly FileRow[]): Set<string> {
  const amounts = new Map<string, number>();
  // Rows that repeat a code are added up.
  for (const row of rows) amounts.set(row.text('code'), (amounts.get(row.text('code')) ?? 0) + balanceOf(row));
  // Sorted as text, a code stands directly before those that begin with it, so the next one tells
  // whether it has any below.
  const codes = [...amounts.keys()].filter(Boolean).sort();
  const isLeaf = (at: number): boolean => !codes[at + 1]?.startsWith(codes[at] ?? '');
  const found = new Set<string>();
  // Only the lowest codes are added, or levels in between would count twice. With 1101 at 100 and
  // 1102 at 200, code 11 is a subtotal at 300; at 350 it isn't, and its row is treated as an
  // account.
  codes.forEach((code, at) => {
    let total = 0;
    for (let below = at + 1; codes[below]?.startsWith(code); below++)
      if (isLeaf(below)) total += amounts.get(codes[below] ?? '') ?? 0;
    if (!isLeaf(at) && r2(total) === r2(amounts.get(code) ?? 0)) found.add(code);
  });
  return found;
}

export const balancesImport = importTemplate<OpeningBalance>({
  ar: 'الأرصدة الافتتاحية',
  en: 'Opening balances',
  ic: 'book',
  d: [
    'قيد افتتاحي واحد بالأرصدة كما في تاريخ البدء، من النموذج أو من ميزان المراجعة. الفرق يذهب لحساب الأرصدة الافتتاحية.',
    'One opening entry as of the start date, from the template or a trial balance. Any difference goes to opening balance equity.',
  ],
  right: 'gl.create',
  date: ['تاريخ القيد الافتتاحي', 'Opening entry date'],
  nouns: ['حساب', 'account', 'ميزان', 'trial'],
  oneOf: ['debit', 'credit', 'balance'],
  cols: [
    { key: 'code', ar: 'رمز الحساب', en: 'Account code', required: true, titles: ['الحساب', 'account'] },
    { key: 'ar', ar: 'اسم الحساب', en: 'Account name' },
    { key: 'debit', ar: 'مدين', en: 'Debit', n: 'amount', closing: true },
    { key: 'credit', ar: 'دائن', en: 'Credit', n: 'amount', closing: true },
    { key: 'balance', ar: 'الرصيد', en: 'Balance', n: 'amount', closing: true, insteadOf: ['debit', 'credit'], extra: true },
  ],
  elsewhere: [
    [/مدين|دائن|رصيد|حرك|debit|credit|\b[dc]r\b|balance|movement/, 'يشمله الرصيد الختامي', 'included in the closing balance'],
  ],
  ex: [
    ['1102', 'البنك - الحساب الجاري', '250000', ''],
    ['1201', 'معدات وأجهزة', '80000', ''],
    ['3101', 'رأس المال', '', '330000'],
  ],
  check(rows) {
    const find = accountFinder();
    const sums = subtotals(rows);
    // In a single column, credits are negative, or all accounts have the sign of their usual side: what adds up to nothing.
    const isCredit = (row: FileRow): boolean => !['asset', 'expense'].includes(find(row)?.account.type ?? 'asset');
    const usual = (row: FileRow): number => (isCredit(row) ? -1 : 1) * balanceOf(row);
    // Subtotals would count their accounts a second time and distort the comparison.
    const single = rows.filter((row) => row.has('balance') && !sums.has(row.text('code')));
    // Assets of 300, debts of 100 and capital of 200, all positive, add up to 600 as written and
    // to 0 with usual signs, so credits are turned negative. On a tie, also without such rows, the
    // signs stay as written.
    const amountOf = Math.abs(sum(single, usual)) < Math.abs(sum(single, balanceOf)) ? usual : balanceOf;
    const details = new Map(Object.entries(DETAILS).map(([key, detail]) => [key, detail?.total() ?? 0]));
    return (row) => {
      const amount = amountOf(row);
      const nothing = { acc: '', dr: 0, cr: 0 };
      // Comes before the test for zero: 500 on both sides nets to nothing and would be skipped
      // instead of refused.
      if (row.amount('debit') && row.amount('credit')) fail('مدين ودائن معاً', 'Both debit and credit');
      if (!amount) return { ...nothing, skip: L('صفر', 'Zero') };
      // Subtotals are skipped before the lookup, so they need no account here and a header with a
      // matching total isn't refused.
      if (sums.has(row.text('code'))) return { ...nothing, skip: L('مجموع حساباته', 'The total of its accounts') };
      const code = row.text('code');
      const { account, warn } =
        find(row) ??
        fail(
          `الحساب غير موجود: ${code}. أضفه من «دليل الحسابات»، فهو يقرأ هذا الملف أيضاً`,
          `Account not found: ${code}. Add it with “Chart of accounts”, which reads this file as well`,
        );
      if (!account.postable) fail('الحساب رئيسي لا يقبل قيوداً', 'A header account takes no entries');
      const found = { acc: account.code, dr: Math.max(0, amount), cr: Math.max(0, -amount) };
      const detail = DETAILS[account.role ?? ''];
      const came = details.get(account.role ?? '') ?? 0;
      if (detail && came) {
        const by = L(...detail.by);
        const counted = L(`سيُحسب مرتين: جاء رصيده مع «${by}»`, `Would count twice: its balance came with “${by}”`);
        // The row is skipped in both cases; a different amount is shown so that the user can
        // compare.
        return { ...found, skip: r2(Math.abs(amount)) === r2(came) ? counted : `${counted} (${fmt(came)})` };
      }
      // The details haven't come yet, so the balance is taken, with advice on the better way.
      const advice = detail && L(...detail.better);
      return { ...found, ...((warn || advice) && { warn: [warn, advice].filter(Boolean).join(' · ') }) };
    };
  },
  totals: (rows) => html`
    ${balanceLine(rows)}
    ${earlierWarning()}
  `,
  *post(rows, choices) {
    // Rounds first, so that the difference is taken from the very figures that are booked.
    const lines = rows.map(({ acc, dr, cr }) => ({ acc, dr: r2(dr), cr: r2(cr) }));
    const difference = openingDifference(lines);
    // Debits of 330 and credits of 300 give a difference of 30, booked as a credit.
    if (Math.abs(difference) > halfUnit())
      lines.push({ acc: role('opening'), dr: Math.max(0, -difference), cr: Math.max(0, difference) });
    // Counted with the balancing line, so a single account with a balance is enough.
    if (lines.length < 2) fail('لا توجد أرصدة', 'No balances');
    const { date } = choices;
    checkDate(date);
    const memo = L('القيد الافتتاحي (مستورد)', 'Opening entry (imported)');
    const entry = saveJournalDraft({ date, memo, ref: OPENING, lines: normLines(lines) });
    // Marked before the gate, so an entry that waits for approval carries the mark as well.
    keep(entry).opening = true;
    yield;
    const done = gate('entries', entry, memo, () => postDraft(entry.id));
    // An entry that waits reports the number of its request, a posted one its own.
    choices.result =
      'pendingRequest' in done
        ? L(`بانتظار الاعتماد برقم ${done.pendingRequest.no}`, `awaiting approval as ${done.pendingRequest.no}`)
        : entry.no;
  },
});
