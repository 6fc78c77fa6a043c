import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { role } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { checkDate, normLines, postDraft, saveJournalDraft } from '../../ledger/posting/posting.ts';
import { M } from '../../shell/cells.ts';
import { gate } from '../../tenancy/approvals.ts';
import { type ImportedRow, importTemplate } from './import-kind.ts';

interface OpeningBalance extends ImportedRow {
  acc: string;
  dr: number;
  cr: number;
}

/** Total debits less total credits. */
const openingDifference = (rows: readonly OpeningBalance[]): number =>
  r2(sum(rows, (row) => row.dr) - sum(rows, (row) => row.cr));

const OPENING = 'OPEN';

/** The number of an earlier opening entry that has not been reversed. */
const earlierOpening = (): string | undefined =>
  S.entries.find((entry) => entry.ref === OPENING && !entry.reversedBy && !entry.reversalOf)?.no;

type Words = readonly [ar: string, en: string];

const invoices = (came: () => boolean) => ({
  came,
  by: ['الفواتير المفتوحة', 'Open invoices'] as Words,
  better: [
    'أرصدة العملاء والموردين تُفضّل من «الفواتير المفتوحة»',
    'Prefer “Open invoices” for customer and supplier balances',
  ] as Words,
});

/** Balances that are better imported with their details, by the role of the account, and whether that has been done. */
const DETAILED: Partial<Record<string, ReturnType<typeof invoices>>> = {
  ar: invoices(() => S.sales.some((sale) => sale.opening)),
  ap: invoices(() => S.bills.some((bill) => bill.opening)),
  inventory: {
    came: () => S.moves.length > 0,
    by: ['الأصناف والمخزون الافتتاحي', 'Items & opening stock'],
    better: ['رصيد المخزون يُفضّل من «الأصناف والمخزون الافتتاحي»', 'Prefer “Items & opening stock” for the stock balance'],
  },
};

function advice(role: string | null | undefined): string | undefined {
  const detailed = DETAILED[role ?? ''];
  if (!detailed) return undefined;
  const [ar, en] = detailed.by;
  return detailed.came()
    ? L(`سيُحسب مرتين: جاء رصيده مع «${ar}»`, `Would count twice: its balance came with “${en}”`)
    : L(...detailed.better);
}

function balanceLine(rows: readonly OpeningBalance[]): Html {
  const [debits, credits] = [sum(rows, (row) => row.dr), sum(rows, (row) => row.cr)];
  const difference = openingDifference(rows);
  const account = L('الفرق يُرحّل لحساب الأرصدة الافتتاحية:', 'The difference goes to opening balance equity:');
  return html`
    <div class="${difference ? 'warn' : 'note'}">
      ${L('مجموع المدين', 'Debits')} ${M(debits)} · ${L('مجموع الدائن', 'Credits')} ${M(credits)}
      ${difference !== 0 && html` · ${account} ${M(difference)}`}
    </div>
  `;
}

function earlierWarning(): Html | false {
  const earlier = earlierOpening();
  if (!earlier) return false;
  const advice = L(
    'هذا الملف يُضاف إليها ولا يحل محلها. لاستبدالها اعكس القيد أولاً',
    'This file is added to them, it does not replace them. To replace them, reverse that entry first',
  );
  return html`
    <div class="warn">
      ${L('استُوردت أرصدة افتتاحية من قبل بالقيد', 'Opening balances were imported before, with entry')}
      ${' '}<span class="num">${earlier}</span>. ${advice}
    </div>
  `;
}

export const balancesImport = importTemplate<OpeningBalance>({
  ar: 'الأرصدة الافتتاحية',
  en: 'Opening balances',
  ic: 'book',
  d: [
    'قيد افتتاحي واحد بالأرصدة كما في تاريخ البدء. الفرق يذهب لحساب الأرصدة الافتتاحية.',
    'One opening entry as of the start date. Any difference goes to opening balance equity.',
  ],
  right: 'gl.create',
  date: ['تاريخ القيد الافتتاحي', 'Opening entry date'],
  cols: [
    { key: 'code', ar: 'رمز الحساب', en: 'account', required: true },
    { key: 'debit', ar: 'مدين', en: 'debit' },
    { key: 'credit', ar: 'دائن', en: 'credit' },
  ],
  ex: [
    ['1102', '250000', ''],
    ['1201', '80000', ''],
    ['3101', '', '330000'],
  ],
  check() {
    const accounts = new Map(S.accounts.map((account) => [account.code, account]));
    return (row) => {
      const account = accounts.get(row.text('code')) ?? fail('الحساب غير موجود', 'Account not found');
      if (!account.postable) fail('الحساب رئيسي لا يقبل قيوداً', 'A header account takes no entries');
      const [dr, cr] = [row.amount('debit') ?? 0, row.amount('credit') ?? 0];
      if (dr && cr) fail('مدين ودائن معاً', 'Both debit and credit');
      const warn = (dr || cr) && advice(account.role);
      return {
        acc: account.code,
        dr,
        cr,
        ...(!dr && !cr && { skip: L('صفر', 'Zero') }),
        ...(warn && { warn }),
      };
    };
  },
  totals: (rows) => html`
    ${balanceLine(rows)}
    ${earlierWarning()}
  `,
  post(rows, choices) {
    const lines = rows.map(({ acc, dr, cr }) => ({ acc, dr: r2(dr), cr: r2(cr) }));
    const difference = openingDifference(lines);
    if (Math.abs(difference) > halfUnit())
      lines.push({ acc: role('opening'), dr: Math.max(0, -difference), cr: Math.max(0, difference) });
    if (lines.length < 2) fail('لا توجد أرصدة', 'No balances');
    const { date } = choices;
    checkDate(date);
    const memo = L('القيد الافتتاحي (مستورد)', 'Opening entry (imported)');
    const entry = saveJournalDraft({ date, memo, ref: OPENING, lines: normLines(lines) });
    keep(entry).opening = true;
    const done = gate('entries', entry, memo, () => postDraft(entry.id));
    choices.result = 'pendingRequest' in done ? done.pendingRequest.no : entry.no;
  },
});
