import { S } from '../../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../../kernel/texts.ts';
import { joined } from '../../../ledger/books.ts';
import { approveBill, deleteBill, saveBill } from '../../../ledger/documents/bills.ts';
import { bookedAmount, fxRate, inCurrency } from '../../../ledger/documents/exchange.ts';
import { deleteSale, issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { groupedBy } from '../../../ledger/groups.ts';
import { acc, contact, role } from '../../../ledger/lookups.ts';
import { fmt, fmtRate, r2, sum } from '../../../ledger/money.ts';
import { OPENING } from '../../../ledger/posting/imported-balances.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import { deleteDraft, postDraft } from '../../../ledger/posting/posting.ts';
import type { Bill, Contact, JournalEntry, Sale } from '../../../ledger/records.ts';
import { cur } from '../../../shell/cells.ts';
import { CHOICES } from '../../../shell/choices.ts';
import type { Option } from '../../../shell/fields.ts';
import { gateAll } from '../../../tenancy/approvals/approvals.ts';
import { pfDate } from '../../forms/form.ts';
import { BALANCE_COLUMNS, sidedBalance } from '../accounts/account-rows.ts';
import { IN_ADVANCE } from '../accounts/account-words.ts';
import { wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import { currencyBeside, currencyCalled, isCurrency, neededCurrency, rateOf } from '../file/written-currencies.ts';
import { isParty, onlySide, PARTIES, partiesCalled, type Side } from './import-contacts.ts';
import { eachRow, type ImportedRow, importTemplate, type PendingImport } from './import-kind.ts';
import { add, checkAwaited, dividedBy, isRejected, openingDraft, sidesOf, trialBalance } from './opening-details.ts';

interface OpenInvoice extends ImportedRow {
  supplier: boolean;
  ct: string;
  /** Empty for the balance of a party as a whole. */
  no: string;
  date: string;
  due: string;
  /** In money of the books. Negative when the company owes it to the customer, or the supplier owes it. */
  amt: number;
  /** Whether the other program calls it a payment in advance, or a credit note. */
  deposit?: boolean;
  /** What is open in the currency of the document, when it has another one. */
  foreign?: { cur: string; rate: number; amount: number };
}

interface Imported extends Pick<OpenInvoice, 'ct' | 'no' | 'amt'> {
  /** An advance that the other program has on an account of its own: its balance of the party leaves it out. */
  isApart?: boolean | undefined;
}

/** What was imported before. Cancelled documents can be imported again. */
const importedBefore = (): Imported[] => [
  ...[...S.sales, ...S.bills]
    .filter((document) => document.opening && document.status !== 'void' && !isRejected(document))
    .map((document) => ({ ct: document.ct, no: document.ref ?? '', amt: docTotals(document).total })),
  ...S.entries
    .filter((entry) => entry.opening && !entry.reversedBy && !entry.reversalOf && !isRejected(entry))
    .flatMap(({ ref: no, lines, deposit }) =>
      lines.flatMap(({ ct, dr, cr }) => {
        const [party, amt] = contact(ct)?.kind === 'supplier' ? (['ap', cr - dr] as const) : (['ar', dr - cr] as const);
        // Somebody may have typed the whole balance of a party.
        return ct ? { ct, no: no === OPENING ? '' : no, amt, isApart: deposit && keepsApart(party) } : [];
      }),
    ),
];

/** Finds them by party, and by party and number: an invoice may come in parts. */
const openingsOf = groupedBy(({ ct, no, isApart }: Imported) => [...(isApart ? [] : [ct]), joined(ct, no)]);

/** The shortest rate that makes an amount worth what the other program says. */
const rateBetween = (amount: number, worth: number): number =>
  [4, 6, 8].map((digits) => Number((worth / amount).toFixed(digits))).find((rate) => bookedAmount(amount, rate) === worth) ??
  worth / amount;

/** Whether the titles say that the amounts are in money of the books. */
function isInBooks({ titles, map }: PendingImport): boolean {
  // "Balance (AED)", and any balance beside a column for foreign currency.
  const own = new RegExp(`\\b${cur()}\\b|\\blocal\\b|محلي|بال(?:جنيه|درهم|ريال|دينار)`, 'i');
  const foreign = /amount in (?:foreign )?currency|foreign amount|\bfcy?\b|بالعمل[ةه] الأجنبي[ةه]/i;
  return titles.some((title, at) => (at === map['amt'] ? own : foreign).test(title));
}

/** The currency that only the format of a row's amount shows. */
const shownIn = ({ sheets, sheet, map }: PendingImport, row: number): string =>
  currencyBeside(sheets[sheet]?.signs?.[row]?.[map['amt'] ?? -1] ?? '');

/**
 * The currencies that the amounts may have: more than one when the file doesn't tell, and the books have an account in another
 * one than their own.
 */
export function possibleCurrencies(pending: PendingImport): string[] {
  const { k, rows, map, miss } = pending;
  if (k !== 'openinv' || miss.length || map['cur'] !== undefined || isInBooks(pending)) return [];
  if (rows.some((row) => currencyBeside(String(row[map['amt'] ?? -1] ?? '')))) return [];
  const shown = rows.flatMap((_, at) => shownIn(pending, at) || []).map(neededCurrency);
  // Spreadsheets show "$" beside any money, unless they are told otherwise.
  const hasRates = (map['rate'] ?? map['worth']) !== undefined || shown.every((code) => fxRate(code));
  if (shown.length) return hasRates ? [] : [...new Set([cur(), ...shown])];
  const names = S.accounts
    .filter(({ type }) => type === 'asset' || type === 'liability')
    .flatMap(({ ar, en, former = [] }) => [ar, en, ...former]);
  const words = new Set(names.flatMap((name) => wordsOf(name).split(' ')));
  // A letter is one of an abbreviation: "ض.ق.م" is VAT.
  const called = [...words].filter((word) => !/^\p{L}$/u.test(word) && isCurrency(word));
  const others = called.flatMap((word) => currencyCalled(word) ?? []);
  return [...new Set([cur(), ...others])];
}

/** Reads the currency of rows in another one than the books. */
function currencyReader(rows: readonly FileRow[], pending: PendingImport) {
  const isOwn = isInBooks(pending);
  const written = (row: FileRow): string =>
    row.text('cur') || currencyBeside(row.text('amt')) || (pending.currency ?? shownIn(pending, row.i - 1));
  // "Amount (AED)" holds what a row is worth in the books when rows in their currency say the same twice.
  const hasWorth = rows.every((row) => currencyCalled(written(row)) !== cur() || row.amount('worth') === row.amount('amt'));
  return (row: FileRow, amount: number): OpenInvoice['foreign'] => {
    const code = isOwn ? cur() : neededCurrency(written(row));
    if (code === cur() || !amount) return undefined;
    const worth = hasWorth && row.amount('worth');
    return { cur: code, rate: worth ? rateBetween(Math.abs(amount), Math.abs(worth)) : rateOf(row, code), amount };
  };
}

/** What tells suppliers from customers: the names for them, or else those of their documents. */
const SIDES: readonly Record<Side, RegExp>[] = [
  PARTIES,
  { customer: /مبيعات|\bsales?\b|receivable/i, supplier: /مشتريات|شراء|purchase|payable|\bbills?\b(?! to)/i },
];

/** The side that the first of these texts names that names only one. */
const sideNamed = (...texts: readonly string[]): Side | undefined =>
  SIDES.flatMap((words) => texts.map((text) => onlySide((side) => words[side].test(text)))).find(Boolean);

/** What a row is when the file doesn't tell and its party is both a customer and a supplier. */
const sideChoices = (): Option[] => [
  ['customer', L('على عميل', 'A customer owes it')],
  ['supplier', L('لمورد', 'A supplier is owed it')],
];
CHOICES['invoiceSides'] = { all: sideChoices, label: (side) => sideChoices().find(([value]) => value === side)?.[1] };

/** What an amount of a supplier is when the file doesn't tell which of its signs are bills. */
const billChoices = (): Option[] => [
  ['supplier', L('علينا للمورد', 'We owe it to the supplier')],
  ['credit', L('لنا على المورد', 'The supplier owes it to us')],
];
CHOICES['billSides'] = { all: billChoices, label: (side) => billChoices().find(([value]) => value === side)?.[1] };

const chosenSide = (choice: string | undefined): Side | undefined =>
  choice === 'credit' ? 'supplier' : (choice as Side | undefined);

const isKnown = (party: string): boolean => partiesCalled(party).length > 0;

/** The customer or supplier of each row. Its side is missing when only the user knows it. */
function partiesIn(rows: readonly FileRow[], { about, choices }: PendingImport): Map<FileRow, { side?: Side; ct?: string }> {
  const sideOf = (parties: readonly Contact[]): Side | undefined => onlySide((side) => parties.some(({ kind }) => kind === side));
  const read = rows.map((row) => ({ row, type: row.text('kind'), parties: partiesCalled(row.text('party')) }));
  // "Invoice" is that of a customer where others are called "Bill".
  const hasBills = read.some(({ type }) => sideNamed(type) === 'supplier');
  const listed = sideNamed(...about);
  // One answer counts for all rows that need it, and so does the side of all other parties.
  const answer = chosenSide(Object.values(choices)[0]);
  const usual = answer ?? onlySide((side) => read.some(({ parties }) => sideOf(parties) === side));
  return new Map(
    read.map(({ row, type, parties }) => {
      const told = sideNamed(type) ?? (hasBills && /invoice|فاتور/i.test(type) ? 'customer' : listed);
      const side = told ?? sideOf(parties) ?? chosenSide(choices[row.i]) ?? usual;
      return [row, { side, ct: parties.find(({ kind }) => kind === (side ?? kind))?.id }];
    }),
  );
}

/** What stands in a column with the types of documents. */
const DOCUMENT = /invoice|\bbill|credit|payment|advance|deposit|receipt|فاتور|اشعار|إشعار|دفع|عربون|سند|مرتجع/i;

/** What documents are called that are no payment. A credit under any other name was paid in advance. */
const NO_PAYMENT = /credit|debit|memo|return|refund|invoice|\bbill|adjust|opening|فاتور|اشعار|مرتجع|مردود|خصم|تسويه|افتتاحي/;

/** Amounts of invoices, also "Balance after advance" and "Balance / advance". */
const OF_INVOICES = new RegExp(
  `فواتير|فاتوره|invoice|bill|(?:\\b(?:after|before|net of|less|minus|(?:in|ex)cl\\w*|without) |(?:balance|due|رصيد) ?[/(]|بعد |قبل |شامل |بدون |دون ).*(?:${IN_ADVANCE.source})`,
);

/** Whether the type of a row is a payment; unknown without one, or where it only tells customers from suppliers. */
function isPayment(row: FileRow): boolean | undefined {
  const type = row.text('kind');
  return !type || (isParty(type) && !DOCUMENT.test(type)) ? undefined : !NO_PAYMENT.test(wordsOf(type));
}

/**
 * Reads what is open, negative when a customer is owed it or a supplier owes it. Lists without the side of their amounts may
 * have what suppliers are owed as in the ledger, with credits as negative: then most of its rows are, and their sum. A single row
 * doesn't tell. Bills have time to pay, unlike what was returned or paid in advance, so that they tell best. When the sum is
 * negative and most rows aren't, one answer of the user tells it: until then the amounts are undefined.
 */
function openAmounts(parties: ReturnType<typeof partiesIn>, { titles, map, choices, isLedger }: PendingImport) {
  // What lies between "Amount" and "Total" may be the VAT instead of a payment.
  const key = /\bvat\b|\btax\b|ضريب/i.test(titles[map['paid'] ?? -1] ?? '') ? 'total' : 'amt';
  const all = [...parties].flatMap(([row, { side }]) => (side === 'supplier' ? row : []));
  const due = all.filter((row) => row.date('due') > row.date('date'));
  const bills = due.length ? due : all.filter((row) => isPayment(row) === undefined);
  const amounts = bills.map((row) => row.amount(key) ?? 0);
  const most = sum(amounts, Math.sign);
  const isNegative = all.length > 1 && sum(amounts, Number) < 0;
  const areCredits = most < 0 || (!most && map['no'] === undefined);
  const isAsked = isNegative && !areCredits && !due.length && !isLedger;
  const answered = all.find((row) => choices[row.i]);
  const answer = answered && Math.sign(answered.amount(key) ?? 0) * (choices[answered.i] === 'credit' ? -1 : 1);
  const sign = isAsked ? answer : isNegative && areCredits ? -1 : 1;
  const amountOf = (row: FileRow): number | null | undefined => {
    const balance = sidedBalance(row, 'amt');
    const amount = balance ?? row.amount(key) ?? row.amount('debit');
    if (!amount || parties.get(row)?.side !== 'supplier') return amount;
    return balance === undefined ? sign && sign * amount : -balance;
  };
  return { amountOf, isAsked };
}

/**
 * Whether the other program has an account of its own for payments in advance, by its chart. Without one, its receivables and
 * payables are what is left after them.
 */
const keepsApart = (party: 'ar' | 'ap'): boolean | undefined =>
  acc(role(party))?.former?.some((name) => IN_ADVANCE.test(name)) ??
  (S.accounts.some(({ former }) => former?.length) ? false : undefined);

/** Deletes the drafts that earlier releases have kept of rejected balances, when the file brings them again. */
function dropRejected(rows: readonly OpenInvoice[]): void {
  const again = new Set(rows.map(({ ct, no }) => joined(ct, no)));
  const lists = [[S.sales, deleteSale] as const, [S.bills, deleteBill] as const, [S.entries, deleteDraft] as const];
  for (const [list, remove] of lists)
    for (const draft of list.filter(isRejected)) {
      // Balances that somebody has typed hold more than that of one party.
      const ct = 'ct' in draft ? draft.ct : draft.lines.length === 2 && draft.lines.find((line) => line.ct)?.ct;
      if (again.has(joined(ct || '', draft.ref ?? ''))) remove(draft.id);
    }
}

/** The account that has the balances of all customers, or of all suppliers. */
const controlOf = ({ supplier }: OpenInvoice): string => role(supplier ? 'ap' : 'ar');

function* postInvoices(rows: readonly OpenInvoice[], { name }: PendingImport): Generator<void, void> {
  dropRejected(rows);
  const opening = { acc: role('opening') };
  const trial = trialBalance();
  // Invoices of a later day are business since.
  const isOld = ({ no, date }: OpenInvoice): boolean => !no || date <= (trial?.date ?? '');
  const totals = new Map<string, number>();
  for (const row of rows.filter(isOld)) add(totals, controlOf(row), row.supplier ? -row.amt : row.amt);
  const divided = dividedBy(totals);
  const [sales, bills, credits]: [Sale[], Bill[], JournalEntry[]] = [[], [], []];
  yield* eachRow(rows, (row) => {
    const { supplier, ct, no, date, due, amt, deposit, foreign } = row;
    const desc = no ? L(`رصيد افتتاحي - فاتورة ${no}`, `Opening balance - invoice ${no}`) : L('رصيد افتتاحي', 'Opening balance');
    const divides = divided.has(controlOf(row)) && isOld(row);
    if (amt < 0) {
      const balance = supplier ? -amt : amt;
      const lines = [
        { acc: divides ? controlOf(row) : opening.acc, ...sidesOf(-balance) },
        { acc: controlOf(row), ct, ...sidesOf(balance) },
      ].sort((a, b) => b.dr - a.dr);
      credits.push(openingDraft({ date, memo: `${desc} · ${nm(contact(ct))}`, ref: no, lines, deposit }));
      return;
    }
    const linesOf = (price: number) => [{ desc, qty: 1, price, tax: 'O', ...opening }];
    const fc = foreign && { cur: foreign.cur, rate: foreign.rate, lines: linesOf(foreign.amount) };
    const document = {
      ct,
      date,
      due,
      ref: no,
      opening: true,
      ...(divides && { divides }),
      lines: linesOf(amt),
      ...(fc && { fc }),
    };
    if (supplier) bills.push(saveBill({ ...document, supRef: no }));
    else sales.push(saveSale({ ...document, notes: L('رصيد افتتاحي', 'Opening balance') }));
  });
  const desc = `${nm(invoicesImport)} · ${name}`;
  yield* gateAll('sales', sales, desc, ({ id }) => issueSale(id));
  yield* gateAll('bills', bills, desc, ({ id }) => approveBill(id));
  // After the invoices: these have taken their part of what the trial balance has.
  yield* gateAll('entries', credits, desc, ({ id }) => postDraft(id));
}

export const invoicesImport = importTemplate<OpenInvoice>({
  ar: 'الفواتير المفتوحة',
  en: 'Open invoices',
  ic: 'doc',
  d: [
    'أرصدة العملاء والموردين فاتورةً فاتورة، لتعمل أعمار الديون والتحصيل من أول يوم. وتُقبل قائمة بأرصدتهم أو بدفعاتهم المقدمة أيضاً.',
    'Customer and supplier balances invoice by invoice, so ageing and collections work from day one. A list of their balances or payments in advance will do, too.',
  ],
  right: 'gl.create',
  date: { ar: 'تاريخ الأرصدة', en: 'Date of the balances' },
  nouns: ['طرف', 'عميل', 'عملاء', 'مورد', 'زبون', 'customer', 'supplier', 'vendor', 'client'],
  oneOf: ['amt', 'debit', 'credit'],
  group: 'party',
  cols: [
    {
      key: 'kind',
      ar: 'النوع (عميل/مورد)',
      en: 'Type (customer/supplier)',
      words: [
        ['عميل', 'customer'],
        ['مورد', 'supplier'],
      ],
      holds: () => (text) => DOCUMENT.test(text) || !!sideNamed(text),
    },
    { key: 'party', ar: 'رمز الطرف', en: 'Customer or supplier code', is: 'name', required: true, holds: () => isKnown },
    { key: 'no', ar: 'رقم الفاتورة', en: 'Invoice number', is: 'code' },
    { key: 'date', ar: 'التاريخ', en: 'Date', day: 'past' },
    { key: 'due', ar: 'الاستحقاق', en: 'Due date', day: 'any' },
    {
      ...{ key: 'amt', ar: 'المبلغ المتبقي', en: 'Open amount', usual: true, n: 'amount', closing: true },
      net: true,
    },
    ...BALANCE_COLUMNS.filter(({ key }) => key !== 'balance').map((column) => ({ ...column, extra: true })),
    { key: 'total', ar: 'قيمة الفاتورة', en: 'Invoice amount', n: 'amount', aside: true, extra: true },
    { key: 'paid', ar: 'المدفوع', en: 'Paid', n: 'amount', aside: true, extra: true },
    { key: 'phone', ar: 'الجوال', en: 'Mobile', aside: true, extra: true },
    { key: 'cur', ar: 'العملة', en: 'Currency', holds: () => isCurrency, extra: true },
    { key: 'rate', ar: 'سعر الصرف', en: 'Exchange rate', extra: true },
    { key: 'worth', ar: 'المبلغ بعملة الشركة', en: 'Amount in company currency', n: 'amount', closing: true, extra: true },
  ],
  relations: [
    {
      keys: ['total', 'paid', 'amt'],
      // Paid invoices aren't open any more.
      fits: ([total = 0, paid = 0, open = 0]) => (total ? !!open && Math.abs(total - paid - open) < 0.001 : undefined),
    },
  ],
  ex: [
    ['عميل', 'C-101', 'INV-2291', '2026-11-02', '2026-12-02', '18400'],
    ['مورد', 'S-101', 'NR/774', '2026-11-18', '2027-01-02', '9200'],
  ],
  chosen: ['النوع', 'Type'],
  check(rows, pending) {
    const { about, choices, date: day, isLedger, map, titles } = pending;
    const parties = partiesIn(rows, pending);
    const { amountOf, isAsked } = openAmounts(parties, pending);
    const currencyOf = currencyReader(rows, pending);
    const imported = importedBefore();
    // "Deposits" on the sheet, the file, above the titles or above the amounts.
    const isAdvances = about
      .toSpliced(2, 1, titles[map['amt'] ?? -1] ?? '')
      .map(wordsOf)
      .some((text) => IN_ADVANCE.test(text) && !OF_INVOICES.test(text));
    // A list of balances has one row for each party, which some programs number.
    const hasNumbers =
      map['no'] !== undefined &&
      (map['date'] !== undefined || /inv|bill|doc|ref|voucher|فاتور|مستند|سند/.test(wordsOf(titles[map['no']])));
    const isWhole = !hasNumbers && !isAdvances;
    /** What came before, and no row has taken yet. */
    const left = new Map<string, number>();
    const last = new Map([...parties].map(([row, { ct }]) => [ct, row]));
    const listed = groupedBy((row: FileRow) => [joined(parties.get(row)?.ct ?? '', row.code('no'))]);
    return (row) => {
      const { side, ct = '' } = parties.get(row) ?? {};
      const isSupplier = side === 'supplier';
      const choice = choices[row.i];
      const asksSign = isAsked && isSupplier;
      const owed = isSupplier ? 'ap' : 'ar';
      const written = amountOf(row);
      const amount = isAdvances ? -Math.abs(written ?? 0) : (written ?? 0);
      const foreign = currencyOf(row, amount);
      const amt = foreign ? bookedAmount(amount, foreign.rate) : amount;
      // The payments of a ledger have settled its invoices.
      const isCredit = amount < 0 && !isLedger;
      const isPaid = isCredit && (isAdvances || isPayment(row));
      // What has no number is told from a whole balance by a mark.
      const no = isWhole ? '' : (hasNumbers && row.code('no')) || (isLedger ? 'B/F' : isPaid ? 'ADV' : '');
      // A balance that was brought forward has no date.
      const date = row.has('date') && (row.text('date') || !isLedger) ? row.date('date') : day;
      // Other programs let an invoice be due before its date.
      const due = row.date('due') > date ? row.date('due') : date;
      const deposit = isCredit ? keepsApart(owed) !== false && isPaid : undefined;
      const invoice = { supplier: isSupplier, ct, no, date, due, amt, deposit };

      const key = isWhole ? ct : joined(ct, no);
      const before = openingsOf(imported, key).map(({ amt }) => amt);
      const open = isWhole && written !== null ? (left.get(key) ?? sum(before)) : 0;
      if (written === undefined)
        return {
          ...invoice,
          choice: { list: 'billSides', value: '', isOpen: true },
          skip: L('علينا للمورد أم لنا عليه؟', 'Do you owe it, or does the supplier?'),
        };
      // Parties who owe nothing, paid invoices and drafts.
      if (!amount && !open && (written === 0 || !no)) return { ...invoice, skip: L('صفر', 'Zero') };
      if (!ct) {
        const [ar, en] = isSupplier ? ['المورد', 'Supplier'] : ['العميل', 'Customer'];
        fail(`${ar} غير موجود: ${row.code('party')}`, `${en} not found: ${row.code('party')}`);
      }
      if (!side)
        return {
          ...invoice,
          choice: { list: 'invoiceSides', value: '', isOpen: true },
          skip: L('على عميل أم لمورد؟', 'Owed by a customer, or to a supplier?'),
        };
      if (!date && row.has('date')) fail('التاريخ غير صحيح', 'Invalid date');
      if (!amount && !open) fail('أدخل المبلغ المتبقي', 'Enter the open amount');
      checkAwaited('trial balance');

      // A balance includes the invoices and advances that came before: only the rest is still to be imported. A party may have
      // several rows: the last one takes what the others have left.
      const shared = Math.abs(amt) < Math.abs(open) ? amt : open;
      const included = last.get(ct) === row ? open : open * amt > 0 ? shared : 0;
      const total = sum(before);
      const isSame = before.includes(amt) || (before.length > 0 && total === amt);
      // The balance of an invoice was corrected in the file. One that came in parts doesn't tell which of them was wrong.
      const isOne = before.filter((part) => part > 0).length === 1 && listed(rows, key).length === 1;
      const isCorrected = !isWhole && !isSupplier && !isSame && isOne;
      const came = isCorrected ? total : included;
      const rest = r2(amt - came);
      const isImported = isWhole ? !rest : isSame;
      if (no && before.length && !isImported && !isCorrected) {
        const [ar, en] = isSupplier
          ? ['ألغِ تلك الفاتورة أولاً', 'Cancel that bill first']
          : ['استورد الفرق وحده برقم آخر', 'Import only the difference, with another number'];
        fail(`مستوردة من قبل بمبلغ ${fmt(total)}. ${ar}`, `Already imported with ${fmt(total)}. ${en}`);
      }
      const isIncluded = no && openingsOf(imported, joined(ct, '')).length && !(isPaid && keepsApart(owed));
      const skip = isImported
        ? L('مستوردة من قبل', 'Already imported')
        : isIncluded && L('رصيده مستورد كله من قبل', 'Their whole balance is already imported');
      const warn = [
        // The same invoice may be listed in two parts, so this is only a warning.
        left.has(key) && L('مكرر في الملف', 'Repeated in the file'),
        day && date > day && L(`بعد يوم الأرصدة، ${pfDate(day)}`, `After the day of the balances, ${pfDate(day)}`),
        hasNumbers && !no && L('بلا رقم', 'Without a number'),
        rest < 0 && (isSupplier ? L('رصيد لنا', 'A balance in our favour') : L('رصيد له', 'A balance in their favour')),
        came && L(`دون ${fmt(came)} استُوردت من قبل`, `Without ${fmt(came)} that came before`),
        foreign && ltr(`${foreign.cur} ${inCurrency(foreign.cur, () => fmt(amount))} × ${fmtRate(foreign.rate)}`),
      ];
      left.set(key, r2(open - came));
      return {
        ...invoice,
        amt: rest,
        foreign: came ? undefined : foreign,
        choice: choice ? (asksSign ? { list: 'billSides', value: choice } : { list: 'invoiceSides', value: side }) : undefined,
        skip: skip || undefined,
        warn: warn.filter(Boolean).join(' · '),
      };
    };
  },
  post: postInvoices,
});
