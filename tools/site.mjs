/*
 * Starts a Vite dev server with the website's own configuration, on PORT or 5174. Once it listens,
 * the site is built from its development sources only to list unwritten pages; an error there is
 * printed and the server stays up.
 */
import { createServer } from 'vite';

/** Shows the pages of the website alone, without the application and its server. */
const port = Number(process.env.PORT || 5174);
const server = await createServer({
  configFile: 'vite.site.config.ts',
  appType: 'custom',
  cacheDir: `node_modules/.vite-${port}`,
  server: { port, strictPort: true },
});
await server.listen();
const { buildSite } = await server.ssrLoadModule('/site/frame/build.ts');
const { SOURCES } = await server.ssrLoadModule('/site/frame/development.ts');
try {
  const { missing } = buildSite(SOURCES);
  console.log(`Not written yet:\n${missing.join('\n')}\n`);
} catch (error) {
  console.error(`${error.message}\n`);
}
console.log(`http://localhost:${port}/home`);
