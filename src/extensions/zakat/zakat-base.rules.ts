import { r4 } from '../../ledger/money.ts';

/** How zakat follows from its base. */

/** Percent for a Hijri year, and its days. */
export const ZAKAT_RATE = 2.5;
const HIJRI_YEAR = 354;

/** The rate in percent for a year of so many days. */
export const zakatRate = (days: number): number => r4((ZAKAT_RATE * days) / HIJRI_YEAR);

/** The share in percent of the owners who owe zakat. */
export const zakatShare = (share: number): number => Math.min(100, Math.max(0, share));

/** The base is never below the adjusted profit, nor below zero. */
export const zakatBase = (computed: number, profit: number): number => Math.max(0, computed, profit);

export const zakatDue = (base: number, rate: number, share: number): number => (base * rate * share) / 10_000;
