/*
 * Loads the chosen *.bench.ts files through Vite one after another and merges the objects that
 * their default exports return into one, printed as JSON at the end. Progress and errors go to
 * stderr.
 */
import { readdirSync } from 'node:fs';
import { withSources } from './loader.mjs';

// stdout carries the result and nothing else.
console.log = console.info = console.error;

/** Parts of the paths of the files to run; without any, all run. */
const wanted = process.argv.slice(3);
const files = ['src', 'server', 'tests']
  .flatMap((folder) => readdirSync(folder, { recursive: true }).map((name) => `${folder}/${name.replaceAll('\\', '/')}`))
  .filter((file) => file.endsWith('.bench.ts') && (!wanted.length || wanted.some((part) => file.includes(part))))
  .sort();
if (!files.length) throw `No file *.bench.ts has ${wanted.join(' or ')} in its path`;

const measures = {};
await withSources(async (load) => {
  for (const file of files) {
    const start = performance.now();
    try {
      Object.assign(measures, await (await load(file)).default());
    } catch (error) {
      console.error(error);
      // A failed file doesn't stop the others: its message stands under its path, and the run ends
      // with exit code 1.
      measures[file] = `failed: ${error.message ?? error}`;
      process.exitCode = 1;
    }
    console.info(`${file}: ${((performance.now() - start) / 1000).toFixed(1)} s`);
  }
});
process.stdout.write(`${JSON.stringify(measures, null, 2)}\n`);
