import { S } from '../kernel/state.ts';
import type { CompanyData, TaxCode } from './records.ts';

export const RC = { code: 'RC', ar: 'خدمات مستوردة (احتساب عكسي)', en: 'Imported services (reverse charge)' };
export const IM = { code: 'IM', ar: 'سلع مستوردة (ضريبة مدفوعة في الجمارك)', en: 'Imported goods (VAT paid at customs)' };

const rateOf = (taxes: readonly TaxCode[], code: string): number => taxes.find((tax) => tax.code === code)?.rate ?? 0;

/** The tax code that applies: imported services and goods always take the standard rate. */
export function tax(code: string): TaxCode {
  const { taxes } = S.settings;
  const row = taxes.find((tax) => tax.code === code) ?? { code, ar: code, en: code, rate: 0 };
  return code === 'RC' || code === 'IM' ? { ...row, rate: rateOf(taxes, 'S'), buy: true, rc: code === 'RC' } : row;
}

/** Adds missing tax codes to a document when it is opened, and updates the rates of imports. */
export function ensureTaxes(d: CompanyData): CompanyData {
  const { taxes } = d.settings;
  if (!Array.isArray(taxes)) return d;
  for (const names of [RC, IM]) {
    const row = taxes.find((tax) => tax.code === names.code) ?? { ...names, rate: 0 };
    if (!taxes.includes(row)) taxes.push(row);
    Object.assign(row, { rate: rateOf(taxes, 'S'), buy: true });
  }
  return d;
}
