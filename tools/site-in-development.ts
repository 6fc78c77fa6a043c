/*
 * Adds a middleware to a Vite dev server that draws a website page for each fitting address. The
 * page module makes the HTML, then the settings module fills in SETTINGS and the host of the
 * request. Both come through Vite's SSR loader, so an edited source counts from the next request.
 * Addresses without a page, and errors, go on through next.
 */
import type { Plugin } from 'vite';
import type { SiteSettings } from '../server/website/site.ts';

type Frame = typeof import('../site/frame/development.ts');
type Server = typeof import('../server/website/site.ts');

const SETTINGS: Omit<SiteSettings, 'folder'> = {
  operator: { ar: { name: 'ترقل', address: '' }, en: { name: 'Tarqel', address: '' } },
  support: 'support@example.com',
};

/** In development, pages of the website are drawn when they are opened: a change shows after a reload. */
export function siteInDevelopment(): Plugin {
  return {
    name: 'site-in-development',
    apply: 'serve',
    configureServer(server) {
      server.middlewares.use(async (request, response, next) => {
        const { pathname } = new URL(request.url ?? '/', 'http://localhost');
        if (pathname === '/' || !/^[\w/-]+$/.test(pathname) || pathname.startsWith('/api/')) return next();
        try {
          const { pageInDevelopment } = (await server.ssrLoadModule('/site/frame/development.ts')) as Frame;
          const page = pageInDevelopment(pathname);
          if (!page) return next();
          const { withSettings } = (await server.ssrLoadModule('/server/website/site.ts')) as Server;
          response.setHeader('Content-Type', 'text/html; charset=utf-8');
          response.end(withSettings(page, SETTINGS, `http://${request.headers.host}`));
        } catch (error) {
          next(error);
        }
      });
    },
  };
}
