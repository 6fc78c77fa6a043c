import { type Html, html } from '../../../kernel/html.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L } from '../../../kernel/texts.ts';
import { balMap } from '../../../ledger/balances/balances.ts';
import { acc, accLabel, children, entry, role } from '../../../ledger/lookups.ts';
import { r2, sum } from '../../../ledger/money.ts';
import { accumulatedHeader, openAssetAccount } from '../../../ledger/posting/asset-accounts.ts';
import { checkDate } from '../../../ledger/posting/posting.ts';
import type { AccountType, AssetCategory } from '../../../ledger/records.ts';
import { M, wholeCodes } from '../../../shell/cells.ts';
import { tbl } from '../../../shell/tables/tables.ts';
import { isTrialBalance, OPENING } from '../../../tenancy/approvals/needed-approval.rules.ts';
import { pfDate } from '../../forms/form.ts';
import { accountChoice, takeAccount } from '../accounts/account-choices.ts';
import { BALANCE_COLUMNS, balanceOf, TYPE_COLUMN } from '../accounts/account-rows.ts';
import { plainName } from '../accounts/account-words.ts';
import { type FileAccount, fileChart } from '../accounts/file-accounts.ts';
import { assetHeaders } from '../accounts/recognised-accounts.ts';
import type { FileRow } from '../file/import-rows.ts';
import { type ImportedRow, importTemplate, type PendingImport } from './import-kind.ts';
import { awaitsApproval, broughtFor, postOpening, refuseWaiting, sidesOf } from './opening-details.ts';

interface OpeningBalance extends ImportedRow {
  /** The account of the row, or where a new one will be opened. */
  acc: string;
  dr: number;
  cr: number;
  found: FileAccount;
  /** What has been brought of the account before; on its first row. */
  came: number;
  /** The whole balance has been brought: only the answer is kept. */
  isBrought?: boolean;
}

/** Rows of one account count together. New ones are told apart by their row. */
const keyOf = (choice: string, i = 0): string => (acc(choice) ? choice : `${choice.replace(/[+$]/g, '')} ${i}`);

const balanceIn = ({ dr, cr }: OpeningBalance): number => r2(dr - cr);

/** What will be posted for the rows, credits as negative. */
const missing = (rows: readonly OpeningBalance[]): number => sum(rows, (row) => (row.isBrought ? 0 : balanceIn(row) - row.came));

/** What will stay on the opening balance account: nothing, when all balances have come, with their details or here. */
function remainder(rows: readonly OpeningBalance[]): number {
  const { dr, cr } = balMap().get(role('opening')) ?? { dr: 0, cr: 0 };
  return r2(cr - dr + missing(rows));
}

/** The sums of the file, to compare with the earlier program, and what its import leaves over. */
function balanceLine(rows: readonly OpeningBalance[], left: number): Html {
  const [debits, credits] = [sum(rows, (row) => row.dr), sum(rows, (row) => row.cr)];
  const account = L('يبقى على حساب الأرصدة الافتتاحية:', 'Left on opening balance equity:');
  return html`
    <div class="${left ? 'warn' : 'note'}">
      ${L('مجموع المدين', 'Debits')} ${M(debits)} · ${L('مجموع الدائن', 'Credits')} ${M(credits)} · ${account} ${M(left)}
    </div>
  `;
}

/** An account whose balance has come before, beside that of the file. */
interface Comparison {
  code: string;
  file: number;
  came: number;
}

/** Why the balance of an account and its details may differ, by the role of the account. */
const PARTY_REASON = [
  'فواتير ناقصة من القائمة، أو القائمة بتاريخ آخر، أو الدفعات المقدمة في حساب مستقل',
  'Invoices are missing from the list, it has another date, or advances have an account of their own',
] as const;
const REASONS: Partial<Record<string, readonly [ar: string, en: string]>> = {
  ar: PARTY_REASON,
  ap: PARTY_REASON,
  inventory: [
    'أصناف ناقصة من القائمة، أو تكلفتها مقربة فيها، أو بضاعة في الطريق، أو في الملف بضاعة أول المدة',
    'Goods are missing from the list, their costs are rounded in it, goods are on their way, or the file has the year’s opening stock',
  ],
};

/**
 * The account of fixed assets that holds a balance until their register has come. Depreciation goes where the category of its
 * assets has it; below a header, an account is opened.
 */
function unregistered(header: string, name: string, rows: readonly OpeningBalance[]): string {
  const isOf = ({ assetAcc }: AssetCategory): boolean =>
    rows.some(({ acc, found }) => acc === assetAcc && found.name && plainName(name).includes(plainName(found.name)));
  const account = (header === accumulatedHeader() && S.assetCats.find(isOf)?.accAcc) || header;
  if (acc(account)?.postable) return account;
  const found = children(account).find(({ postable, active, ar }) => postable && active && ar === name);
  return found?.code ?? openAssetAccount(account, account, { ar: name, en: name, postable: true });
}

function reasonFor({ code, file, came }: Comparison, isAsset: boolean): string {
  if (r2(file - came) === 0) return '✓';
  if (!file)
    return L(
      'لا يقابله صف في الملف: اختره أمام صفه في الجدول أدناه',
      'No row of the file is this account: choose it beside its row in the table below',
    );
  if (isAsset && Math.abs(came) > Math.abs(file))
    return L(
      'في السجل هنا أصول لها صف آخر في الملف: اختر هذا الحساب أمامه في الجدول أدناه',
      'The register has assets here that have another row in the file: choose this account beside it in the table below',
    );
  if (isAsset)
    return L('أصول لم تُسجل بعد: أضفها رصيداً افتتاحياً لتُهلك', 'Assets that are not registered yet: add them as opening balances');
  return L(...(REASONS[acc(code)?.role ?? ''] ?? ['يُرحّل الفرق وحده', 'Only the difference is posted']));
}

/** Balances that came for a wrong day aren't moved by importing them again: only differences are posted. */
function earlierDay(date: string): Html | false {
  const earlier = S.entries.findLast((entry) => isTrialBalance(entry) && !entry.along);
  if (!date || !earlier || earlier.date === date) return false;
  const [day, { no }] = [pfDate(earlier.date), earlier];
  return html`
    <p class="warn">
      ${wholeCodes(
        L(
          `الأرصدة السابقة مسجلة في ${day} بالقيد ${no}. إن كان هذا اليوم خطأ، فاعكس القيد بتاريخه نفسه ثم استورد هذا الملف.`,
          `The earlier balances were posted on ${day} as ${no}. If that day is wrong, reverse the entry on its own date and then import this file.`,
        ),
      )}
    </p>
  `;
}

/** What has come with details or an earlier file, beside the balances of this file. */
function comparison(rows: readonly OpeningBalance[], { date }: PendingImport): Html {
  // Headings and totals are no balances.
  const balances = rows.filter(({ found }) => found);
  const left = remainder(balances.filter(({ skip }) => !skip));
  const file = new Map<string, number>();
  const names = new Map<string, string>();
  for (const row of balances) {
    const key = keyOf(row.acc, row.i);
    file.set(key, r2((file.get(key) ?? 0) + balanceIn(row)));
    names.set(key, acc(row.acc) ? accLabel(row.acc) : row.found.name);
  }
  const { inFile, others } = broughtFor(file, date);
  // A file may hold only some of the accounts: the others matter when something is left over.
  const compared = [...inFile, ...(left ? others : [])].map(
    ([code, came]): Comparison => ({ code, file: file.get(code) ?? 0, came }),
  );
  if (!compared.length) return balanceLine(balances, left);
  const groups = assetHeaders();
  const difference = (row: Comparison): number => r2(row.file - row.came);
  return html`
    <h3>${L('أرصدة جاءت من قبل، بتفاصيلها أو من ملف سابق', 'Balances that came before, with their details or an earlier file')}</h3>
    ${earlierDay(date)}
    ${tbl<Comparison>(
      [
        { h: L('الحساب', 'Account'), f: ({ code }) => names.get(code) ?? accLabel(code) },
        { h: L('في هذا الملف', 'In this file'), n: true, f: (row) => M(row.file) },
        { h: L('جاء من قبل', 'Came before'), n: true, f: ({ came }) => M(came) },
        { h: L('الفرق', 'Difference'), n: true, f: (row) => M(difference(row)) },
        { h: '', f: (row) => reasonFor(row, groups.has(row.code)) },
      ],
      compared.sort((a, b) => Math.abs(difference(b)) - Math.abs(difference(a))),
      { rowCls: (row) => (difference(row) ? 'bad' : '') },
    )}
    ${balanceLine(balances, left)}
  `;
}

/** What is better brought with its details, by the role of the account. */
const INVOICES = [
  'تفاصيله من «الفواتير المفتوحة»، قبل هذا الملف أو بعده',
  'Its details come from “Open invoices”, before this file or after it',
] as const;
const BETTER: Partial<Record<string, readonly [ar: string, en: string]>> = {
  ar: INVOICES,
  ap: INVOICES,
  inventory: [
    'تفاصيله من «الأصناف والمخزون الافتتاحي»، قبل هذا الملف أو بعده',
    'Its details come from “Items & opening stock”, before this file or after it',
  ],
};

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
    {
      key: 'code',
      ar: 'رمز الحساب',
      en: 'Account code',
      is: 'code',
      required: true,
      fallback: 'ar',
      titles: ['الحساب', 'account'],
    },
    { key: 'ar', ar: 'اسم الحساب', en: 'Account name', is: 'name' },
    // Tells where an account that the chart lacks belongs, when the file has no codes.
    { ...TYPE_COLUMN, aside: true, extra: true },
    ...BALANCE_COLUMNS,
  ],
  elsewhere: [
    [/مدين|دائن|رصيد|حرك|debit|credit|\b[dc]r\b|balance|movement/, 'يشمله الرصيد الختامي', 'included in the closing balance'],
  ],
  ex: [
    ['1102', 'البنك - الحساب الجاري', '250000', ''],
    ['1201', 'معدات وأجهزة', '80000', ''],
    ['3101', 'رأس المال', '', '330000'],
  ],
  chosen: ['الحساب هنا', 'Account here'],
  check(rows, { choices, confirmed, date }) {
    const chart = fileChart(rows, { choices, confirmed });
    const found = new Map(rows.map((row) => [row, chart.find(row)]));
    const isSum = (row: FileRow): boolean => !!found.get(row)?.isHeader;
    const accountOf = (row: FileRow): string => found.get(row)?.choice ?? '';
    const typeOf = (row: FileRow): AccountType | undefined =>
      acc((accountOf(row) || found.get(row)?.proposal || '').replace(/[+$]/g, ''))?.type;
    // In a single column, credits are negative, or all accounts have the sign of their usual side: what adds up to nothing.
    const usual = (row: FileRow): number => (['asset', 'expense'].includes(typeOf(row) ?? 'asset') ? 1 : -1) * balanceOf(row);
    const hasBoth = (row: FileRow): boolean => !!row.amount('debit') && !!row.amount('credit');
    const own = rows.filter((row) => !isSum(row) && !hasBoth(row));
    const single = own.filter((row) => row.has('balance'));
    const amountOf = Math.abs(sum(single, usual)) < Math.abs(sum(single, balanceOf)) ? usual : balanceOf;
    const file = new Map<string, number>();
    const firsts = new Map<string, FileRow>();
    for (const row of own) {
      const key = keyOf(accountOf(row), row.i);
      file.set(key, r2((file.get(key) ?? 0) + amountOf(row)));
      if (!firsts.has(key)) firsts.set(key, row);
    }
    const { inFile: brought } = broughtFor(file, date);
    const opening = role('opening');
    return (row) => {
      const account = found.get(row) as FileAccount;
      const { choice } = account;
      const amount = isSum(row) ? 0 : amountOf(row);
      const key = keyOf(choice, row.i);
      const came = brought.get(key) ?? 0;
      const isBrought = came !== 0 && file.get(key) === came;
      const result = {
        acc: choice,
        found: account,
        ...sidesOf(amount),
        came: row === firsts.get(key) ? came : 0,
        choice: accountChoice(account, !choice && !isSum(row) && !isBrought),
      };
      if (isSum(row)) return { ...result, skip: L('مجموع حساباته', 'The total of its accounts') };
      if (hasBoth(row)) fail('مدين ودائن معاً', 'Both debit and credit');
      if (!amount && !came) return { ...result, choice: undefined, skip: L('صفر', 'Zero') };
      if (isBrought) {
        const text = L('جاء رصيده من قبل', 'Its balance came before');
        return { ...result, isBrought, ...(choices[row.i] ? { warn: text } : { skip: text }) };
      }
      if (!choice) return { ...result, skip: L('أي حساب هو هنا؟', 'Which account is it here?') };
      if (choice === opening) return { ...result, skip: L('يُحسب من بقية الأرصدة', 'Follows from the other balances') };
      const warn = [
        came !== 0 && L('يُرحّل الفرق وحده', 'Only the difference is posted'),
        !came && L(...(BETTER[acc(choice)?.role ?? ''] ?? ['', ''])),
      ].filter(Boolean);
      return { ...result, ...(warn.length > 0 && { warn: warn.join(' · ') }) };
    };
  },
  compared: comparison,
  *post(rows, choices) {
    if (awaitsApproval()) refuseWaiting();
    const groups = assetHeaders();
    const amounts = new Map<string, number>();
    for (const { found, dr, cr, came, isBrought } of rows) {
      yield;
      const account = takeAccount(found);
      if (isBrought) continue;
      const code = groups.has(account) ? unregistered(account, found.name, rows) : account;
      amounts.set(code, r2((amounts.get(code) ?? 0) + dr - cr - came));
    }
    if (!amounts.size) return;
    amounts.set(role('opening'), -missing(rows));
    const { date } = choices;
    checkDate(date);
    const done = postOpening({
      date,
      memo: L('القيد الافتتاحي (مستورد)', 'Opening entry (imported)'),
      ref: OPENING,
      lines: [...amounts].map(([acc, amount]) => ({ acc, ...sidesOf(amount) })),
    });
    choices.result =
      'pendingRequest' in done
        ? L(`بانتظار الاعتماد برقم ${done.pendingRequest.no}`, `awaiting approval as ${done.pendingRequest.no}`)
        : (entry(done.id)?.no ?? '');
  },
});
