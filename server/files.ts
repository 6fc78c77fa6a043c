/*
 * Stores, serves and deletes attachments as rows of the table `file`. An upload names its company
 * in the query; download and deletion take the company from the stored row instead. That company
 * goes through `companyFor` with the caller's account, and whoever uploads or deletes also needs
 * `worksAtAll`.
 */
import { type Endpoint, type Server, SIGNED_IN } from './endpoint.ts';
import { notYours } from './refusals.ts';
import { companyFor, writerIn } from './stores.ts';
import { rightsOf } from './upload-rules.ts';

/** Attachments. The page makes their ids; a file belongs to one company for good. */

const LARGEST = 15 * 1024 * 1024;

/**
 * The queries that select only `company` use this type too; nothing but `company` may be read from
 * their result.
 */
interface FileRow {
  company: string;
  name: string;
  type: string;
  bytes: Uint8Array<ArrayBuffer>;
}

/**
 * A header with broken escapes, such as `%E0%A4`, makes `decodeURIComponent` throw, so the name
 * becomes `file`, as it does for a missing header. The cut comes after decoding, so 200 counts
 * characters of the name and not of its escapes.
 */
const plainName = (sent: string | undefined): string => {
  try {
    return decodeURIComponent(sent ?? '').slice(0, 200) || 'file';
  } catch {
    return 'file';
  }
};

export function install(endpoint: Endpoint, { db }: Server): void {
  const fileOf = (id: string): FileRow | undefined => db.get<FileRow>`SELECT * FROM file WHERE id = ${id}`;

  endpoint('PUT /api/files/:id', { for: SIGNED_IN, most: LARGEST }, async ({ account, id, c }) => {
    const company = companyFor(db, account, c.req.query('company') ?? '');
    if (!rightsOf(writerIn(db, account, company.tenant)).worksAtAll) throw notYours();
    const type = c.req.header('Content-Type') ?? '';
    const bytes = new Uint8Array(await c.req.arrayBuffer());
    // A new id falls back to the caller's company and passes the comparison below. An id that
    // another company holds is refused; otherwise `INSERT OR REPLACE` would overwrite that
    // company's file.
    const owner = db.get<FileRow>`SELECT company FROM file WHERE id = ${id}`?.company ?? company.id;
    if (owner !== company.id || !/^\w{4,40}$/.test(id)) throw notYours();
    // The values go in by position and have to follow the order of the table's columns. A type
    // with parameters, such as `text/plain; charset=utf-8`, doesn't match the pattern and is
    // stored as `application/octet-stream`.
    db.run`INSERT OR REPLACE INTO file VALUES (${id}, ${company.id}, ${plainName(c.req.header('X-File-Name'))},
      ${/^[\w.+-]+\/[\w.+-]+$/.test(type) ? type : 'application/octet-stream'}, ${bytes})`;
    return {};
  });

  endpoint('GET /api/files/:id', { for: SIGNED_IN }, ({ account, id }) => {
    const file = fileOf(id);
    if (!file) throw notYours();
    companyFor(db, account, file.company);
    return new Response(file.bytes, {
      headers: {
        'Content-Type': file.type,
        'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.name)}`,
      },
    });
  });

  endpoint('DELETE /api/files/:id', { for: SIGNED_IN }, ({ account, id }) => {
    const file = db.get<FileRow>`SELECT company FROM file WHERE id = ${id}`;
    // An id without a row gets the same answer as a deletion, so a page can repeat the request.
    if (!file) return {};
    const { tenant } = companyFor(db, account, file.company);
    if (!rightsOf(writerIn(db, account, tenant)).worksAtAll) throw notYours();
    db.run`DELETE FROM file WHERE id = ${id}`;
    return {};
  });
}
