import { expect, test, vi } from 'vitest';
import { COLLECTIONS } from '../ledger/posting/collections.ts';

test('the page knows every list of the books from the start, also those whose screens are loaded later', async () => {
  // Some modules listen to the page from the start.
  vi.stubGlobal('document', new EventTarget());
  vi.stubGlobal('window', new EventTarget());
  await import('./modules.ts');
  const known = COLLECTIONS.map(({ name }) => name);
  await import('../../server/books/collections.ts');
  expect(known).toEqual(COLLECTIONS.map(({ name }) => name));
});
