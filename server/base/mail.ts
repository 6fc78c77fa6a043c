import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createTransport } from 'nodemailer';
import { nowMs } from '../../src/kernel/clock.ts';

export interface MailOptions {
  /** The address of the mail server: smtps://name:password@host. Without one, mails are files in the folder `outbox`. */
  smtp?: string;
  /** The sender of the mails. */
  from?: string;
}

export interface MailedFile {
  filename: string;
  content: Buffer;
}

type Mail = (to: string, subject: string, text: string, files?: MailedFile[]) => Promise<void>;

declare module '../endpoint.ts' {
  interface Server {
    mail: Mail;
  }
}

export function createMail(data: string, { smtp, from = 'Tarqel <no-reply@localhost>' }: MailOptions): Mail {
  if (smtp) {
    const transport = createTransport(smtp);
    return async (to, subject, text, attachments = []) => {
      // As an object, the address is not read as a list of several.
      await transport.sendMail({ from, to: { name: '', address: to }, subject, text, attachments });
    };
  }
  const outbox = join(data, 'outbox');
  return async (to, subject, text, files = []) => {
    mkdirSync(outbox, { recursive: true });
    // The text is not encoded, so that links can be copied out of the file with any editor.
    const head = `From: ${from}\nTo: ${to}\nSubject: ${subject}\nDate: ${new Date(nowMs()).toUTCString()}\n`;
    const mail = `${head}MIME-Version: 1.0\nContent-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: 8bit\n\n${text}`;
    const attached = files.map(({ filename, content }) => `\n\n[${filename}, ${content.length} bytes]`).join('');
    await writeFile(join(outbox, `${nowMs()}-${randomUUID()}.eml`), mail + attached);
  };
}
