/*
 * Writes the body of a letter in Arabic or English from the employee's file and the choices made
 * for the letter. `letterBody` picks the language, and that language's function returns the
 * paragraphs for the kind of letter, with false or an empty string for those that don't apply.
 * `letterBody` then drops these and splits the rest at line breaks. `hijriOf` stands apart and
 * gives a date in the Umm al-Qura calendar.
 */
import { ltr } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import type { Employee } from '../../ledger/records.ts';
import { number, wage } from '../basics.rules.ts';

/** The wording of letters about an employee. Everything is in the language of the letter, not in the viewer's. */

export interface LetterText {
  /** A key of `LETTER`. */
  kind: string;
  /**
   * Has no effect on kinds that fall to the default case, which print the extra text alone.
   */
  withSalary: boolean;
  /** Text of its own; for a no-objection letter, what the company doesn't object to. */
  extra: string;
  company: string;
  currency: string;
  nationality: string;
  /**
   * Must be YYYY-MM-DD, because it is compared as text with the employee's end date.
   */
  today: string;
}

type Paragraphs = readonly (string | false)[];

/**
 * Used in the Arabic letter, where amounts stand inside right-to-left text; the English one calls
 * `fmt` directly.
 */
const money = (amount: unknown): string => ltr(fmt(amount));
const allowances = ({ transport, other }: Employee): number => number(transport) + number(other);

function arabicBody(person: Employee, text: LetterText): Paragraphs {
  // Any gender other than `F`, even an empty one, gives the masculine wording, so the gender has
  // to be in the file before the letter is built.
  const by = (man: string, woman: string): string => (person.gender === 'F' ? woman : man);
  const { kind, withSalary, extra, company, currency, today } = text;
  // Saudi nationality is written as an adjective that agrees with the gender. Others get a label
  // and the name passed in `text`, which needs no agreement.
  const nationality = person.nat === 'SA' ? by('سعودي الجنسية', 'سعودية الجنسية') : `الجنسية: ${text.nationality || '—'}`;
  const name = `${by('السيد', 'السيدة')}/ ${person.ar || person.en}، ${nationality}، رقم الهوية ${ltr(person.idNo || '—')}`;
  const post = `لديها بوظيفة «${person.title || person.titleEn || ''}»`;
  const hired = ltr(person.hire || '—');
  // An end date counts only once it has passed. With today at 2026-08-10, an end of 2026-08-09 is
  // printed, while an end on 2026-08-10 still reads as employed to date.
  const until = person.end && person.end < today ? `إلى ${ltr(person.end)}` : 'وحتى تاريخه';
  const parts = `الراتب الأساسي ${money(person.basic)}، بدل السكن ${money(person.housing)}، بدلات أخرى ${money(allowances(person))}`;
  const salary =
    withSalary && `${by('ويتقاضى', 'وتتقاضى')} راتباً شهرياً إجمالياً قدره ${money(wage(person))} ${currency} (${parts}).`;
  // In a no-objection letter the extra text completes the sentence, so that case doesn't return it
  // again as a paragraph.
  const purpose = extra || `الغرض المذكور في ${by('طلبه', 'طلبها')}`;

  switch (kind) {
    case 'salary':
      return [`تشهد ${company} بأن ${name}، ${by('يعمل', 'تعمل')} ${post} منذ تاريخ ${hired} وحتى تاريخه.`, salary, extra];
    case 'experience':
      return [
        `تشهد ${company} بأن ${name}، ${by('عمل', 'عملت')} ${post} خلال الفترة من ${hired} ${until}.`,
        by(
          'وقد كان خلال فترة عمله مثالاً للجدية والانضباط وحسن الخلق، ونتمنى له التوفيق.',
          'وقد كانت خلال فترة عملها مثالاً للجدية والانضباط وحسن الخلق، ونتمنى لها التوفيق.',
        ),
        salary,
        extra,
      ];
    case 'noc':
      return [
        `تفيد ${company} بأن ${name}، ${by('يعمل', 'تعمل')} ${post} منذ ${hired}، وأنه لا مانع لدى الشركة من ${purpose}.`,
        salary,
      ];
    // Other kinds consist of the extra text alone; if it is empty, the letter has no body
    // paragraphs.
    default:
      return [extra];
  }
}

/**
 * Mirrors `arabicBody` case by case, so a new kind of letter needs a case in both. Names and
 * titles prefer English here and fall back to Arabic. The nationality appears in the salary letter
 * only, whereas the Arabic text has it next to the name in all three kinds.
 */
function englishBody(person: Employee, text: LetterText): Paragraphs {
  const by = (man: string, woman: string): string => (person.gender === 'F' ? woman : man);
  const { kind, withSalary, extra, company, currency, today } = text;
  const name = `${by('Mr.', 'Ms.')} ${person.en || person.ar}`;
  const nationality = person.nat === 'SA' ? 'a Saudi national' : `nationality: ${text.nationality || '—'}`;
  const id = `ID no. ${person.idNo || '—'}`;
  const title = person.titleEn || person.title || '';
  const hired = person.hire || '—';
  // Empty while the employment lasts, which decides the verb as well: "worked … to 2026-08-09" for
  // someone who has left, "has been working … to date" otherwise.
  const end = person.end && person.end < today ? person.end : '';
  const parts = `basic ${fmt(person.basic)}, housing ${fmt(person.housing)}, other allowances ${fmt(allowances(person))}`;
  const salary = withSalary && `${by('His', 'Her')} total monthly salary is ${currency} ${fmt(wage(person))} (${parts}).`;
  const purpose = extra || 'the purpose stated in the request';

  switch (kind) {
    case 'salary':
      return [
        `${company} certifies that ${name}, ${nationality}, ${id}, has been employed with us as ${title} since ${hired} to date.`,
        salary,
        extra,
      ];
    case 'experience':
      return [
        `${company} certifies that ${name}, ${id}, ${end ? 'worked' : 'has been working'} with us as ${title} from ${hired} to ${end || 'date'}.`,
        by(
          'He showed diligence, discipline and good conduct throughout, and we wish him every success.',
          'She showed diligence, discipline and good conduct throughout, and we wish her every success.',
        ),
        salary,
        extra,
      ];
    case 'noc':
      return [
        `${company} confirms that ${name}, ${id}, works with us as ${title} since ${hired}, and that the company has no objection to ${purpose}.`,
        salary,
      ];
    default:
      return [extra];
  }
}

/** The paragraphs between salutation and closing. Line breaks of the extra text begin a paragraph of their own. */
export const letterBody = (person: Employee, text: LetterText, en: boolean): string[] =>
  (en ? englishBody : arabicBody)(person, text)
    .flatMap((part) => (part ? part.split(/\s*\n\s*/) : []))
    .filter(Boolean);

/** A date in the Umm al-Qura calendar; empty when the platform can't show it. */
export function hijriOf(date: string, en: boolean): string {
  // Formatting an invalid date throws a RangeError, which ends in an empty result like a missing
  // calendar.
  try {
    const format = new Intl.DateTimeFormat(`${en ? 'en-US' : 'ar-SA'}-u-ca-islamic-umalqura`, {
      day: 'numeric',
      month: 'long',
      year: 'numeric',
      timeZone: 'UTC',
    });
    // `Intl` doesn't throw for a calendar it lacks but silently uses another, so the resolved one
    // is checked. Otherwise a date of a different calendar could pass for a Hijri one.
    if (format.resolvedOptions().calendar !== 'islamic-umalqura') return '';
    // Noon UTC, formatted in UTC, keeps the day the same in whatever time zone the viewer is.
    const text = format.format(new Date(`${date}T12:00:00Z`));
    // Adds the era only where the platform left it out: "Ramadan 1, 1447" becomes "Ramadan 1, 1447
    // AH", and a text already ending in AH stays as it is.
    return en && !/\bAH$/.test(text) ? `${text} AH` : text;
  } catch {
    return '';
  }
}
