import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { brotliCompressSync, constants } from 'node:zlib';
import { getRequestListener } from '@hono/node-server';
import { defineConfig, type Plugin } from 'vite';

/** Lays a .br file beside every text file of the build. */
function precompress(): Plugin {
  let folder = '';
  return {
    name: 'precompress',
    apply: 'build',
    configResolved(config) {
      folder = config.build.outDir;
    },
    writeBundle() {
      for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
        if (!/\.(js|css|html|svg|wasm|webmanifest)$/.test(name)) continue;
        const file = join(folder, name);
        writeFileSync(`${file}.br`, brotliCompressSync(readFileSync(file), { params: { [constants.BROTLI_PARAM_QUALITY]: 9 } }));
      }
    },
  };
}

/** In development the API runs inside the dev server and is loaded anew when its sources change. */
function devApi(): Plugin {
  type App = typeof import('./server/dev.ts').app;
  let app: App | undefined;
  return {
    name: 'dev-api',
    apply: 'serve',
    configureServer(server) {
      server.middlewares.use(async (req, res, next) => {
        if (!req.url?.startsWith('/api/')) return next();
        try {
          const loaded = (await server.ssrLoadModule('/server/dev.ts'))['app'] as App;
          if (app !== loaded) app?.close();
          app = loaded;
          await getRequestListener(app.fetch)(req, res);
        } catch (error) {
          next(error);
        }
      });
    },
  };
}

const port = Number(process.env['PORT'] || 5173);

export default defineConfig({
  plugins: [precompress(), devApi()],
  cacheDir: `node_modules/.vite-${port}`,
  server: { port, strictPort: true, watch: { ignored: ['**/.out/**', '**/dist/**'] } },
  build: {
    target: 'es2023',
    // The first browsers that know light-dark(). What stands in for it elsewhere loses the parts that are always dark.
    cssTarget: ['chrome123', 'firefox120', 'safari17.5'],
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rolldownOptions: { input: ['index.html', 'local.html'].filter((page) => existsSync(page)) },
  },
});
