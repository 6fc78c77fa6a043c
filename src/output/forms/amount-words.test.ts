/*
 * Checks amountWords against a table of amounts, in Arabic and English at once. Each row sets up
 * books in its currency, makes them the current state and compares both texts. The rows are
 * grouped by the grammar that they exercise, chiefly the form that an Arabic noun takes after its
 * number.
 */
import { expect, test } from 'vitest';
import { setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { amountWords } from './amount-words.ts';

// A row holds currency, amount and the two texts without their fixed opening and closing words.
// For -10.01 SAR the sign is dropped and 1001 halalas split into ten riyals and one halala. KWD
// 1.005 gives five fils, because that currency has three decimals: a row for such a currency tests
// the split as well as the words.
test.each([
  // 1 and 2 need no number word.
  ['SAR', 1, 'ريال سعودي', 'One Saudi Riyal'],
  ['SAR', 2, 'ريالان سعوديان', 'Two Saudi Riyals'],
  // 3 to 10: plural.
  ['SAR', 3, 'ثلاثة ريالات سعودية', 'Three Saudi Riyals'],
  ['SAR', 103, 'مائة وثلاثة ريالات سعودية', 'One hundred and three Saudi Riyals'],
  // 11 to 99: singular, accusative.
  ['SAR', 11, 'أحد عشر ريالاً سعودياً', 'Eleven Saudi Riyals'],
  [
    'SAR',
    1250.5,
    'ألف ومئتان وخمسون ريالاً سعودياً وخمسون هللة',
    'One thousand two hundred and fifty Saudi Riyals and fifty Halalas',
  ],
  // Full hundreds and thousands: singular, genitive. A dual before the noun loses its last letter.
  ['SAR', 100, 'مائة ريال سعودي', 'One hundred Saudi Riyals'],
  ['SAR', 200, 'مئتا ريال سعودي', 'Two hundred Saudi Riyals'],
  ['SAR', 2000, 'ألفا ريال سعودي', 'Two thousand Saudi Riyals'],
  ['SAR', 2500, 'ألفان وخمسمائة ريال سعودي', 'Two thousand five hundred Saudi Riyals'],
  ['SAR', 80_000, 'ثمانون ألف ريال سعودي', 'Eighty thousand Saudi Riyals'],
  ['SAR', 80_500, 'ثمانون ألفاً وخمسمائة ريال سعودي', 'Eighty thousand five hundred Saudi Riyals'],
  ['SAR', 103_000, 'مائة وثلاثة آلاف ريال سعودي', 'One hundred and three thousand Saudi Riyals'],
  ['SAR', 200_200, 'مئتا ألف ومئتا ريال سعودي', 'Two hundred thousand two hundred Saudi Riyals'],
  ['SAR', 2_004_000_000_000, 'تريليونان وأربعة مليارات ريال سعودي', 'Two trillion four billion Saudi Riyals'],
  // 1 and 2 after hundreds and thousands.
  ['SAR', 101, 'مائة ريال سعودي وريال واحد', 'One hundred and one Saudi Riyals'],
  ['SAR', 1_000_002, 'مليون ريال سعودي وريالان', 'One million two Saudi Riyals'],
  ['SAR', 102_000, 'مائة ألف وألفا ريال سعودي', 'One hundred and two thousand Saudi Riyals'],
  // Feminine subunits take the other form of the number.
  ['SAR', 0.05, 'صفر ريال سعودي وخمس هللات', 'Zero Saudi Riyals and five Halalas'],
  ['SAR', -10.01, 'عشرة ريالات سعودية وهللة', 'Ten Saudi Riyals and one Halala'],
  ['SAR', 3.12, 'ثلاثة ريالات سعودية واثنتا عشرة هللة', 'Three Saudi Riyals and twelve Halalas'],
  [
    'SAR',
    1_234_567.89,
    'مليون ومئتان وأربعة وثلاثون ألفاً وخمسمائة وسبعة وستون ريالاً سعودياً وتسع وثمانون هللة',
    'One million two hundred and thirty-four thousand five hundred and sixty-seven Saudi Riyals and eighty-nine Halalas',
  ],
  ['OMR', 4.108, 'أربعة ريالات عُمانية ومائة وثماني بيسات', 'Four Omani Rials and one hundred and eight Baisa'],
  ['KWD', 1.005, 'دينار كويتي وخمسة فلوس', 'One Kuwaiti Dinar and five Fils'],
  ['KWD', 12.25, 'اثنا عشر ديناراً كويتياً ومئتان وخمسون فلساً', 'Twelve Kuwaiti Dinars and two hundred and fifty Fils'],
  // A currency without its own words uses those of the riyal.
  ['EUR', 2, 'ريالان سعوديان', 'Two Saudi Riyals'],
])('%s %d in words', (currency, amount, ar, en) => {
  // amountWords takes no currency as an argument but reads it from the current state. The books
  // must therefore be in place, with their currency set, before it is called.
  const books = emptyCompany();
  books.settings.currency = currency;
  setS(books);
  // The frame is added here, once for all rows. Only the Arabic has closing words as well as
  // opening ones.
  expect(amountWords(amount)).toEqual({ ar: `فقط ${ar} لا غير`, en: `Only ${en}` });
});
