/*
 * Turns the figures of a study into a graded sentence and formats single figures as text. The
 * cases of the verdict are tried in order, so each one relies on those before it having failed.
 * The formatters give a placeholder for an undefined figure.
 */
import { L } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import type { StudyFigures } from './study-figures.ts';

/** The figures of a study in words. */

export interface StudyVerdict {
  /** Viable, marginal or not viable: green, amber, red. */
  g: 'g' | 'a' | 'r';
  text: string;
}

export function fsVerdict({ npv, irr, payback, r, N }: StudyFigures): StudyVerdict {
  // Without an IRR, a positive NPV falls through to the amber case below.
  if (irr === undefined && npv <= 0)
    return {
      g: 'r',
      text: L(
        'غير مجدٍ: التدفقات لا تسترد الاستثمار خلال مدة الدراسة',
        'Not viable: cash flows do not recover the investment within the study period',
      ),
    };
  // With r = 0.10 and N = 10, green needs an IRR above 0.12 and a payback of at most 7 years; an
  // undefined payback does not prevent it.
  if (npv > 0 && irr !== undefined && irr > r + 0.02 && (payback === undefined || payback <= 0.7 * N))
    return {
      g: 'g',
      text: L(
        'مجدٍ: صافي القيمة الحالية موجب والعائد الداخلي أعلى من معدل الخصم بهامش مريح',
        'Viable: positive NPV and an IRR comfortably above the discount rate',
      ),
    };
  // A positive NPV that missed one of the margins above.
  if (npv > 0)
    return {
      g: 'a',
      text: L(
        'مجدٍ بهامش محدود: النتيجة حساسة للافتراضات، راجع جدول الحساسية',
        'Marginally viable: sensitive to assumptions; check the sensitivity grid',
      ),
    };
  return {
    g: 'r',
    text: L('غير مجدٍ عند معدل الخصم الحالي: صافي القيمة الحالية سالب', 'Not viable at this discount rate: negative NPV'),
  };
}

/** A rate as a percentage. */
export const fsP = (rate: number | undefined, decimals = 1): string =>
  rate === undefined || !Number.isFinite(rate) ? '—' : `${fmt(rate * 100, decimals)}%`;

/** A payback period. */
export const fsY = (years: number | undefined): string =>
  years === undefined ? L('لا يسترد', 'Not recovered') : `${fmt(years, 1)} ${L('سنة', 'yrs')}`;

/** A ratio with two decimals. */
export const ratio = (value: number | undefined, unit = ''): string => (value === undefined ? '—' : value.toFixed(2) + unit);
