import type { CompanyData } from '../kernel/state.ts';

/** The add-ons: modules for some lines of business, switched on for each company. */

declare module '../ledger/records.ts' {
  interface CompanySettings {
    /** The add-ons that are switched on, in the order in which they were. */
    addons?: string[];
  }
}

export type AddOn = 'wms' | 'club' | 'contracts';

/** Arabic and English name, Arabic and English description; in the order of the settings screen. */
export const ADDONS: Readonly<Record<AddOn, readonly [ar: string, en: string, aboutAr: string, aboutEn: string]>> = {
  wms: [
    'التخزين لصالح الغير',
    'Third-party storage',
    'مناطق تخزين جافة ومبردة ومجمدة، بضاعة العملاء أمانة، أذونات استلام وصرف، وفوترة التخزين بالمنصة يومياً',
    'Dry, chilled and frozen zones, customer goods held in custody, receipts and dispatches, and storage billed per pallet-day',
  ],
  club: [
    'النادي والعضويات',
    'Club & memberships',
    'باقات اشتراك وأعضاء وتجديد وتجميد وتسجيل دخول، مع إثبات الإيراد شهرياً',
    'Membership plans, members, renewals, freezes and check-in, with revenue recognised monthly',
  ],
  contracts: [
    'العقود والفوترة الدورية',
    'Contracts & recurring billing',
    'عقود خدمات بفواتير شهرية أو ربع سنوية أو سنوية تصدر في موعدها',
    'Service contracts invoiced monthly, quarterly or yearly on schedule',
  ],
};

/** The add-ons that are switched on in a company. */
export function addonsOf(d: CompanyData | null | undefined): string[] {
  const addons = d?.settings?.addons;
  return Array.isArray(addons) ? addons : [];
}

export const has = (d: CompanyData | null | undefined, addon: AddOn): boolean => addonsOf(d).includes(addon);
