import { withSources } from './loader.mjs';

await withSources(async (load) => {
  const { installAll } = await load('src/app/modules.ts');
  const { operations } = await load('src/kernel/operation.ts');
  installAll();
  for (const [name, { layers }] of [...operations].sort(([a], [b]) => a.localeCompare(b))) {
    if (layers.size) console.log(`${name} < ${[...layers.keys()].join(' < ')}`);
  }
});
