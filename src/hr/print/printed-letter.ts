/*
 * Builds a letter about an employee from an id that carries all the choices made for it, so that
 * nothing about the letter has to be stored. letterForm splits the id, gathers the facts in the
 * chosen language and passes them to letterBody for the paragraphs. Around these it sets the
 * reference and date, the addressee, the greeting and the closing words. The language in the id
 * governs the letter, while the name of the form follows the viewer.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import type { Employee } from '../../ledger/records.ts';
import { bl, type Form, latin } from '../../output/forms/form.ts';
import { found } from '../../output/forms/form-parts.ts';
import { wholeCodes } from '../../shell/cells.ts';
import { nationality } from '../../shell/master-data/nationalities.ts';
import { hijriOf, letterBody } from '../requests/letter.rules.ts';
import { LETTER, own } from '../tables.rules.ts';
import { curWord } from './printed-parts.ts';

/** Letters about an employee on the company's paper, in Arabic or English whatever the viewer's language. */

/** Reference and date. */
const pfLetterHead = (ref: string, date: string, en: boolean): Html => html`
  <div class="line">
    <span>${en ? 'Ref.' : 'الرقم'}: <b>${latin(ref || '—')}</b></span>
    <span>
      ${en ? 'Date' : 'التاريخ'}: <b>${latin(date)}</b>
      <small>${hijriOf(date, en)}</small>
    </span>
  </div>
`;

/** Where the company puts its stamp. */
const pfStampBox = (): Html => html`<div class="pf-seal">${bl('ختم الشركة', 'Company stamp')}</div>`;

/** The reference of a letter without a request. */
const ownReference = ({ code }: Employee, date: string): string =>
  `HRL-${date.replaceAll('-', '')}-${code.replace(/[^A-Za-z0-9_]/g, '')}`;

const WORDS = {
  ar: {
    to: 'إلى من يهمه الأمر',
    greeting: 'السلام عليكم ورحمة الله وبركاته، وبعد،',
    regards: 'وتفضلوا بقبول فائق الاحترام والتقدير،،',
  },
  en: { to: 'To whom it may concern', greeting: 'Dear Sir/Madam,', regards: 'Yours faithfully,' },
};

/**
 * Only the Arabic sentence depends on gender: "F" gives the feminine form, and any other value, or
 * none, the masculine.
 */
function closing({ gender }: Employee, en: boolean): string {
  if (en) return "This letter is issued at the employee's request without any liability on the company towards third parties.";
  const request = gender === 'F' ? 'طلبها' : 'طلبه';
  return `وقد أُعطي هذا الخطاب بناءً على ${request} دون أدنى مسؤولية على الشركة تجاه الغير.`;
}

/** The id has the employee, kind, language, whether to show the salary, addressee, extra text and request number. */
export function letterForm(id: string): Form {
  // The first four fields are plain and the rest are encoded texts. Whoever builds the id must
  // encode these: a bare "|" would shift the fields after it, and a stray "%" can make
  // decodeURIComponent throw. Fields missing at the end are allowed, as the defaults and the
  // fallbacks below cover them.
  const [employeeId, kind = '', lang, salary, ...texts] = id.split('|');
  const [to, extra = '', request] = texts.map(decodeURIComponent);
  const person = found(employee(employeeId));
  const en = lang === 'en';
  const words = WORDS[en ? 'en' : 'ar'];
  const { company } = S.settings;
  // Read once, so that the reference, the printed date and the body can't fall on different days.
  const today = todayISO();
  const body = letterBody(
    person,
    {
      kind,
      withSalary: salary === '1',
      extra,
      company: en ? company.en || company.ar : company.ar || company.en,
      currency: curWord(en),
      nationality: nationality(person.nat, en ? 'en' : 'ar'),
      today,
    },
    en,
  );
  // A kind that the table doesn't have still prints, under the general title.
  const title = own(LETTER, kind) ?? { ar: 'خطاب', en: 'Letter' };
  return {
    t: [title.ar, title.en],
    name: `${nm(title)} ${person.code}`,
    body: html`
      <div class="pf-note pf-text letter" lang="${en ? 'en' : 'ar'}" dir="${en ? 'ltr' : 'rtl'}">
        ${pfLetterHead(request || ownReference(person, today), today, en)}
        <p><b>${to || words.to}</b></p>
        <p>${words.greeting}</p>
        ${body.map((paragraph) => html`<p>${wholeCodes(paragraph)}</p>`)}
        <p>${closing(person, en)}</p>
        <p>${words.regards}</p>
      </div>
      ${pfStampBox()}
    `,
    sig: [
      ['مدير الموارد البشرية', 'HR manager'],
      ['المدير العام', 'General manager'],
    ],
  };
}
