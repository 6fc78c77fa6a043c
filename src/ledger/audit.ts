import { keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { CURU, S } from '../kernel/state.ts';

/** The most records that the trail keeps. */
export const AUDIT_LONGEST = 3000;

/** Adds a record to the audit trail and drops the oldest ones above the limit. */
export function audit(act: string, what: string, ref = ''): void {
  const trail = keep(S.audit);
  trail.push({ at: nowISO(), user: CURU?.username ?? 'system', act, what, ref });
  if (trail.length > AUDIT_LONGEST) trail.splice(0, trail.length - AUDIT_LONGEST);
}
