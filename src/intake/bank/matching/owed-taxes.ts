import { readingOnce } from '../../../kernel/read-once.ts';
import { S } from '../../../kernel/state.ts';
import { acc as accountOf, openBooks } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import { periodsDue } from '../../../ledger/vat/vat-periods.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { payerIn } from '../bank-keywords.ts';
import { namesCards } from '../card-sales.ts';
import { leftFor, takeFrom } from './account-balances.ts';
import { anyOf, CASH, CHEQUE, PURCHASE, WITHHELD } from './bank-patterns.ts';
import type { Context } from './bank-sources.ts';
import { UNSURE } from './entry-matches.ts';
import type { ReadLine } from './line-names.ts';

/**
 * Social insurance, VAT and zakat, found by their amount: each country has authorities of its own, and banks write their names in many
 * ways.
 */

/** The kinds of payments by the system role of the account on which they are owed. */
const KINDS = { gosi_pay: 'gosi', vat_pay: 'vat', zakat_pay: 'other' } as const;
type TaxRole = keyof typeof KINDS;
export const TAX_ROLES = Object.keys(KINDS) as TaxRole[];

/** Authorities are paid by transfer. */
const OTHER_WAYS = anyOf([
  ...[CHEQUE, CASH, PURCHASE],
  'atm|withdrawal|wdl|card|loans?|instal+ments?|emi|financing|murabaha|tawarruq',
  'صراف|سحب|بطاقة|قرض|قروض|قسط|اقساط|تمويل|مرابحة|تورق',
]);

/** Zakat is paid once a year: a text that names no tax is about something else of the same amount. */
const TAXES = anyOf('zakat tax taxes vat zatca gazt fta nbr gta زكاة ضريبة ضريبية ضرائب'.split(' '));

/** Whether an account owes an amount: in all, or for one of several periods. */
function isOwed(line: Readonly<BankLine>, balances: Context['balances'], account: string): boolean {
  const amount = r2(-line.amt);
  const owed = leftFor(line, balances, account);
  const periods = [...(balances.get(account)?.values() ?? [])];
  return owed === amount || (owed > amount && periods.some((period) => r2(-period) === amount));
}

/** The VAT of the last period before each of these days that is still to be settled: many pay before that. */
const vatToSettle = (days: readonly string[]): Map<string, number | undefined> =>
  readingOnce(() => new Map([...new Set(days)].map((day) => [day, periodsDue(day).at(-1)?.owed])));

/** Whether another line has the same payee and amount: a rent may be as high as the VAT of a period. */
function isRegular(line: Readonly<BankLine>, lines: readonly ReadLine[]): boolean {
  const payee = payerIn(bNorm(line.desc));
  return [...S.bankLines, ...lines.map((other) => other.line)].some(
    ({ id, amt, desc }) => id !== line.id && amt === line.amt && payerIn(bNorm(desc)) === payee,
  );
}

/** Finds the lines of exactly what is owed, among those for which nothing else was suggested. */
export function* findTaxes(
  lines: readonly ReadLine[],
  suggestions: ReadonlyMap<string, BankSuggestion | null>,
  { found, balances }: Context,
): Generator<void, void> {
  const isUnknown = ({ line, text }: ReadLine): boolean =>
    line.amt < 0 &&
    !found.has(line.id) &&
    !suggestions.get(line.id) &&
    !OTHER_WAYS.test(text) &&
    !WITHHELD.test(text) &&
    !namesCards(text);
  const payments = lines.filter(isUnknown);
  if (!payments.length) return;
  const accounts = TAX_ROLES.map((name) => openBooks.role(name));
  for (const { line } of lines) {
    const account = suggestions.get(line.id)?.acc;
    if (account && accounts.includes(account)) takeFrom(balances, account, line);
  }
  const toSettle = vatToSettle(payments.map(({ line }) => line.date));
  const vatPaid = balances.get(openBooks.role('vat_pay') ?? '') ?? new Map<string, number>();
  const isUnsettled = ({ date, amt }: Readonly<BankLine>): boolean =>
    toSettle.get(date) === -amt && ![...vatPaid.values()].some((paid) => r2(paid) === -amt);
  for (const { line, text } of payments) {
    yield;
    const role = TAX_ROLES.find(
      (name) =>
        (name !== 'zakat_pay' || TAXES.test(text)) &&
        (isOwed(line, balances, openBooks.role(name) ?? '') || (name === 'vat_pay' && isUnsettled(line))),
    );
    const account = accountOf(role && openBooks.role(role));
    // Social insurance is the same each month.
    if (!role || !account || (role !== 'gosi_pay' && isRegular(line, lines))) continue;
    takeFrom(balances, account.code, line);
    found.set(line.id, {
      kind: KINDS[role],
      acc: account.code,
      src: 'match',
      conf: UNSURE,
      why: `هذا المبلغ مستحق على حساب ${account.ar || account.en}`,
      whyEn: `Just this amount is owed on ${account.en || account.ar}`,
    });
  }
}
