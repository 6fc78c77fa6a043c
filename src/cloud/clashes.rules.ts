import type { CompanyData } from '../ledger/records.ts';
import { NAMED, namesIn } from '../ledger/references.ts';
import { cjs, hashOf } from './hash.rules.ts';
import { type CompanyPatch, type IdRecord, isRecArr, type PatchOp } from './patch.rules.ts';

/** Where the work of two does not simply go together. */

export interface Clash {
  /** What I have changed and others have changed differently. */
  lost: CompanyPatch;
  /** Whether it can go without anything else that I have done: it is master data, a draft or a setting. */
  alone: boolean;
}

const recordsIn = (doc: CompanyData, list: string): IdRecord[] => {
  const held = doc[list as 'sales'];
  return isRecArr(held) ? held : [];
};

function standsAlone({ c, r }: PatchOp): boolean {
  const { status, pending } = (r ?? {}) as { status?: string; pending?: string };
  return c in NAMED || c === 'itemCats' || (status === 'draft' && !pending);
}

/** What of my changes others have made otherwise. */
export function clashOf({ ops, keys, ...rest }: CompanyPatch, theirs: CompanyData): Clash {
  const held = new Map(ops.map(({ c }) => [c, new Map(recordsIn(theirs, c).map((one) => [one.id, one]))]));
  const lost = ops.filter(({ c, id, r, h }) => {
    const other = held.get(c)?.get(id);
    return (other ? hashOf(other) : null) !== h && cjs(other) !== cjs(r);
  });
  return { lost: { ...rest, ops: lost, keys }, alone: lost.every(standsAlone) && keys.every(({ k }) => k !== 'accounts') };
}

/** The records of a master list that are gone from the merged document although my changes name them. */
export function missedIn(merged: CompanyData, base: CompanyData, master: string, { ops }: CompanyPatch): IdRecord[] {
  const there = new Set(recordsIn(merged, master).map((one) => one.id));
  const gone = recordsIn(base, master).filter((one) => !there.has(one.id));
  const named = (place: (typeof NAMED)[string][number]): unknown[] =>
    ops.flatMap(({ c, r }) => (c === place[0] && r ? namesIn({ ...r }, place) : []));
  const names = new Set(gone.length ? NAMED[master]?.flatMap(named) : []);
  return gone.filter((one) => names.has(one.id));
}
