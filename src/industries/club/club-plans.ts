/*
 * Checks a membership plan and stores it. The figures are cleaned first, then the checks run, and
 * only after them does anything change, so refused input leaves the plans as they were.
 */
import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { cPlan } from './club.ts';
import type { ClubPlan } from './club-plans.rules.ts';

/** Saves membership plans. */

const whole = (value: number): number => Math.max(0, Math.round(value));

/** Changes the plan with the id, or adds one without an id. Subscriptions keep their period, price and tax code. */
export function savePlan(entered: Omit<ClubPlan, 'id'>, id = ''): void {
  // Cleaned before the checks, so that they see what will be stored: 0.4 months becomes 0 and
  // needs days beside it, and -2 becomes 0. The price isn't rounded.
  const fields = {
    ...entered,
    months: whole(entered.months),
    days: whole(entered.days),
    freeze: whole(entered.freeze),
    visits: whole(entered.visits),
  };
  const { code, ar, months, days, price } = fields;
  if (!code || !ar) fail('الرمز والاسم مطلوبان', 'Code and name are required');
  if (!months && !days) fail('حدد مدة الباقة بالأشهر أو الأيام', 'Set the plan duration in months or days');
  if (!(price > 0)) fail('السعر أكبر من صفر', 'Price must be greater than zero');
  // The plan itself is left out, or it could not be saved again under its own code. Inactive plans
  // still occupy theirs.
  if (S.clubPlans.some((other) => other.id !== id && other.code === code)) fail('الرمز مستخدم', 'Code already used');

  const plan = cPlan(id);
  if (plan) Object.assign(keep(plan), fields);
  else keep(S.clubPlans).push({ ...fields, id: `P${uid()}` });
  audit('edit', 'membership plan', code);
}
