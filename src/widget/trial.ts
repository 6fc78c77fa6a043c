import { L, language } from './page.ts';

/** A request for a free trial, as the assistant prepares it. */

export const SIZES = ['1-10', '11-50', '51-200', '201-500', '500+'] as const;

export const INTERESTS: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  acc: ['المحاسبة', 'Accounting'],
  hr: ['الموارد البشرية', 'HR'],
  both: ['المحاسبة والموارد البشرية', 'Accounting and HR'],
  bk: ['إمساك الدفاتر', 'Bookkeeping service'],
};

/** The fields of the card, filled with what the model knows. */
export function trialFields(input: Readonly<Record<string, unknown>>): Record<string, string> {
  const data = Object.fromEntries(Object.entries(input).map(([key, value]) => [key, String(value ?? '')]));
  const { size = '', interest } = data;
  return {
    ...data,
    size: SIZES.find((offered) => offered === size) ?? SIZES[0],
    interest: !interest ? 'both' : Object.hasOwn(INTERESTS, interest) ? interest : 'acc',
  };
}

/** What is sent to the server. `open` is how long the page has been open, in milliseconds. */
export function trialRequest(data: Readonly<Record<string, string>>, open: number): object {
  const fields = Object.fromEntries(Object.entries(data).map(([key, value]) => [key, value.trim()]));
  const { name = '', company = '', phone = '', email = '', notes, city = '', role = '', country } = fields;
  return {
    ...fields,
    name,
    company,
    phone,
    email,
    city,
    role,
    message: [notes, country && `${L('الدولة: ', 'Country: ')}${country}`].filter(Boolean).join('\n'),
    lang: language(),
    t: open + 5000,
    source: 'chat',
  };
}
