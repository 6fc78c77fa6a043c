/*
 * Draws single pages straight from the source files, with styles and scripts addressed by their
 * source paths.
 */
import { existsSync } from 'node:fs';
import { drawPage } from './build.ts';
import { readPages } from './page.ts';
import { type Assets, Site } from './site.ts';

/** The sources themselves, as the development server offers them. */
export const SOURCES: Assets = {
  style: '/site/style/site.css',
  fonts: {
    css: [400, 500, 600].map((weight) => `@import "/node_modules/@fontsource/ibm-plex-sans-arabic/${weight}.css";`).join(''),
    first: { ar: [], en: [] },
  },
  // The path is relative to the working directory, so this expects to run from the root of the
  // project.
  script: (name) => (existsSync(`site/scripts/${name}.ts`) ? `/site/scripts/${name}.ts` : undefined),
};

/**
 * Pages are read again on each call, at the cost of a full read per request.
 */
export const pageInDevelopment = (address: string): string | undefined => drawPage(new Site(readPages(), SOURCES), address);
