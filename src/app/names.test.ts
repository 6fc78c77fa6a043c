/*
 * Compares names that some parts of the program use with the registries where others supply them,
 * once all modules are installed. The checks filter for names without a counterpart, so a failure
 * lists exactly those.
 */
import { beforeAll, expect, test } from 'vitest';
import { SRC } from '../documents/entry-source.ts';
import { COLLECTIONS, MANUAL } from '../ledger/posting/collections.ts';
import { REP, REPORTS } from '../reports/catalogue.ts';
import { loadAllScreens } from '../shell/on-demand.ts';
import { ACT, VIEWS } from '../shell/registries.ts';
import { ROUTES } from '../shell/routes.ts';
import { ROUTE_PERM } from '../tenancy/rights.ts';
import { installAllModules } from './testing/all-modules.ts';

/** What one file names, another one has to supply. `tools/names.mjs` looks at the names in markup. */

beforeAll(installAllModules);

test('the journal names the source of every entry before other screens are opened', () => {
  const sources = [...MANUAL, ...COLLECTIONS.flatMap(({ posts = [] }) => posts)];
  expect(sources.filter((source) => !SRC[source])).toEqual([]);
});

test('what is announced is in the file that is loaded for it', async () => {
  // ACT, VIEWS and REP are checked after this, since screens are loaded on demand.
  await loadAllScreens();
  expect(ACT.missing()).toEqual([]);
  expect([...ROUTES.keys()].filter((route) => !VIEWS.has(route))).toEqual([]);
  expect(REPORTS.filter(({ id }) => !REP[id])).toEqual([]);
});

test('every screen says which right it needs', () => {
  // Only undefined counts as missing; an empty value is an answer.
  expect([...ROUTES.keys()].filter((route) => ROUTE_PERM[route] === undefined)).toEqual([]);
});
