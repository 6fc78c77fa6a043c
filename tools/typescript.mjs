import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { transform } from 'rolldown/utils';

/** A module hook that lets worker threads run the TypeScript sources, where there is no build: in tests and development. */
export async function load(url, context, next) {
  if (!url.endsWith('.ts')) return next(url, context);
  const file = fileURLToPath(url);
  const { code } = await transform(file, await readFile(file, 'utf8'));
  return { format: 'module', shortCircuit: true, source: code };
}
