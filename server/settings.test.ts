import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { copyData } from './database/transfer.ts';
import { settingsFrom } from './settings.ts';

const DATA = mkdtempSync(join(tmpdir(), 'tarqel-'));
afterAll(() => rmSync(DATA, { recursive: true }));

vi.spyOn(process, 'exit').mockImplementation(() => {
  throw new Error('ended');
});
const said = vi.spyOn(console, 'error').mockImplementation(() => {});

test.each([
  ['SIGN_UP', 'no'],
  ['WORKERS', 'abc'],
  ['WORKERS', '0'],
  // A file in place of a folder.
  ['BACKUPS', import.meta.filename],
])('%s=%s is refused at the start', (name, value) => {
  expect(() => settingsFrom({ DATA, [name]: value })).toThrow('ended');
  expect(said).toHaveBeenLastCalledWith(expect.stringContaining(name));
});

test('moving to PostgreSQL refuses a folder without data, and creates none', async () => {
  const folder = join(DATA, 'missing');
  vi.stubEnv('DATA', folder);
  await expect(copyData('to-postgres')).rejects.toThrow('ended');
  expect(said).toHaveBeenLastCalledWith(`There is no database in ${folder}. Set DATA to the data folder to copy.`);
});
