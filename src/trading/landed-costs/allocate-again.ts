import { same } from '../../cloud/merging/hash.rules.ts';
import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { repeatWith } from '../../cloud/sync/lost-work.ts';
import type { LandedCost } from './landed-costs.rules.ts';
import { allocationsOf, ldAlloc, postLandedCosts } from './landed-costs.ts';

/** Allocates costs again when somebody else has moved the goods at the same moment. Costs that are allocated already are left. */
export function allocateAgain({ changeset: { records } }: Lost): LandedCost | undefined {
  const record = records.find(({ list, before }) => list === 'landed' && !before)?.after as LandedCost | undefined;
  if (record?.status !== 'posted' || !same(record.nth, allocationsOf(record.grns))) return undefined;
  const { lines } = ldAlloc(record.grns, record.costs, record.basis);
  return lines.every(({ stockPart }, n) => stockPart === record.lines[n]?.stock) ? undefined : postLandedCosts(record);
}

export const install = (): void => repeatWith('landed costs', allocateAgain);
