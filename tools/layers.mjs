import { withSources } from './loader.mjs';

// Some modules listen to the page from the start.
globalThis.document = globalThis.window = new EventTarget();

await withSources(async (load) => {
  const { installAll } = await load('src/app/modules.ts');
  const { operations } = await load('src/kernel/operation.ts');
  installAll({ server: true });
  for (const [name, { layers }] of [...operations].sort(([a], [b]) => a.localeCompare(b))) {
    if (layers.size) console.log(`${name} < ${[...layers.keys()].join(' < ')}`);
  }
});
