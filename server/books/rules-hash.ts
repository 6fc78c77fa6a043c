import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** The rules that the server shares with the page. */
const RULES = /^(kernel|ledger)[\\/].*\.ts$|\.rules\.ts$/;
const TESTS = /\.(test|bench)\.ts$|[\\/]testing[\\/]/;

/** A hash of all sources that stored totals depend on. */
export function hashOfRules(): string {
  const src = fileURLToPath(new URL('../../src/', import.meta.url));
  const rules = readdirSync(src, { recursive: true }).map(String);
  const files = rules.filter((file) => RULES.test(file) && !TESTS.test(file)).sort();
  const hash = createHash('sha256').update(readFileSync(new URL('./totals.ts', import.meta.url)));
  for (const file of files) hash.update(readFileSync(src + file));
  return hash.digest('hex');
}
