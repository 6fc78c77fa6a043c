/**
 * The service worker caches the files of one release, so that the page opens at once and also without a
 * network. The page itself comes from the network when there is one. Answers under /api/ are never cached, nor are the
 * public pages under /site/.
 */
export {};

declare const self: ServiceWorkerGlobalScope;
/** Inserted by the build: a version that changes with every file, and the addresses of all files that the page needs. */
declare const __VERSION__: string;
declare const __SHELL__: string[];

const PREFIX = 'tarqel-';
const CACHE = PREFIX + __VERSION__;

async function install(): Promise<void> {
  const files = await caches.open(CACHE);
  // One file at a time, so that the user's own requests aren't slowed down. An interrupted installation continues later.
  for (const path of __SHELL__) if (!(await files.match(path))) await files.add(new Request(path, { cache: 'reload' }));
}

/** Keeps the files of the previous release, as other tabs may still need them. */
async function activate(): Promise<void> {
  const old = (await caches.keys()).filter((name) => name.startsWith(PREFIX) && name !== CACHE);
  await Promise.all(old.slice(0, -1).map((name) => caches.delete(name)));
  await self.clients.claim();
}

async function cache(request: Request | string, response: Response): Promise<void> {
  await (await caches.open(CACHE)).put(request, response);
}

/** The cached file of this release, otherwise that of the previous one. */
const cachedFile = async (request: Request | string): Promise<Response | undefined> =>
  (await caches.match(request, { cacheName: CACHE, ignoreSearch: true })) ?? caches.match(request, { ignoreSearch: true });

async function page(request: Request): Promise<Response> {
  try {
    const response = await fetch(request);
    if (response.ok && new URL(request.url).pathname === '/') await cache('/', response.clone());
    return response;
  } catch {
    return (await cachedFile('/')) ?? Response.error();
  }
}

async function file(request: Request): Promise<Response> {
  const cached = await cachedFile(request);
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
