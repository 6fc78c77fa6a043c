import { nowISO } from '../../src/kernel/clock.ts';
import { putBilling } from './billing-rows.ts';
import { PLACE_OF_MEMBER } from './company-copies.ts';
import type { Statements } from './database.ts';

/** Tables that don't belong to subscribers. */
const SERVICE_TABLES = `
-- Guesses of secrets, see \`createAttempts\`.
CREATE TABLE attempt (id TEXT PRIMARY KEY, n INTEGER NOT NULL, until BIGINT NOT NULL);
-- The id is made from source, message and path: equal errors count together.
CREATE TABLE error (
  id TEXT PRIMARY KEY,
  src TEXT NOT NULL,
  msg TEXT NOT NULL,
  path TEXT NOT NULL,
  who TEXT NOT NULL,
  stack TEXT NOT NULL,
  n INTEGER NOT NULL DEFAULT 1,
  at TEXT NOT NULL
);
CREATE INDEX error_at ON error (at);
-- Scheduled work: when each job is due, and until when a server has taken it.
CREATE TABLE job (name TEXT PRIMARY KEY, due BIGINT NOT NULL, holder TEXT NOT NULL, until BIGINT NOT NULL);
`;

const COMPANY_TABLES = `
-- A company document: a row for each record of a list, and one without a key for each member itself. The version
-- is the one that wrote it; a deleted record has an empty text.
CREATE TABLE record (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  member TEXT NOT NULL,
  key TEXT NOT NULL,
  place INTEGER NOT NULL,
  version INTEGER NOT NULL,
  text TEXT NOT NULL,
  PRIMARY KEY (company, member, key)
);
CREATE INDEX record_place ON record (company, member, place);
CREATE INDEX record_version ON record (company, version);
CREATE INDEX record_deleted ON record (company, version) WHERE text = '';
-- Sums over all records of a company, for the rules that compare records.
CREATE TABLE total (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  name TEXT NOT NULL,
  key TEXT NOT NULL,
  amount DOUBLE PRECISION NOT NULL,
  PRIMARY KEY (company, name, key)
);
-- Earlier values of what pages send whole, each until a version: for merging.
CREATE TABLE history (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  member TEXT NOT NULL,
  key TEXT NOT NULL,
  until INTEGER NOT NULL,
  text TEXT NOT NULL,
  PRIMARY KEY (company, member, key, until)
);
`;

/**
 * The tables, in SQL that both engines understand. Times are milliseconds, which need a BIGINT. `place` keeps the order
 * in which records were added.
 */
const SCHEMA = `
-- One row: the operator's data besides accounts and subscribers.
CREATE TABLE platform (version INTEGER NOT NULL, data TEXT NOT NULL);
CREATE TABLE tenant (
  id TEXT PRIMARY KEY,
  record TEXT NOT NULL,
  roles TEXT NOT NULL,
  rules TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 1,
  two_step INTEGER NOT NULL DEFAULT 0,
  place INTEGER NOT NULL DEFAULT 0
);
-- Everybody who can sign in. The profile is what the pages may see of an account.
CREATE TABLE account (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL,
  tenant TEXT REFERENCES tenant ON DELETE CASCADE,
  username TEXT NOT NULL UNIQUE,
  email TEXT NOT NULL,
  active INTEGER NOT NULL DEFAULT 1,
  profile TEXT NOT NULL,
  password TEXT NOT NULL,
  recovery TEXT,
  must_change INTEGER NOT NULL DEFAULT 0,
  last_login TEXT,
  two_step TEXT,
  two_step_new TEXT,
  two_step_used BIGINT NOT NULL DEFAULT 0,
  place INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX account_email ON account (email);
CREATE INDEX account_tenant ON account (tenant);
-- Sessions, reset links and the tickets between password and code: only their hashes.
CREATE TABLE token (
  hash TEXT PRIMARY KEY,
  purpose TEXT NOT NULL,
  account TEXT NOT NULL REFERENCES account ON DELETE CASCADE,
  until BIGINT NOT NULL,
  tries INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX token_account ON token (account);
CREATE TABLE company (
  id TEXT PRIMARY KEY,
  tenant TEXT NOT NULL REFERENCES tenant ON DELETE CASCADE,
  ar TEXT NOT NULL,
  en TEXT NOT NULL,
  created TEXT NOT NULL,
  version INTEGER NOT NULL DEFAULT 0,
  place INTEGER NOT NULL DEFAULT 0,
  replaced INTEGER NOT NULL DEFAULT 0,
  totals TEXT NOT NULL DEFAULT ''
);
CREATE INDEX company_tenant ON company (tenant);
${COMPANY_TABLES}-- Earlier states of subscribers' stores, each until a version: for merging.
CREATE TABLE earlier (
  doc TEXT NOT NULL,
  member TEXT NOT NULL,
  until INTEGER NOT NULL,
  text TEXT NOT NULL,
  PRIMARY KEY (doc, member, until)
);
-- Uploads that were taken, in case a page sends one again because it got no answer.
CREATE TABLE upload (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  id TEXT NOT NULL,
  version INTEGER NOT NULL,
  renum TEXT NOT NULL,
  PRIMARY KEY (company, id)
);
CREATE TABLE file (
  id TEXT PRIMARY KEY,
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  name TEXT NOT NULL,
  type TEXT NOT NULL,
  bytes BYTEA NOT NULL,
  account TEXT
);
CREATE INDEX file_company ON file (company);
${SERVICE_TABLES}`;

/** Migrations for SQLite files of earlier releases, up to the version of SCHEMA. */
const EARLIER = [
  'ALTER TABLE file ADD COLUMN account TEXT;',
  `
ALTER TABLE tenant ADD COLUMN place INTEGER NOT NULL DEFAULT 0;
UPDATE tenant SET place = rowid;
ALTER TABLE account ADD COLUMN place INTEGER NOT NULL DEFAULT 0;
UPDATE account SET place = rowid;
ALTER TABLE company ADD COLUMN place INTEGER NOT NULL DEFAULT 0;
UPDATE company SET place = rowid;
ALTER TABLE piece ADD COLUMN version INTEGER NOT NULL DEFAULT 0;
ALTER TABLE error RENAME TO earlier_error;
${SERVICE_TABLES}
INSERT INTO error SELECT CAST(id AS TEXT), src, msg, path, who, stack, n, at FROM earlier_error;
DROP TABLE earlier_error;
`,
  `
-- The version in which another document took the place of the books, and what the totals rest on.
ALTER TABLE company ADD COLUMN replaced INTEGER NOT NULL DEFAULT 0;
ALTER TABLE company ADD COLUMN totals TEXT NOT NULL DEFAULT '';
${COMPANY_TABLES}
-- Lists come as one value; \`updateTotals\` gives their records rows of their own.
INSERT INTO record (company, member, key, place, version, text)
  SELECT company, member, '', ${PLACE_OF_MEMBER}, max(company.version),
    string_agg(text, '' ORDER BY n) || CASE WHEN min(CASE WHEN n = 0 THEN text END) LIKE '[%' THEN ']' ELSE '' END
  FROM piece JOIN company ON company.id = piece.company GROUP BY company, member;
INSERT INTO history (company, member, key, until, text)
  SELECT doc, member, '', until, text FROM earlier JOIN company ON company.id = earlier.doc;
DELETE FROM earlier WHERE doc IN (SELECT id FROM company);
DROP TABLE piece;
`,
];

type Execute = (script: string) => Promise<void>;
/** A migration that SQL alone can't do. */
type Step = (tx: Statements, execute: Execute) => Promise<void>;

/**
 * Migrations from the version of SCHEMA to the current one. Never change or remove a step. Servers of the previous release
 * may still be running, so each step has to keep their statements working.
 */
const STEPS: (string | Step)[] = [
  // Whether the operator has been mailed about the error.
  'ALTER TABLE error ADD COLUMN told INTEGER NOT NULL DEFAULT 1;',
  `
-- The key of a company's account at the payment gateway, encrypted.
CREATE TABLE pay_key (company TEXT PRIMARY KEY REFERENCES company ON DELETE CASCADE, sealed TEXT NOT NULL);
-- The payment link of an invoice. Until the time in \`taken\`, a server is making one.
CREATE TABLE pay_link (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  sale TEXT NOT NULL,
  id TEXT NOT NULL,
  url TEXT NOT NULL,
  amount DOUBLE PRECISION NOT NULL,
  at TEXT NOT NULL,
  taken BIGINT NOT NULL,
  PRIMARY KEY (company, sale)
);
`,
  `
-- The name under which backups keep the content of the file; without one, its id.
ALTER TABLE file ADD COLUMN content TEXT;
-- 1 for a file of a restored backup whose content has yet to be fetched.
ALTER TABLE file ADD COLUMN awaited INTEGER NOT NULL DEFAULT 0;
-- Since when no record names the file.
ALTER TABLE file ADD COLUMN unnamed BIGINT;
-- Requests from the website: what the sender has entered is JSON text.
CREATE TABLE lead (
  id TEXT PRIMARY KEY,
  created TEXT NOT NULL,
  status TEXT NOT NULL,
  notes TEXT NOT NULL DEFAULT '',
  data TEXT NOT NULL
);
-- Job applications, each with the file of the CV.
CREATE TABLE applicant (
  id TEXT PRIMARY KEY,
  created TEXT NOT NULL,
  status TEXT NOT NULL,
  notes TEXT NOT NULL DEFAULT '',
  data TEXT NOT NULL,
  bytes BYTEA NOT NULL,
  content TEXT,
  awaited INTEGER NOT NULL DEFAULT 0
);
-- What an off-site store has received.
CREATE TABLE offsite (store TEXT NOT NULL, name TEXT NOT NULL, PRIMARY KEY (store, name));
-- Visits are sums a day. The salt with which visitors are told apart is deleted with its day.
CREATE TABLE visit_salt (day TEXT PRIMARY KEY, salt TEXT NOT NULL);
CREATE TABLE visit (
  day TEXT NOT NULL,
  kind TEXT NOT NULL,
  key TEXT NOT NULL,
  n INTEGER NOT NULL,
  PRIMARY KEY (day, kind, key)
);
`,
  `
-- Keys with which other systems work in a company's books: only their hashes. A revoked key stays in the list.
CREATE TABLE api_key (
  id TEXT PRIMARY KEY,
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  hash TEXT NOT NULL UNIQUE,
  name TEXT NOT NULL,
  prefix TEXT NOT NULL,
  scopes TEXT NOT NULL,
  created TEXT NOT NULL,
  last_used TEXT NOT NULL DEFAULT '',
  active INTEGER NOT NULL DEFAULT 1
);
CREATE INDEX api_key_company ON api_key (company);
-- Addresses that are told of events. The secret is encrypted. \`failing\` is the time of the first failure since the
-- last success, \`next\` the time of the next try.
CREATE TABLE webhook (
  id TEXT PRIMARY KEY,
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  url TEXT NOT NULL,
  events TEXT NOT NULL,
  secret TEXT NOT NULL,
  created TEXT NOT NULL,
  last_status TEXT NOT NULL DEFAULT '',
  last_at TEXT NOT NULL DEFAULT '',
  failing BIGINT NOT NULL DEFAULT 0,
  next BIGINT NOT NULL DEFAULT 0,
  active INTEGER NOT NULL DEFAULT 1
);
CREATE INDEX webhook_company ON webhook (company);
-- Events that are still to be sent, in the order of the company's versions.
CREATE TABLE webhook_event (
  webhook TEXT NOT NULL REFERENCES webhook ON DELETE CASCADE,
  version INTEGER NOT NULL,
  n INTEGER NOT NULL,
  body TEXT NOT NULL,
  PRIMARY KEY (webhook, version, n)
);
`,
  // Indexes for queries about all files, which would otherwise read their contents.
  `
CREATE INDEX file_facts ON file (id, company, name, type, account, content, awaited, unnamed);
CREATE INDEX file_awaited ON file (id, content) WHERE awaited = 1;
`,
  `
-- Links with which customers see their statement. The token is found by its hash and encrypted in \`sealed\`.
CREATE TABLE portal_link (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  contact TEXT NOT NULL,
  hash TEXT NOT NULL UNIQUE,
  sealed TEXT NOT NULL,
  PRIMARY KEY (company, contact)
);
`,
  `
-- Use of the assistant: what its widget reports, and the messages that people have written.
CREATE TABLE chat_event (
  id TEXT PRIMARY KEY,
  at TEXT NOT NULL,
  kind TEXT NOT NULL,
  who TEXT NOT NULL,
  sess TEXT NOT NULL,
  page TEXT NOT NULL,
  text TEXT NOT NULL
);
CREATE INDEX chat_event_at ON chat_event (at);
`,
  'CREATE INDEX upload_version ON upload (company, version);',
  async (tx, execute) => {
    await execute(`
-- Invoices to subscribers and their receipts: the kind is the name of their list. The version is the platform's one that
-- wrote the row; the text is the record.
CREATE TABLE billing (
  kind TEXT NOT NULL,
  id TEXT NOT NULL,
  tenant TEXT NOT NULL,
  place INTEGER NOT NULL,
  version INTEGER NOT NULL,
  text TEXT NOT NULL,
  PRIMARY KEY (kind, id)
);
CREATE INDEX billing_tenant ON billing (tenant);
CREATE INDEX billing_version ON billing (version);
`);
    const platform = await tx.get<{ version: number; data: string }>`SELECT version, data FROM platform`;
    if (!platform) return;
    const data = JSON.parse(platform.data);
    if (!data.billing) return;
    // The pages of operators have to load the store again.
    const version = platform.version + 1;
    const text = JSON.stringify({ ...data, billing: await putBilling(tx, data.billing, version) });
    await tx.run`UPDATE platform SET version = ${version}, data = ${text}`;
  },
  // The README used to advise that the off-site store deletes old files, which also deleted attachments: send them again.
  "DELETE FROM offsite WHERE name LIKE 'files/%';",
  'CREATE INDEX billing_place ON billing (kind, place, version);',
  // Adds up the attachments of a company without reading them.
  'CREATE INDEX file_size ON file (company, (length(bytes))); DROP INDEX IF EXISTS file_company;',
  async (tx, execute) => {
    await execute(`
-- 1 while nothing shows that the e-mail address is the user's own: people sign up with any address.
ALTER TABLE account ADD COLUMN unproved INTEGER NOT NULL DEFAULT 0;
-- 1 for a subscriber who has signed up for a free trial.
ALTER TABLE tenant ADD COLUMN trial INTEGER NOT NULL DEFAULT 0;
-- Who has made the key or webhook.
ALTER TABLE api_key ADD COLUMN account TEXT NOT NULL DEFAULT '';
ALTER TABLE webhook ADD COLUMN account TEXT NOT NULL DEFAULT '';
`);
    // Only sign-ups have left a request without a kind.
    for (const { data } of await tx.all<{ data: string }>`SELECT data FROM lead`) {
      const { kind, email } = JSON.parse(data);
      if (!kind) await tx.run`UPDATE account SET unproved = 1 WHERE kind = 'user' AND email = ${email}`;
    }
    await execute(`
UPDATE tenant SET trial = 1 WHERE id IN (SELECT tenant FROM account WHERE unproved = 1);
${['api_key', 'webhook']
  .map(
    (table) => `
UPDATE ${table} SET account = coalesce((
  SELECT maker.id FROM account AS maker JOIN company ON company.tenant = maker.tenant
  WHERE company.id = ${table}.company AND maker.kind = 'user' ORDER BY maker.place, maker.id LIMIT 1), '');`,
  )
  .join('')}
`);
  },
  async (tx, execute) => {
    await execute(`
-- What was done to a subscriber's users and roles, for the audit trail of each company: \`writeNotes\` puts it there. The
-- version is that of the subscriber's store.
CREATE TABLE trail_note (
  company TEXT NOT NULL REFERENCES company ON DELETE CASCADE,
  version INTEGER NOT NULL,
  audit TEXT NOT NULL,
  shows_other INTEGER NOT NULL,
  PRIMARY KEY (company, version)
);
`);
    // Files about what employees are paid were not marked on entries and on papers for the bookkeeping service.
    for (const { id, version } of await tx.all<{ id: string; version: number }>`SELECT id, version FROM company`) {
      const recordOf = async (member: string, key: string) => {
        const row = await tx.get<{ text: string }>`
          SELECT text FROM record WHERE company = ${id} AND member = ${member} AND key = ${key}`;
        return JSON.parse(row?.text || '{}');
      };
      const files = await tx.all<{ key: string; text: string }>`
        SELECT key, text FROM record WHERE company = ${id} AND member = 'attachments' AND key <> '' AND text <> ''`;
      let isChanged = false;
      for (const { key, text } of files) {
        const file = JSON.parse(text);
        if (!file.ref || !['je', 'bkdoc'].includes(file.k)) continue;
        const { src, kind } = await recordOf(file.k === 'je' ? 'entries' : 'bkDocs', file.ref);
        if (kind !== 'payroll' && !['payroll', 'eos', 'settlement', 'claim'].includes(src?.t)) continue;
        const marked = JSON.stringify({ ...file, staff: true });
        await tx.run`UPDATE record SET text = ${marked}, version = ${version + 1}
          WHERE company = ${id} AND member = 'attachments' AND key = ${key}`;
        isChanged = true;
      }
      if (isChanged) await tx.run`UPDATE company SET version = ${version + 1} WHERE id = ${id}`;
    }
  },
  async (tx) => {
    // Messages about payroll papers for the bookkeeping service were not marked either.
    const papers = await tx.all<{ key: string }>`
      SELECT key FROM record WHERE member = 'bkDocs' AND text LIKE '%"kind":"payroll"%'`;
    const ids = new Set(papers.map(({ key }) => key));
    const messages = await tx.all<{ company: string; key: string; text: string }>`
      SELECT company, key, text FROM record WHERE member = 'bkMsgs' AND text LIKE '%"doc":%'`;
    const aboutPay = messages.filter(({ text }) => ids.has(JSON.parse(text).doc));
    for (const company of new Set(aboutPay.map((message) => message.company)))
      await tx.run`UPDATE company SET version = version + 1 WHERE id = ${company}`;
    for (const { company, key, text } of aboutPay)
      await tx.run`
        UPDATE record SET text = ${JSON.stringify({ ...JSON.parse(text), staff: true })},
          version = (SELECT version FROM company WHERE id = ${company})
        WHERE company = ${company} AND member = 'bkMsgs' AND key = ${key}`;
  },
  `
-- Adds up the waiting events without reading them. Older tools for SQLite can't open a file that uses octet_length here.
DROP INDEX IF EXISTS webhook_event_size;
CREATE INDEX webhook_event_size ON webhook_event (webhook, (length(body)));
`,
];

const FIRST = EARLIER.length + 1;
export const SCHEMA_VERSION = FIRST + STEPS.length;

/** Migrates a database of any earlier version to the current one. An empty database has version 0. */
export async function migrate(tx: Statements, version: number, execute: Execute): Promise<void> {
  if (!version) {
    await execute(SCHEMA);
    const data = { v: 1, audit: [], seq: {}, created: nowISO(), migrated: true };
    await tx.run`INSERT INTO platform (version, data) VALUES (1, ${JSON.stringify(data)})`;
  }
  for (const step of [...EARLIER, ...STEPS].slice((version || FIRST) - 1))
    await (typeof step === 'string' ? execute(step) : step(tx, execute));
}
