import { readdirSync } from 'node:fs';
import { withSources } from './loader.mjs';

// stdout carries the result and nothing else.
console.log = console.info = console.error;
const measures = {};
await withSources(async (load) => {
  const files = ['src', 'server', 'tests'].flatMap((folder) =>
    readdirSync(folder, { recursive: true }).map((name) => `${folder}/${name}`),
  );
  for (const file of files.sort()) if (file.endsWith('.bench.ts')) Object.assign(measures, await (await load(file)).default());
});
process.stdout.write(`${JSON.stringify(measures, null, 2)}\n`);
