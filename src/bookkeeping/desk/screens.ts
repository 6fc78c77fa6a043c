import { CLOUD } from '../../cloud/state.ts';
import { UI } from '../../kernel/state.ts';
import { install as accountantConsole } from './accountant-console.ts';
import { install as accountants } from './accountants-screen.ts';
import { install as clientBooks } from './client-books.ts';
import { forgetFigures } from './desk-figures.ts';
import { install as desk } from './desk-screen.ts';
import { install as packageEditor, seedPackages } from './package-editor.ts';
import { install as subscriberFields } from './subscriber-fields.ts';

/** What the operator's people have of the bookkeeping service. */

/** Prepares the page for somebody who has signed in. */
export function begin(): void {
  forgetFigures();
  UI.dt = 'clients';
  if (CLOUD.kind === 'owner') seedPackages();
}

export function install(): void {
  for (const part of [clientBooks, accountants, packageEditor, subscriberFields, desk, accountantConsole]) part();
}
