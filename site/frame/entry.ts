/*
 * Returns a small complete document without the shared layout, as its one job is to lead on to the
 * home page, which it also names as canonical.
 */
import { html } from '../../src/kernel/html.ts';
import { canonical } from './layout.ts';
import type { Site } from './site.ts';

/** The entry for English visitors: remembers the language and opens the home page. */
export function englishEntry(site: Site): string {
  // When there is no such script the tag is left out, and the link in the body still leads on.
  const script = site.assets.script('english-entry');
  const page = html`
    <html lang="en" dir="ltr">
      <head>
        <meta charset="utf-8">
        <meta name="viewport" content="width=device-width, initial-scale=1">
        <title>Tarqel</title>
        <link rel="canonical" href="${canonical('/home')}">
        ${script && html`<script src="${script}"></script>`}
      </head>
      <body><a href="/home">Tarqel</a></body>
    </html>
  `;
  return `<!doctype html>\n${page.text}\n`;
}
