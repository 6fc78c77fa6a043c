import { inRiyals } from './bank-patterns.ts';

const HIGHEST_SHARE = 0.03;
const HIGHEST_RIYALS = 100;

/** The most that banks keep of a transfer. */
export const highestTransferFee = (amount: number): number => Math.min(amount * HIGHEST_SHARE, HIGHEST_RIYALS / inRiyals(1));
