import { type Html, html } from '../../../kernel/html.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L, ltr } from '../../../kernel/texts.ts';
import { audit } from '../../../ledger/audit.ts';
import { bal, signed } from '../../../ledger/balances/balances.ts';
import { addDays } from '../../../ledger/dates.ts';
import { acc, accLabel, role } from '../../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../../ledger/money.ts';
import { accumulatedHeader, openAssetAccount } from '../../../ledger/posting/asset-accounts.ts';
import { isTrialBalance, OPENING } from '../../../ledger/posting/imported-balances.ts';
import { checkDate, postDraft } from '../../../ledger/posting/posting.ts';
import type { Account } from '../../../ledger/records.ts';
import { tax } from '../../../ledger/taxes.ts';
import { monthsOf, vatPeriodOn } from '../../../ledger/vat/vat-periods.ts';
import { M } from '../../../shell/cells.ts';
import { tbl } from '../../../shell/tables/tables.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { pfDate } from '../../forms/form.ts';
import { accountChoice, takeAccount } from '../accounts/account-choices.ts';
import { BALANCE_COLUMNS, balanceOf, TYPE_COLUMN } from '../accounts/account-rows.ts';
import { plainName } from '../accounts/account-words.ts';
import { type FileAccount, fileChart } from '../accounts/file-accounts.ts';
import type { FileRow } from '../file/import-rows.ts';
import { invoicesImport } from './import-invoices.ts';
import { itemsImport } from './import-items.ts';
import {
  alikeSheets,
  type ImportedRow,
  type ImportTemplate,
  importTemplate,
  type PendingImport,
  warning,
} from './import-kind.ts';
import {
  add,
  type Brought,
  broughtFor,
  cameBefore,
  cameBeforeTyped,
  checkAwaited,
  openingDraft,
  sidesOf,
  trialBalance,
} from './opening-details.ts';

interface OpeningBalance extends ImportedRow {
  /** The account, or the header and row of a new one, as "12 7". */
  acc: string;
  dr: number;
  cr: number;
  found: FileAccount;
  /** What will be posted: the balance without what has been brought before. Credits are negative. */
  left: number;
  /** Whether the file has no capital: in the list of an owner, it is what is left over. */
  lacksCapital: boolean;
}

const OF_PARTIES = [
  invoicesImport,
  'فواتير ناقصة من القائمة، أو القائمة بتاريخ آخر، أو الدفعات المقدمة في حساب مستقل',
  'Invoices are missing from the list, it has another date, or advances have an account of their own',
] as const;
/** By the role of an account: what brings its balance with its details, and why the two may differ. */
const DETAILS: Record<string, readonly [from: ImportTemplate, ar: string, en: string]> = {
  ar: OF_PARTIES,
  ap: OF_PARTIES,
  inventory: [
    itemsImport,
    'أصناف ناقصة من القائمة، أو تكلفتها مقربة فيها، أو بضاعة في الطريق، أو في الملف بضاعة أول المدة',
    'Goods are missing from the list, their costs are rounded in it, goods are on their way, or the file has the year’s opening stock',
  ],
};

const ONLY_DIFFERENCE = ['يُرحّل الفرق وحده', 'Only the difference is posted'] as const;

/** The account below a header for what its register and a trial balance differ by. It is called like the header. */
function differenceAccount(header: string): string {
  const { ar, en } = acc(header) as Account;
  const own = S.accounts.find(({ parent, postable, active, ar: name }) => parent === header && postable && active && name === ar);
  if (own) return own.code;
  const code = openAssetAccount(header, '1', { ar, en, postable: true });
  audit('create', 'account', code);
  return code;
}

/**
 * The account that a balance is posted to. Fixed assets have headers for the accounts of their register: what it doesn't know
 * yet gets an account below them, and depreciation goes where the category of its assets has it.
 */
function postingAccount(header: string, { found, dr, cr, left }: OpeningBalance, rows: readonly OpeningBalance[]): string {
  const name = plainName(found.name);
  const category = S.assetCats.find(({ assetAcc }) =>
    rows.some((row) => row.acc === assetAcc && name.includes(plainName(row.found.name))),
  );
  const account = (header === accumulatedHeader() && category?.accAcc) || header;
  if (acc(account)?.postable) return account;
  const isWhole = left === r2(dr - cr);
  return isWhole ? takeAccount({ ...found, choice: `+${account}` }) : differenceAccount(account);
}

function reasonFor({ code, file, came, difference, later }: Brought): string {
  if (later) {
    const amount = fmt(Math.abs(later));
    return L(
      `${amount} منه جاء بعد ميزان مراجعة سابق، ويبقى. إن كان محسوباً مرتين فانقله بقيد`,
      `${amount} of it came after an earlier trial balance, and stays. If that counts twice, move it with an entry`,
    );
  }
  if (!difference) return '✓';
  if (!file)
    return L(
      'لم يُربط به أي صف: اختره أمام الصف المناسب',
      'No row of the file is this account: choose it beside its row in the table below',
    );
  // Fixed assets have headers for the accounts of their register.
  const { role, postable = true } = acc(code) ?? {};
  if (!postable && Math.abs(came) > Math.abs(file))
    return L(
      'في السجل هنا أصول لها صف آخر في الملف: اختر هذا الحساب أمامه في الجدول أدناه',
      'The register has assets here that have another row in the file: choose this account beside it in the table below',
    );
  if (!postable)
    return L('أصول لم تُسجل بعد: أضفها رصيداً افتتاحياً لتُهلك', 'Assets that are not registered yet: add them as opening balances');
  const [, ar, en] = DETAILS[role ?? ''] ?? [undefined, ...ONLY_DIFFERENCE];
  return L(ar, en);
}

/** Balances that came for a wrong day aren't moved by importing them again: only differences are posted. */
function earlierDay(date: string): Html | false {
  const earlier = trialBalance();
  if (!date || !earlier || earlier.date === date) return false;
  const [day, { no }] = [pfDate(earlier.date), earlier];
  return warning(
    `الأرصدة السابقة مسجلة في ${day} بالقيد ${ltr(no)}. إن كان هذا اليوم خطأ، فاعكس القيد بتاريخه نفسه ثم استورد هذه الأرصدة.`,
    `The earlier balances were posted on ${day} as ${no}. If that day is wrong, reverse the entry on its own date and then import these balances.`,
  );
}

/** On the first day of a VAT period, the tax of the period before would be in the return of the new one. */
function laterReturn(rows: readonly OpeningBalance[], date: string): Html | false {
  const accounts = [role('vat_in'), role('vat_out')];
  if (!date || !tax('S').rate || !rows.some(({ acc, left }) => left && accounts.includes(acc))) return false;
  const period = vatPeriodOn(date);
  if (period.from !== date) return false;
  const [months, before] = [monthsOf(period), pfDate(addDays(date, -1))];
  return warning(
    `بهذا التاريخ تدخل ضريبة هذه الأرصدة في إقرار ${months}. أدخل اليوم السابق: ${before}.`,
    `With this date, the VAT of these balances is in the return for ${months}. Enter the day before: ${before}.`,
  );
}

/** The account of a typed row, which is one of the chart here. */
const typedAccount = (row: FileRow, choices: PendingImport['choices']): FileAccount => {
  const code = choices[row.i] ?? row.code('code');
  return { choice: code, proposal: '', isUnclear: false, isHeader: false, isKnown: true, key: code, name: accLabel(code) };
};

/** What an import leaves on the account for opening balances. */
const leftOver = (rows: readonly OpeningBalance[]): number =>
  r2(bal(role('opening')) + sum(rows, ({ skip, left }) => (skip ? 0 : left)));

/**
 * What has come with details or an earlier file, beside the balances of this file; its sums, to compare with the earlier
 * program, and what its import leaves over.
 */
function comparison(rows: readonly OpeningBalance[], pending: PendingImport): Html {
  const { date, sheets, sheet, typed } = pending;
  // Headings and totals are no balances.
  const balances = rows.filter(({ found }) => found);
  const rest = leftOver(balances);
  const isCapital = !!rest && !!balances[0]?.lacksCapital;
  const left = isCapital ? 0 : rest;
  const [debits, credits] = [sum(balances, ({ dr }) => dr), sum(balances, ({ cr }) => cr)];
  const account = L('يبقى على حساب الأرصدة الافتتاحية:', 'Left on opening balance equity:');
  const names = new Map(balances.map((row) => [row.acc, row.found.name]));
  // A file may hold only some of the accounts: the others matter when something is left over.
  const came = typed ? cameBeforeTyped(balances, date) : cameBefore(balances, date);
  const compared = [...came.values()].filter(({ file }) => left || file !== undefined);
  const name = sheets[sheet]?.name;
  return html`
    ${
      pending.hdr >= 0 &&
      alikeSheets(pending).length > 1 &&
      warning(
        `تُقرأ ورقة «${name}» وحدها. إن كانت الأوراق لفروع الشركة فاجمع أرصدتها في ورقة واحدة أولاً.`,
        `Only sheet “${name}” is read. If the sheets are of branches, add up their balances in one sheet first.`,
      )
    }
    ${laterReturn(balances, date)}
    ${
      compared.length > 0 &&
      html`
        <h3>${L('أرصدة جاءت من قبل، بتفاصيلها أو من ملف سابق', 'Balances that came before, with their details or an earlier file')}</h3>
        ${!typed && earlierDay(date)}
        ${tbl<Brought>(
          [
            { h: L('الحساب', 'Account'), f: ({ code }) => (acc(code) ? accLabel(code) : names.get(code)) },
            {
              h: typed ? L('ما أدخلته', 'As entered') : L('في هذا الملف', 'In this file'),
              n: true,
              f: ({ file = 0 }) => M(file),
            },
            { h: L('جاء من قبل', 'Came before'), n: true, f: ({ came, later = 0 }) => M(came + later) },
            { h: L('الفرق', 'Difference'), n: true, f: ({ difference }) => M(difference) },
            { h: '', f: reasonFor },
          ],
          compared.sort((a, b) => Math.abs(b.difference) - Math.abs(a.difference)),
          { rowCls: (row) => (row.difference ? 'bad' : '') },
        )}
      `
    }
    <div class="${left ? 'warn' : 'note'}">
      ${L('مجموع المدين', 'Debits')} ${M(debits)} · ${L('مجموع الدائن', 'Credits')} ${M(credits)} ·
      ${isCapital ? L('الباقي هو رأس المال:', 'The rest is the capital:') : account} ${M(rest)}
    </div>
  `;
}

export const balancesImport = importTemplate<OpeningBalance>({
  ar: 'الأرصدة الافتتاحية',
  en: 'Opening balances',
  ic: 'book',
  d: [
    'قيد افتتاحي واحد بالأرصدة كما في اليوم السابق للبدء، من النموذج أو من ميزان المراجعة. الفرق يذهب لحساب الأرصدة الافتتاحية.',
    'One opening entry as of the day before you start, from the template or a trial balance. Any difference goes to opening balance equity.',
  ],
  right: 'gl.create',
  date: { ar: 'تاريخ القيد الافتتاحي', en: 'Opening entry date' },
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
    { key: 'en', ar: 'الاسم بالإنجليزية', en: 'Name (English)', aside: true, extra: true },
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
  check(rows, { choices, confirmed, date, typed }) {
    const chart = typed ? { find: (row: FileRow) => typedAccount(row, choices) } : fileChart(rows, { choices, confirmed });
    const balances = new Map(
      rows.map((row) => {
        const found = chart.find(row);
        const { choice, proposal, isHeader } = found;
        const place = (choice || proposal).replace(/[+$]/g, '');
        // Rows of one account count together.
        const account = acc(choice) ? choice : `${choice && place} ${row.i}`;
        const sides = sidesOf(isHeader ? 0 : balanceOf(row));
        return [row, { acc: account, found, ...sides, usual: signed(place, sides) }];
      }),
    );
    const all = [...balances.values()];
    // In a single column, credits are negative, or all accounts have the sign of their usual side: what adds up to nothing.
    const [total, usual] = [sum(all, ({ dr, cr }) => dr - cr), sum(all, ({ usual }) => usual)];
    if (rows[0]?.has('balance') && Math.abs(usual) < Math.abs(total))
      for (const balance of all) Object.assign(balance, sidesOf(balance.usual));
    const brought = typed ? cameBeforeTyped(all, date) : cameBefore(all, date);
    const mayBeCapital = ({ found: { choice, isHeader }, dr, cr }: (typeof all)[number]): boolean =>
      !isHeader && cr > dr && (!choice || acc(choice.replace(/[+$]/g, ''))?.type === 'equity');
    // A file with only some of the accounts that have come before tells nothing about it.
    const earlier = broughtFor(all, date, S.entries.filter(isTrialBalance)).values();
    const lacksCapital =
      !typed && !all.some(mayBeCapital) && [...earlier].every(({ code, file }) => file !== undefined || code === role('capital'));
    // Without totals, which have no balance of their own.
    const last = new Map(all.flatMap(({ acc, found }) => (found.isHeader ? [] : [[acc, found] as const])));
    return (row) => {
      const { usual: _, ...own } = balances.get(row) as (typeof all)[number];
      const balance = { ...own, lacksCapital };
      const { acc: code, found, dr, cr } = balance;
      const { choice, isHeader } = found;
      if (isHeader)
        return { ...balance, left: 0, choice: accountChoice(found), skip: L('مجموع حساباته', 'The total of its accounts') };
      if (row.amount('debit') && row.amount('credit')) fail('مدين ودائن معاً', 'Both debit and credit');
      const known = brought.get(code);
      const { came = 0, difference, detailsOn = '' } = known ?? {};
      const isBrought = difference === 0;
      // What came before is taken off each row of an account in turn, up to its balance, and the rest of it off the last one.
      const [, covered = 0] = [0, dr - cr, came].sort((a, b) => a - b);
      const taken = isBrought ? dr - cr : last.get(code) === found ? came : covered;
      const left = r2(dr - cr - taken);
      if (known && !isBrought) known.came = r2(came - taken);
      const before = L('مستورد من قبل', 'Imported before');
      // Details that were found by their amount may belong to any unknown account with the same balance.
      const isAlike = (other: typeof own): boolean => !other.found.choice && other.dr === dr && other.cr === cr;
      const isOpen = !choice && dr !== cr && (!isBrought || (!!detailsOn && all.filter(isAlike).length > 1));
      const skip =
        (dr === cr && !came && L('صفر', 'Zero')) ||
        (isBrought && !isOpen && !choices[row.i] && before) ||
        (isOpen && L('أي حساب هو هنا؟', 'Which account is it here?')) ||
        (choice === role('opening') && L('يُحسب من بقية الأرصدة', 'Follows from the other balances'));
      const [from] = DETAILS[acc(choice)?.role ?? ''] ?? [];
      const warn =
        ((isBrought || (taken && !left)) && before) ||
        (taken && L(...ONLY_DIFFERENCE)) ||
        (from &&
          L(
            `تفاصيله من «${from.ar}»، قبل هذه الأرصدة أو بعدها`,
            `Its details come from “${from.en}”, before these balances or after them`,
          ));
      const shown = isBrought && !isOpen && !acc(choice) && detailsOn ? { ...found, choice: detailsOn } : found;
      return { ...balance, left, choice: accountChoice(shown, isOpen), ...(skip ? { skip } : warn && { warn }) };
    };
  },
  compared: comparison,
  *post(rows, choices) {
    checkAwaited('all');
    const { date, typed } = choices;
    const amounts = new Map<string, number>();
    for (const row of rows) {
      yield;
      const account = takeAccount(row.found);
      if (!row.left) continue;
      const place = postingAccount(account, row, rows);
      // Typed lines keep their parties, projects and memos.
      add(amounts, typed ? `${place} ${row.i}` : place, row.left);
    }
    if (!amounts.size) return;
    if (rows[0]?.lacksCapital) add(amounts, role('capital'), -leftOver(rows));
    checkDate(date);
    // What is left over goes to the account for opening balances.
    add(amounts, role('opening'), -sum([...amounts.values()]));
    const lines = [...amounts].map(([key, amount]) => {
      const [acc, row] = key.split(' ');
      return { ...typed?.lines[Number(row) - 2], acc, ...sidesOf(amount) };
    });
    const memo = typed
      ? [typed.memo, typed.ref].filter(Boolean).join(' · ')
      : L('القيد الافتتاحي (مستورد)', 'Opening entry (imported)');
    const draft = openingDraft({ date, memo, ref: OPENING, lines, typed: typed?.lines });
    gate('entries', draft, memo, () => postDraft(draft.id));
    choices.result = draft.no;
  },
});
