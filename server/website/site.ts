import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, constants } from 'node:zlib';
import { serveStatic } from '@hono/node-server/serve-static';
import type { Context, Hono } from 'hono';
import { etag } from 'hono/etag';
import { esc } from '../../src/kernel/html.ts';

/** The public website: pre-built pages, into which the settings of this server are inserted. */

export interface Operator {
  name: string;
  address: string;
}

export interface SiteSettings {
  /** The folder of the built pages. */
  folder: string;
  /** The address of the website. Its host shows the home page at "/". */
  url?: string | undefined;
  /** The address of the application, if it differs from that of the website. */
  application?: string | undefined;
  /** The operator of the service, for the legal pages. */
  operator: Readonly<Record<'ar' | 'en', Operator>>;
  /** The e-mail address for questions. */
  support: string;
}

const compress = promisify(brotliCompress);

interface File {
  type: string;
  text: string;
  compressed?: Promise<Buffer>;
}

const TYPES: Readonly<Record<string, string>> = {
  html: 'text/html; charset=utf-8',
  xml: 'application/xml; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
};

const addressOfFile = (name: string): string =>
  `/${name}`.replace(/(\/|\/index)?\.html$/, (end) => (end === '/index.html' ? '/' : ''));

/** Replaces the placeholders of the build with the settings. `fallback` is the address to use when none is set. */
export function withSettings(text: string, settings: Omit<SiteSettings, 'folder'>, fallback: string): string {
  const { url, application, operator, support } = settings;
  const site = (url ?? application ?? fallback).replace(/\/$/, '');
  const values: Record<string, string> = {
    site,
    home: url ? `${site}/` : `${site}/home`,
    app: application ?? '/',
    support,
    'operator.ar': operator.ar.name,
    'operator.en': operator.en.name,
    'operator.address.ar': operator.ar.address,
    'operator.address.en': operator.en.address,
  };
  return text.replace(/\{\{([\w.]+)\}\}/g, (_match, name) => esc(values[name]));
}

function readFiles(settings: SiteSettings, fallback: string): Map<string, File> {
  const files = new Map<string, File>();
  for (const name of readdirSync(settings.folder, { recursive: true, encoding: 'utf8' })) {
    const type = TYPES[name.split('.').at(-1) ?? ''];
    if (!type) continue;
    const text = withSettings(readFileSync(join(settings.folder, name), 'utf8'), settings, fallback);
    files.set(addressOfFile(name.replaceAll('\\', '/')), { type, text });
  }
  return files;
}

async function answer(c: Context, file: File, status: 200 | 404 = 200): Promise<Response> {
  const headers = { 'Content-Type': file.type, 'Cache-Control': 'no-cache', Vary: 'Accept-Encoding' };
  if (!/\bbr\b/.test(c.req.header('Accept-Encoding') ?? '')) return c.body(file.text, status, headers);
  file.compressed ??= compress(file.text, { params: { [constants.BROTLI_PARAM_QUALITY]: 9 } });
  return c.body(new Uint8Array(await file.compressed), status, { ...headers, 'Content-Encoding': 'br' });
}

export function serveSite(app: Hono, settings: SiteSettings, fallback: string): void {
  const { folder, url } = settings;
  if (!existsSync(folder)) return;
  const files = readFiles(settings, fallback);
  const host = url && new URL(url).host;
  const notFound = { ar: files.get('/404'), en: files.get('/en/404') };
  files.delete('/404');
  files.delete('/en/404');

  app.get('*', etag(), async (c, next) => {
    const { path } = c.req;
    const isHome = path === '/' && host !== undefined && c.req.header('Host') === host;
    const file = files.get(isHome ? '/home' : path);
    if (file) return answer(c, file);
    const other = path.endsWith('/') ? path.slice(0, -1) : `${path}/`;
    return files.has(other) ? c.redirect(other + new URL(c.req.url).search, 301) : next();
  });
  app.notFound((c) => {
    const page = notFound[c.req.path.startsWith('/en/') ? 'en' : 'ar'];
    // Missing scripts and pictures get a short text instead of a page.
    return page && c.req.header('Accept')?.includes('text/html') ? answer(c, page, 404) : c.text('404 Not Found', 404);
  });
  // Names of scripts, styles and fonts change with their content; pictures keep theirs.
  const onFound = (_file: string, c: Context): void =>
    c.header('Cache-Control', c.req.path.startsWith('/site/pictures/') ? 'no-cache' : 'public, max-age=31536000, immutable');
  app.get('/site/*', etag(), serveStatic({ root: folder, precompressed: true, onFound }));
}
