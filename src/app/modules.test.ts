import { expect, test, vi } from 'vitest';

/** What modules have told the ledger, when nothing but these files has been loaded. */
async function registeredBy(load: () => Promise<unknown>) {
  vi.resetModules();
  await load();
  const { COLLECTIONS, MANUAL, OPEN_SETTINGS, SINGLE, UNGATED } = await import('../ledger/posting/collections.ts');
  const { SUMS } = await import('../ledger/books.ts');
  const { BOOK_RULES } = await import('../ledger/rules/book-rules.ts');
  const { ABOVE } = await import('../ledger/rules/hierarchy-rules.ts');
  const { ACCOUNTS_IN, NAMED } = await import('../ledger/rules/references.ts');
  const places = Object.entries({ ...NAMED, accounts: ACCOUNTS_IN });
  return {
    lists: COLLECTIONS.map(({ name }) => name).sort(),
    members: Object.keys(SINGLE).sort(),
    settings: Object.keys(OPEN_SETTINGS).sort(),
    counters: COLLECTIONS.flatMap(({ counters = [] }) => counters).sort(),
    manualEntries: MANUAL.toSorted(),
    postedFreely: UNGATED.length,
    rules: [...BOOK_RULES.keys()].sort(),
    sums: [...SUMS.keys()].sort(),
    references: places.flatMap(([master, all]) => all.map(([list, field]) => `${list}.${field}: ${master}`)).sort(),
    hierarchies: Object.keys(ABOVE).sort(),
  };
}

test('page and server know the same lists and rules of the books, whatever else is loaded', async () => {
  // Some modules listen to the page from the start.
  vi.stubGlobal('document', new EventTarget());
  vi.stubGlobal('window', new EventTarget());
  const page = await registeredBy(() => import('./modules.ts'));
  const server = await registeredBy(() => import('../../server/books/companies.ts'));
  expect(server).toEqual(page);
  // Lists that share a counter leave gaps in each other's numbers.
  expect(page.counters).toEqual([...new Set(page.counters)]);
});
