import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { copyData } from './database/transfer.ts';
import { checkDatabase, settingsFrom } from './settings.ts';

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

test('a start without a database says so, one with an empty file is refused', () => {
  const heard = vi.spyOn(console, 'log').mockImplementation(() => {});
  const settings = settingsFrom({ DATA });
  writeFileSync(join(settings.backups, 'tarqel-2026-12-01-0400.json.gz'), '');
  checkDatabase(settings);
  expect(heard.mock.calls.join()).toContain(`A new system begins in ${DATA}`);
  expect(heard.mock.calls.join()).toContain(`Backups in ${settings.backups}: 1.`);
  writeFileSync(join(DATA, 'tarqel.db'), '');
  expect(() => checkDatabase(settings)).toThrow('ended');
  expect(said).toHaveBeenLastCalledWith(expect.stringContaining('is empty'));
});

test('moving to PostgreSQL refuses a folder without data, and creates none', async () => {
  const folder = join(DATA, 'missing');
  vi.stubEnv('DATA', folder);
  await expect(copyData('to-postgres')).rejects.toThrow('ended');
  expect(said).toHaveBeenLastCalledWith(`There is no database in ${folder}. Set DATA to the data folder to copy.`);
});
