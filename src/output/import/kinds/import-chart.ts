import { append } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, nm } from '../../../kernel/texts.ts';
import { TYPES } from '../../../ledger/chart.ts';
import { accLabel } from '../../../ledger/lookups.ts';
import type { Account, AccountType } from '../../../ledger/records.ts';
import { accountChoice, takeAccount } from '../accounts/account-choices.ts';
import { BALANCE_COLUMNS, TYPE_COLUMN, typeIn } from '../accounts/account-rows.ts';
import { type FileAccount, fileChart } from '../accounts/file-accounts.ts';
import { type FileRow, once } from '../file/import-rows.ts';
import { type ImportedRow, importTemplate } from './import-kind.ts';

/** Accounts that only sum up others. */
const isHeader = (row: FileRow): boolean => row.no('postable') || /رئيسي|تجميعي|header|group|summary/i.test(row.text('postable'));

interface NewAccount extends ImportedRow, Pick<Account, 'code' | 'type' | 'ar' | 'en' | 'postable'> {
  cash: boolean;
  parent: string;
  /** For a row of another program's chart: what it is here. */
  found?: FileAccount;
}

type Chart = ReadonlyMap<string, Account>;
type Rows = ReadonlyMap<string, FileRow>;

/** The type inherited from the parent account, in the chart or in the file. */
function typeAbove(parent: string, chart: Chart, parents: ReadonlyMap<string, string>, rows: Rows): AccountType | undefined {
  const met = new Set<string>();
  let at = parent;
  while (!chart.has(at) && parents.get(at) && !met.has(at)) {
    met.add(at);
    at = parents.get(at) ?? '';
  }
  const row = rows.get(at);
  return chart.get(at)?.type ?? (row && !met.has(at) ? typeIn(row) : undefined);
}

/**
 * Lists without parents, such as trial balances, number accounts by their headers: 1105 lies below 11. Finds the nearest
 * header, in the chart or in the file, as long as it has the type that the row names.
 */
function headerByCode(code: string, type: AccountType | undefined, chart: Chart, rows: Rows): string {
  for (let length = code.length - 1; length > 0; length--) {
    const above = code.slice(0, length);
    const [account, row] = [chart.get(above), rows.get(above)];
    const aboveType = account?.type ?? (row && typeIn(row));
    if ((account ? !account.postable : row) && (!type || !aboveType || type === aboveType)) return above;
  }
  return '';
}

/** Checks a file whose codes are those of the chart here, such as the template. */
function checkOwn(rows: readonly FileRow[]): (row: FileRow) => NewAccount {
  const known = new Map(S.accounts.map((account) => [account.code, account]));
  const inFile = new Map(rows.map((row) => [row.text('code'), row]));
  const parentOf = (row: FileRow): string =>
    row.has('parent') ? row.text('parent') : headerByCode(row.text('code'), typeIn(row), known, inFile);
  const parents = new Map(rows.map((row) => [row.text('code'), parentOf(row)]));
  const headers = new Set(parents.values());
  const seen = new Set<string>();
  return (row) => {
    const [code, ar] = [row.code('code'), row.text('ar')];
    if (!/^[\dA-Za-z.-]{1,12}$/.test(code)) fail('رمز غير صالح', 'Invalid code');
    if (!ar) fail('الاسم مطلوب', 'Name is required');
    once(seen, code);
    const existing = known.get(code);
    if (existing) return { ...existing, parent: '', cash: false, skip: L('موجود', 'Exists') };
    const parent = parentOf(row);
    const inherited = parent ? typeAbove(parent, known, parents, inFile) : undefined;
    const own =
      typeIn(row) ??
      (row.has('type') ? undefined : inherited) ??
      fail('النوع: أصول/خصوم/حقوق ملكية/إيرادات/مصروفات', 'Type: asset/liability/equity/revenue/expense');
    if (parent && !known.has(parent) && !inFile.has(parent))
      fail(`الحساب الرئيسي غير موجود: ${parent}`, `Parent not found: ${parent}`);
    if (known.get(parent)?.postable) fail('الحساب الرئيسي يجب أن يكون تجميعياً', 'Parent must be a header account');
    const type = inherited ?? own;
    const cash = row.yes('cash');
    if (cash && type !== 'asset') fail('حساب النقدية يجب أن يكون من الأصول', 'A cash account must be an asset');
    return {
      code,
      parent,
      type,
      ar,
      en: row.text('en') || ar,
      postable: !headers.has(code) && !isHeader(row),
      cash,
      ...(type !== own && { warn: L('النوع من الحساب الرئيسي: ', 'Type taken from the parent: ') + nm(TYPES[type]) }),
    };
  };
}

/** A row of another program's chart. Its headers are not imported: new accounts are opened below those of the chart here. */
function otherRow(row: FileRow, found: FileAccount): NewAccount {
  const { choice, isHeader, isKnown, name } = found;
  const skip = isHeader
    ? L('حساب رئيسي لا يُستورد', 'A header, not imported')
    : !choice
      ? L('أي حساب هو هنا؟', 'Which account is it here?')
      : isKnown && `${L('موجود: ', 'Exists: ')}${accLabel(choice)}`;
  return {
    code: '',
    parent: '',
    type: 'asset',
    ar: name,
    en: row.text('en'),
    postable: true,
    cash: false,
    found,
    choice: accountChoice(found),
    ...(skip && { skip }),
  };
}

/** Adds accounts with the codes of the file. */
function* addAccounts(rows: readonly NewAccount[]): Generator<void, void> {
  const codes = new Set(S.accounts.map((account) => account.code));
  // Accounts may precede their parent in the file, so add them in several passes.
  for (let left = rows; left.length; ) {
    const waiting: NewAccount[] = [];
    for (const row of left) {
      yield;
      const { code, parent, type, ar, en, postable, cash } = row;
      if (parent && !codes.has(parent)) {
        waiting.push(row);
        continue;
      }
      append(S.accounts, {
        code,
        parent: parent || null,
        type,
        ar,
        en,
        postable,
        ...(cash && { cash }),
        active: true,
        role: null,
      });
      codes.add(code);
    }
    if (waiting.length === left.length)
      fail('تعذر ربط بعض الحسابات بالحساب الرئيسي', 'Some accounts could not be linked to their parent');
    left = waiting;
  }
}

export const chartImport = importTemplate<NewAccount>({
  ar: 'دليل الحسابات',
  en: 'Chart of accounts',
  ic: 'tree',
  d: ['يضيف الحسابات الجديدة إلى الدليل (الموجود لا يتغير).', 'Adds new accounts to the chart (existing ones are kept).'],
  right: 'gl.create',
  nouns: ['حساب', 'account', 'دليل', 'chart'],
  cols: [
    { key: 'code', ar: 'الرمز', en: 'Code', is: 'code', usual: true },
    { key: 'ar', ar: 'الاسم بالعربية', en: 'Name (Arabic)', is: 'name', required: true },
    { key: 'en', ar: 'الاسم بالإنجليزية', en: 'Name (English)' },
    {
      ...TYPE_COLUMN,
      words: [
        ['أصول', 'asset'],
        ['خصوم', 'liability'],
        ['حقوق ملكية', 'equity'],
        ['إيرادات', 'revenue'],
        ['مصروفات', 'expense'],
      ],
    },
    { key: 'parent', ar: 'الحساب الرئيسي', en: 'Parent account' },
    {
      key: 'postable',
      ar: 'يقبل القيود',
      en: 'Takes entries',
      words: [
        ['نعم', 'yes'],
        ['لا', 'no'],
      ],
    },
    // Bank accounts need this flag to be offered in receipts and payments.
    {
      key: 'cash',
      ar: 'صندوق أو بنك',
      en: 'Cash or bank',
      words: [
        ['نعم', 'yes'],
        ['لا', 'no'],
      ],
    },
    ...BALANCE_COLUMNS.map((column) => ({ ...column, aside: true, extra: true })),
  ],
  elsewhere: [
    [
      /مدين|دائن|رصيد|حرك|debit|credit|\b[dc]r\b|balance|movement/,
      'تُستورد من «الأرصدة الافتتاحية»، من الملف نفسه',
      'import it with “Opening balances”, from this same file',
    ],
  ],
  ex: [
    ['1111', 'البنك - حساب التحصيل', 'Bank - collection account', 'أصول', '11', 'نعم', 'نعم'],
    ['5221', 'صيانة المعرض', 'Showroom maintenance', 'مصروفات', '52', 'نعم', 'لا'],
  ],
  chosen: ['الحساب هنا', 'Account here'],
  check(rows, choices) {
    const chart = fileChart(rows, choices);
    return chart.isOwn ? checkOwn(rows) : (row) => otherRow(row, chart.find(row));
  },
  *post(rows) {
    for (const { found, en } of rows) {
      yield;
      if (found) takeAccount(found, en);
    }
    yield* addAccounts(rows.filter(({ found }) => !found));
  },
});
