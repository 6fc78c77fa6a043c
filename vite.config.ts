import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { getRequestListener } from '@hono/node-server';
import { defineConfig, type Plugin } from 'vite';
import { BROWSERS } from './tools/browsers.ts';
import { precompress } from './tools/precompress.ts';
import { siteInDevelopment } from './tools/site-in-development.ts';

/** Writes into the service worker which files the page needs, and a stamp that changes with them. */
function serviceWorker(): Plugin {
  const fixed = ['manifest.webmanifest', 'icons/icon-192.png', 'icons/icon-512.png', 'icons/favicon-32.png'];
  return {
    name: 'service-worker',
    apply: 'build',
    enforce: 'post',
    generateBundle: {
      order: 'post',
      handler(_options, bundle) {
        const worker = bundle['sw.js'];
        if (worker?.type !== 'chunk') return;
        const contentOf = (name: string): string | Uint8Array => {
          const file = bundle[name];
          return file?.type === 'chunk' ? file.code : (file?.source ?? '');
        };
        const textOf = (name: string): string => (/\.(js|css|html)$/.test(name) ? String(contentOf(name)) : '');
        // A file names those that it needs. Fonts of the older form in style sheets are for old browsers; code embeds them in PDFs.
        const isSpare = (name: string, other: string): boolean => name.endsWith('.css') && other.endsWith('.woff');
        const needed = new Set(['index.html']);
        for (const name of needed)
          for (const other of Object.keys(bundle))
            if (other !== 'sw.js' && !isSpare(name, other) && textOf(name).includes(basename(other))) needed.add(other);
        const stamp = createHash('sha256');
        for (const name of [...needed].sort()) stamp.update(name).update(contentOf(name));
        for (const name of fixed) stamp.update(readFileSync(`public/${name}`));
        needed.delete('index.html');
        const shell = ['', ...fixed, ...[...needed].sort()].map((name) => `/${name}`);
        worker.code = worker.code
          .replace('__VERSION__', JSON.stringify(stamp.digest('hex').slice(0, 10)))
          .replace('__SHELL__', JSON.stringify(shell));
      },
    },
  };
}

/** Lets the page request its data and fonts while its code is still loading. */
function earlyRequests(): Plugin {
  const fonts = /ibm-plex-sans-arabic-(arabic|latin)-[456]00-normal-.+\.woff2$/;
  return {
    name: 'early-requests',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(_html, { path, bundle = {} }) {
        if (path !== '/index.html') return [];
        const files = Object.values(bundle);
        const script = files.find((file) => file.type === 'chunk' && file.isEntry && file.name === 'early');
        if (!script) throw new Error('The script with the first request is missing');
        return [
          {
            tag: 'script',
            attrs: { type: 'module', async: true, fetchpriority: 'high', crossorigin: true, src: `/${script.fileName}` },
            injectTo: 'head',
          },
          ...files
            .filter(({ fileName }) => fonts.test(fileName))
            .map(({ fileName }) => ({
              tag: 'link',
              attrs: { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `/${fileName}` },
              injectTo: 'head' as const,
            })),
        ];
      },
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
      // Modules that register something would do so twice if only some were loaded anew.
      server.watcher.on('change', () => server.environments.ssr.moduleGraph.invalidateAll());
      server.middlewares.use(async (req, res, next) => {
        if (!req.url?.startsWith('/api/')) return next();
        try {
          const loaded = (await server.ssrLoadModule('/server/dev.ts'))['app'] as App;
          const earlier = app;
          app = loaded;
          if (earlier !== loaded) await earlier?.close();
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
  plugins: [earlyRequests(), serviceWorker(), precompress(), devApi(), siteInDevelopment()],
  // Bundled, it would look for its WebAssembly file elsewhere.
  optimizeDeps: { exclude: ['harfbuzzjs'] },
  cacheDir: `node_modules/.vite-${port}`,
  server: { port, strictPort: true, watch: { ignored: ['**/.out/**', '**/dist/**'] } },
  build: {
    target: BROWSERS,
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 1500,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      // Most of the time goes into compressing, as it should.
      checks: { bundlerTimings: false },
      external: ['module'], // harfbuzzjs imports it in Node.js only
      input: ['index.html', 'local.html', 'site/portal/index.html', 'src/app/early.ts', 'src/cloud/sw.ts', 'src/widget/zerik.ts'],
      // Addresses that stay. The service worker serves the folder in which it lies.
      output: {
        entryFileNames: ({ name }) => (['sw', 'zerik'].includes(name) ? '[name].js' : 'assets/[name]-[hash].js'),
        // All that the first screen needs is one file, but for the first request, which doesn't wait for the rest.
        codeSplitting: {
          groups: [
            { name: 'first', test: 'src/cloud/first-request.ts', priority: 1 },
            { name: 'start', test: 'src/app/start.ts' },
          ],
        },
      },
    },
  },
});
