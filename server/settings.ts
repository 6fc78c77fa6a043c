import { accessSync, chmodSync, constants, mkdirSync, readdirSync, statSync } from 'node:fs';
import type { BlockList } from 'node:net';
import { join, resolve } from 'node:path';
import { EMAIL_RE } from '../src/tenancy/passwords.rules.ts';
import type { ModelSettings } from './ai/model.ts';
import type { OffsiteSettings } from './backup/offsite.ts';
import { networksFrom } from './base/addresses.ts';
import type { SiteSettings } from './website/site.ts';

/** The settings, which come from environment variables. The README lists them. */
export interface Settings {
  port: number;
  /** The address to listen on; without one, all of the machine's. */
  host: string | undefined;
  /** The data folder: all data that needs a backup. */
  data: string;
  /** The folder of the backups. */
  backups: string;
  /** The store that gets a copy of each backup. */
  offsite: OffsiteSettings | undefined;
  /** The PostgreSQL database that several servers share; without one, the data folder holds a SQLite file. */
  database: string | undefined;
  /** The mail server: smtps://name:password@host. Without one, mails are files in the data folder's `outbox`. */
  smtp: string | undefined;
  /** The sender of mails. */
  from: string | undefined;
  /** The address at which people open the page; links in mails lead there. */
  url: string;
  /** Details of this server on the pages of the public website. */
  site: Omit<SiteSettings, 'folder'>;
  /** The AI model; without one, AI is off. */
  ai: ModelSettings | undefined;
  /** The address of the payment gateway, if it isn't the default. */
  gateway: string | undefined;
  /** The secret that encrypts keys of other services; without it, one is made in the data folder. */
  secret: string | undefined;
  /** Trusted proxies: their headers tell the address of the client. */
  proxies: BlockList;
  /** The number for chats with visitors of the website, with the country's code. */
  whatsapp: string | undefined;
  /** The mail address of the support team, which users see. */
  support: string | undefined;
  /** The most bytes of a subscriber's attachments, and of its books. */
  space: number | undefined;
  /** Switches off the public sign-up. */
  signUpOff: boolean;
  /** For trials: webhooks may also go to http:// and to private addresses. */
  webhooksAnywhere: boolean;
  /** The request headers in which the proxy names the visitor's country and city. */
  placeHeaders: readonly [country: string, city: string];
  /** For trials: the operator's people may work without two-step verification. */
  twoStepOptional: boolean;
}

/** The options of a server. Tests and further processes need only a few of them. */
export interface AppOptions extends Partial<Omit<Settings, 'port' | 'host' | 'site'>> {
  /** The data folder; it must exist. */
  data: string;
  /** The cost of hashing a password, see `hashSecret`. */
  hashCost?: number;
  /** The folder of the built page; without one, only the API answers. */
  page?: string;
  /** The public website. */
  site?: SiteSettings;
  /** The process only answers long requests for a server: without further processes and without scheduled jobs. */
  isHelper?: true;
  /** Such a process for lanes that are put aside (`aside.ts`). Like a server, it passes on what needs large books. */
  isForAside?: boolean;
}

/** Ends the process with a sentence that tells the administrator what to change. */
export function refuse(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

/** Creates a folder if necessary, and makes sure that it is writable. */
function makeFolder(path: string, name: string, setting: string): void {
  try {
    mkdirSync(path, { recursive: true });
    accessSync(path, constants.W_OK);
  } catch {
    refuse(`The ${name} folder ${path} cannot be written. Set ${setting} to one that can.`);
  }
}

/** The file names of backups. */
export const BACKUP_NAME = /^tarqel-[\d-]+(manual)?\.json\.gz$/;

/** Prepares the data folder, which other users of the machine can't read. */
function prepareData(data: string): void {
  process.umask(0o077);
  makeFolder(data, 'data', 'DATA');
  for (const name of readdirSync(data).filter((name) => /^(tarqel\.db|outbox)/.test(name))) {
    const path = join(data, name);
    try {
      accessSync(path, constants.W_OK);
    } catch {
      refuse(`${path} cannot be written. Give it to the user that runs the server.`);
    }
    try {
      chmodSync(path, name === 'outbox' ? 0o700 : 0o600);
    } catch {
      // The file belongs to another user but is writable.
    }
  }
}

/** A password with a slash would otherwise end the host, and its rest would be taken for the path. */
const isAddress = (text: string, schemes: RegExp): boolean =>
  URL.canParse(text) && schemes.test(text) && !new URL(text).pathname.includes('@');

const ENCODED = 'Write special characters of the password as codes: % as %25, @ as %40, / as %2F, # as %23, ? as %3F.';

function modelFrom(env: NodeJS.ProcessEnv): ModelSettings | undefined {
  const [url, model] = [env['AI_URL'], env['AI_MODEL']];
  if (!url && !model) return undefined;
  // Don't print the value: it can contain a key.
  if (!url || !isAddress(url, /^https?:/i)) refuse('AI_URL must be an address such as https://ai.example.com/v1.');
  if (!model) refuse('Set AI_MODEL as well: the name of a model that AI_URL offers.');
  return { url, model, key: env['AI_KEY'] || undefined };
}

function offsiteFrom(env: NodeJS.ProcessEnv): OffsiteSettings | undefined {
  const [url, key, secret] = [env['OFFSITE_URL'], env['OFFSITE_KEY'], env['OFFSITE_SECRET']];
  if (!url && !key && !secret) return undefined;
  if (!url || !isAddress(url, /^https?:/i))
    refuse('OFFSITE_URL must be the address of a bucket such as https://s3.example.com/backups.');
  if (!key || !secret) refuse('Set OFFSITE_KEY and OFFSITE_SECRET as well: the access key of the store in OFFSITE_URL.');
  return { url, key, secret, region: env['OFFSITE_REGION'] || undefined };
}

function siteFrom(env: NodeJS.ProcessEnv): Settings['site'] {
  const [url, application] = [env['SITE_URL'] || undefined, env['PUBLIC_URL'] || undefined];
  if (url && !isAddress(url, /^https?:/i)) refuse(`SITE_URL must be an address such as https://www.example.com, not "${url}".`);
  if (url && !application) refuse('Set PUBLIC_URL as well: links from the website in SITE_URL lead to the application there.');
  if (url && application && new URL(url).host === new URL(application).host)
    refuse('SITE_URL and PUBLIC_URL need a host each: "/" shows the website on one and the application on the other.');
  const name = env['OPERATOR_NAME'] || 'ترقل';
  const address = env['OPERATOR_ADDRESS'] || '';
  return {
    url: url && new URL(url).href,
    application: application && new URL(application).href,
    operator: {
      ar: { name, address },
      en: { name: env['OPERATOR_NAME_EN'] || env['OPERATOR_NAME'] || 'Tarqel', address: env['OPERATOR_ADDRESS_EN'] || address },
    },
    support: env['SUPPORT_EMAIL'] || `support@${new URL(url ?? application ?? 'http://localhost').hostname}`,
  };
}

/**
 * Tells that a new system begins: a wrong setting leads to an empty folder, too. Refuses a database without contents, which is
 * what a fault of the disk may leave.
 */
export function checkDatabase({ data, backups, database }: Pick<Settings, 'data' | 'backups' | 'database'>): void {
  if (database) return;
  const file = join(data, 'tarqel.db');
  const found = statSync(file, { throwIfNoEntry: false });
  if (found?.size === 0)
    refuse(`${file} is empty: its data is lost. Move it away, start again and restore the newest backup in ${backups}.`);
  if (found) return;
  const kept = readdirSync(backups).filter((name) => BACKUP_NAME.test(name)).length;
  console.log(`A new system begins in ${data}. If yours is elsewhere, stop this one and set DATA to its folder.`);
  if (kept) console.log(`Backups in ${backups}: ${kept}. To restore one, set up an operator and open the console.`);
}

export function settingsFrom(env: NodeJS.ProcessEnv): Settings {
  const port = Number(env['PORT'] || 8080);
  if (!Number.isInteger(port) || port < 0 || port > 65535) refuse(`PORT must be a number from 0 to 65535, not "${env['PORT']}".`);
  const data = resolve(env['DATA'] || 'data');
  prepareData(data);
  const backups = resolve(env['BACKUPS'] || join(data, 'backups'));
  makeFolder(backups, 'backups', 'BACKUPS');
  const smtp = env['SMTP_URL'] || undefined;
  const url = env['PUBLIC_URL'] || undefined;
  const database = env['DATABASE_URL'] || undefined;
  // Don't print the value: it contains a password.
  if (database && !isAddress(database, /^postgres(ql)?:/i))
    refuse(`DATABASE_URL must be an address such as postgres://name:password@db.example.com/tarqel. ${ENCODED}`);
  if (url && !isAddress(url, /^https?:/i))
    refuse(`PUBLIC_URL must be an address such as https://books.example.com, not "${url}".`);
  // Don't print the value: it contains a password.
  if (smtp && !isAddress(smtp, /^smtps?:/i))
    refuse(`SMTP_URL must be an address such as smtps://name:password@mail.example.com. ${ENCODED}`);
  // Links to set a password need a configured address: the host name in a request can be forged.
  if (smtp && !url) refuse('Set PUBLIC_URL as well: the mails that SMTP_URL sends hold links to that address.');
  const gateway = env['PAYMENT_URL'] || undefined;
  if (gateway && !isAddress(gateway, /^https?:/i))
    refuse(`PAYMENT_URL must be an address such as https://api.moyasar.com/v1, not "${gateway}".`);
  const secret = env['SECRET_KEY'] || undefined;
  if (secret && secret.length < 32) refuse('SECRET_KEY must have at least 32 characters.');
  const proxies = networksFrom(env['TRUSTED_PROXY'] || '127.0.0.1, ::1');
  if (!proxies)
    refuse(`TRUSTED_PROXY must be addresses or networks such as "10.0.0.5, 10.1.0.0/16", not "${env['TRUSTED_PROXY']}".`);
  const host = env['HOST'] || undefined;
  const support = env['SUPPORT_EMAIL'] || undefined;
  if (support && !EMAIL_RE.test(support)) refuse(`SUPPORT_EMAIL must be an address such as help@example.com, not "${support}".`);
  const space = Number(env['SPACE_GB'] || Number.NaN);
  if (env['SPACE_GB'] && !(space > 0)) refuse(`SPACE_GB must be a number of gigabytes such as 50, not "${env['SPACE_GB']}".`);
  const signUp = env['SIGN_UP'] || 'on';
  if (!['on', 'off'].includes(signUp)) refuse(`SIGN_UP must be "on" or "off", not "${signUp}".`);
  // `main.ts` reads it: there is no server without the process that runs this.
  const workers = Number(env['WORKERS'] || 1);
  if (!Number.isInteger(workers) || workers < 1) refuse(`WORKERS must be a whole number such as 2, not "${env['WORKERS']}".`);
  return {
    port,
    host,
    data,
    backups,
    offsite: offsiteFrom(env),
    database,
    smtp,
    from: env['MAIL_FROM'] || undefined,
    url: url ? new URL(url).href : `http://${host ?? 'localhost'}:${port}/`,
    site: siteFrom(env),
    ai: modelFrom(env),
    gateway,
    secret,
    proxies,
    whatsapp: env['WHATSAPP']?.replace(/\D/g, '') || undefined,
    support,
    space: space ? space * 1e9 : undefined,
    signUpOff: signUp === 'off',
    webhooksAnywhere: env['WEBHOOKS'] === 'anywhere',
    placeHeaders: [env['COUNTRY_HEADER'] || 'CF-IPCountry', env['CITY_HEADER'] || 'CF-IPCity'],
    twoStepOptional: env['TWO_STEP'] === 'optional',
  };
}
