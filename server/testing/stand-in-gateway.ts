/*
 * Keeps invoices in memory and answers over HTTP on a local port. A client with Basic credentials
 * creates, reads and cancels invoices as JSON, while a browser opens an invoice's page and pays
 * with its button. The page's button, a cancel request and the returned `settle` all change the
 * same invoice object, so the next read shows the new status. Nothing outlives the process.
 */
import { randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A simulated payment gateway for tests and the demonstration. A button on its pages pays the invoice. */

interface StandInInvoice {
  id: string;
  /**
   * User name of the credentials that created the invoice. Requests with another one get 404, as
   * if the invoice did not exist.
   */
  key: string;
  status: string;
  /**
   * In hundredths of the currency: 12345 is shown as 123.45 on the page.
   */
  amount: number;
  currency: string;
  description: string;
  url: string;
  created_at: string;
  payments: { id: string; status: string; amount: number; fee: number; created_at: string }[];
}

/**
 * Turns markup characters into numeric references, so that a description is shown as text: "<"
 * becomes "&#60;".
 */
const escaped = (text: string): string => text.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`);

const paymentPage = ({ status, amount, currency, description }: StandInInvoice): string => `<!doctype html>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Payment</title>
<h1>${(amount / 100).toFixed(2)} ${escaped(currency)}</h1>
<p>${escaped(description)}</p>
${status === 'initiated' ? '<form method="post"><button>ادفع · Pay</button></form>' : `<p>${escaped(status)}</p>`}`;

/** Starts the gateway. `pages` is the base address of its payment pages. */
export async function startGateway({ key, pages }: { key?: string; pages?: string } = {}) {
  const invoices = new Map<string, StandInInvoice>();

  /** Marks an invoice as paid, or gives it another status. */
  function settle(id: string, status = 'paid', at = new Date().toISOString()): void {
    const invoice = invoices.get(id);
    if (!invoice) return;
    invoice.status = status;
    // One percent, rounded to a whole hundredth: 11500 gives 115, and 250 gives 3.
    const fee = Math.round(invoice.amount / 100);
    if (status === 'paid') invoice.payments.push({ id: `pay-${id}`, status, amount: invoice.amount, fee, created_at: at });
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // The path starts with a slash, so the first piece is empty: "/invoices/7/cancel" gives place
    // "invoices", id "7" and act "cancel".
    const [, place = '', id = '', act] = (request.url ?? '').split('/');
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    const invoice = invoices.get(id);
    if (place === 'pay' && invoice) {
      // Sending the form again adds no second payment, since the status is no longer "initiated".
      if (request.method === 'POST' && invoice.status === 'initiated') settle(id);
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(paymentPage(invoice));
      return;
    }
    const reply = (status: number, body: object): void => {
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
    };
    // Only the part before the colon counts. Without the header it is empty, which leads to 401.
    const [user = ''] = atob((request.headers.authorization ?? '').replace(/^Basic /, '')).split(':');
    if (!user || (key && user !== key)) reply(401, { message: 'Invalid authorization credentials' });
    else if (request.method === 'POST' && place === 'invoices') {
      const { amount, currency, description } = JSON.parse(Buffer.concat(parts).toString());
      const id = randomUUID();
      const created: StandInInvoice = {
        ...{ id, key: user, status: 'initiated', amount, currency, description, payments: [] },
        ...{ url: `${pages ?? address}/pay/${id}`, created_at: new Date().toISOString() },
      };
      invoices.set(id, created);
      reply(201, created);
    } else if (invoice?.key === user && act === 'cancel' && invoice.status !== 'initiated') reply(400, { message: 'Not open' });
    else if (invoice?.key === user) {
      // Invoices that are not open were refused in the branch above, so this cancels only open
      // ones.
      if (act === 'cancel') settle(id, 'canceled');
      reply(200, invoice);
    } else reply(404, { message: 'Not found' });
  }

  const server = createServer(answer);
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  // Port 0 lets the system choose, so the address is known only now. `answer` needs it for new
  // invoices when `pages` is not given.
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url: address,
    invoices,
    settle,
    close(): void {
      server.closeAllConnections();
      server.close();
    },
  };
}
