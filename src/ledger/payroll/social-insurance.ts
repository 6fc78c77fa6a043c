/** Rules of social insurance that don't need the books. */

/** The wage on which contributions are calculated, within its limits. Zero without a wage. */
export const insuredWage = (wage: number, { cap, min }: { cap?: number; min?: number }): number =>
  wage && Math.max(cap ? Math.min(wage, cap) : wage, min || 0);

/** Points that the new Saudi scheme adds to both shares, by the month from which they apply. */
const STEPS = [
  ['2028-07', 2],
  ['2027-07', 1.5],
  ['2026-07', 1],
  ['2025-07', 0.5],
] as const;

export const newSchemePoints = (ym: string): number => STEPS.find(([from]) => ym >= from)?.[1] ?? 0;
