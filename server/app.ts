import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { etag } from 'hono/etag';
import { secureHeaders } from 'hono/secure-headers';
import { openDatabase } from './database.ts';

const SELF = "'self'";

const headers = secureHeaders({
  contentSecurityPolicy: {
    defaultSrc: [SELF],
    scriptSrc: [SELF, "'wasm-unsafe-eval'"],
    styleSrc: [SELF, "'unsafe-inline'"],
    imgSrc: [SELF, 'data:', 'blob:'],
    fontSrc: [SELF, 'data:'],
    connectSrc: [SELF],
    objectSrc: ["'none'"],
    baseUri: [SELF],
    formAction: [SELF],
    frameAncestors: [SELF],
  },
  // Whether the whole domain is reached by https only is for the proxy in front to say.
  strictTransportSecurity: false,
});

const failure = (code: string, ar: string, en: string) => ({ error: { ar, en, code } });

export interface AppOptions {
  /** The data folder; it must be there. */
  data: string;
  /** The folder of the built page; without one, only the API answers. */
  page?: string;
}

/** The whole server without its port: tests call `request` on it. `close` ends its work with the data folder. */
export function createApp({ data, page }: AppOptions) {
  const database = openDatabase(data);
  const app = new Hono();
  app.use(headers);

  app.all('/api/*', (c) => c.json(failure('notFound', 'هذا العنوان غير موجود', 'There is nothing at this address'), 404));

  if (page) {
    // The names of the files in /assets/ change with their content; everything else is asked for again.
    const onFound = (_file: string, c: { req: { path: string }; header(name: string, value: string): void }): void =>
      c.header('Cache-Control', c.req.path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache');
    app.get('*', etag(), serveStatic({ root: page, precompressed: true, onFound }));
  }

  app.onError((error, c) => {
    console.error(`${c.req.method} ${c.req.path}`, error);
    return c.json(failure('internal', 'حدث خطأ في الخادم، ولم يُحفظ شيء', 'The server failed; nothing was saved'), 500);
  });
  return Object.assign(app, { close: () => database.close() });
}
