import { randomUUID } from 'node:crypto';
import { docHash } from '../../src/cloud/merging/hash.rules.ts';
import { buildPatch } from '../../src/cloud/merging/patch.rules.ts';
import { type CompanyData, membersOf } from '../../src/kernel/state.ts';
import { issueSale, saveSale } from '../../src/ledger/documents/sales.ts';
import type { Page } from './page.ts';

/**
 * Issues one more invoice on a page and gives the upload, without its version. For measurements: `page.upload` compares
 * all records, this only the new ones, so that hundreds of uploads of large books are made in seconds.
 */
export function invoiceUpload(page: Page) {
  const known = new Map(
    Object.entries(membersOf(page.books)).map(([name, value]) => [name, Array.isArray(value) && value.length]),
  );
  const newIn = (books: CompanyData): CompanyData =>
    Object.fromEntries(
      Object.entries(membersOf(books)).map(([name, value]) => [
        name,
        Array.isArray(value) ? value.slice(known.get(name) || 0) : value,
      ]),
    ) as unknown as CompanyData;
  const base = structuredClone(newIn(page.books));
  const lines = [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' }];
  page.work(() => issueSale(saveSale({ kind: 'inv', ct: 'c1', date: '2026-07-01', lines }).id));
  const { books } = page;
  return { books: books.created, patch: buildPatch(base, newIn(books)), expectHash: docHash(books), upload: randomUUID() };
}
