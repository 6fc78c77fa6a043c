import './look.ts';
import { listen } from '../shell/dispatch.ts';
import { type Edition, setEdition } from '../tenancy/edition.ts';
import { installAll } from './modules.ts';

/** Starts the page in one of the two editions: the only place that decides between them. */
export function start(edition: Edition): void {
  // The page says so in browsers that are too old, see index.html.
  const sentence = document.getElementById('old') as HTMLElement;
  if (getComputedStyle(sentence).display !== 'none') return;
  sentence.remove();

  setEdition(edition);
  installAll(edition);
  listen();
  edition.start();
}
