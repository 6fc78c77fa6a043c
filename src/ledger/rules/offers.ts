import { type AnyRecord, type Books, joined, type ListName, parted, type RecordOf } from '../books.ts';
import { isPosted } from '../posting/collections.ts';
import { isOfOther } from '../posting/same-party.ts';
import type { Account, BillLine, Contact, SaleLine } from '../records.ts';
import { addBookRule } from './book-rules.ts';
import { valuesAt } from './references.ts';

/** What a posted record may name is what the page offers in its fields: an expense account, a supplier, an invoice. */

interface Offer<L extends ListName = ListName, O extends ListName = ListName> {
  /** The field, as list and path: `['sales', 'lines.acc']`. */
  in: readonly [list: L, path: string];
  /** The list whose records it names. */
  of: O;
  /** Which of them; all by default. */
  fits?: (named: Readonly<RecordOf<O>>, record: Readonly<RecordOf<L>>) => boolean;
  /** Whether the field can't be empty. */
  needed?: true;
}

const offers = new Map<string, Offer[]>();

/** Modules call it for the fields of their own lists. */
export function offer<L extends ListName, O extends ListName>(field: Offer<L, O>): void {
  const [list] = field.in;
  offers.set(list, [...(offers.get(list) ?? []), field as unknown as Offer]);
}

const isCustomer = ({ kind }: Contact): boolean => kind === 'customer';
const isSupplier = ({ kind }: Contact): boolean => kind === 'supplier';
/** What customers owe and suppliers are owed is posted in their names, and money by receipts and payments. */
export const isOfParty = ({ role }: Account): boolean => role === 'ar' || role === 'ap';
export const isLineAccount = (account: Account): boolean => !isOfParty(account) && !account.cash;
/** What an invoice can credit: revenue, what is earned later, or the balances from before the start. */
const isSoldOn = ({ type, role, emp }: Account): boolean =>
  type === 'revenue' || (type === 'liability' && role !== 'ap' && !emp) || role === 'opening';
const isNotOfParty = (account: Account): boolean => !isOfParty(account);
/** An account on which goods, fixed assets or prepaid costs can be: not one with what customers or employees owe. */
export const holdsGoods = (account: Account): boolean => account.type === 'asset' && isLineAccount(account) && !account.emp;

offer({ in: ['sales', 'ct'], of: 'contacts', fits: isCustomer, needed: true });
// Credit notes take over the accounts of their invoice, which may be older.
offer({
  in: ['sales', 'lines.acc'],
  of: 'accounts',
  fits: (account, { kind }) => (kind === 'cn' ? isLineAccount(account) : isSoldOn(account)),
});
offer({ in: ['sales', 'orig'], of: 'sales' });
offer({ in: ['bills', 'ct'], of: 'contacts', fits: isSupplier, needed: true });
offer({ in: ['bills', 'lines.acc'], of: 'accounts', fits: isLineAccount });
// The lines as they were entered in another currency, with which the editor opens the document again.
for (const list of ['sales', 'bills'] as const) offer({ in: [list, 'fc.lines.acc'], of: 'accounts' });
offer({
  in: ['vouchers', 'ct'],
  of: 'contacts',
  fits: (contact, { kind }) => (kind === 'rcpt' ? isCustomer : isSupplier)(contact),
});
offer({ in: ['vouchers', 'counterAcc'], of: 'accounts', fits: isNotOfParty });
offer({ in: ['vouchers', 'lines.acc'], of: 'accounts', fits: isNotOfParty });
offer({ in: ['vouchers', 'payFor'], of: 'sales' });
offer({ in: ['vouchers', 'history.ct'], of: 'contacts' });
offer({ in: ['vouchers', 'history.counterAcc'], of: 'accounts' });
offer({ in: ['vouchers', 'history.method'], of: 'accounts', fits: ({ cash }) => !!cash });
offer({ in: ['vouchers', 'history.je'], of: 'entries' });
offer({
  in: ['stockDocs', 'ct'],
  of: 'contacts',
  fits: (contact, { kind }) => (kind === 'grn' ? isSupplier : isCustomer)(contact),
});
offer({
  in: ['stockDocs', 'adjAcc'],
  of: 'accounts',
  // Production takes its materials from the goods and brings them back. Opening stock may have come with a trial balance.
  fits: (account, { kind, opening }) =>
    kind !== 'adj' ||
    !['asset', 'liability'].includes(account.type) ||
    account.role === 'wip' ||
    (!!opening && holdsGoods(account)),
});
// Within one warehouse, its moves would cancel out on any day.
offer({ in: ['stockDocs', 'wh2'], of: 'warehouses', fits: ({ id }, { wh }) => id !== wh });
offer({ in: ['stockDocs', 'billed'], of: 'bills' });
offer({ in: ['stockDocs', 'invoiced'], of: 'sales' });
offer({ in: ['stockDocs', 'credited'], of: 'sales' });
offer({ in: ['stockDocs', 'creditNote'], of: 'sales', fits: ({ kind }, d) => kind === 'cn' && d.kind === 'adj' });
for (const [list, kind] of [['sales', 'dn'] as const, ['bills', 'grn'] as const])
  offer({ in: [list, 'lines.from'], of: 'stockDocs', fits: (d, { ct }) => d.kind === kind && !isOfOther(ct, d) });
offer({ in: ['stockDocs', 'lines.dn'], of: 'stockDocs', fits: ({ kind }) => kind === 'dn' });
offer({ in: ['moves', 'receipt'], of: 'stockDocs' });
offer({ in: ['moves', 'dn'], of: 'stockDocs', fits: ({ kind }) => kind === 'dn' });
offer({ in: ['vatReturns', 'after'], of: 'vatReturns' });
offer({ in: ['items', 'revAcc'], of: 'accounts', fits: isSoldOn });
offer({ in: ['itemCats', 'invAcc'], of: 'accounts', fits: holdsGoods });
offer({ in: ['itemCats', 'cogsAcc'], of: 'accounts', fits: ({ type }) => type === 'expense' });
offer({ in: ['itemCats', 'revAcc'], of: 'accounts', fits: ({ type }) => type === 'revenue' });
offer({ in: ['itemCats', 'adjAcc'], of: 'accounts', fits: ({ type }) => type === 'expense' || type === 'revenue' });
for (const list of ['assetCats', 'conversions'] as const)
  for (const field of ['assetAcc', 'accAcc']) offer({ in: [list, field], of: 'accounts', fits: holdsGoods });
offer({ in: ['assetCats', 'expAcc'], of: 'accounts', fits: ({ type }) => type === 'expense' });

/** The tax codes of an invoice or a bill that its lines don't offer, as some are for purchases only, or whose rate they don't keep. */
function wrongTaxes(list: string, { lines }: AnyRecord, { settings }: Books): unknown[] {
  if (list !== 'sales' && list !== 'bills') return [];
  const isOffered = ({ tax, rate, rateTax }: SaleLine | BillLine): boolean =>
    typeof rate === 'number' &&
    rateTax === tax &&
    settings.taxes.some(({ code, buy }) => code === tax && !(buy && list === 'sales'));
  return (lines as (SaleLine | BillLine)[]).filter((line) => line.tax && !isOffered(line));
}

/** The values of a record that its fields don't offer. */
function* wrongIn(list: string, record: AnyRecord, books: Books): Generator<unknown> {
  yield* wrongTaxes(list, record, books);
  for (const {
    in: [, path],
    of,
    fits,
    needed,
  } of offers.get(list) ?? []) {
    const values = valuesAt(record, path);
    if (needed && !values.length) yield path;
    for (const value of new Set(values)) {
      const named = books.find(of, String(value));
      if (!named || fits?.(named as never, record as never) === false) yield value;
    }
  }
}

addBookRule('offer', {
  // Accounts and parties may change later.
  changesOnly: true,
  touches: (list) => (offers.has(list) ? (record) => [joined(list, String(record['id']))] : undefined),
  check(key, books) {
    const [list, id] = parted(key) as [ListName, string];
    const record = books.find(list, id) as AnyRecord | undefined;
    if (!record || !isPosted(list, record)) return undefined;
    const by = [...wrongIn(list, record, books)].length;
    const no = record['no'] || record['code'] || '';
    return by
      ? {
          ar: `في ${no} حساب أو طرف أو مستند أو رمز ضريبة لا تقبله هذه الخانة`,
          en: `${no} has an account, party, document or tax code that this field does not offer`,
          by,
        }
      : undefined;
  },
});
