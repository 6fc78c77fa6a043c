import type { Named } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { openAccount } from '../../ledger/role-account.ts';

/** Tax that a company keeps back from payments to suppliers, by the law of its country. */

export interface WithholdingCategory extends Required<Named> {
  /** Unique within its country. */
  key: string;
  /** In percent of the amount before VAT. */
  rate: number;
}

declare module '../../ledger/records.ts' {
  interface Contact {
    /** The withholding category of a supplier's bills; empty: none. */
    whtCat?: string;
  }
}

const category = (key: string, ar: string, en: string, rate: number): WithholdingCategory => ({ key, ar, en, rate });

/** By country. */
export const WHT_CATS: Readonly<Record<string, readonly WithholdingCategory[]>> = {
  SA: [
    category('mgmt', 'أتعاب الإدارة', 'Management fees', 20),
    category('roy', 'الإتاوات والعوائد', 'Royalties', 15),
    category('tech', 'خدمات فنية واستشارية', 'Technical and consulting services', 5),
    category('rent', 'الإيجار', 'Rent', 5),
    category('div', 'أرباح موزعة وعوائد قروض', 'Dividends and loan returns', 5),
    category('ins', 'تأمين وتذاكر طيران وشحن واتصالات دولية', 'Insurance, air tickets, freight, international telecom', 5),
    category('oth', 'مدفوعات أخرى لغير مقيم', 'Other payments to non-residents', 15),
  ],
  EG: [
    category('sup', 'توريدات ومقاولات (محلي)', 'Supplies and contracting (local)', 1),
    category('svc', 'خدمات (محلي)', 'Services (local)', 3),
    category('com', 'عمولات (محلي)', 'Commissions (local)', 5),
    category('nr', 'غير مقيم: إتاوات وخدمات وفوائد', 'Non-resident: royalties, services, interest', 20),
  ],
  OM: [
    category(
      'nr',
      'شركة أجنبية: إتاوات، برامج، أتعاب إدارة، خدمات',
      'Foreign company: royalties, software, management fees, services',
      10,
    ),
  ],
  JO: [
    category('nr', 'خدمات مستوردة من غير مقيم', 'Imported services from non-residents', 10),
    category('pro', 'خدمات مهنية من مقيم', 'Professional services from residents', 5),
  ],
};

/** The categories of the company's country. */
export const whtCats = (): readonly WithholdingCategory[] => WHT_CATS[CC()] ?? [];

export const whtCat = (key: string | undefined): WithholdingCategory | undefined => whtCats().find((known) => known.key === key);

/** The account for withheld tax that is owed to the tax authority. The first bill that withholds opens it. */
export function payableAccount(): string {
  return (
    openBooks.role('wht_pay') ??
    openAccount(2110, {
      parent: '21',
      type: 'liability',
      role: 'wht_pay',
      ar: 'ضريبة الاستقطاع المستحقة',
      en: 'Withholding tax payable',
    })
  );
}
