import { LOCAL } from '../../local/edition.ts';
import { setEdition } from '../../tenancy/edition.ts';

/** For tests without a browser: installs all modules, as the page does when it starts. */
export async function installAllModules(): Promise<void> {
  // Some modules listen to the page from the start, and some operations look for fields of an open editor.
  const page = Object.assign(new EventTarget(), { getElementById: () => null });
  Object.assign(globalThis, { document: page, window: page });
  const { installAll } = await import('../modules.ts');
  setEdition(LOCAL);
  installAll(LOCAL);
}
