import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createTransport } from 'nodemailer';
import { nowMs } from '../src/kernel/clock.ts';

export interface MailOptions {
  /** The address of the mail server: smtps://name:password@host. Without one, mails are files in the folder `outbox`. */
  smtp?: string;
  /** Whom the mails are from. */
  from?: string;
}

export type Mail = (to: string, subject: string, text: string) => Promise<void>;

export function createMail(data: string, { smtp, from = 'Tarqel <no-reply@localhost>' }: MailOptions): Mail {
  if (smtp) {
    const transport = createTransport(smtp);
    return async (to, subject, text) => {
      await transport.sendMail({ from, to, subject, text });
    };
  }
  const transport = createTransport({ streamTransport: true, buffer: true });
  const outbox = join(data, 'outbox');
  return async (to, subject, text) => {
    const { message } = await transport.sendMail({ from, to, subject, text });
    mkdirSync(outbox, { recursive: true });
    await writeFile(join(outbox, `${nowMs()}-${randomUUID()}.eml`), message as Buffer);
  };
}
