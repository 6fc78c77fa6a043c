import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { JobApplication, WebsiteRequest } from '../../src/cloud/contract.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { JOB_ST, type JobState, LEAD_ST, type LeadState } from '../../src/platform/website/request-states.rules.ts';
import { isAllowed } from '../base/limits.ts';
import type { MailedFile } from '../base/mail.ts';
import { mailOperators } from '../base/operators.ts';
import type { Queries } from '../database/database.ts';
import type { Endpoint, Server } from '../endpoint.ts';
import { notYours } from '../refusals.ts';

/** Requests and job applications from the website, which the operators follow up. */

type Sent<T> = Omit<T, 'id' | 'created' | 'status' | 'notes'>;

/** The entered fields as lines of a mail. */
const described = (sent: object): string =>
  Object.entries(sent)
    .filter(([, value]) => value)
    .map(([field, value]) => `${field}: ${value}`)
    .join('\n');

/**
 * Mails the operators, unless requests flood them: they see all of them in the console. Never fails: the request is already
 * stored, so it must succeed without the mail.
 */
async function tell(server: Pick<Server, 'db' | 'mail'>, subject: string, sent: object, files?: MailedFile[]): Promise<void> {
  if (!(await isAllowed(server.db, 'request mail'))) return;
  await mailOperators(server, subject, described(sent), files).catch((error) => console.error('Request mail', error));
}

/**
 * Stores a request from the website or a self-service trial, and mails it to the operators. `check` can refuse it within
 * the same transaction.
 */
export async function addLead(
  server: Pick<Server, 'db' | 'mail'>,
  sent: Sent<WebsiteRequest>,
  status: LeadState = 'new',
  check?: (tx: Queries) => Promise<void>,
): Promise<void> {
  await server.db.atomic(async (tx) => {
    await check?.(tx);
    await tx.run`
      INSERT INTO lead (id, created, status, data) VALUES (${randomUUID()}, ${nowISO()}, ${status}, ${JSON.stringify(sent)})`;
  });
  await tell(server, 'ترقل: طلب جديد من الموقع · Tarqel: new website request', sent);
}

/** Stores a job application with its CV, and mails it to the operators. */
export async function addApplicant(
  server: Pick<Server, 'db' | 'mail'>,
  sent: Sent<JobApplication>,
  cv: Uint8Array,
): Promise<void> {
  await server.db.run`
    INSERT INTO applicant (id, created, status, data, bytes, content)
    VALUES (${randomUUID()}, ${nowISO()}, ${'new' satisfies JobState}, ${JSON.stringify(sent)}, ${cv}, ${randomUUID()})`;
  await tell(server, 'ترقل: طلب توظيف جديد · Tarqel: new job application', sent, [
    { filename: sent.cvName ?? 'cv', content: Buffer.from(cv) },
  ]);
}

interface Row {
  id: string;
  created: string;
  status: string;
  notes: string;
  data: string;
}

const recordOf = <T>({ data, ...row }: Row): T => ({ ...JSON.parse(data), ...row });

const LONGEST_LIST = 2000;

export function install(endpoint: Endpoint, { db, contentOf }: Server): void {
  const OPERATOR = ['owner'] as const;
  const notes = z.string().max(5000);
  const form = <T extends string>(states: Record<T, unknown>) =>
    z.object({ status: z.enum(Object.keys(states) as [T, ...T[]]), notes });

  const checkFound = (changed: number): Record<string, never> => {
    if (!changed) throw notYours();
    return {};
  };

  endpoint('GET /api/owner/leads', { for: OPERATOR }, async () => {
    const rows = await db.all<Row>`
      SELECT id, created, status, notes, data FROM lead ORDER BY created DESC, id LIMIT ${LONGEST_LIST}`;
    return rows.map(recordOf<WebsiteRequest>);
  });
  endpoint('PUT /api/owner/leads/:id', { for: OPERATOR, body: form(LEAD_ST) }, async ({ id, body }) =>
    checkFound(await db.run`UPDATE lead SET status = ${body.status}, notes = ${body.notes} WHERE id = ${id}`),
  );

  endpoint('GET /api/owner/jobs', { for: OPERATOR }, async () => {
    const rows = await db.all<Row>`
      SELECT id, created, status, notes, data FROM applicant ORDER BY created DESC, id LIMIT ${LONGEST_LIST}`;
    return rows.map(recordOf<JobApplication>);
  });
  endpoint('PUT /api/owner/jobs/:id', { for: OPERATOR, body: form(JOB_ST) }, async ({ id, body }) =>
    checkFound(await db.run`UPDATE applicant SET status = ${body.status}, notes = ${body.notes} WHERE id = ${id}`),
  );
  endpoint('GET /api/owner/jobs/:id/cv', { for: OPERATOR }, async ({ id }) => {
    const headers = { 'Content-Type': 'application/octet-stream', 'Content-Disposition': 'attachment' };
    return new Response(await contentOf('applicant', id), { headers });
  });
}
