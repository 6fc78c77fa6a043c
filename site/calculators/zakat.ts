/*
 * Estimates the zakat a company owes from figures of its balance sheet. It sums additions and
 * deductions here and leaves the base, the rate and the limits of the share to the shared rules.
 */
import { zakatBase, zakatDue, zakatRate, zakatShare } from '../../src/extensions/zakat/zakat-base.rules.ts';
import { type Outcome, shown } from './outcome.ts';

export interface ZakatFigures {
  equity: number;
  provisions: number;
  loans: number;
  profit: number;
  fixedAssets: number;
  investments: number;
  losses: number;
  /** The share of the owners who owe zakat, in percent. */
  share: number;
  isHijri: boolean;
}

/**
 * The longer year raises the rate: 2.5% for 354 days becomes 2.5777% for 365.
 */
const DAYS = { hijri: 354, gregorian: 365 };

export function zakat(figures: ZakatFigures): Outcome {
  const { equity, provisions, loans, profit, fixedAssets, investments, losses } = figures;
  // Loans count as far as they paid for assets that are deducted.
  const additions = equity + provisions + Math.min(loans, fixedAssets + investments) + profit;
  const deductions = fixedAssets + investments + losses;
  // The profit is passed on its own because the base can't fall below it: additions of 100 less
  // deductions of 300 still give a base of 100.
  const base = zakatBase(additions - deductions, profit);
  const rate = zakatRate(figures.isHijri ? DAYS.hijri : DAYS.gregorian);
  // The limited share is used for both the amount and its row, so an input of 150 counts and shows
  // as 100%.
  const share = zakatShare(figures.share);
  return {
    figure: shown(zakatDue(base, rate, share)),
    caption: 'ريال زكاة تقديرية',
    rows: [
      ['الإضافات', shown(additions, 0)],
      ['الحسميات', shown(deductions, 0)],
      ['الوعاء الزكوي', shown(base, 0)],
      ['حصة الملكية الخاضعة', `${share}%`],
      ['النسبة', `${rate}%`],
    ],
  };
}
