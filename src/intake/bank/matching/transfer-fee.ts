import { inRiyals } from './bank-patterns.ts';

/** The most that banks keep of a transfer: 3 %, or up to 25 riyals of a small one, but not more than a tenth or 100 riyals. */
export function highestTransferFee(amount: number): number {
  const worth = inRiyals(amount);
  return Math.min(worth * 0.1, Math.max(worth * 0.03, 25), 100) / inRiyals(1);
}
