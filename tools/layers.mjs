/*
 * Prints the operations that have layers, sorted by name, once the modules are installed and the
 * screens loaded for the server's edition.
 */
import { withSources } from './loader.mjs';

// Some modules listen to the page from the start.
globalThis.document = globalThis.window = new EventTarget();

await withSources(async (load) => {
  const { installAll } = await load('src/app/modules.ts');
  const { operations } = await load('src/kernel/operation.ts');
  const { loadAllScreens } = await load('src/shell/on-demand.ts');
  const { setEdition } = await load('src/tenancy/edition.ts');
  const { SERVER } = await load('src/cloud/edition.ts');
  setEdition(SERVER);
  installAll(SERVER);
  await loadAllScreens();
  for (const [name, { layers }] of [...operations].sort(([a], [b]) => a.localeCompare(b))) {
    // Layers with the keys a and b on operation x give `x < a < b`.
    if (layers.size) console.log(`${name} < ${[...layers.keys()].join(' < ')}`);
  }
});
