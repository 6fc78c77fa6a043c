import type { TenantRecord } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';

/** How many companies a subscriber may add. Operators may add more. */

const OF_TRIAL = 5;
const OF_SUBSCRIBER = 100;

/** Whether a subscriber has signed up and pays nothing yet. */
export const isTrial = ({ trial, price, bkPlan }: Partial<TenantRecord>): boolean => !!trial && !price && !bkPlan;

export function checkCompanies(subscriber: Partial<TenantRecord>, present: number): void {
  const most = isTrial(subscriber) ? OF_TRIAL : OF_SUBSCRIBER;
  if (present >= most)
    fail(
      `اشتراكك يشمل حتى ${most} ${most > 10 ? 'شركة' : 'شركات'}. راسل الدعم لإضافة المزيد`,
      `Your subscription includes up to ${most} companies. Ask support to add more`,
    );
}
