import './look.ts';
import { listen } from '../shell/dispatch.ts';
import { type Edition, setEdition } from '../tenancy/edition.ts';
import { installAll } from './modules.ts';

/** Starts the page in one of the two editions: the only place that decides between them. */
export function start(edition: Edition): void {
  setEdition(edition);
  installAll(edition);
  listen();
  edition.start();
}
