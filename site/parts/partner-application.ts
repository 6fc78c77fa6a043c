/*
 * Builds the form for partners in the language of the words given: contact details, city, number
 * of clients and a free text, wrapped by statusForm.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import type { Words } from '../frame/words.ts';
import { cityField, contactFields, field, honeypot, statusForm } from './fields.ts';

export function partnerApplication(words: Words): Html {
  // The hidden kind tells this request from a demo booking, which sends "demo".
  const fields = html`
    ${contactFields(words)}
    ${cityField(words)}
    ${field(
      words('عدد عملائك', 'Number of your clients'),
      html`<input class="in-f" name="clients" inputmode="numeric" dir="ltr">`,
    )}
    ${honeypot}
    ${field(
      words('كيف تعمل مع عملائك؟ (اختياري)', 'How do you work with your clients? (optional)'),
      html`<textarea class="in-f" name="message"></textarea>`,
      html`class="fld full"`,
    )}
    <input type="hidden" name="kind" value="partner">
  `;
  return statusForm('pt', fields, words('أرسل الطلب', 'Send application'));
}
