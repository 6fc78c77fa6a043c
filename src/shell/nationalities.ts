import { L } from '../kernel/texts.ts';
import type { Option } from './fields.ts';

/** The nationalities to choose from. */
export const NATS = (): Option[] =>
  (
    [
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
    ] as const
  ).map(([code, ar, en]) => [code, L(ar, en)]);

/** The name of a nationality; an unknown one shows its code. */
export const nationality = (code = ''): string => NATS().find(([key]) => key === code)?.[1] ?? code;
