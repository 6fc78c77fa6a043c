import { CO_ID, CURU, S, TEN } from '../../kernel/state.ts';
import { role } from '../../ledger/lookups.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import { isTrialBalance } from '../../ledger/posting/imported-balances.ts';
import { filesVat } from '../../ledger/vat/vat-periods.ts';
import { can, canRoute } from '../../tenancy/rights.ts';

/** The first steps of a new company, each tested on its books. */

declare module '../../ledger/records.ts' {
  interface CompanySettings {
    /** Somebody has hidden the first steps. */
    onboardDone?: boolean;
  }
}

export type StepKey = 'co' | 'ob' | 'ct' | 'inv' | 'us' | 'emp';

export interface OnboardingStep {
  k: StepKey;
  /** The screen on which it is done. */
  r: string;
  ok: boolean;
}

/** Whether balances were entered. Opening stock, invoices and assets have entries of their own. */
function hasOpening(): boolean {
  const opening = role('opening');
  return S.entries.some(
    (entry) =>
      // A whole trial balance leaves nothing on the account for opening balances.
      isTrialBalance(entry) || (entry.status === 'posted' && isManual(entry) && entry.lines.some(({ acc }) => acc === opening)),
  );
}

const STEPS: readonly [key: StepKey, route: string, isDone: () => boolean][] = [
  ['co', 'setup', () => (!!S.settings.company.vat || !filesVat()) && !!S.settings.company.cr],
  ['ob', 'import', hasOpening],
  ['ct', 'customers', () => S.contacts.some(({ kind }) => kind === 'customer')],
  ['inv', 'sales', () => S.sales.some(({ status, opening }) => status === 'issued' && !opening)],
  ['us', 'users', () => (TEN?.users ?? S.users).length > 1],
  ['emp', 'employees', () => S.employees.length > 0],
];

/** The steps that the user can take. */
export const obSteps = (): OnboardingStep[] =>
  STEPS.filter(([key, route]) => canRoute(route) && (key !== 'ob' || can('gl.create'))).map(([k, r, isDone]) => ({
    k,
    r,
    ok: isDone(),
  }));

export const obShow = (): boolean => !!CO_ID && !!CURU && !S.settings.onboardDone && obSteps().some(({ ok }) => !ok);
