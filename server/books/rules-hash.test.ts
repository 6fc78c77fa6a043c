import type { PathOrFileDescriptor } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { hashOfRules } from './rules-hash.ts';

const edited = vi.hoisted(() => ({ file: '' }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const readFileSync = (file: PathOrFileDescriptor): string =>
    fs.readFileSync(file, 'utf8') + (edited.file && String(file).endsWith(edited.file) ? '// edited' : '');
  return { ...fs, readFileSync };
});

test.each([
  ['src/ledger/posting/lines.ts', true],
  ['src/hr/books.rules.ts', true],
  ['server/books/totals.ts', true],
  ['src/documents/lines/lines.ts', false],
])('editing %s has stored totals counted anew: %s', (file, isCounted) => {
  edited.file = '';
  const before = hashOfRules();
  edited.file = file;
  expect(hashOfRules() !== before).toBe(isCounted);
});
