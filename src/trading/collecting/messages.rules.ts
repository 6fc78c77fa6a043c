import { COLLECTIONS } from '../../ledger/posting/collections.ts';

/** Messages to customers: what they say, and which ones were opened. */

export type MessageKind = 'inv' | 'rem';

/** A message that was opened for sending: an invoice, or a reminder of amounts due. */
export interface Reminder {
  id: string;
  /** The customer. */
  ct: string;
  /** The invoice of an invoice message. */
  doc?: string;
  /** The invoices that a reminder lists. */
  docs?: string[];
  at: string;
  by: string;
  via: 'wa';
  kind: MessageKind;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    reminders: Reminder[];
  }
}

declare module '../../ledger/records.ts' {
  interface CompanySettings {
    /** The company's own texts of the messages. */
    wa?: Partial<Record<MessageKind, string>>;
  }
}

// Users who may read invoices may also send them.
COLLECTIONS.push({ name: 'reminders', key: 'id', modules: ['sales.view'], lasting: {} });

/** The texts of companies without their own. Customers get them in Arabic, whatever the language of the user. */
export const WA_DEF: Readonly<Record<MessageKind, string>> = {
  inv: `مرحباً {name}،
نرسل لكم فاتورة رقم {no} بتاريخ {date} بمبلغ {total} {cur}، تستحق في {due}.{left}
{link}
مع التحية،
{company}`,
  rem: `مرحباً {name}،
نود تذكيركم بمبالغ مستحقة قدرها {amount} {cur} على الفواتير: {list}.
{link}
شاكرين تعاونكم،
{company}`,
};

/** Puts the values in place of the names in braces. A name without a value vanishes. */
export const waFill = (template: string, values: Readonly<Record<string, string>>): string =>
  template
    .replace(/\{(\w+)\}/g, (_, name: string) => (Object.hasOwn(values, name) ? (values[name] ?? '') : ''))
    .replace(/\n{3,}/g, '\n\n')
    .trim();
