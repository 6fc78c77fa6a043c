import { accessSync, constants, mkdirSync } from 'node:fs';
import { resolve } from 'node:path';

/** What can be set from outside, through the environment. The README lists every one. */
export interface Settings {
  port: number;
  /** The address to listen on; without one, all of the machine's. */
  host: string | undefined;
  /** The folder that holds everything there is to back up. */
  data: string;
  /** The PostgreSQL database that several servers share; without one, the data folder holds a SQLite file. */
  database: string | undefined;
  /** The mail server: smtps://name:password@host. Without one, mails are files in the data folder's `outbox`. */
  smtp: string | undefined;
  /** Whom the mails are from. */
  from: string | undefined;
  /** The address at which people open the page; links in mails lead there. */
  url: string | undefined;
  /** For trials: the operator's people may work without two-step verification. */
  twoStepOptional: boolean;
}

/** Ends with one sentence about what the person who starts the server can change. */
export function refuse(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

const isAddress = (text: string, schemes: RegExp): boolean => URL.canParse(text) && schemes.test(text);

export function settingsFrom(env: NodeJS.ProcessEnv): Settings {
  const port = Number(env['PORT'] || 8080);
  if (!Number.isInteger(port) || port < 0 || port > 65535) refuse(`PORT must be a number from 0 to 65535, not "${env['PORT']}".`);
  const data = resolve(env['DATA'] || 'data');
  try {
    mkdirSync(data, { recursive: true });
    accessSync(data, constants.W_OK);
  } catch {
    refuse(`The data folder ${data} cannot be written. Set DATA to one that can.`);
  }
  const smtp = env['SMTP_URL'] || undefined;
  const url = env['PUBLIC_URL'] || undefined;
  const database = env['DATABASE_URL'] || undefined;
  // It holds a password, so it is not repeated.
  if (database && !isAddress(database, /^postgres(ql)?:/i))
    refuse('DATABASE_URL must be an address such as postgres://name:password@db.example.com/tarqel.');
  if (url && !isAddress(url, /^https?:/i))
    refuse(`PUBLIC_URL must be an address such as https://books.example.com, not "${url}".`);
  // It holds a password, so it is not repeated.
  if (smtp && !isAddress(smtp, /^smtps?:/i))
    refuse('SMTP_URL must be an address such as smtps://name:password@mail.example.com.');
  // The address of a request is the sender's word, and a link to set a password must not follow it.
  if (smtp && !url) refuse('Set PUBLIC_URL as well: the mails that SMTP_URL sends hold links to that address.');
  return {
    port,
    host: env['HOST'] || undefined,
    data,
    database,
    smtp,
    from: env['MAIL_FROM'] || undefined,
    url: url && new URL(url).href,
    twoStepOptional: env['TWO_STEP'] === 'optional',
  };
}
