/*
 * Schemas for the ledger's main records: journal entries, sales, bills, vouchers, offsets, stock
 * documents and moves, VAT settlements and audit records. Plain objects such as `line`, `document`
 * and `tracking` hold members that several records share, and are spread into each schema. They
 * are constants evaluated on loading, so each has to stand above the schemas that use it. The
 * schemas check the shape of one record; whether its sums agree or its references exist isn't
 * checked here.
 */
import { z } from 'zod';
import type {
  AuditRecord,
  Bill,
  BillLine,
  Cents,
  DocCurrency,
  EntrySource,
  JournalEntry,
  JournalLine,
  Offset,
  Sale,
  SaleLine,
  StockDoc,
  StockDocLine,
  StockMove,
  VatSettlement,
  Voucher,
  VoucherAlloc,
  VoucherEdit,
  VoucherLine,
} from '../../src/ledger/records.ts';
import type { RecognisedRevenue } from '../../src/platform/billing/own-books.rules.ts';
import { amount, blank, cents, code, day, formOf, id, maybe, moment, month, notNegative, text, typed } from './form.ts';
import { paymentLink, tillPayment } from './trading.ts';
import { handover, scanVerification } from './warehouse.ts';

/** Fields that the approval workflow adds to a draft. */
const approvable = { pending: maybe.text, rejectNote: maybe.text, approvedBy: maybe.text };
/**
 * Spread into the lines of sales and bills and also into the lines of `currency`, so both keep
 * these members in the same form.
 */
const keptRate = { rate: maybe.percentage, rateTax: maybe.text, withVat: maybe.flag };

export const source = formOf<EntrySource>()({ t: text, id: maybe.text });

/**
 * Every member is required, so a line without a project or contact still has to send `proj` and
 * `ct` as text.
 */
const journalLine = formOf<JournalLine>()({ acc: text, dr: amount, cr: amount, proj: text, cc: text, ct: text, note: text });

/**
 * Debits and credits aren't compared: a single line with `dr` 100 and `cr` 0 passes, so a
 * successful check doesn't mean that the entry balances. `closes` and `paysVat` take `false` as a
 * value apart from null or missing, and code that tests them only for truth would lose that
 * difference. Only `closes` also takes a blank day.
 */
export const journalEntry = formOf<JournalEntry>()({
  ...approvable,
  id,
  no: code,
  date: blank.day,
  memo: text,
  ref: text,
  src: source.nullish(),
  status: z.enum(['draft', 'posted']),
  lines: z.array(journalLine),
  at: moment,
  reversedBy: maybe.text,
  reversalOf: maybe.text,
  closes: z.union([blank.day, z.literal(false)]).nullish(),
  paysVat: z.union([day, z.literal(false)]).nullish(),
  payrollMonth: maybe.month,
  revenueOf: maybe.text,
  autoRev: maybe.flag,
  once: maybe.text,
  allocates: z.array(text).nullish(),
  opening: maybe.flag,
  brings: z.array(text).nullish(),
  along: z.array(text).nullish(),
  found: maybe.count,
  deposit: maybe.flag,
  typed: z.array(journalLine).nullish(),
  subRevenue: z.array(formOf<RecognisedRevenue>()({ inv: text, month, amt: amount })).nullish(),
});

/**
 * These use `typed` instead of the number schemas of `line`, and each may be missing or null.
 */
const typedFigures = { qty: typed.nullish(), price: typed.nullish(), disc: typed.nullish() };

/**
 * `nullish` is applied to the whole schema, so `document` can take `fc` as it is and a document
 * may go without a currency. Unlike in `line`, `tax` is optional in these lines.
 */
const currency = formOf<DocCurrency>()({
  cur: text,
  rate: notNegative,
  lines: z.array(formOf<DocCurrency['lines'][number]>()({ ...keptRate, ...typedFigures, tax: maybe.text })),
}).nullish();

/**
 * Quantity and price can't be below zero. A sale of the kind `cn` therefore can't be written as -2
 * pieces: `kind` alone tells it from an `inv`, and code that adds up sales has to apply the sign.
 */
const line = {
  ...keptRate,
  desc: text,
  descEn: maybe.text,
  qty: notNegative,
  price: notNegative,
  disc: maybe.percentage,
  tax: text,
  acc: text,
  proj: maybe.text,
  cc: maybe.text,
  item: maybe.text,
  from: maybe.text,
};

/**
 * The members that sales and bills have in common. Both spread this first, so a member of the same
 * name further down in their schemas would replace the one from here. `date` may be blank, but
 * `created` has to be a moment.
 */
const document = {
  ...approvable,
  id,
  no: code,
  created: moment,
  ct: text,
  date: blank.day,
  due: maybe.day,
  proj: maybe.text,
  cc: maybe.text,
  notes: maybe.text,
  opening: maybe.flag,
  divides: maybe.flag,
  fc: currency,
  je: maybe.text,
  ref: maybe.text,
};

/**
 * `issuedAt`, `icv` and `uuid` may be missing, which lets drafts pass, but the schema doesn't
 * demand them of an `issued` sale. Where a line has `cents`, all three of its figures are required
 * together.
 */
export const sale = formOf<Sale>()({
  ...document,
  aiDoc: maybe.text,
  kind: z.enum(['inv', 'cn']),
  status: z.enum(['draft', 'issued']),
  orig: maybe.text,
  dn: maybe.text,
  part: maybe.flag,
  lines: z.array(
    formOf<SaleLine>()({
      ...line,
      of: maybe.count,
      sns: z.array(text).nullish(),
      cents: formOf<Cents>()({ gross: cents, disc: cents, vat: cents }).nullish(),
    }),
  ),
  issuedAt: maybe.moment,
  icv: maybe.count,
  uuid: maybe.text,
  ext: maybe.text,
  rep: maybe.text,
  contract: maybe.text,
  period: maybe.day,
  order: maybe.text,
  pos: maybe.flag,
  posPay: tillPayment.nullish(),
  subInvoice: maybe.text,
  pay: paymentLink.nullish(),
});

/**
 * Lines extend the shared `line` with members for assets. These don't depend on each other here: a
 * line with `asset` set passes without `assetCat` or `life`.
 */
export const bill = formOf<Bill>()({
  ...document,
  aiDoc: maybe.text,
  status: z.enum(['draft', 'approved', 'void']),
  supRef: maybe.text,
  grn: maybe.text,
  order: maybe.text,
  lines: z.array(
    formOf<BillLine>()({ ...line, asset: maybe.flag, assetCat: maybe.text, life: maybe.months, assets: z.array(text).nullish() }),
  ),
  wht: maybe.notNegative,
  whtCat: maybe.text,
  whtRate: maybe.percentage,
});

/** The fields that users enter for a receipt or payment, without those that posting adds. The same goes for stock documents. */
const voucherFields = {
  kind: z.enum(['rcpt', 'pay']),
  date: day,
  method: text,
  amount: notNegative,
  ct: maybe.text,
  counterAcc: maybe.text,
  lines: z.array(formOf<VoucherLine>()({ acc: text, amt: amount, memo: maybe.text, proj: maybe.text })).nullish(),
  alloc: z.array(formOf<VoucherAlloc>()({ doc: text, amt: notNegative })).nullish(),
  proj: maybe.text,
  fxAdj: maybe.amount,
  fc: formOf<NonNullable<Voucher['fc']>>()({ cur: text, rate: notNegative, amount }).nullish(),
  fee: maybe.notNegative,
  payee: maybe.text,
  memo: maybe.text,
  ref: maybe.text,
  edited: maybe.moment,
  editedBy: maybe.text,
  history: z
    .array(
      formOf<VoucherEdit>()({
        at: moment,
        by: text,
        date: blank.day,
        amount,
        ct: text,
        counterAcc: text,
        method: text,
        memo: text,
        je: text,
      }),
    )
    .nullish(),
  payroll: maybe.text,
  gosiFor: maybe.text,
  vatFor: maybe.text,
  spentBy: maybe.text,
  bankLine: maybe.text,
  cardFee: maybe.text,
  pos: maybe.text,
  payFor: maybe.text,
  loan: maybe.text,
  subReceipt: maybe.text,
};
/**
 * The type leaves out the five members that `voucher` adds below. A further member that posting
 * fills in has to be added to this list and to `voucher`, not to `voucherFields`.
 */
export const voucherInput = formOf<Omit<Voucher, 'id' | 'no' | 'status' | 'created' | 'je'>>()(voucherFields);
/**
 * Takes the same fields as the input, so whatever a user may enter can also be stored.
 */
export const voucher = formOf<Voucher>()({
  ...voucherFields,
  id,
  no: code,
  status: z.enum(['posted', 'cancelled', 'editing']),
  created: moment,
  je: text,
});

/**
 * `from` is plain text here and not a day, unlike `from` in a VAT settlement.
 */
export const offset = formOf<Offset>()({
  id,
  kind: z.enum(['rcpt', 'pay']),
  ct: text,
  date: day,
  from: text,
  doc: text,
  amt: notNegative,
  fxAdj: maybe.amount,
  je: maybe.text,
  with: maybe.text,
  until: maybe.day,
});

/**
 * Shared by the lines of stock documents and by stock moves, so a bin, a lot, an expiry and serial
 * numbers have the same form in both.
 */
export const tracking = { bin: maybe.text, lot: maybe.text, exp: maybe.lastDay, sns: z.array(text).nullish() };

/**
 * `qty` and `value` may be below zero, unlike the quantity of a sales line, while `cost` may not.
 * `wh2` isn't tied to `kind`: a `trn` without a second warehouse passes this check.
 */
const stockFields = {
  kind: z.enum(['grn', 'dn', 'trn', 'adj']),
  date: day,
  wh: text,
  wh2: maybe.text,
  ct: maybe.text,
  proj: maybe.text,
  memo: maybe.text,
  adjAcc: maybe.text,
  lines: z.array(
    formOf<StockDocLine>()({
      ...tracking,
      item: text,
      qty: amount,
      cost: maybe.notNegative,
      value: maybe.amount,
      bin2: maybe.text,
      picked: maybe.flag,
      dn: maybe.text,
    }),
  ),
  creditNote: maybe.text,
  countId: maybe.text,
  opening: maybe.flag,
  mfg: maybe.text,
  order: maybe.text,
  billed: maybe.text,
  invoiced: maybe.text,
  credited: maybe.text,
};
/**
 * The type is picked by the keys of `stockFields`, so a member added there belongs to the input at
 * once. A member that only posting sets has to go into `stockDocument` instead.
 */
export const stockInput = formOf<Pick<StockDoc, keyof typeof stockFields>>()(stockFields);
/**
 * `total` may be below zero, as the values of the lines may be. `verify` and `handover` can be
 * missing or null.
 */
export const stockDocument = formOf<StockDoc>()({
  ...approvable,
  ...stockFields,
  id,
  no: code,
  status: z.enum(['posted', 'cancelled']),
  created: moment,
  je: maybe.text,
  total: amount,
  nth: maybe.count,
  verify: scanVerification.nullish(),
  handover: handover.nullish(),
});

/**
 * Names its item and warehouse itself, whereas a line of a stock document relies on the `wh` of
 * its document. `doc` is required, so no move passes without one.
 */
export const stockMove = formOf<StockMove>()({
  ...tracking,
  id,
  doc: text,
  date: day,
  item: text,
  wh: text,
  qty: amount,
  value: amount,
  receipt: maybe.text,
  sold: maybe.amount,
  dn: maybe.text,
});

/**
 * `status` knows only `posted`: a settlement can't be kept as a draft. `net` isn't derived from
 * the other figures, so `out` 150 and `inn` 40 pass with any amount as `net`, not just 110.
 */
export const vatSettlement = formOf<VatSettlement>()({
  id,
  no: code,
  from: day,
  to: day,
  date: day,
  out: amount,
  inn: amount,
  net: amount,
  je: text,
  status: z.literal('posted'),
  after: maybe.text,
  filed: maybe.amount,
  moved: z.array(text).nullish(),
});

/**
 * `at` is plain text here, not a `moment` as in the other records, so its format isn't checked.
 */
export const auditRecord = formOf<AuditRecord>()({ at: text, user: text, act: text, what: text, ref: text });
