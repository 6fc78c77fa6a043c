/*
 * Turns each subscriber's way of paying into dated steps that issue subscription invoices and
 * record payments, then posts the outcome to newly made books. The platform and its owner are
 * globals while this runs: billSubscribers sets them first, gathers the steps of all subscribers
 * into one dated run, and posts only when that run is over. The earlier globals return at the end,
 * also after an error.
 */
import { type DatedStep, day, inBooks, runDated } from '../src/assistant/demo-company/demo-books.rules.ts';
import { type CompanyData, OWNER, PLAT, type PlatformOwner, type PlatformStore, setOWNER, setPLAT } from '../src/kernel/state.ts';
import { completed } from '../src/kernel/steps.ts';
import { emptyCompany } from '../src/ledger/company.ts';
import { addDays, addMonths, todayISO } from '../src/ledger/dates.ts';
import { bTotals, type SubscriptionInvoice } from '../src/platform/billing/billing.rules.ts';
import { issueSubInvoice, keepBIL, recordSubPayment } from '../src/platform/billing/billing.ts';
import { missingMarks, postPending, writeMarks } from '../src/platform/billing/postings.ts';

/** The operator bills its subscribers, and keeps books of its own. */

export const OPERATOR = {
  ar: 'ترقل للحلول السحابية',
  en: 'Tarqel Cloud Solutions',
  vat: '310982145300003',
  cr: '1010611874',
  city: 'الرياض',
  address: 'طريق العليا، الرياض',
  email: 'billing@tarqel.example',
  iban: 'SA4420000001234567891234',
  country: 'SA',
};

/** How a subscriber pays: for how many months at once, and whether the last invoice is still open. */
export interface Paying {
  id: string;
  months: number;
  /**
   * How many months before today the first period begins.
   */
  since: number;
  owes?: boolean;
}

/**
 * With months 6 and since 8, periods begin 8 and 2 months ago. The first invoice is "new" and gets
 * paid, the second is "renew" and, if the subscriber owes, stays open because its period ends
 * after today. An unknown id gives no steps.
 */
function billing(platform: PlatformStore, { id, months, since, owes }: Paying): DatedStep[] {
  const tenant = platform.tenants.find((subscriber) => subscriber.id === id);
  if (!tenant) return [];
  const today = todayISO();
  const steps: DatedStep[] = [];
  const start = addMonths(today, -since);
  for (let from = start; from <= today; from = addMonths(from, months)) {
    const to = addDays(addMonths(from, months), -1);
    const paid = addDays(from, 5);
    let invoice: SubscriptionInvoice | undefined;
    steps.push(
      day(from, () => {
        invoice = issueSubInvoice(tenant, { from, to, qty: months, kind: from === start ? 'new' : 'renew' });
      }),
    );
    // Payment comes five days after the period begins, so a date still ahead is left out. Only the
    // last period can reach today, which is why owes leaves just that one open.
    if (paid > today || (owes && to >= today)) continue;
    steps.push(
      day(paid, () => {
        // The variable is filled when the step that issues the invoice runs, so that step must
        // come before this one.
        if (!invoice) return;
        const method = months > 1 ? 'bank' : 'card';
        recordSubPayment(id, { date: paid, amount: bTotals(invoice).total, method, inv: invoice.id });
      }),
    );
  }
  return steps;
}

/** Bills all subscribers and returns the operator's own books, in which everything is posted. */
export function billSubscribers(platform: PlatformStore, owner: PlatformOwner, subscribers: readonly Paying[]): CompanyData {
  const before = { PLAT, OWNER };
  const books = emptyCompany();
  const { ar, en, vat, cr, city } = OPERATOR;
  Object.assign(books.settings.company, { ar, en, vat, cr, city });
  setPLAT(platform);
  setOWNER(owner);
  try {
    Object.assign(keepBIL().seller, OPERATOR);
    runDated(subscribers.flatMap((subscriber) => billing(platform, subscriber)));
    inBooks(books, () => {
      const { months, errs } = completed(postPending());
      // Marks are written only if every posting succeeded; otherwise the caller gets an error and
      // no books.
      if (errs.length) throw new Error(errs.join('\n'));
      writeMarks(missingMarks(months));
    });
    return books;
  } finally {
    setPLAT(before.PLAT);
    setOWNER(before.OWNER);
  }
}
