import { createServer } from 'vite';

/** Gives `use` a function that loads a source file in Node.js, TypeScript and style sheets included. */
export async function withSources(use) {
  const server = await createServer({
    appType: 'custom',
    logLevel: 'error',
    server: { middlewareMode: true, hmr: false, ws: false, watch: null },
    optimizeDeps: { noDiscovery: true },
  });
  try {
    return await use((file) => server.ssrLoadModule(`/${file}`));
  } finally {
    await server.close();
  }
}
