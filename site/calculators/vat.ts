import { type Outcome, shown } from './outcome.ts';

/** Adds VAT to an amount, or finds it in an amount that includes it. */
export function vat(amount: number, rate: number, isIncluded: boolean): Outcome {
  if (rate < 0) return { figure: '—', caption: 'نسبة الضريبة لا تكون سالبة: أدخل صفراً أو أكثر.', rows: [] };
  const net = isIncluded ? amount / (1 + rate / 100) : amount;
  const tax = isIncluded ? amount - net : (amount * rate) / 100;
  return {
    figure: shown(tax),
    caption: `ضريبة القيمة المضافة ${rate}%`,
    rows: [
      ['قبل الضريبة', shown(net)],
      ['الضريبة', shown(tax)],
      ['الإجمالي شامل الضريبة', shown(net + tax)],
    ],
  };
}
