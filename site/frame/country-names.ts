/** The short names of the countries, as people say them. */
export const COUNTRY_NAMES: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  SA: ['السعودية', 'Saudi Arabia'],
  AE: ['الإمارات', 'UAE'],
  OM: ['عُمان', 'Oman'],
  QA: ['قطر', 'Qatar'],
  BH: ['البحرين', 'Bahrain'],
  KW: ['الكويت', 'Kuwait'],
  JO: ['الأردن', 'Jordan'],
  EG: ['مصر', 'Egypt'],
};
