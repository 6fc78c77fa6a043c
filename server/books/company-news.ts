import type { CompanyNews } from '../../src/cloud/merging/patch.rules.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import { COLLECTIONS } from '../../src/ledger/posting/collections.ts';
import type { AuditRecord } from '../../src/ledger/records.ts';
import { REMEMBERED, type View } from '../database/company-copies.ts';
import type { Queries } from '../database/database.ts';
import { ITSELF } from './stored-books.ts';

interface NewsRow {
  latest: number;
  replaced: number;
  seq: string;
  member: string | null;
  key: string;
  text: string;
}

/** The most bytes of news. Beyond that, the page gets the whole document, which is cached. */
const MOST = 4e6;

/** The changes to a company's document since a version; undefined when they are no longer kept, or too many. */
export async function newsSince(
  queries: Queries,
  company: string,
  since: number,
): Promise<{ version: number; news: CompanyNews } | undefined> {
  // A single statement, so that all rows are of the same version.
  const rows = await queries.all<NewsRow & { bytes: number }>`
    WITH size AS MATERIALIZED (
      SELECT coalesce(sum(octet_length(text)), 0) AS bytes FROM record WHERE company = ${company} AND version > ${since}
    )
    SELECT company.version AS latest, replaced, bytes, counters.text AS seq, record.member, record.key, record.text
    FROM company
    CROSS JOIN size
    JOIN record AS counters ON counters.company = company.id AND counters.member = 'seq' AND counters.key = ''
    LEFT JOIN record
      ON record.company = company.id AND record.version > ${since} AND replaced <= ${since} AND bytes <= ${MOST}
    WHERE company.id = ${company} ORDER BY record.member, record.place`;
  const [first] = rows;
  if (!first || first.bytes > MOST || since > first.latest || since < Math.max(first.replaced, first.latest - REMEMBERED))
    return undefined;
  const lists = new Set<string>(COLLECTIONS.map(({ name }) => name));
  const news: CompanyNews = { records: [], keys: [], audit: [], seq: JSON.parse(first.seq) };
  for (const { member, key, text } of rows) {
    if (!member || member === 'seq') continue;
    const value = text ? JSON.parse(text) : undefined;
    if (member === 'audit') news.audit.push(...(key && value ? [value as AuditRecord] : []));
    else if (key !== ITSELF) news.records.push({ c: member, id: key, ...(value && { r: value }) });
    else if (!lists.has(member)) news.keys.push({ k: member, v: value });
  }
  return { version: first.latest, news };
}

/** The news as somebody sees them. */
export const seenNews = (news: CompanyNews, view: View | undefined): CompanyNews => ({
  ...news,
  records: news.records.map(({ c, id, r }) => {
    const see = view?.get(c);
    const seen = r && see ? see(r as AnyRecord) : r;
    return { c, id, ...(seen && { r: seen }) };
  }),
});
