/*
 * Configures the website's build and, through the shared development plugin, its dev server. Vite
 * first bundles the scripts and the style sheet under hashed names. The pages plugin then looks
 * those names up in the finished bundle, adds fonts and pictures, and has buildSite write pages
 * that refer to them all. Only scripts and styles are precompressed here.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { defineConfig, type Plugin } from 'vite';
import { buildSite } from './site/frame/build.ts';
import { makeFonts } from './site/frame/fonts.ts';
import { PICTURES } from './site/frame/pictures.ts';
import { BROWSERS } from './tools/browsers.ts';
import { precompress } from './tools/precompress.ts';
import { siteInDevelopment } from './tools/site-in-development.ts';

/** Builds the pages of the public website once its scripts and styles have their names. */
function pages(): Plugin {
  return {
    name: 'site-pages',
    enforce: 'post',
    generateBundle: {
      order: 'post',
      // Runs late in generateBundle because the pages contain the final file names. Everything it
      // makes is emitted as an asset with a fixed name, so nothing here gets a hash from Vite.
      async handler(_options, bundle) {
        const emit = (fileName: string, source: string | Uint8Array): void =>
          void this.emitFile({ type: 'asset', fileName, source });
        const files = Object.values(bundle);
        // Maps the plain name of an entry to its hashed file: a script called menu might lead to
        // site/menu-Ab12.js. The pages ask by plain name and get undefined for a name that is no
        // entry.
        const scripts = new Map(
          files.flatMap((file) => (file.type === 'chunk' && file.isEntry ? [[file.name, file.fileName]] : [])),
        );
        const style = files.find(({ fileName }) => fileName.endsWith('.css'))?.fileName;
        const fonts = await makeFonts();
        const firstIn = (language: 'ar' | 'en'): string[] =>
          fonts.filter((font) => font.firstIn === language).map(({ name }) => `/site/${name}`);
        for (const { name, source } of fonts) emit(`site/${name}`, source);
        // The names are relative to the pictures folder and keep their subfolders, so
        // home/tour-ar.webm becomes site/pictures/home/tour-ar.webm. The test of the ending also
        // leaves out the folders, which a recursive listing includes.
        for (const name of readdirSync(PICTURES, { recursive: true, encoding: 'utf8' }))
          if (/\.(webp|webm)$/.test(name)) emit(`site/pictures/${name}`, readFileSync(`${PICTURES}/${name}`));

        const { files: texts, missing } = buildSite({
          style: `/${style}`,
          fonts: {
            css: fonts.map(({ name, rule }) => rule(`/site/${name}`)).join(''),
            first: { ar: firstIn('ar'), en: firstIn('en') },
          },
          script: (name) => (scripts.has(name) ? `/${scripts.get(name)}` : undefined),
        });
        for (const [name, text] of texts) emit(name, text);
        // Unwritten pages are only counted in a message; the build goes on with the others.
        if (missing.length) console.error(`Pages of the website that are not written yet: ${missing.length}`);
      },
    },
  };
}

/**
 * Each TypeScript file directly in this folder becomes an entry. The list is read when the
 * configuration loads.
 */
const scripts = readdirSync('site/scripts').filter((name) => name.endsWith('.ts'));

export default defineConfig({
  // The server fills in its settings and compresses the pages itself.
  plugins: [pages(), precompress(/\.(js|css)$/), siteInDevelopment()],
  build: {
    target: BROWSERS,
    outDir: 'dist-site',
    // The application's build holds the icons.
    copyPublicDir: false,
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      checks: { bundlerTimings: false },
      input: [...scripts.map((name) => `site/scripts/${name}`), 'site/style/site.css'],
      output: {
        entryFileNames: 'site/[name]-[hash].js',
        chunkFileNames: 'site/[name]-[hash].js',
        assetFileNames: 'site/[name]-[hash][extname]',
      },
    },
  },
});
