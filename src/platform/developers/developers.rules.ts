import type { Named } from '../../kernel/texts.ts';

/** How other systems work with a company's books: keys of the programming interface, and webhooks. */

/** A key as it is listed, without its secret. */
export interface ApiKey {
  id: string;
  name: string;
  /** The first characters of the key. */
  prefix: string;
  /** "read" for a key that only reads. */
  scopes: string;
  /** Empty before the first use. */
  last_used: string;
  /** The user who has made it; empty names when that account was deleted. */
  by: Named;
  /** False once revoked. */
  active: boolean;
}

/** An address that is told of events. */
export interface Webhook {
  id: string;
  url: string;
  /** The keys of its events, joined by commas. */
  events: string;
  /** The status that the last delivery got, or the code of a network error; empty before the first one. */
  last_status: string;
  last_at: string;
  by: Named;
  /** False once it was switched off: nothing got through for a day, or the status says why. */
  active: boolean;
}

/** The status of a webhook whose secret the server can't decrypt any more. */
export const NO_KEY = 'NO_KEY';

/** The status of a webhook that was switched off because too many events were waiting. */
export const TOO_MANY = 'TOO_MANY';

/** The status of a webhook that was ended together with the access of its user. */
export const ENDED = 'ENDED';

export interface DeveloperLists {
  keys: ApiKey[];
  hooks: Webhook[];
}

export const WEBHOOK_EVENTS = [
  { key: 'invoice.issued', ar: 'إصدار فاتورة مبيعات', en: 'Sales invoice issued' },
  { key: 'creditnote.issued', ar: 'إصدار إشعار دائن', en: 'Credit note issued' },
  { key: 'bill.approved', ar: 'اعتماد فاتورة مورد', en: 'Supplier bill approved' },
  { key: 'receipt.posted', ar: 'ترحيل سند قبض', en: 'Receipt posted' },
  { key: 'payment.posted', ar: 'ترحيل سند صرف', en: 'Payment posted' },
  { key: 'contact.created', ar: 'إضافة عميل أو مورد', en: 'Customer or supplier added' },
] as const;

export type WebhookEvent = (typeof WEBHOOK_EVENTS)[number]['key'];

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    /** With `?company=` and its id. */
    'GET /api/devkeys': { reply: DeveloperLists };
    /** The reply is the only place where the whole key appears. */
    'POST /api/devkeys': {
      body: { company: string; name: string; scope: 'read' | 'write'; password: string };
      reply: { key: string };
    };
    'DELETE /api/devkeys/:id': { reply: Record<string, never> };
    /** The reply is the only place where the signing secret appears. */
    'POST /api/webhooks': {
      body: { company: string; url: string; events: string[]; password: string };
      reply: { secret: string };
    };
    'DELETE /api/webhooks/:id': { reply: Record<string, never> };
    /** The keys and webhooks in use that a user has made, in all companies. */
    'GET /api/users/:id/keys': { reply: { names: string[] } };
    'DELETE /api/users/:id/keys': { reply: Record<string, never> };
  }
}
