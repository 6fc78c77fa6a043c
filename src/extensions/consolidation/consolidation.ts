import { CO_ID, type CompanyData, S } from '../../kernel/state.ts';
import type { Named } from '../../kernel/texts.ts';
import { ADVANCES, advancesOn } from '../../ledger/balances/advances.ts';
import { periodCount } from '../../ledger/balances/period-count.ts';
import { booksOf, withBooks } from '../../ledger/books.ts';
import { addDays } from '../../ledger/dates.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { closedYearOf, isResult } from '../../ledger/posting/closings.ts';
import type { Account, AccountType, Bill, JournalLine, Sale } from '../../ledger/records.ts';
import type { Period } from '../../reports/periods.ts';
import type { TenantCompany } from '../../tenancy/records.ts';
import type { GroupCompany } from './consolidation.rules.ts';
import { cnCfg, cnCos, groupBooks } from './group-companies.ts';

/** The books of a group of companies as if they were one. Debits are positive, credits negative. */

/** Keys beside the account codes. */
export const CNX: Readonly<Record<string, Named & { type: AccountType }>> = {
  _ret: { type: 'equity', ar: 'الأرباح المبقاة والمرحلة', en: 'Retained earnings' },
  _cta: { type: 'equity', ar: 'احتياطي فروق ترجمة العملات', en: 'Translation reserve' },
  _icd: { type: 'equity', ar: 'فروق مطابقة الأرصدة بين شركات المجموعة', en: 'Intercompany reconciliation differences' },
  ...Object.fromEntries(ADVANCES.map((line) => [line.key, { ...line, type: line.beside === 'ap' ? 'liability' : 'asset' }])),
};

/** Amounts in the parent's currency by account code, or by a key of `CNX`. */
export type Column = Map<string, number>;

export type AccountInfo = Pick<Account, 'code' | 'type' | 'ar' | 'en'>;

/** Finds the account behind a code: in the chart of the parent, of the given books, or of any company. */
type FindAccount = (code: string, doc?: CompanyData) => AccountInfo;

export interface ConsolidatedCompany {
  company: TenantCompany;
  doc: CompanyData;
  /** Its translated balances. */
  col: Column;
  cur: string;
  /** Closing and average rate. */
  rc: number;
  ra: number;
  /** The parent's share in percent. */
  own: number;
  /** Profit of the period and total equity; a profit is positive. */
  plT: number;
  eqT: number;
}

/** An eliminated balance with other group companies. */
export interface EliminatedBalance {
  company: TenantCompany;
  code: string;
  v: number;
}

export interface ConsolidationResult extends Period {
  cos: TenantCompany[];
  per: Map<string, ConsolidatedCompany>;
  /** The sum of the companies, the eliminations, and both together. */
  A: Column;
  elim: Column;
  T: Column;
  /** What belongs to other owners, of equity and of the profit. */
  nciEq: number;
  nciPL: number;
  info: FindAccount;
  pres: string;
  recon: EliminatedBalance[];
}

const add = (column: Column, key: string, amount: number): void => {
  column.set(key, r2((column.get(key) ?? 0) + amount));
};

/** An amount at a rate. A receivable and the payable that mirrors it are rounded alike, so that they cancel out. */
const converted = (amount: number, rate: number): number => Math.sign(amount) * r2(Math.abs(amount * rate));

const total = (column: Column): number => sum([...column.values()]);

/**
 * Debit less credit by account. Without a bound, the period is open on that side. Entries that close a year count only in
 * balances at a date.
 */
function cnBal(
  doc: CompanyData,
  { from = '', to = '~' }: Partial<Period>,
  counts: (line: JournalLine) => boolean = () => true,
): Column {
  const balances: Column = new Map();
  for (const entry of doc.entries) {
    const { status, date, lines } = entry;
    if (status === 'draft' || date < from || date > to || (from && closedYearOf(entry, doc.entries))) continue;
    for (const line of lines) if (counts(line)) balances.set(line.acc, (balances.get(line.acc) ?? 0) + line.dr - line.cr);
  }
  return balances;
}

/** A name for comparison: without differences in spaces, letter case and the forms of alif and taa marbuta. */
const cnNorm = (name: string | undefined): string =>
  (name ?? '').replace(/\s+/g, ' ').replace(/[أإآ]/g, 'ا').replace(/ة/g, 'ه').trim().toLowerCase();

/** The customers and suppliers of a company that are other companies of the group, by VAT number or name. */
export function cnIC(doc: CompanyData, groupIds: readonly string[]): Set<string> {
  const group = cnCos()
    .filter(({ id }) => groupIds.includes(id))
    .map((company) => {
      const books = groupBooks(company.id);
      const { vat, ar, en } = books?.settings.company ?? {};
      return { books, vat, ar: cnNorm(ar || company.ar), en: cnNorm(en || company.en) };
    });
  const found = doc.contacts.filter((contact) => {
    const [ar, en] = [cnNorm(contact.ar), cnNorm(contact.en)];
    const match = group.find(
      (company) => (!!contact.vat && contact.vat === company.vat) || (!!ar && (ar === company.ar || (!!en && en === company.en))),
    );
    return !!match && match.books !== doc;
  });
  return new Set(found.map(({ id }) => id));
}

/** The first finding of a code holds for all companies, so that each classifies it alike. */
function accountFinder(): FindAccount {
  const chartOf = (doc: CompanyData): Map<string, Account> => new Map(doc.accounts.map((account) => [account.code, account]));
  const charts = new Map([S, ...cnCos().flatMap(({ id }) => groupBooks(id) ?? [])].map((doc) => [doc, chartOf(doc)]));
  const found = new Map<string, AccountInfo>();
  return (code, doc = S) => {
    const known = found.get(code);
    if (known) return known;
    const chart = [charts.get(S), charts.get(doc), ...charts.values()].find((accounts) => accounts?.has(code));
    const account = chart?.get(code) ?? { code, type: 'asset', ar: code, en: code };
    found.set(code, account);
    return account;
  };
}

/** The companies whose books can't be translated, as they have no exchange rate. Without them, the figures are incomplete. */
export const withoutRate = ({ per }: ConsolidationResult): ConsolidatedCompany[] =>
  [...per.values()].filter(({ rc, doc }) => !rc && doc.entries.some(({ status }) => status !== 'draft'));

/** The rates of a company that keeps its books in the currency. Without a closing rate, it is not translated. */
function ratesOf(currency: string, pres: string, { cr, ar }: GroupCompany): [closing: number, average: number] {
  if (currency === pres) return [1, 1];
  const closing = Number(cr) || 0;
  return [closing, Number(ar) || closing];
}

/** The account that a role has in the books of a company. */
const accountOfRole = (doc: CompanyData, role: string): string | undefined =>
  doc.accounts.find((account) => account.role === role)?.code;

/** The balances of a company in the parent's currency. What the rates leave open is the translation reserve. */
function translated(company: TenantCompany, doc: CompanyData, result: ConsolidationResult): ConsolidatedCompany {
  const { pres, from, to, info } = result;
  const settings = cnCfg().cos[company.id] ?? {};
  const cur = doc.settings.currency || pres;
  const [rc, ra] = ratesOf(cur, pres, settings);
  const col: Column = new Map();
  const enter = (code: string, amount: number): number => {
    if (amount) col.set(code, amount);
    return amount;
  };

  const [period, before] = [cnBal(doc, { from, to }), cnBal(doc, { to: addDays(from, -1) })];
  let [equity, loss, earlier, closed] = [0, 0, 0, 0];
  for (const [code, balance] of cnBal(doc, { to })) {
    const account = info(code, doc);
    if (isResult(account)) {
      const [current, open] = [period.get(code) ?? 0, before.get(code) ?? 0];
      loss += enter(code, converted(current, ra));
      earlier += open;
      closed += balance - current - open;
    } else {
      const amount = enter(code, converted(balance, rc));
      if (account.type === 'equity') equity -= amount;
    }
  }
  const retained = converted(earlier, rc);
  col.set('_ret', retained);
  // The results are listed as they were before the period's closing entries, so retained earnings must not have them, too.
  const moved = converted(closed, rc);
  if (moved) add(col, accountOfRole(doc, 'retained') ?? '_ret', moved);
  equity -= moved;
  const difference = r2(-total(col));
  if (Math.abs(difference) >= halfUnit()) col.set('_cta', difference);

  const own = company.id === CO_ID || settings.own === undefined || settings.own === '' ? 100 : settings.own;
  const plT = r2(-loss);
  return { company, doc, col, cur, rc, ra, own, plT, eqT: r2(equity - retained - difference + plT) };
}

/** Moves payments in advance to their own side, as in the financial position of the company. */
function separateAdvances({ doc, col, rc }: ConsolidatedCompany, to: string, partners: ReadonlySet<string>): void {
  if (!doc.entries.length) return;

  const advances = withBooks(doc, () => advancesOn([to], partners)(to));
  for (const { key, within } of ADVANCES) {
    const amount = (within === 'ar' ? 1 : -1) * converted(advances[key], rc);
    if (!amount) continue;
    add(col, accountOfRole(doc, within) ?? '', amount);
    add(col, key, -amount);
  }
}

/** Removes what a company has recorded with the others: balances, and the sales and purchases of the period. */
function eliminate(
  { company, doc, rc, ra }: ConsolidatedCompany,
  partners: ReadonlySet<string>,
  { elim, recon, from, to, info }: ConsolidationResult,
): void {
  if (!partners.size) return;

  // Receipts are recorded with the supplier, the bills that clear them are not: the account has no balance by party.
  const uncleared = accountOfRole(doc, 'grni');
  const balances = cnBal(
    doc,
    { to },
    ({ ct, acc }) => !!ct && partners.has(ct) && acc !== uncleared && !isResult(info(acc, doc)),
  );
  for (const [code, balance] of balances) {
    const v = converted(balance, rc);
    if (!v) continue;
    add(elim, code, -v);
    recon.push({ company, code, v });
  }

  const books = booksOf(doc);
  const count = (document: Sale | Bill): number => (partners.has(document.ct) ? periodCount(document, { from, to }, books) : 0);
  const trade = (code: string | undefined, amount: number): void => {
    if (code && amount) add(elim, code, amount);
  };
  const worth = ({ qty, price, disc = 0 }: { qty: number; price: number; disc?: number }): number =>
    converted(qty * price * (1 - disc / 100), ra);
  for (const sale of doc.sales)
    if (count(sale)) for (const line of sale.lines) trade(line.acc, sale.kind === 'cn' ? -worth(line) : worth(line));
  // Goods that came with a receipt end as cost of sales.
  const accountOf = (code: string): string | undefined => (code && code === uncleared ? accountOfRole(doc, 'cogs') : code);
  for (const bill of doc.bills) {
    const times = count(bill);
    if (times) for (const line of bill.lines) if (!line.asset) trade(accountOf(line.acc), -times * worth(line));
  }
}

/** Consolidates the companies whose books are loaded. */
export function consolidate(from: string, to: string): ConsolidationResult {
  const config = cnCfg();
  const cos = cnCos().filter(({ id }) => groupBooks(id) && (id === CO_ID || config.cos[id]?.on !== false));
  const result: ConsolidationResult = {
    cos,
    from,
    to,
    pres: S.settings.currency || 'SAR',
    info: accountFinder(),
    per: new Map(),
    A: new Map(),
    elim: new Map(),
    T: new Map(),
    recon: [],
    nciEq: 0,
    nciPL: 0,
  };
  const { per, A, elim, T } = result;
  const ids = cos.map(({ id }) => id);
  for (const company of cos) {
    const part = translated(company, groupBooks(company.id) as CompanyData, result);
    per.set(company.id, part);
    const others = (100 - part.own) / 100;
    result.nciEq = r2(result.nciEq + r2(part.eqT * others));
    result.nciPL = r2(result.nciPL + r2(part.plT * others));
    const partners = cnIC(part.doc, ids);
    separateAdvances(part, to, partners);
    for (const [code, amount] of part.col) add(A, code, amount);
    eliminate(part, partners, result);
  }
  for (const { code, dr, cr } of config.adj) if (code) add(elim, code, dr - cr);
  const difference = total(elim);
  if (Math.abs(difference) >= halfUnit()) elim.set('_icd', -difference);
  for (const [code, amount] of [...A, ...elim]) add(T, code, amount);
  return result;
}
