import { randomUUID } from 'node:crypto';
import type { Context } from 'hono';
import { ATT_MAX, type Attachment } from '../../src/output/attachments/attachments.rules.ts';
import { companyFor, writerIn } from '../access.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, type Head, newId, type Server, SIGNED_IN } from '../endpoint.ts';
import { notHereYet, notYours, Refusal } from '../refusals.ts';
import { rightsOf } from '../rules/rights.ts';
import type { Refused } from '../rules/upload-rules.ts';
import { viewOf } from '../rules/views.ts';
import type { Account } from '../sign-in/accounts.ts';
import { refuse } from './judging.ts';
import { checkSpaceForFile, SPACE } from './space.ts';

/** Attachments. Pages choose their ids; a file never moves to another company. */

interface Owned {
  company: string;
  /** The account that has uploaded it. */
  account: string | null;
}

const plainName = (sent: string | undefined): string => {
  try {
    return decodeURIComponent(sent ?? '').slice(0, 200) || 'file';
  } catch {
    return 'file';
  }
};

const isInUse = (): Refusal => new Refusal(409, 'الملف مرفق بمستند', 'The file is attached to a document');

const companyOf = (c: Context): string => c.req.query('company') ?? '';

/** The attachment of a document with this id. */
async function attachmentOf(db: Queries, company: string, id: string): Promise<Attachment | undefined> {
  const row = await db.get<{ text: string }>`
    SELECT text FROM record WHERE company = ${company} AND member = 'attachments' AND key = ${id} AND text <> ''`;
  return row && (JSON.parse(row.text) as Attachment);
}

/** Refuses a file that the account may not read. */
export async function checkReader(db: Queries, account: Account, id: string, file: Owned): Promise<void> {
  const { writer } = await companyFor(db, account, file.company);
  if (file.account === account.id) return;
  const attachment = await attachmentOf(db, file.company, id);
  const view = viewOf(writer);
  // The file of a deleted attachment stays for a while. By then, nothing shows whether it belonged to an employee.
  if (view && !(attachment && view.get('attachments')?.(attachment as never))) throw notYours();
}

export function install(endpoint: Endpoint, { db, companies, contentOf, space = SPACE }: Server): void {
  const ownedFile = (id: string): Promise<Owned | undefined> => db.get<Owned>`SELECT company, account FROM file WHERE id = ${id}`;

  /** Users can only attach their own uploads. Otherwise, a new record could open the file of a deleted contract. */
  companies.checks.add('files', async ({ changes, tx }) => {
    const foreign: Refused[] = [];
    for (const { list, before, after } of changes) {
      if (list !== 'attachments' || before || !after) continue;
      const { id, by } = after as unknown as Attachment;
      const other = await tx.get`
        SELECT 1 FROM file JOIN account ON account.id = file.account WHERE file.id = ${id} AND account.username <> ${by}`;
      if (other) foreign.push({ c: list, id, error: notYours() });
    }
    refuse(foreign);
  });

  /** An existing file can be changed only by its uploader and by administrators. */
  async function checkWriter(account: Account, company: string, file: Owned | undefined): Promise<void> {
    const writer = await writerIn(db, account, (await companyFor(db, account, company)).tenant);
    const mayChange = !file || (file.company === company && (file.account === account.id || writer.role?.id === 'admin'));
    if (!mayChange || !rightsOf(writer).worksAtAll) throw notYours();
  }

  async function largestUpload({ account, id, c }: Head<Account>): Promise<number> {
    await checkWriter(account, companyOf(c), await ownedFile(id));
    if (!newId.safeParse(id).success) throw notYours();
    return ATT_MAX;
  }

  endpoint('PUT /api/files/:id', { for: SIGNED_IN, right: null, most: largestUpload }, async ({ account, id, bytes, c }) => {
    const type = c.req.header('Content-Type') ?? '';
    const earlier = await ownedFile(id);
    // Colleagues may have approved a document by its files. An upload whose answer was lost is repeated.
    const isKept = earlier && (await db.get`SELECT 1 FROM file WHERE id = ${id} AND awaited = 0 AND bytes <> ${bytes}`);
    if (isKept && (await attachmentOf(db, companyOf(c), id))) throw isInUse();
    await checkSpaceForFile(db, companyOf(c), bytes.length, space);
    const stored = await db.run`
      INSERT INTO file (id, company, name, type, bytes, account, content)
      VALUES (${id}, ${companyOf(c)}, ${plainName(c.req.header('X-File-Name'))},
        ${/^[\w.+-]+\/[\w.+-]+$/.test(type) ? type : 'application/octet-stream'},
        ${bytes}, ${earlier?.account ?? account.id}, ${randomUUID()})
      ON CONFLICT (id) DO UPDATE SET name = excluded.name, type = excluded.type, bytes = excluded.bytes,
        content = excluded.content, awaited = 0
      WHERE file.company = excluded.company AND coalesce(file.account, excluded.account) = excluded.account`;
    // Another upload has used the id since it was checked.
    if (!stored) throw notYours();
    return {};
  });

  endpoint('GET /api/files/:id', { for: SIGNED_IN, right: null }, async ({ account, id, c }) => {
    const file = await db.get<Owned & { name: string; type: string }>`
      SELECT company, account, name, type FROM file WHERE id = ${id}`;
    if (!file) {
      const company = await companyFor(db, account, companyOf(c));
      // The page that has added the attachment may still be uploading its file.
      throw (await attachmentOf(db, company.id, id)) ? notHereYet() : notYours();
    }
    await checkReader(db, account, id, file);
    return new Response(await contentOf('file', id), {
      headers: {
        'Content-Type': file.type,
        'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.name)}`,
      },
    });
  });

  endpoint('DELETE /api/files/:id', { for: SIGNED_IN, right: null }, async ({ account, id }) => {
    const file = await ownedFile(id);
    if (!file) return {};
    await checkWriter(account, file.company, file);
    // The page has to delete the attachment's record first, as that may be refused.
    if (await attachmentOf(db, file.company, id)) throw isInUse();
    await db.run`DELETE FROM file WHERE id = ${id}`;
    return {};
  });
}
