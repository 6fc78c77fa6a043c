import { S } from '../../../kernel/state.ts';
import { acc as accountOf, openBooks } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import type { BankLine } from '../bank.rules.ts';
import { payerIn } from '../bank-keywords.ts';
import { namesCards } from '../card-sales.ts';
import { leftFor, takeFrom } from './account-balances.ts';
import { anyOf } from './bank-patterns.ts';
import type { Context } from './bank-sources.ts';
import { UNSURE } from './entry-matches.ts';
import { partiesIn, type ReadLine } from './line-names.ts';

/**
 * Social insurance, VAT and zakat, found by their amount: each country has authorities of its own, and banks write their names in many
 * ways.
 */

/** The kinds of payments by the system role of the account on which they are owed. */
const KINDS = { gosi_pay: 'gosi', vat_pay: 'vat', zakat_pay: 'other' } as const;
type TaxRole = keyof typeof KINDS;
export const TAX_ROLES = Object.keys(KINDS) as TaxRole[];

/** Authorities are paid by transfer. */
const OTHER_WAYS = anyOf(
  (
    'cheque cheques check chq chqs chk cash atm cdm withdrawal wdl purchase purchases card loan loans instalment instalments ' +
    'installment installments emi financing murabaha tawarruq ' +
    'شيك شيكات نقد نقدي نقدا نقدية صراف سحب شراء مشتريات بطاقة قرض قروض قسط اقساط تمويل مرابحة تورق'
  ).split(' '),
);

/** Whether an account owes an amount: in all, or for one of several periods. */
function isOwed(line: Readonly<BankLine>, balances: Context['balances'], account: string): boolean {
  const amount = r2(-line.amt);
  const owed = leftFor(line, balances, account);
  const periods = [...(balances.get(account)?.values() ?? [])];
  return owed === amount || (owed > amount && periods.some((period) => r2(-period) === amount));
}

/** Whether the same payer text and amount stand in another line: a rent may be as high as the VAT of a period. */
function isRegular(line: Readonly<BankLine>, lines: readonly ReadLine[]): boolean {
  const payee = payerIn(bNorm(line.desc));
  return [...S.bankLines, ...lines.map((other) => other.line)].some(
    ({ id, amt, desc }) => id !== line.id && amt === line.amt && payerIn(bNorm(desc)) === payee,
  );
}

/** Finds the lines of exactly what is owed, among those that nothing else explains. */
export function* findTaxes(lines: readonly ReadLine[], { found, balances, staff }: Context): Generator<void, void> {
  for (const { line, text } of lines) {
    yield;
    if (line.amt >= 0 || found.has(line.id) || OTHER_WAYS.test(text) || namesCards(text)) continue;
    const role = TAX_ROLES.find((name) => isOwed(line, balances, openBooks.role(name) ?? ''));
    const account = accountOf(role && openBooks.role(role));
    // Social insurance is the same each month.
    if (!role || !account || partiesIn(text, staff).length || (role !== 'gosi_pay' && isRegular(line, lines))) continue;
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
