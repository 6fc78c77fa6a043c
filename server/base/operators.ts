import type { Server } from '../endpoint.ts';
import type { MailedFile } from './mail.ts';

/** Mails all active operators. */
export async function mailOperators(
  { db, mail }: Pick<Server, 'db' | 'mail'>,
  subject: string,
  text: string,
  files?: MailedFile[],
): Promise<void> {
  const owners = await db.all<{ email: string }>`SELECT email FROM account WHERE kind = 'owner' AND active = 1`;
  for (const { email } of owners) await mail(email, subject, text, files);
}
