import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { repeatWith } from '../../cloud/sync/lost-work.ts';
import { S } from '../../kernel/state.ts';
import type { Leave } from '../records.rules.ts';
import { recordLeave } from './leaves.ts';

/** When two people record leave for one employee at the same moment, the second is recorded again if the balance allows it. */

/** The leave that a lost change has recorded, if another user's leave was saved first under the same `nth`. */
function leaveIn({ changeset: { records, members } }: Lost): Leave | undefined {
  const [change, ...others] = records;
  if (change?.list !== 'leaves' || change.before || others.length || members.length) return undefined;
  const leave = change.after as unknown as Leave;
  const isTaken = S.leaves.some(({ emp, type, nth }) => nth && emp === leave.emp && type === leave.type && nth === leave.nth);
  return isTaken ? leave : undefined;
}

/** Records a lost leave again, with the balance that the other leave has left. */
export function recordAgain(lost: Lost): Leave | undefined {
  const leave = leaveIn(lost);
  return leave && recordLeave({ ...leave, note: leave.note ?? '' });
}

export const install = (): void => repeatWith('leave', recordAgain);
