/*
 * Turns the rows of an uploaded chart of accounts into new accounts in S.accounts. check builds
 * its lookups once from all rows and returns the function that judges a single row, so a row may
 * name a parent that stands further down in the file. That function settles the type and whether
 * the account accepts entries, and marks accounts that exist as skipped. post takes the settled
 * rows and only has to bring parents in before their children.
 */
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { TYPES } from '../../ledger/chart.ts';
import type { Account, AccountType } from '../../ledger/records.ts';
import { type ImportedRow, importTemplate } from './import-kind.ts';
import { type FileRow, once } from './import-rows.ts';
import { bNorm } from './written-values.rules.ts';

/**
 * Words are compared after bNorm, so they stand here without hamza and with ه for ة. The template
 * itself offers أصول and حقوق ملكية, which match as اصول and حقوق ملكيه.
 */
const TYPE_AR: Record<AccountType, readonly string[]> = {
  asset: ['اصول', 'اصل', 'asset', 'assets'],
  liability: ['خصوم', 'التزامات', 'التزام', 'liability', 'liabilities'],
  equity: ['حقوق ملكيه', 'حقوق الملكيه', 'equity'],
  revenue: ['ايرادات', 'ايراد', 'revenue', 'income'],
  expense: ['مصروفات', 'مصروف', 'مصاريف', 'expense', 'expenses'],
};

const typeIn = (row: FileRow): AccountType | undefined => {
  const word = bNorm(row.text('type'));
  return (Object.keys(TYPE_AR) as AccountType[]).find((type) => TYPE_AR[type].includes(word));
};

interface NewAccount extends ImportedRow, Pick<Account, 'code' | 'type' | 'ar' | 'en' | 'postable'> {
  cash: boolean;
  parent: string;
}

type Chart = ReadonlyMap<string, Account>;
type Rows = ReadonlyMap<string, FileRow>;

/** The type inherited from the parent account, in the chart or in the file. */
function typeAbove(parent: string, chart: Chart, rows: Rows, met: readonly string[] = []): AccountType | undefined {
  // The chart decides first, so a file can’t give another type to an account that is there.
  // Otherwise the search climbs through the file: for 115001 below 1150 below 11, it goes from
  // 1150 to 11 and takes the type of 11. A row without a parent gives its own type. If A and B
  // name each other, met ends the circle with undefined, and the caller keeps the row’s own type.
  const row = rows.get(parent);
  if (chart.has(parent) || !row || met.includes(parent)) return chart.get(parent)?.type;
  return row.text('parent') ? typeAbove(row.text('parent'), chart, rows, [...met, parent]) : typeIn(row);
}

export const chartImport = importTemplate<NewAccount>({
  ar: 'دليل الحسابات',
  en: 'Chart of accounts',
  ic: 'tree',
  d: ['يضيف الحسابات الجديدة إلى الدليل (الموجود لا يتغير).', 'Adds new accounts to the chart (existing ones are kept).'],
  right: 'gl.create',
  cols: [
    { key: 'code', ar: 'الرمز', en: 'code', required: true },
    { key: 'ar', ar: 'الاسم بالعربية', en: 'name_ar', required: true },
    { key: 'en', ar: 'الاسم بالإنجليزية', en: 'name_en' },
    { key: 'type', ar: 'النوع', en: 'type', required: true, words: ['أصول', 'خصوم', 'حقوق ملكية', 'إيرادات', 'مصروفات'] },
    { key: 'parent', ar: 'الحساب الرئيسي', en: 'parent' },
    { key: 'postable', ar: 'يقبل القيود', en: 'postable', words: ['نعم', 'لا'] },
    // Bank accounts need this flag to be offered in receipts and payments.
    { key: 'cash', ar: 'صندوق أو بنك', en: 'cash_or_bank', words: ['نعم', 'لا'] },
  ],
  ex: [
    ['1111', 'البنك - حساب التحصيل', 'Bank - collection account', 'أصول', '11', 'نعم', 'نعم'],
    ['5221', 'صيانة المعرض', 'Showroom maintenance', 'مصروفات', '52', 'نعم', 'لا'],
  ],
  check(rows) {
    const known = new Map(S.accounts.map((account) => [account.code, account]));
    const inFile = new Map(rows.map((row) => [row.text('code'), row]));
    // Codes that some row names as its parent. Such an account becomes a header, whatever its
    // postable cell says.
    const headers = new Set(rows.map((row) => row.text('parent')));
    const seen = new Set<string>();
    return (row) => {
      const [code, parent, ar] = [row.text('code'), row.text('parent'), row.text('ar')];
      if (!/^[\dA-Za-z.-]{1,12}$/.test(code)) fail('رمز غير صالح', 'Invalid code');
      if (!ar) fail('الاسم مطلوب', 'Name is required');
      const own =
        typeIn(row) ?? fail('النوع: أصول/خصوم/حقوق ملكية/إيرادات/مصروفات', 'Type: asset/liability/equity/revenue/expense');
      once(seen, code);
      if (parent && !known.has(parent) && !inFile.has(parent))
        fail(`الحساب الرئيسي غير موجود: ${parent}`, `Parent not found: ${parent}`);
      if (known.get(parent)?.postable) fail('الحساب الرئيسي يجب أن يكون تجميعياً', 'Parent must be a header account');
      const type = (parent && typeAbove(parent, known, inFile)) || own;
      const cash = row.yes('cash');
      if (cash && type !== 'asset') fail('حساب النقدية يجب أن يكون من الأصول', 'A cash account must be an asset');
      return {
        code,
        parent,
        type,
        ar,
        en: row.text('en') || ar,
        postable: !headers.has(code) && (!row.text('postable') || row.yes('postable')),
        cash,
        ...(known.has(code) && { skip: L('موجود', 'Exists') }),
        ...(type !== own && { warn: L('النوع من الحساب الرئيسي: ', 'Type taken from the parent: ') + nm(TYPES[type]) }),
      };
    };
  },
  post(rows) {
    const codes = new Set(S.accounts.map((account) => account.code));
    // Accounts may precede their parent in the file, so add them in several passes.
    for (let left = rows; left.length; ) {
      // The filter adds accounts while it runs, so codes grows within a pass. With 115001 (parent
      // 1150) before 1150 (parent 11), the first pass adds 1150 and the second one 115001.
      const waiting = left.filter(({ code, parent, type, ar, en, postable, cash }) => {
        if (parent && !codes.has(parent)) return true;
        keep(S.accounts).push({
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
        return false;
      });
      // A pass that adds nothing would repeat without end. This happens when two rows name each
      // other as parent, which the check of single rows lets through.
      if (waiting.length === left.length)
        fail('تعذر ربط بعض الحسابات بالحساب الرئيسي', 'Some accounts could not be linked to their parent');
      left = waiting;
    }
  },
});
