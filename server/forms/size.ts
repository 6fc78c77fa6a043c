import { Refusal, tooLarge } from '../refusals.ts';

/**
 * How large a record can be, as everybody who opens the company downloads it. Long notes have some thousand characters,
 * and the largest documents, such as stock counts of 20,000 lines, some megabytes.
 */
const LONGEST_TEXT = 100_000;
const LARGEST_RECORD = 10e6;

const tooLong = (): Refusal =>
  new Refusal(
    422,
    'أحد النصوص أطول من 100,000 حرف. اختصره، أو أرفقه ملفاً',
    'One of the texts is longer than 100,000 characters. Shorten it or attach it as a file',
  );

/** Why a record or member is too large to be stored, if it is. Members may hold pictures, such as the logo, as text. */
export function checkSize(record: unknown, hasShortTexts: boolean): Refusal | undefined {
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
  return size > LARGEST_RECORD ? tooLarge(LARGEST_RECORD) : undefined;
}
