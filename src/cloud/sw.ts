/**
 * The service worker caches the files of one release, so that the page opens at once and also without a
 * network. The page itself comes from the network when there is one. Answers under /api/ are never cached, nor are the
 * public pages under /site/.
 */
export {};

declare const self: ServiceWorkerGlobalScope;
/** Filled in by the build: a stamp that changes with every file, and the addresses of all files that the page needs. */
declare const __VERSION__: string;
declare const __SHELL__: string[];

const PREFIX = 'tarqel-';
const CACHE = PREFIX + __VERSION__;

async function install(): Promise<void> {
  const files = await caches.open(CACHE);
  await files.addAll(__SHELL__.map((path) => new Request(path, { cache: 'reload' })));
}

async function activate(): Promise<void> {
  const old = (await caches.keys()).filter((name) => name.startsWith(PREFIX) && name !== CACHE);
  await Promise.all(old.map((name) => caches.delete(name)));
  await self.clients.claim();
}

async function cache(request: Request | string, response: Response): Promise<void> {
  await (await caches.open(CACHE)).put(request, response);
}

async function page(request: Request): Promise<Response> {
  try {
    const response = await fetch(request);
    if (response.ok && new URL(request.url).pathname === '/') await cache('/', response.clone());
    return response;
  } catch {
    return (await caches.match('/')) ?? Response.error();
  }
}

async function file(request: Request): Promise<Response> {
  const cached = await caches.match(request, { ignoreSearch: true });
  if (cached) return cached;
  const response = await fetch(request);
  if (response.ok && /^\/(assets|icons)\//.test(new URL(request.url).pathname)) await cache(request, response.clone());
  return response;
}

self.addEventListener('install', (event) => event.waitUntil(install()));
self.addEventListener('activate', (event) => event.waitUntil(activate()));
self.addEventListener('message', ({ data }) => {
  if (data === 'skip') self.skipWaiting();
});
self.addEventListener('fetch', (event) => {
  const { request } = event;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== self.location.origin || /^\/(api|site)\//.test(pathname)) return;
  event.respondWith(request.mode === 'navigate' ? page(request) : file(request));
});
