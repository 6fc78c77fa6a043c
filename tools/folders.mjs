import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path/posix';

/** The folders of `src` from the bottom up: a file imports only from its own line and those above it. */
const ORDER = [
  // The assistant's widget, which also runs on pages without the application.
  ['widget'],
  ['kernel'],
  ['ledger'],
  ['shell', 'tenancy'],
  ['documents'],
  ['reports'],
  ['output'],
  ['local', 'cloud'],
  ['hr'],
  ['industries'],
  ['warehouse'],
  ['trading'],
  ['bookkeeping'],
  ['intake'],
  ['management'],
  ['extensions'],
  ['platform'],
  ['assistant'],
  ['app'],
];

const levelOf = (file) => ORDER.findIndex((folders) => folders.includes(file.split('/')[1]));

/** What is wrong with an import, if anything. Files of the server take only pure code of the page. */
function fault(file, imported) {
  if (file.startsWith('server/')) {
    const pure = /^src\/(kernel|ledger)\/|\.rules\.ts$|^src\/cloud\/contract\.ts$/.test(imported);
    return imported.startsWith('src/') && !pure && 'the server takes only kernel, ledger and *.rules.ts from the page';
  }
  if (imported.startsWith('server/')) return 'the page reaches the server through its API';
  return imported.startsWith('src/') && levelOf(imported) > levelOf(file) && 'only folders further up in tools/folders.mjs';
}

let faults = 0;
for (const folder of ['src', 'server']) {
  for (const name of readdirSync(folder, { recursive: true })) {
    const file = join(folder, name.replaceAll('\\', '/'));
    if (!/\.ts$/.test(file) || /\.(test|bench)\.ts$/.test(file)) continue;
    if (levelOf(file) < 0 && folder === 'src') throw `${file}: its folder is missing in tools/folders.mjs`;
    for (const [, path] of readFileSync(file, 'utf8').matchAll(/(?:from|import)\s*\(?\s*'(\.[^']+)'/g)) {
      const reason = fault(file, join(dirname(file), path));
      if (!reason) continue;
      console.log(`${file} imports ${path}: ${reason}`);
      faults++;
    }
  }
}
process.exit(faults ? 1 : 0);
