/*
 * Checks amountWords in Arabic and English against a table of amounts. Each row makes a new
 * company with the row's currency the current state before the call, because amountWords takes the
 * currency from there and not from an argument.
 */
import { expect, test } from 'vitest';
import { setS } from '../kernel/state.ts';
import { emptyCompany } from '../ledger/company.ts';
import { amountWords } from './amount-words.ts';

// The rows sit where the Arabic form changes: 1 and 2 are told by the unit alone, 103 ends in 3
// and takes the same form as 3, and 1,000,001 takes the last form although it ends in 1. 1.005 in
// KWD must give five fils, so its third decimal has to survive the rounding.
test.each([
  ['SAR', 1, 'ريال سعودي', 'One Saudi Riyals'],
  ['SAR', 2, 'ريالان سعوديان', 'Two Saudi Riyals'],
  ['SAR', 3, 'ثلاثة ريالات سعودية', 'Three Saudi Riyals'],
  ['SAR', 11, 'أحد عشر ريالاً سعودياً', 'Eleven Saudi Riyals'],
  ['SAR', 103, 'مائة وثلاثة ريالات سعودية', 'One hundred and three Saudi Riyals'],
  ['SAR', 0.5, 'صفر ريالاً سعودياً وخمسون هللة', 'Zero Saudi Riyals and fifty Halalas'],
  ['SAR', -10.01, 'عشرة ريالات سعودية وهللة', 'Ten Saudi Riyals and one Halalas'],
  ['SAR', 103_000, 'مائة وثلاثة ألف ريالاً سعودياً', 'One hundred and three thousand Saudi Riyals'],
  ['SAR', 2_003_000, 'مليونان وثلاثة آلاف ريالاً سعودياً', 'Two million three thousand Saudi Riyals'],
  ['SAR', 1_000_001, 'مليون وواحد ريالاً سعودياً', 'One million one Saudi Riyals'],
  [
    'SAR',
    1_234_567.89,
    'مليون ومئتان وأربعة وثلاثون ألف وخمسمائة وسبعة وستون ريالاً سعودياً وتسعة وثمانون هللة',
    'One million two hundred and thirty-four thousand five hundred and sixty-seven Saudi Riyals and eighty-nine Halalas',
  ],
  ['SAR', 2_004_000_000_000, 'تريليونان وأربعة مليارات ريالاً سعودياً', 'Two trillion four billion Saudi Riyals'],
  ['KWD', 1.005, 'دينار كويتي وخمسة فلوس', 'One Kuwaiti Dinars and five Fils'],
  ['KWD', 12.25, 'اثنا عشر ديناراً كويتياً ومئتان وخمسون فلساً', 'Twelve Kuwaiti Dinars and two hundred and fifty Fils'],
  // A currency without its own words uses those of the riyal.
  ['EUR', 2, 'ريالان سعوديان', 'Two Saudi Riyals'],
])('%s %d in words', (currency, amount, ar, en) => {
  const books = emptyCompany();
  books.settings.currency = currency;
  setS(books);
  expect(amountWords(amount)).toEqual({ ar: `فقط ${ar} لا غير`, en: `Only ${en}` });
});
