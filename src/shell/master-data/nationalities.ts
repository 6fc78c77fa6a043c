/*
 * Turns a nationality code into its Arabic or English name and offers the table as list options,
 * named in the language current at each call.
 */
import { P } from '../../kernel/state.ts';
import type { Option } from '../fields.ts';

/**
 * Code, Arabic name, English name: the lookup reads the names by position, so this order must
 * hold.
 */
const NATIONALITIES = [
  ['SA', 'سعودي', 'Saudi'],
  ['OM', 'عُماني', 'Omani'],
  ['AE', 'إماراتي', 'Emirati'],
  ['BH', 'بحريني', 'Bahraini'],
  ['KW', 'كويتي', 'Kuwaiti'],
  ['QA', 'قطري', 'Qatari'],
  ['YE', 'يمني', 'Yemeni'],
  ['SY', 'سوري', 'Syrian'],
  ['LB', 'لبناني', 'Lebanese'],
  ['BD', 'بنغلاديشي', 'Bangladeshi'],
  ['NP', 'نيبالي', 'Nepali'],
  ['LK', 'سريلانكي', 'Sri Lankan'],
  ['EG', 'مصري', 'Egyptian'],
  ['JO', 'أردني', 'Jordanian'],
  ['IN', 'هندي', 'Indian'],
  ['PK', 'باكستاني', 'Pakistani'],
  ['PH', 'فلبيني', 'Filipino'],
  ['SD', 'سوداني', 'Sudanese'],
  ['OT', 'أخرى', 'Other'],
] as const;

/** The name of a nationality; an unknown one shows its code. */
export function nationality(code = '', lang: string = P.lang): string {
  const found = NATIONALITIES.find(([key]) => key === code);
  // Any language but 'en' gives Arabic; 'XX' comes back as 'XX'.
  return found?.[lang === 'en' ? 2 : 1] ?? code;
}

/** The nationalities to choose from. */
export const NATS = (): Option[] => NATIONALITIES.map(([code]) => [code, nationality(code)]);
