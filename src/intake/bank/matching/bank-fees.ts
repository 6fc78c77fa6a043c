import { MOST_KEPT } from '../card-sales.ts';
import { inRiyals } from './bank-patterns.ts';

/** The most that a bank may keep of an amount, or add to it. */
export type HighestFee = (amount: number) => number;

export const noFee: HighestFee = () => 0;
export const highestCardFee: HighestFee = (amount) => amount * MOST_KEPT;

/** For a transfer: 3 %, or up to 25 riyals of a small one, but not more than a tenth or 100 riyals. */
export const highestTransferFee: HighestFee = (amount) => {
  const worth = inRiyals(amount);
  return Math.min(worth * 0.1, Math.max(worth * 0.03, 25), 100) / inRiyals(1);
};
