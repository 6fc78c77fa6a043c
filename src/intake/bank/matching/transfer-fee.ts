import { inRiyals } from './bank-patterns.ts';

/** The most that banks keep of a transfer: 3 %, or 25 riyals of a small one, of which it is a tenth at most, and never more than 100. */
export function highestTransferFee(amount: number): number {
  const worth = inRiyals(amount);
  return Math.min(worth * 0.1, Math.max(worth * 0.03, 25), 100) / inRiyals(1);
}
