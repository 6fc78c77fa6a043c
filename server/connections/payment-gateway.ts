/*
 * Sends requests to the gateway over HTTP and turns its answers into GatewayInvoice objects. The
 * methods that createGateway returns all go through request, which sends the key, checks the
 * status and hands a good body to invoiceOf for validation and conversion. The caller passes the
 * key with each call, so the gateway object holds nothing but the address. Failures reach the
 * caller as a Refusal, except a 404, which request reports as undefined.
 */
import { z } from 'zod';
import { Refusal } from '../refusals.ts';

/** The connection to the payment gateway. Customers pay on the gateway's own pages. */

/** An invoice at the gateway. Amounts are in riyals, times in UTC. */
export interface GatewayInvoice {
  id: string;
  url: string;
  status: string;
  amount: number;
  at: string;
  payment?: { id: string; amount: number; fee: number; at: string } | undefined;
}

const HALALAS = 100;
export const GATEWAY_LIMIT_MS = 15_000;

const paymentForm = z.object({
  id: z.string(),
  status: z.string(),
  amount: z.number(),
  fee: z.number().nullish(),
  created_at: z.string(),
});

const invoiceForm = z.object({
  id: z.string().min(1),
  url: z.string().regex(/^https?:\/\//),
  status: z.string(),
  amount: z.number(),
  created_at: z.string(),
  payments: z.array(paymentForm).nullish(),
});

const unavailable = (): Refusal =>
  new Refusal(503, 'بوابة الدفع لا تستجيب. حاول بعد دقيقة', 'The payment gateway does not answer. Try again in a minute');
const keyRefused = (): Refusal =>
  new Refusal(
    422,
    'لم تقبل بوابة الدفع المفتاح السري. راجعه في الإعدادات',
    'The payment gateway does not accept the secret key. Check it in the settings',
  );

/**
 * Throws when the reply lacks a needed field or has one of the wrong type. request calls it inside
 * its try, so a malformed answer ends in the same 503 as a timeout.
 */
function invoiceOf(reply: unknown): GatewayInvoice {
  const { id, url, status, amount, created_at, payments } = invoiceForm.parse(reply);
  // The list may hold payments with other statuses. The first paid one counts, and without one the
  // payment stays undefined.
  const payment = payments?.find((payment) => payment.status === 'paid');
  return {
    id,
    url,
    status,
    amount: amount / HALALAS,
    at: created_at,
    payment: payment && {
      id: payment.id,
      amount: payment.amount / HALALAS,
      fee: (payment.fee ?? 0) / HALALAS,
      at: payment.created_at,
    },
  };
}

export function createGateway(address: string) {
  /** The key is sent as the user name of basic authentication. Never log it. */
  async function request(
    key: string,
    path: string,
    body?: object,
    method = body ? 'POST' : 'GET',
  ): Promise<GatewayInvoice | undefined> {
    // Declared outside the try so that the refusals below can be thrown outside it too. Inside,
    // keyRefused would be caught and become the general 503.
    let status: number | undefined;
    try {
      const response = await fetch(`${address.replace(/\/$/, '')}/${path}`, {
        method,
        headers: { Authorization: `Basic ${btoa(`${key}:`)}`, 'Content-Type': 'application/json' },
        ...(body && { body: JSON.stringify(body) }),
        signal: AbortSignal.timeout(GATEWAY_LIMIT_MS),
      });
      ({ status } = response);
      if (response.ok) return invoiceOf(await response.json());
    } catch (error) {
      console.error('Payment gateway:', (error as Error).message);
      throw unavailable();
    }
    // invoice and cancel pass this undefined on, while create treats it as a failure.
    if (status === 404) return undefined;
    if (status === 401 || status === 403) throw keyRefused();
    console.error('Payment gateway: status', status);
    throw unavailable();
  }

  return {
    /** The invoice with this id; undefined when the key's account has no such invoice. */
    invoice: (key: string, id: string): Promise<GatewayInvoice | undefined> => request(key, `invoices/${encodeURIComponent(id)}`),
    /** Fails when the invoice has been paid meanwhile. */
    cancel: (key: string, id: string): Promise<GatewayInvoice | undefined> =>
      request(key, `invoices/${encodeURIComponent(id)}/cancel`, undefined, 'PUT'),
    async create(key: string, amount: number, description: string): Promise<GatewayInvoice> {
      // The product can miss the whole number: 1.15 * 100 gives 114.99999999999999, which rounding
      // brings to 115.
      const body = { amount: Math.round(amount * HALALAS), currency: 'SAR', description };
      const created = await request(key, 'invoices', body);
      if (!created) throw unavailable();
      return created;
    },
  };
}

declare module '../endpoint.ts' {
  interface Server {
    gateway: ReturnType<typeof createGateway>;
  }
}
