/*
 * Builds the booking form in the language that the caller's words give. Lists of countries, sizes
 * and interests become options, two empty groups take the days and times, and statusForm wraps it
 * all with the button and the line for the answer.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import type { Words } from '../frame/words.ts';
import { contactFields, field, honeypot, type Option, options, statusForm } from './fields.ts';

/** The form with which visitors book a live demo. The script fills in days and hours. */

const COUNTRIES = [
  ['السعودية', 'Saudi Arabia'],
  ['الإمارات', 'United Arab Emirates'],
  ['مصر', 'Egypt'],
  ['عُمان', 'Oman'],
  ['البحرين', 'Bahrain'],
  ['الأردن', 'Jordan'],
  ['الكويت', 'Kuwait'],
  ['قطر', 'Qatar'],
  ['أخرى', 'Other'],
] as const;

/**
 * Each range is both the value sent and the label shown, as digits need no translation.
 */
const SIZES = ['1-10', '11-50', '51-200', '201-500', '500+'];

/**
 * The words must be of one language: some of them go into aria-label and placeholder, where a pair
 * of spans can't stand.
 */
export function demoBooking(words: Words): Html {
  // The value sent is the name in the page's language, unlike the interests below, whose codes are
  // the same in both.
  const countries = COUNTRIES.map(([ar, en]): Option => [words(ar, en).text, words(ar, en)]);
  // The prompt comes first so that the browser doesn't preselect a size that nobody chose.
  const sizes: Option[] = [['', words('اختر', 'Choose')], ...SIZES.map((size): Option => [size, size])];
  const interests: Option[] = [
    ['both', words('المحاسبة والموارد البشرية', 'Accounting and HR')],
    ['acc', words('المحاسبة', 'Accounting')],
    ['hr', words('الموارد البشرية والرواتب', 'HR and payroll')],
    ['migrate', words('نقل بياناتي إلى ترقل', 'Moving my data to Tarqel')],
    ['bk', words('خدمة إمساك الدفاتر', 'Bookkeeping service')],
  ];
  // A group with its own name instead of a field, because a label belongs to one control and this
  // will hold several.
  const slots = (id: string, label: Html, name: Html): Html => html`
    <div class="fld full">
      <span>${label}</span>
      <div class="slots" id="${id}" role="group" aria-label="${name}"></div>
    </div>
  `;
  // The groups have no named field of their own, so the hidden slot is the place in this form for
  // the chosen time.
  const fields = html`
    ${slots('days', words('اختر اليوم', 'Pick a day'), words('الأيام المتاحة', 'Available days'))}
    ${slots('times', words('اختر الوقت (بتوقيت الرياض)', 'Pick a time (Riyadh time)'), words('الأوقات المتاحة', 'Available times'))}
    <input type="hidden" name="slot">
    ${contactFields(words)}
    ${field(words('الدولة', 'Country'), html`<select class="in-f" name="country">${options(countries)}</select>`)}
    ${field(words('عدد الموظفين', 'Number of employees'), html`<select class="in-f" name="size">${options(sizes)}</select>`)}
    ${honeypot}
    ${field(
      words('أكثر ما يهمك', 'What matters most to you'),
      html`<select class="in-f" name="interest">${options(interests)}</select>`,
      html`class="fld full"`,
    )}
    ${field(
      words('ملاحظات (اختياري)', 'Notes (optional)'),
      html`
        <textarea
          class="in-f"
          name="message"
          placeholder="${words('مثلاً: نستخدم Excel حالياً ولدينا 3 فروع', 'For example: we use Excel now and have 3 branches')}"
        ></textarea>
      `,
      html`class="fld full"`,
    )}
    <input type="hidden" name="kind" value="demo">
  `;
  // The id also names the line for the answer, which becomes dm-m.
  return statusForm('dm', fields, words('احجز العرض', 'Book the demo'));
}
