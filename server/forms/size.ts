import { Refusal, tooLarge } from '../refusals.ts';

/**
 * How large a record can be in characters, as everybody who opens the company downloads it. Long notes have some thousand
 * characters, and the largest documents, such as stock counts of 20,000 lines, some megabytes.
 */
const LONGEST_TEXT = 100_000;
const USUAL = 300_000;
const WITH_LINES = 5e6;
/** What earlier releases have taken. Members may hold pictures, such as the letterhead. */
const LARGEST = 10e6;

/** Lists whose records can have thousands of lines. A request for approval holds the document. */
const LONG_LISTS = [
  ...['entries', 'recurring', 'sales', 'bills', 'vouchers', 'orders', 'priceLists', 'requests'],
  ...['stockDocs', 'counts', 'landed', 'boms', 'prodOrders', 'wmsDocs', 'wmsBills'],
  ...['assetAudits', 'depRuns', 'conversions', 'payrolls', 'eosRuns', 'clubRecs', 'projects'],
];

const mostFor = (list: string | undefined): number => {
  if (list === 'audit') return 10_000;
  return !list ? LARGEST : LONG_LISTS.includes(list) ? WITH_LINES : USUAL;
};

const tooLong = (): Refusal =>
  new Refusal(
    422,
    'أحد النصوص أطول من 100,000 حرف. اختصره، أو أرفقه ملفاً',
    'One of the texts is longer than 100,000 characters. Shorten it or attach it as a file',
  );

/** Why a record or member is too large to be stored, if it is. Members may hold pictures, such as the logo, as text. */
export function checkSize(record: unknown, hasShortTexts: boolean, most = LARGEST): Refusal | undefined {
  let [size, longest] = [0, 0];
  const measure = (value: unknown): void => {
    if (typeof value === 'string') {
      size += value.length;
      longest = Math.max(longest, value.length);
    } else if (value && typeof value === 'object')
      for (const name in value) {
        measure(name);
        measure((value as Record<string, unknown>)[name]);
      }
    else size += 1;
  };
  measure(record);
  if (hasShortTexts && longest > LONGEST_TEXT) return tooLong();
  return size > most ? tooLarge(most) : undefined;
}

/**
 * Why a changed record of a list, or a changed member, is too large. What earlier releases have let grow stays usable, and
 * may grow as far as it could then.
 */
export function checkNewSize(list: string | undefined, before: unknown, after: unknown): Refusal | undefined {
  for (const most of [mostFor(list), LARGEST]) {
    const refusal = checkSize(after, !!list, most);
    if (!refusal || !checkSize(before, !!list, most)) return refusal;
  }
  return undefined;
}
