/*
 * Checks and posts the rows of an imported chart of accounts. fileChart first judges the file as a
 * whole: when its codes are those of the chart here, checkOwn turns the rows into accounts with
 * parent, type and level; otherwise otherRow ties them to accounts here. checkOwn needs the full
 * list before it can judge one row, since headers and inherited types come from other rows. The
 * post generator then hands rows with found to takeAccount and the others to saveAccount, lowest
 * level first.
 */
import { fail, L, nm } from '../../../kernel/texts.ts';
import { TYPES } from '../../../ledger/chart.ts';
import { acc, accLabel } from '../../../ledger/lookups.ts';
import { type AccountInput, saveAccount } from '../../../shell/accounts/accounts.ts';
import { accountChoice, takeAccount } from '../accounts/account-choices.ts';
import { BALANCE_COLUMNS, TYPE_COLUMN, typeIn } from '../accounts/account-rows.ts';
import { type FileAccount, fileChart } from '../accounts/file-accounts.ts';
import { type FileRow, once } from '../file/import-rows.ts';
import { type ImportedRow, importTemplate } from './import-kind.ts';

/** A row of another program's chart. Its headers are not imported: new accounts are opened below those of the chart here. */
interface OtherAccount extends ImportedRow {
  found: FileAccount;
  en: string;
  level: 0;
}

/** A row with its code in the chart here. */
interface OwnAccount extends ImportedRow, AccountInput {
  /**
   * Stays undefined so that post can tell these rows from those of another program by testing
   * found.
   */
  found?: undefined;
  /** How many accounts are above it, up to the first one that the chart has. */
  level: number;
}

/** Accounts that only sum up others. */
const isHeader = (row: FileRow): boolean =>
  /^(?:0|no?|false|لا|خطأ)$|رئيسي|تجميعي|header|group|summary/i.test(row.text('postable'));

/** Checks a file whose codes are those of the chart here, such as the template. */
function checkOwn(rows: readonly FileRow[]): (row: FileRow) => OwnAccount {
  const added = new Map(rows.flatMap((row) => (acc(row.text('code')) ? [] : [[row.text('code'), row] as const])));
  /** Lists without parents, such as trial balances, number accounts by their headers: 1105 lies below 11. */
  const headerOf = (code: string): string | undefined =>
    Array.from(code, (_, at) => code.slice(0, -1 - at)).find((above) => added.has(above) || acc(above)?.postable === false);
  // A parent given by the file wins over one derived from the code. headerOf tries the longest
  // prefix first: with 1 and 11 both in the file, 1105 goes below 11.
  const parents = new Map([...added].map(([code, row]) => [code, row.has('parent') ? row.text('parent') : headerOf(code)]));
  // A code that a new row has as its parent becomes a header, even when its own row says that it
  // takes entries.
  const headers = new Set(parents.values());
  const seen = new Set<string>();
  return (row) => {
    const [code, ar] = [row.code('code'), row.text('ar')];
    if (!/^[\dA-Za-z.-]{1,12}$/.test(code)) fail('رمز غير صالح', 'Invalid code');
    if (!ar) fail('الاسم مطلوب', 'Name is required');
    once(seen, code);
    const existing = acc(code);
    if (existing) return { ...existing, cash: false, level: 0, skip: L('موجود', 'Exists') };
    const above: string[] = [];
    // Climbs until a code has no entry in parents, which is the case for accounts of the chart.
    // With 11 in the chart and 1105 and 110501 in the file, 110501 gets [1105, 11] and level 2.
    // The includes test ends the climb when rows are each other's parents.
    for (let at = parents.get(code); at && !above.includes(at); at = parents.get(at)) above.push(at);
    const [parent = ''] = above;
    // Looks at the nearest parent alone: those further up are tested with their own rows.
    if (parent && !acc(parent) && !added.has(parent)) fail(`الحساب الرئيسي غير موجود: ${parent}`, `Parent not found: ${parent}`);
    if (acc(parent)?.postable) fail('الحساب الرئيسي يجب أن يكون تجميعياً', 'Parent must be a header account');
    // The type of the topmost account wins over the row's own, so that a branch keeps one type. An
    // expense row below the asset account 11 becomes an asset, with a warning. Without a parent,
    // top is the row itself.
    const [own, top] = [typeIn(row), above.at(-1) ?? code];
    const type =
      acc(top)?.type ??
      typeIn(added.get(top) ?? row) ??
      own ??
      fail('النوع: أصول/خصوم/حقوق ملكية/إيرادات/مصروفات', 'Type: asset/liability/equity/revenue/expense');
    const cash = /^(?:1|y(?:es)?|true|نعم|صح|✓)$/i.test(row.text('cash'));
    // Tests the type that was settled above, not the written one: a cash row marked as asset still
    // fails below a liability header.
    if (cash && type !== 'asset') fail('حساب النقدية يجب أن يكون من الأصول', 'A cash account must be an asset');
    return {
      code,
      parent,
      type,
      ar,
      en: row.text('en') || ar,
      postable: !headers.has(code) && !isHeader(row),
      cash,
      active: true,
      level: above.length,
      ...(row.text('type') &&
        type !== own && { warn: L('النوع من الحساب الرئيسي: ', 'Type taken from the parent: ') + nm(TYPES[type]) }),
    };
  };
}

function otherRow(row: FileRow, found: FileAccount): OtherAccount {
  const { choice, isHeader, isKnown } = found;
  // The order matters: a header is skipped even without a choice, and accLabel is reached only
  // once there is one. A row with a choice that isn't known yet gets no skip.
  const skip = isHeader
    ? L('حساب رئيسي لا يُستورد', 'A header, not imported')
    : !choice
      ? L('أي حساب هو هنا؟', 'Which account is it here?')
      : isKnown && `${L('موجود: ', 'Exists: ')}${accLabel(choice)}`;
  return { found, en: row.text('en'), level: 0, choice: accountChoice(found), ...(skip && { skip }) };
}

/**
 * These words must stay readable for checkOwn: its cash pattern takes نعم and yes, and isHeader
 * takes لا and no.
 */
const YES_NO = [
  ['نعم', 'yes'],
  ['لا', 'no'],
] as const;

export const chartImport = importTemplate<OwnAccount | OtherAccount>({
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
      words: YES_NO,
    },
    // Bank accounts need this flag to be offered in receipts and payments.
    {
      key: 'cash',
      ar: 'صندوق أو بنك',
      en: 'Cash or bank',
      words: YES_NO,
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
    // Accounts may precede their parent in the file.
    for (const row of rows.toSorted((a, b) => a.level - b.level)) {
      yield;
      // The parent is looked up again because it must have been saved by now. Two rows that name
      // each other as parent pass the check, both with level 2, and the first of them fails here.
      if (row.found) takeAccount(row.found, row.en);
      else if (row.parent && !acc(row.parent))
        fail('تعذر ربط بعض الحسابات بالحساب الرئيسي', 'Some accounts could not be linked to their parent');
      else saveAccount(row);
    }
  },
});
