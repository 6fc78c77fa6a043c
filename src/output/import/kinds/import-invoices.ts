import { S } from '../../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../../kernel/texts.ts';
import { joined } from '../../../ledger/books.ts';
import { approveBill, saveBill } from '../../../ledger/documents/bills.ts';
import { bookedAmount, inCurrency } from '../../../ledger/documents/exchange.ts';
import { issueSale, saveSale } from '../../../ledger/documents/sales.ts';
import { acc, contact, role } from '../../../ledger/lookups.ts';
import { fmt, fmtRate, halfUnit, r2, sum } from '../../../ledger/money.ts';
import { docTotals } from '../../../ledger/posting/lines.ts';
import type { Contact } from '../../../ledger/records.ts';
import { cur } from '../../../shell/cells.ts';
import { CHOICES } from '../../../shell/choices.ts';
import type { Option } from '../../../shell/fields.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { pfDate } from '../../forms/form.ts';
import { BALANCE_COLUMNS, sidedBalance } from '../accounts/account-rows.ts';
import { IN_ADVANCE } from '../accounts/account-words.ts';
import { wordsOf } from '../file/import-columns.ts';
import type { FileRow } from '../file/import-rows.ts';
import type { TableHead } from '../file/table-head.ts';
import { currencyCalled, neededCurrency, rateOf } from '../file/written-currencies.ts';
import { bNorm, codeAndName } from '../file/written-values.rules.ts';
import { CUSTOMERS, contactsOf, SUPPLIERS } from './import-contacts.ts';
import { eachRow, type ImportedRow, importTemplate, type PendingImport } from './import-kind.ts';
import { detailsCheck, postOpening, withDetails } from './opening-details.ts';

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

/** Party ids by code, VAT number, name, and code and name together. */
function partiesByName(kind: Contact['kind']): (text: string) => string | undefined {
  const names = new Map<string, string>();
  for (const party of contactsOf(kind))
    for (const name of [party.code, party.vat, party.ar, party.en, `${party.code} ${party.ar}`, `${party.code} ${party.en}`].map(
      bNorm,
    ))
      if (name && !names.has(name)) names.set(name, party.id);
  return (text) => {
    const { code, name } = codeAndName(text) ?? {};
    return names.get(bNorm(text)) ?? names.get(bNorm(`${code} ${name}`));
  };
}

/** What was imported before: cancelled documents can be imported again. */
interface Imported {
  /** The amounts by party and number: an invoice may come in parts. */
  invoices: ReadonlyMap<string, readonly number[]>;
  /** By party. */
  balances: ReadonlyMap<string, number>;
  /** The parties whose balance came as a whole, not by invoice. */
  whole: ReadonlySet<string>;
}

function importedBefore(isSupplier: boolean): Imported {
  const documents = (isSupplier ? S.bills : S.sales)
    .filter(({ opening, status }) => opening && status !== 'void')
    .map((document) => ({ ct: document.ct, no: document.ref ?? '', amount: docTotals(document).total }));
  const credits = S.entries
    .filter((entry) => entry.opening && !entry.reversedBy && !entry.reversalOf)
    .flatMap(({ ref, lines }) => lines.map(({ ct = '', dr, cr }) => ({ ct, no: ref, amount: isSupplier ? cr - dr : dr - cr })))
    .filter(({ ct }) => ct);
  const all = [...documents, ...credits];
  const balances = new Map<string, number>();
  const invoices = new Map<string, number[]>();
  for (const { ct, no, amount } of all) {
    balances.set(ct, r2((balances.get(ct) ?? 0) + amount));
    const key = joined(ct, no);
    invoices.set(key, [...(invoices.get(key) ?? []), amount]);
  }
  return {
    invoices,
    balances,
    whole: new Set(all.flatMap(({ ct, no }) => (no ? [] : ct))),
  };
}

/** The shortest rate that makes an amount worth what the other program says. */
const rateBetween = (amount: number, worth: number): number =>
  [4, 6, 8].map((digits) => Number((worth / amount).toFixed(digits))).find((rate) => bookedAmount(amount, rate) === worth) ??
  worth / amount;

/**
 * Whether the amounts of a column are in the currency of the books, whatever that of the invoice: "Balance (AED)", or any
 * beside a column for foreign currency.
 */
const isInBooks = (titles: readonly string[], at: number): boolean =>
  new RegExp(`\\b${cur()}\\b|\\blocal\\b|محلي|بال(?:جنيه|درهم|ريال|دينار)`, 'i').test(titles[at] ?? '') ||
  titles.some(
    (title, other) => other !== at && /amount in (?:foreign )?currency|foreign amount|بالعمل[ةه] الأجنبي[ةه]/i.test(title),
  );

/** Reads the currency of rows in another one than the books. */
function currencyReader(
  rows: readonly FileRow[],
  { titles, map }: TableHead,
): (row: FileRow, amount: number) => OpenInvoice['foreign'] {
  if (isInBooks(titles, map['amt'] ?? -1)) return () => undefined;
  // "Amount (AED)" holds what a row is worth in the books when rows in their currency say the same twice.
  const isOwn = (row: FileRow): boolean => currencyCalled(row.text('cur')) === cur();
  const hasWorth = rows.every((row) => !isOwn(row) || row.amount('worth') === row.amount('amt'));
  return (row, amount) => {
    const code = neededCurrency(row.text('cur'));
    if (code === cur() || !amount) return undefined;
    const worth = hasWorth && row.amount('worth');
    const rate = (worth && rateBetween(amount, Math.sign(amount) * Math.abs(worth))) || rateOf(row, code);
    return { cur: code, rate, amount };
  };
}

type Side = Contact['kind'];

/** What tells suppliers from customers: the names for them, or else those of their documents. */
const SIDES: readonly (readonly [suppliers: RegExp, customers: RegExp])[] = [
  [SUPPLIERS, CUSTOMERS],
  [/مشتريات|شراء|purchase|payable|\bbills?\b(?! to)/i, /مبيعات|\bsales?\b|receivable/i],
];

/** The side that the first of these texts names that names only one. */
function sideNamed(...texts: readonly string[]): Side | undefined {
  for (const [suppliers, customers] of SIDES) {
    const telling = texts.find((text) => suppliers.test(text) !== customers.test(text));
    if (telling !== undefined) return suppliers.test(telling) ? 'supplier' : 'customer';
  }
  return undefined;
}

/** What a row is when the file doesn't tell and its party is both a customer and a supplier. */
const sideChoices = (): Option[] => [
  ['customer', L('على عميل', 'A customer owes it')],
  ['supplier', L('لمورد', 'A supplier is owed it')],
];
CHOICES['invoiceSides'] = { all: sideChoices, label: (side) => sideChoices().find(([value]) => value === side)?.[1] };

/** Tells whether each row is of a customer or a supplier; nothing when only the user knows. */
function sideReader(
  rows: readonly FileRow[],
  { about, choices }: PendingImport,
  parties: Readonly<Record<Side, (text: string) => string | undefined>>,
): (row: FileRow) => Side | undefined {
  const types = [...new Set(rows.map((row) => row.text('kind')))];
  // "Invoice" is that of a customer where others are called "Bill".
  const hasBills = types.some((type) => sideNamed(type) === 'supplier');
  const sides = new Map(types.map((type) => [type, sideNamed(type) ?? (hasBills && /invoice|فاتور/i.test(type) && 'customer')]));
  const listed = sideNamed(...about);
  const known = (row: FileRow): Side[] => (['customer', 'supplier'] as const).filter((side) => parties[side](row.text('party')));
  let sidesOfOthers: Set<Side> | undefined;
  /** The side of the parties that are only one of both, when it is the same for all of them. */
  function sideOfOthers(): Side | undefined {
    sidesOfOthers ??= new Set(rows.map(known).flatMap(([side, both]) => (side && !both ? side : [])));
    return sidesOfOthers.size === 1 ? [...sidesOfOthers][0] : undefined;
  }
  // One answer counts for all rows that need it.
  const [answer] = Object.values(choices) as Side[];
  return (row) => {
    const told = sides.get(row.text('kind')) || listed;
    if (told) return told;
    const [own, both] = known(row);
    return both ? ((choices[row.i] as Side | undefined) ?? answer ?? sideOfOthers()) : (own ?? 'customer');
  };
}

/** What stands in a column with the types of documents. */
const DOCUMENT = /invoice|\bbill|credit|payment|advance|receipt|فاتور|اشعار|إشعار|دفع|سند|مرتجع/i;

/** Whether a type says nothing, or only whether the party is a customer or a supplier. */
const isOfParty = (type: string): boolean => !type || ((SUPPLIERS.test(type) || CUSTOMERS.test(type)) && !DOCUMENT.test(type));

/**
 * Reads what is open, negative when a customer is owed it or a supplier owes it. Lists without the side of their amounts may
 * have what suppliers are owed as in the ledger, with credits as negative: then all of it is negative together. A single row
 * doesn't tell.
 */
function openAmounts(
  rows: readonly FileRow[],
  sideOf: (row: FileRow) => Side | undefined,
): (row: FileRow, side: Side) => number | null {
  const bills = rows.filter((row) => isOfParty(row.text('kind')) && sideOf(row) === 'supplier');
  const sign = bills.length > 1 && sum(bills, (row) => row.amount('amt') ?? 0) < 0 ? -1 : 1;
  return (row, side) => {
    const balance = sidedBalance(row, 'amt');
    if (balance !== undefined) return side === 'supplier' ? -balance : balance;
    const amount = row.amount('amt') ?? row.amount('debit');
    return amount && side === 'supplier' ? sign * amount : amount;
  };
}

/** Whether the list holds what was paid in advance, by the name of its sheet or file or a heading. */
const isOfAdvances = ([sheet = '', headings = '', , file = '']: readonly string[]): boolean =>
  [sheet, headings, file].map(wordsOf).some((text) => IN_ADVANCE.test(text) && !/فواتير|فاتوره|invoice|bill/.test(text));

/** What documents are called that are no payment. A credit under any other name was paid in advance. */
const NO_PAYMENT = /credit|debit|memo|return|refund|invoice|\bbill|adjust|opening|فاتور|اشعار|مرتجع|مردود|خصم|تسويه|افتتاحي/;

/**
 * Whether the other program has an account of its own for payments in advance, by its chart. Without one, its receivables and
 * payables are what is left after them.
 */
const keepsApart = (party: 'ar' | 'ap'): boolean | undefined =>
  S.accounts.some(({ former }) => former?.length)
    ? acc(role(party))?.former?.some((name) => IN_ADVANCE.test(name)) === true
    : undefined;

/** Posts a balance on the other side: what was paid in advance, or an open credit note. */
function postCredit({ supplier, ct, no, date, amt, deposit }: OpenInvoice, memo: string): void {
  const [party, opening] = [role(supplier ? 'ap' : 'ar'), role('opening')];
  const [owed, offset] = [{ acc: party, ct }, { acc: opening }];
  const [debited, credited] = supplier ? [owed, offset] : [offset, owed];
  const lines = [
    { ...debited, dr: r2(-amt), cr: 0 },
    { ...credited, dr: 0, cr: r2(-amt) },
  ];
  postOpening({ date, memo, ref: no, lines, deposit });
}

function* postInvoices(rows: readonly OpenInvoice[]): Generator<void, void> {
  const acc = role('opening');
  yield* eachRow(rows, (row) => {
    const { supplier, ct, no, date, due, amt, foreign } = row;
    const desc = no ? L(`رصيد افتتاحي - فاتورة ${no}`, `Opening balance - invoice ${no}`) : L('رصيد افتتاحي', 'Opening balance');
    if (amt < 0) {
      postCredit(row, `${desc} · ${nm(contact(ct))}`);
      return;
    }
    const linesOf = (price: number) => [{ desc, qty: 1, price, tax: 'O', acc }];
    const fc = foreign && { cur: foreign.cur, rate: foreign.rate, lines: linesOf(foreign.amount) };
    const document = { ct, date, due, ref: no, opening: true, lines: linesOf(r2(amt)), ...(fc && { fc }) };
    if (supplier) {
      const bill = saveBill({ ...document, supRef: no });
      gate('bills', bill, desc, () => approveBill(bill.id));
    } else {
      const sale = saveSale({ ...document, notes: L('رصيد افتتاحي', 'Opening balance') });
      gate('sales', sale, desc, () => issueSale(sale.id));
    }
  });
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
  date: ['تاريخ الأرصدة', 'Date of the balances'],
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
    {
      key: 'party',
      ar: 'رمز الطرف',
      en: 'Customer or supplier code',
      is: 'name',
      holds() {
        const [customers, suppliers] = [partiesByName('customer'), partiesByName('supplier')];
        return (text) => !!(customers(text) ?? suppliers(text));
      },
      required: true,
    },
    { key: 'no', ar: 'رقم الفاتورة', en: 'Invoice number', is: 'code' },
    { key: 'date', ar: 'التاريخ', en: 'Date', day: 'past' },
    { key: 'due', ar: 'الاستحقاق', en: 'Due date', day: 'any' },
    {
      ...{ key: 'amt', ar: 'المبلغ المتبقي', en: 'Open amount', usual: true, n: 'amount', closing: true },
      insteadOf: ['debit', 'credit'],
    },
    ...BALANCE_COLUMNS.filter(({ key }) => key !== 'balance').map((column) => ({ ...column, extra: true })),
    { key: 'total', ar: 'قيمة الفاتورة', en: 'Invoice amount', n: 'amount', aside: true, extra: true },
    { key: 'paid', ar: 'المدفوع', en: 'Paid', n: 'amount', aside: true, extra: true },
    { key: 'phone', ar: 'الجوال', en: 'Mobile', aside: true, extra: true },
    { key: 'cur', ar: 'العملة', en: 'Currency', extra: true },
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
  check(rows, choices) {
    const parties = { customer: partiesByName('customer'), supplier: partiesByName('supplier') };
    const imported = { customer: importedBefore(false), supplier: importedBefore(true) };
    const seen = new Set<string>();
    const sideOf = sideReader(rows, choices, parties);
    const amountOf = openAmounts(rows, sideOf);
    const isAdvances = isOfAdvances(choices.about);
    // The type may be that of the document instead: "Invoice", "Credit note", "Receipt".
    const namesParties = rows.every((row) => isOfParty(row.text('kind')));
    const apart = { customer: keepsApart('ar'), supplier: keepsApart('ap') };
    const currencyOf = currencyReader(rows, choices);
    const checkOpening = detailsCheck();
    // A list of balances has one row for each party, which some programs number.
    const isBalance =
      choices.map['no'] === undefined ||
      (choices.map['date'] === undefined &&
        !/inv|bill|doc|ref|voucher|فاتور|مستند|سند/.test(wordsOf(choices.titles[choices.map['no']])));
    // A balance includes the invoices and advances that came before: only the rest is still to be imported. A party may have
    // several rows: the last one takes what the others have left.
    const isWhole = isBalance && !isAdvances;
    const left = new Map<string, number>();
    const last = new Map((isWhole ? rows : []).map((row) => [parties[sideOf(row) ?? 'customer'](row.text('party')) ?? '', row]));
    function cameFor(row: FileRow, ct: string, amount: number, before: number): number {
      const open = left.get(ct) ?? before;
      const shared = open * amount > 0 ? Math.sign(open) * Math.min(Math.abs(open), Math.abs(amount)) : 0;
      const came = last.get(ct) === row ? open : shared;
      left.set(ct, r2(open - came));
      return came;
    }
    return (row) => {
      const party = row.code('party');
      const side = sideOf(row);
      const isSupplier = side === 'supplier';
      const kind = side ?? 'customer';
      const written = amountOf(row, kind);
      const amount = isAdvances ? -Math.abs(written ?? 0) : (written ?? 0);
      const document = namesParties ? '' : wordsOf(row.text('kind'));
      const isPaid = isAdvances || (amount < 0 && !!document && !NO_PAYMENT.test(document));
      // A payment in advance without a number is told from a whole balance by a mark.
      const no = isWhole ? '' : (!isBalance && row.code('no')) || (choices.isLedger ? 'B/F' : isPaid ? 'ADV' : '');
      // The payments of a ledger have settled its invoices.
      const isApart = choices.isLedger ? undefined : apart[kind] !== false && (isPaid || (document ? false : undefined));
      const foreign = currencyOf(row, amount);
      const amt = foreign ? bookedAmount(amount, foreign.rate) : amount;
      const isForward = choices.isLedger && !row.text('no') && !row.text('date');
      const date = row.has('date') && !isForward ? row.date('date') : choices.date;
      const before = (isWhole && imported[kind].balances.get(parties[kind](party) ?? '')) || 0;
      // Parties who owe nothing, paid invoices and drafts.
      if (!amount && (written === 0 ? !before : !no))
        return { supplier: isSupplier, ct: '', no, date, due: date, amt, skip: L('صفر', 'Zero') };
      const ct =
        parties[kind](party) ??
        (isSupplier
          ? fail(`المورد غير موجود: ${party}`, `Supplier not found: ${party}`)
          : fail(`العميل غير موجود: ${party}`, `Customer not found: ${party}`));
      if (!side)
        return {
          ...{ supplier: false, ct, no, date, due: date, amt },
          choice: { list: 'invoiceSides', value: '', isOpen: true },
          skip: L('على عميل أم لمورد؟', 'Owed by a customer, or to a supplier?'),
        };
      if (!date && row.has('date')) fail('التاريخ غير صحيح', 'Invalid date');
      if (!amount && !before) fail('أدخل المبلغ المتبقي', 'Enter the open amount');
      checkOpening(isSupplier ? 'ap' : 'ar');
      const { invoices, whole } = imported[kind];
      const invoice = joined(ct, no);
      const repeated = seen.has(invoice);
      seen.add(invoice);
      const came = isWhole ? cameFor(row, ct, amt, before) : 0;
      const rest = r2(amt - came);
      const earlier = isWhole ? [] : (invoices.get(invoice) ?? []);
      const isImported = isWhole ? Math.abs(rest) <= halfUnit() : earlier.includes(r2(amt));
      if (no && earlier.length && !isImported) {
        const total = sum(earlier);
        const [ar, en] = isSupplier
          ? ['ألغِ تلك الفاتورة أولاً', 'Cancel that bill first']
          : amt < total
            ? ['صحح الفرق بإشعار دائن', 'Correct the difference with a credit note']
            : ['استورد الفرق وحده برقم آخر', 'Import only the difference, with another number'];
        fail(`مستوردة من قبل بمبلغ ${fmt(total)}. ${ar}`, `Already imported with ${fmt(total)}. ${en}`);
      }
      const warn = [
        // The same invoice may be listed in two parts, so this is only a warning.
        repeated && L('مكرر في الملف', 'Repeated in the file'),
        !!choices.date &&
          date > choices.date &&
          L(`بعد يوم الأرصدة، ${pfDate(choices.date)}`, `After the day of the balances, ${pfDate(choices.date)}`),
        !isBalance && !no && L('بلا رقم', 'Without a number'),
        rest < 0 && (isSupplier ? L('رصيد لنا', 'A balance in our favour') : L('رصيد له', 'A balance in their favour')),
        came !== 0 && L(`دون ${fmt(came)} استُوردت من قبل`, `Without ${fmt(came)} that came before`),
        foreign && ltr(`${foreign.cur} ${inCurrency(foreign.cur, () => fmt(amount))} × ${fmtRate(foreign.rate)}`),
      ].filter(Boolean);
      return {
        supplier: isSupplier,
        ct,
        no,
        date,
        // Other programs let an invoice be due before its date.
        due: row.date('due') > date ? row.date('due') : date,
        amt: rest,
        ...(amt < 0 && isApart !== undefined && { deposit: isApart }),
        ...(foreign && !came && { foreign }),
        ...(choices.choices[row.i] && { choice: { list: 'invoiceSides', value: side } }),
        ...(isImported && { skip: L('مستوردة من قبل', 'Already imported') }),
        ...(no &&
          whole.has(ct) &&
          !(isPaid && apart[kind]) && { skip: L('رصيده مستورد كله من قبل', 'Their whole balance is already imported') }),
        ...(warn.length && { warn: warn.join(' · ') }),
      };
    };
  },
  post: (rows) => withDetails(postInvoices(rows)),
});
