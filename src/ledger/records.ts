import type { CompanyData } from '../kernel/state.ts';

/**
 * The records of a company's books. Later modules add fields of their own by declaration merging
 * (`declare module './records.ts' { interface Sale { pay?: … } }`); every save, copy and merge
 * keeps fields that it does not know. Dates are YYYY-MM-DD, months YYYY-MM, times ISO 8601 in UTC.
 *
 * Amounts are in the company's currency. A draft has an empty `no` and no entry, `je`, until it is posted. A field that
 * refers to another record has its id, one that refers to an account its code.
 */

export type { CompanyData };

declare module '../kernel/state.ts' {
  interface CompanyData {
    created: string;
    settings: CompanySettings;
    accounts: Account[];
    contacts: Contact[];
    employees: Employee[];
    projects: Project[];
    items: Item[];
    warehouses: Warehouse[];
    assetCats: AssetCategory[];
    itemCats: ItemCategory[];
    assets: FixedAsset[];
    entries: JournalEntry[];
    sales: Sale[];
    bills: Bill[];
    vouchers: Voucher[];
    offsets: Offset[];
    stockDocs: StockDoc[];
    moves: StockMove[];
    depRuns: DepRun[];
    conversions: CategoryConversion[];
    payrolls: PayrollRun[];
    vatReturns: VatSettlement[];
    seq: NumberSeq;
    audit: AuditRecord[];
    demo: boolean;
    hrSet?: HrSettings;
  }
}

export interface CompanyIdentity {
  ar: string;
  en: string;
  vat: string;
  cr: string;
  city: string;
  cityEn: string;
  address: string;
  addressEn: string;
  phone: string;
  email: string;
  /** Two letters; the country profile sets it. */
  country: string;
}

export interface TaxCode {
  code: string;
  ar: string;
  en: string;
  /** Percent. */
  rate: number;
  /** Used on purchases only. */
  buy?: boolean;
  /** Reverse charge: the buyer assesses the tax. */
  rc?: boolean;
}

/** Social-insurance rates in percent of the contributory wage. */
export interface GosiSettings {
  saudiEe: number;
  saudiEr: number;
  otherEr: number;
  otherEe?: number;
  cap: number;
  min?: number;
  base?: string;
  bhEos?: boolean;
  saving?: { on: boolean; rate?: number; from?: string };
}

/** Settings for leave, overtime and end of service. Missing ones have their default. */
export interface HrSettings {
  /** Days of annual leave, at first and after five years. */
  annual?: number;
  annual5?: number;
  otRate?: number;
  /** The wage behind the end-of-service award. */
  eosWage?: 'full' | 'basic';
  /** The company's time zone in minutes ahead of UTC; without it, that of its country. */
  tz?: number;
}

/**
 * The periods for which VAT is returned: months, two months each (`b`), or quarters that end in March, June, September and
 * December. Quarters that end a month after (`q1`) or two months after (`q2`) are assigned in the Emirates.
 */
export type VatCycle = 'm' | 'b' | 'q' | 'q1' | 'q2';

/** From a day on, VAT is returned for other periods. */
export interface VatCycleChange {
  from: string;
  cycle: VatCycle;
}

export interface ComplianceSettings {
  /** What earlier releases had in place of `vatCycle`. */
  vatFreq?: 'q' | 'm';
}

export interface CompanySettings {
  company: CompanyIdentity;
  currency: string;
  /** First month and day of the fiscal year, MM-DD. */
  fyStart: string;
  /** The last locked day; empty: none. */
  lockDate: string;
  /** Days from invoice to due date. */
  paymentTerms: number;
  /** How stock issues are valued: at the moving average, or first in, first out. */
  costing?: 'avg' | 'fifo';
  taxes: TaxCode[];
  gosi: GosiSettings;
  prefixes: Record<string, string>;
  /** The first periods of the company. Missing: as usual in the country. */
  vatCycle?: VatCycle;
  /** What has followed since. */
  vatChanges?: VatCycleChange[];
  comp?: ComplianceSettings;
}

/** The last counter value used, by numbering key. */
export type NumberSeq = Record<string, number>;

export interface AuditRecord {
  at: string;
  user: string;
  act: string;
  what: string;
  ref: string;
}

export type AccountType = 'asset' | 'liability' | 'equity' | 'revenue' | 'expense';

export interface Account {
  code: string;
  parent: string | null;
  type: AccountType;
  ar: string;
  en: string;
  /** A header only sums the accounts below it. */
  postable: boolean;
  active: boolean;
  role: string | null;
  cash?: boolean;
  /** On the direct-costs header: everything below counts as direct cost. */
  direct?: boolean;
  /** The employee whose personal account it is. */
  emp?: string;
  empKind?: 'cur' | 'adv' | 'cust';
  hr?: 1;
  /** The fixed asset whose own account it is. */
  fa?: string;
  /** The asset category for which it was opened. */
  faCat?: string;
  /** Its assets have moved to accounts of their own. */
  converted?: boolean;
}

export interface Contact {
  id: string;
  kind: 'customer' | 'supplier';
  code: string;
  ar: string;
  en: string;
  /** Two letters; missing: the company's country. */
  country?: string;
  vat?: string;
  cr?: string;
  phone?: string;
  email?: string;
  /** The address of a party outside Saudi Arabia; the fields of the Saudi national address begin with `na`. */
  address?: string;
  city?: string;
  naBuilding?: string;
  naStreet?: string;
  naDistrict?: string;
  naPostal?: string;
  naAdditional?: string;
  naUnit?: string;
  naShort?: string;
  /** Days from invoice to due date. */
  terms?: number;
  /** Credit limit of a customer; 0: none. */
  limit?: number;
  /** The sales representative of a customer. */
  rep?: string;
  iban?: string;
  active?: boolean;
}

export interface Employee {
  id: string;
  code: string;
  ar: string;
  en: string;
  /** Nationality, two letters. */
  nat?: string;
  /** Job title. */
  title?: string;
  titleEn?: string;
  /** `project` for project staff, else administration. */
  dept?: string;
  proj?: string;
  cc?: string;
  basic?: number;
  housing?: number;
  transport?: number;
  other?: number;
  hire?: string;
  end?: string;
  iban?: string;
  active?: boolean;
  /** False: not insured. */
  gosi?: boolean;
  /** Registered under the new Saudi social-insurance system. */
  gosiNew?: boolean;
  /** No income tax is withheld. */
  itaxOff?: boolean;
  /** Supports dependants. */
  dependants?: boolean;
  accs?: { cur?: string; adv?: string; cust?: string };
}

export interface Project {
  id: string;
  code: string;
  ar: string;
  en: string;
  ct?: string;
  cc?: string;
  start?: string;
  end?: string;
  /** Cost budget; 0: none. */
  budget?: number;
  status?: 'active' | 'closed';
  /** Offered for new documents, closed or not. */
  active?: boolean;
}

export interface Item {
  id: string;
  code: string;
  ar: string;
  en: string;
  type: 'stock' | 'service';
  cat?: string;
  tax?: string;
  unit?: string;
  unitAr?: string;
  price?: number;
  /** Standard cost. */
  cost?: number;
  revAcc?: string;
  expAcc?: string;
  /** The quantity at which it is to be ordered again. */
  reorder?: number;
  active?: boolean;
}

export interface Warehouse {
  id: string;
  code: string;
  ar: string;
  en: string;
  city?: string;
  active?: boolean;
}

export interface ItemCategory {
  id: string;
  code: string;
  ar: string;
  en: string;
  invAcc: string;
  cogsAcc: string;
  revAcc: string;
  adjAcc: string;
  active?: boolean;
}

export interface AssetCategory {
  id: string;
  code: string;
  ar: string;
  en: string;
  /** The accounts for cost, accumulated depreciation and the monthly charge. */
  assetAcc: string;
  accAcc: string;
  expAcc: string;
  /** Default useful life in months. */
  life: number;
  /** Every asset has its own pair of accounts; absent: decided on first use. */
  perAsset?: boolean;
  active?: boolean;
}

/** Fields that the approval workflow adds to a draft. */
export interface Approvable {
  /** The open approval request. */
  pending?: string;
  rejectNote?: string;
  approvedBy?: string;
}

export interface JournalLine {
  acc: string;
  dr: number;
  cr: number;
  proj: string;
  cc: string;
  ct: string;
  note: string;
}

/** A line as callers pass it. Missing fields are empty or zero. */
export type LineInput = Partial<JournalLine> & { acc: string };

export interface EntrySource {
  /** The kind of record, such as `sale`; `SRC` in `src/documents/entry-source.ts` has the names of all. */
  t: string;
  id?: string;
}

export interface JournalEntry extends Approvable {
  id: string;
  no: string;
  date: string;
  memo: string;
  ref: string;
  src?: EntrySource;
  status: 'draft' | 'posted';
  lines: JournalLine[];
  at: string;
  reversedBy?: string;
  reversalOf?: string;
  /**
   * The last day of the year that the entry closes; false when somebody has said that it closes none. A reversal has that of
   * the entry that it reverses.
   */
  closes?: string | false;
  /**
   * The last day of the period whose VAT the entry pays; false when somebody has said that it pays none. Without an answer,
   * its lines tell.
   */
  paysVat?: string | false;
  /**
   * Identifies the reason of the entry, such as a month of a schedule. There can be only one posted entry for each,
   * even if two people post at the same time.
   */
  once?: string;
  /** The balances of another system, as they were imported. */
  opening?: boolean;
  /** The lines as somebody has typed them, for when their approval is refused. What they lack may be left out on purpose. */
  typed?: JournalLine[];
  /** What an import brings with the entry: balances of accounts, a party or an asset, each with its number among the imports. */
  brings?: string[];
  /** Other entries of the same import: they are stored together, or none of them. */
  along?: string[];
  /** How many details a trial balance has found when it was imported, such as invoices; or details, how many trial balances. */
  found?: number;
  /**
   * For the credit of a customer or supplier that was taken over from another system. True: a payment in advance, which
   * that system had on an account of its own. False: a credit note among the invoices. Missing: not known. The statement of
   * financial position shows it in the same place until it is used.
   */
  deposit?: boolean;
}

export interface KeptRate {
  /** The tax rate in force when the document was issued; it counts while the line keeps that tax code. */
  rate?: number;
  rateTax?: string;
  /** The price was agreed with its VAT, so that amount is rounded, and VAT is what it has above the net amount. */
  withVat?: boolean;
}

/** A document in another currency: its rate, and its lines as they were entered, before they were booked. */
export interface DocCurrency {
  cur: string;
  rate: number;
  lines: (KeptRate & { tax?: string })[];
}

/** What rounding adds to the amounts of a credit note's line, so that the notes of an invoice come to its amounts. */
export interface Cents {
  gross: number;
  disc: number;
  vat: number;
}

/** What a credit note's line has of the invoice. */
export interface CreditedPart {
  /** The place of the credited line among those of the invoice. Notes of earlier releases don't have it. */
  of?: number;
  cents?: Cents;
}

export interface SaleLine extends KeptRate, CreditedPart {
  item?: string;
  /** The delivery from which it was loaded. */
  from?: string;
  desc: string;
  descEn?: string;
  qty: number;
  /** For one unit, before discount and VAT. */
  price: number;
  /** Percent. */
  disc?: number;
  tax: string;
  acc: string;
  proj?: string;
  cc?: string;
}

export interface Sale extends Approvable {
  id: string;
  no: string;
  kind: 'inv' | 'cn';
  status: 'draft' | 'issued';
  created: string;
  ct: string;
  date: string;
  due?: string;
  proj?: string;
  cc?: string;
  notes?: string;
  /** The document's number in another system: the customer's, the store's or the previous software's. */
  ref?: string;
  /** Carries a balance of the system before. */
  opening?: boolean;
  /** Names a part of what its trial balance has on the account of customers or suppliers, see `dividesBalance`. */
  divides?: boolean;
  /** The invoice that a credit note credits. */
  orig?: string;
  /** The earlier delivery that it invoices. Goods that leave after the invoice name it in `StockDoc.invoiced`. */
  dn?: string;
  /** Whether it charges only a part of that delivery, of which others can invoice the rest. False once it was credited in full. */
  part?: boolean;
  lines: SaleLine[];
  fc?: DocCurrency | null;
  je?: string;
  issuedAt?: string;
  /** The running number and the id by which the tax authority knows the document. Opening balances have none. */
  icv?: number;
  uuid?: string;
}

export interface BillLine extends KeptRate {
  desc: string;
  descEn?: string;
  acc: string;
  qty: number;
  /** For one unit, before discount and VAT. */
  price: number;
  /** Percent. */
  disc?: number;
  tax: string;
  proj?: string;
  cc?: string;
  /** The line buys fixed assets, one for each unit, which approval adds to the register. */
  asset?: boolean;
  assetCat?: string;
  /** Useful life of the assets in months; missing: that of their category. */
  life?: number;
  /** The item that was ordered. A goods receipt brings it into stock, not the bill. */
  item?: string;
  /** The goods receipt from which it was loaded. */
  from?: string;
  /** The ids of the assets that the line has added to the register. */
  assets?: string[];
}

export interface Bill extends Approvable {
  id: string;
  no: string;
  status: 'draft' | 'approved' | 'void';
  created: string;
  ct: string;
  /** The number that the supplier has given it. */
  supRef?: string;
  date: string;
  due?: string;
  proj?: string;
  cc?: string;
  /** The earlier goods receipt that it bills. Goods that come in after the bill name it in `StockDoc.billed`. */
  grn?: string;
  notes?: string;
  ref?: string;
  /** Carries a balance of the system before. */
  opening?: boolean;
  /** Names a part of what its trial balance has on the account of customers or suppliers, see `dividesBalance`. */
  divides?: boolean;
  lines: BillLine[];
  fc?: DocCurrency | null;
  je?: string;
  /** Withheld tax, set at approval. */
  wht?: number;
  /** The kind of payment, such as rent or royalties, and its rate in percent. */
  whtCat?: string;
  whtRate?: number;
}

export interface DocTotals {
  /** Before discount and VAT. */
  gross: number;
  disc: number;
  /** After the discount, before VAT. */
  net: number;
  vat: number;
  /** Reverse-charge tax: assessed by the buyer, not billed. */
  rcv: number;
  total: number;
}

/** The part of a voucher that settles an invoice or a bill. */
export interface VoucherAlloc {
  doc: string;
  amt: number;
}

export interface VoucherLine {
  acc: string;
  amt: number;
  memo?: string;
  proj?: string;
}

/** A voucher as it was before a correction. */
export interface VoucherEdit {
  /** When it was corrected. */
  at: string;
  /** The name of the user who corrected it. */
  by: string;
  date: string;
  amount: number;
  ct: string;
  counterAcc: string;
  method: string;
  memo: string;
  /** The entry that it had, which is reversed. */
  je: string;
}

export interface Voucher {
  id: string;
  no: string;
  kind: 'rcpt' | 'pay';
  /** `editing` only while a correction is being posted. */
  status: 'posted' | 'cancelled' | 'editing';
  created: string;
  date: string;
  /** The cash or bank account. */
  method: string;
  /** What was received or paid, before the bank fee. */
  amount: number;
  /** The customer who pays or the supplier who is paid. Otherwise `counterAcc` has the account on the other side. */
  ct?: string;
  counterAcc?: string;
  /** When there are several accounts on the other side. `counterAcc` is the first of them. */
  lines?: VoucherLine[];
  /** What it was posted for. The rest is on account; an `Offset` says what has used it since. */
  alloc?: VoucherAlloc[];
  proj?: string;
  /** Exchange difference of a foreign-currency settlement: it changes the balance of `ct` by `amount + fxAdj`. */
  fxAdj?: number;
  /** What was received or paid in the currency of the document, at the rate of that day. */
  fc?: { cur: string; rate: number; amount: number };
  /** Charged by the bank in addition: it lowers what a receipt brings and raises what a payment costs. */
  fee?: number;
  /** Who has paid or was paid, when it is no contact. */
  payee?: string;
  memo?: string;
  ref?: string;
  je: string;
  /** When and by whom it was last corrected. */
  edited?: string;
  editedBy?: string;
  history?: VoucherEdit[];
  /** The payroll whose salaries it pays. */
  payroll?: string;
  /** The payroll whose social insurance it pays. */
  gosiFor?: string;
  /** The VAT settlement that it pays. */
  vatFor?: string;
  /** The employee whose expenses or final settlement it pays. */
  spentBy?: string;
  /** The line of a bank statement that it was posted from. */
  bankLine?: string;
  /** How a customer has paid at the till: `cash` or `card`. `Sale.pos` only says that the sale was made there. */
  pos?: string;
  /** The invoice whose payment link the customer has used. */
  payFor?: string;
  /** The employee's advance that this payment paid out. */
  loan?: string;
}

/**
 * An amount on the account of a customer or a supplier, such as a payment in advance, that was set against an invoice or a
 * bill. The balance of the party stays the same, except for an exchange difference: only that has an entry.
 */
export interface Offset {
  id: string;
  /** As on receipts from customers and payments to suppliers. */
  kind: Voucher['kind'];
  ct: string;
  date: string;
  /** The receipt, the payment or the manual entry with which the amount came on account. */
  from: string;
  doc: string;
  /** What it takes off the balance of the document. */
  amt: number;
  /** The exchange difference: this amount less what it uses of the amount on account. */
  fxAdj?: number;
  /** The entry of the difference. */
  je?: string;
  /** The first of several amounts that were set against documents in one step: they are saved together or not at all. */
  with?: string;
  /** The day on which the amount went back to the account. */
  until?: string;
}

/** Bin, lot, expiry date and serial numbers of a quantity, for tracked items. */
export interface Tracking {
  bin?: string;
  lot?: string;
  exp?: string;
  sns?: string[];
}

export type StockKind = 'grn' | 'dn' | 'trn' | 'adj';

export interface StockDocLine extends Tracking {
  item: string;
  /** Negative when an adjustment takes goods out. */
  qty: number;
  /** For one unit. Entered for goods that come in; for those that go out, it follows from the value. */
  cost?: number;
  /** Of the whole line, positive also for goods that go out. */
  value?: number;
  /** The bin to which a transfer brings the goods. */
  bin2?: string;
  /** The bin and the lot were chosen by the system, not by the user. */
  picked?: boolean;
  /** The delivery with which returned goods had left. */
  dn?: string;
}

export interface StockDoc extends Approvable {
  id: string;
  no: string;
  kind: StockKind;
  status: 'posted' | 'cancelled';
  created: string;
  date: string;
  wh: string;
  /** The warehouse to which a transfer brings the goods. */
  wh2?: string;
  /** The supplier of a goods receipt, the customer of a delivery. */
  ct?: string;
  proj?: string;
  memo?: string;
  /** The offset account of an adjustment; for a goods receipt, the inventory account on which its bill has put the goods. */
  adjAcc?: string;
  lines: StockDocLine[];
  je?: string;
  /** The value of all lines, less what an adjustment takes out. */
  total: number;
  /**
   * The bill of a goods receipt and the invoice of a delivery, whichever of the two came first. Nothing of them is left to be billed
   * or invoiced. Invoices that charge a part of a delivery name it in `Sale.part`.
   */
  billed?: string;
  invoiced?: string;
  /** The invoice of a delivery that was credited in full since: its credit notes can still bring the goods back. */
  credited?: string;
  /** The number of a goods receipt among those of its bill, or of a return among those of its credit note: no goods come in twice. */
  nth?: number;
  /** The credit note whose goods an adjustment brings back. */
  creditNote?: string;
  /** The stock count whose differences an adjustment posts. */
  countId?: string;
  /** The production order for which an adjustment takes out material or brings in the product. */
  mfg?: string;
  /** The stock that was imported from another system. */
  opening?: boolean;
}

export interface StockMove extends Tracking {
  id: string;
  /** The id of the stock document, with the suffix `REVERSAL` for moves that cancel it. */
  doc: string;
  date: string;
  item: string;
  wh: string;
  /** Quantity and value are negative for goods that go out. */
  qty: number;
  value: number;
  /** Landed costs: the goods receipt whose units they belong to, and what they charged to cost of sales besides. */
  receipt?: string;
  sold?: number;
  /** The delivery with which returned goods had left. */
  dn?: string;
}

export interface FixedAsset {
  id: string;
  code: string;
  ar: string;
  en: string;
  cat: string;
  date: string;
  cost: number;
  /** The part of the cost that is never depreciated. */
  salvage: number;
  /** Useful life in months. */
  life: number;
  /** The first month that is depreciated. */
  depStart: string;
  /** Depreciation before it was taken over from another system. What was posted since is in `DepRun`, not here. */
  openAccum: number;
  /** `cancelled`: removed, after its entry was reversed. An asset without an entry is deleted. */
  status: 'active' | 'disposed' | 'cancelled';
  location: string;
  serial: string;
  /** The employee who has it. */
  custodian?: string;
  proj?: string;
  /**
   * How an asset without a supplier bill got into the books: bought for cash, taken over with the opening balances, or not at
   * all, as it is only registered.
   */
  funding?: 'cash' | 'opening' | 'none';
  /** The earlier system didn't have it: its cost comes on top of the trial balance. */
  unlisted?: boolean;
  /** The bill that bought it. */
  src?: EntrySource;
  supplier?: string;
  /** The entry that posted its cost. An asset from a bill or from an imported trial balance has none of its own. */
  je?: string;
  /** Accounts of its own for cost and accumulated depreciation. Missing: those of its category. */
  assetAcc?: string;
  accAcc?: string;
  /** For an asset bought for cash: the account that paid, and the VAT on top of the cost. */
  method?: string;
  vat?: number;
  dispDate?: string;
  /** The price before VAT. */
  proceeds?: number;
  dispJe?: string;
  /** Negative: a loss. */
  dispGain?: number;
  /** VAT on the price. */
  dispVat?: number;
  /** The account that received the proceeds. */
  dispMethod?: string;
  /** Straight line, or double declining balance. */
  depMethod?: 'sl' | 'ddb';
}

/** Moves the assets of a category from one shared pair of accounts to a pair for each asset. */
export interface CategoryConversion {
  id: string;
  cat: string;
  date: string;
  /** The earlier, shared accounts. */
  assetAcc: string;
  accAcc: string;
  lines: { asset: string; cost: number; accum: number }[];
  je: string;
}

export interface DepRun {
  id: string;
  no: string;
  period: string;
  date: string;
  lines: { asset: string; amt: number }[];
  status: 'posted' | 'cancelled';
  total: number;
  je?: string;
}

export interface PayLine extends Partial<PayAdjustments> {
  emp: string;
  basic: number;
  housing: number;
  transport: number;
  other: number;
  gross: number;
  gosiEe: number;
  gosiEr: number;
  ded: number;
  itax: number;
  net: number;
  dept: string;
  proj: string;
  cc: string;
  loans?: LoanAllocation[];
  /** How many employees the line adds up, for users who may not see what each of them earns. */
  people?: number;
}

/** Adjustments to an employee's pay for a month's attendance, leave and pay items. */
export interface PayAdjustments {
  /** Overtime. */
  ot: number;
  add: number;
  /** Days outside employment. */
  proDed: number;
  absDed: number;
  lateDed: number;
  lvDed: number;
  /** Penalties and other deductions. */
  pen: number;
}

export interface LoanAllocation {
  /** The loan. */
  id: string;
  amt: number;
}

export interface PayrollRun extends Approvable {
  id: string;
  no: string;
  period: string;
  date: string;
  lines: PayLine[];
  status: 'draft' | 'posted' | 'cancelled';
  je?: string;
}

export interface VatSettlement {
  id: string;
  no: string;
  from: string;
  to: string;
  date: string;
  out: number;
  inn: number;
  net: number;
  je: string;
  status: 'posted';
  /** The net of the return when it was settled; documents may be dated into the period later. */
  filed?: number;
  /** The settlement before this one. */
  after?: string;
  /** The entries after the period that have taken its VAT back to the tax accounts, or settled it. */
  moved?: string[];
}
