import { keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { CURU, S } from '../kernel/state.ts';

/** As many records the trail keeps, the newest. */
export const AUDIT_LONGEST = 3000;

/** Writes a change of the books into the audit trail, which keeps the newest records. */
export function audit(act: string, what: string, ref = ''): void {
  const trail = keep(S.audit);
  trail.push({ at: nowISO(), user: CURU?.username ?? 'system', act, what, ref });
  if (trail.length > AUDIT_LONGEST) trail.splice(0, trail.length - AUDIT_LONGEST);
}
