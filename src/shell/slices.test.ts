/*
 * Tests reading and changing the books in slices while something else happens during a pause.
 * `work` marks and doubles the contacts, and `changed` runs it, interferes after the first slice
 * and collects what `make` brought about: the new names, the text of a refusal, or nothing.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { append, keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';
import { fail, type TErr } from '../kernel/texts.ts';
import { openCompany } from '../ledger/testing/testing.ts';
import { changeInSlices, pause, readInSlices } from './slices.ts';

/** Changes contacts step by step. The page answers after each of them. */
function* work(): Generator<void, number> {
  // Loops over a copy: the body appends to the same list, and the loop would otherwise go on to
  // its own additions.
  for (const contact of [...S.contacts]) {
    yield;
    keep(contact).ar += '!';
    append(S.contacts, { ...contact, id: `${contact.id}2` });
  }
  if (S.contacts.some(({ terms }) => terms === -1)) fail('مرفوض', 'Refused');
  return S.contacts.length;
}

const names = (): string[] => S.contacts.map(({ ar }) => ar);

beforeEach(() => {
  openCompany();
  // Each reading of the clock is 100 ms after the last, longer than a slice of 12 or 50 ms, so
  // `advance` returns after a single step.
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 100));
});

/** Runs the work and, after its first slice, something else. */
async function changed(meanwhile: (button: { isConnected: boolean }) => void): Promise<unknown[]> {
  const made: unknown[] = [];
  const dialog = { dataset: {} };
  const button = { isConnected: true, closest: () => dialog };
  const working = changeInSlices(button as unknown as HTMLElement, work, (change) => {
    try {
      change();
      made.push(names());
    } catch (error) {
      made.push((error as TErr).en);
    }
  });
  // The first slice has already run synchronously, so this falls into the pause after it.
  meanwhile(button);
  expect(dialog.dataset).toEqual({ typed: '' });
  await working;
  expect(dialog.dataset).toEqual({});
  return made;
}

test('what is read in slices is of one moment', async () => {
  const reading = readInSlices(function* () {
    const first = names();
    yield;
    return [first, names()];
  });
  // `first` already holds the old names here. The change makes the work start again, so both lists
  // come from the new books.
  keep(S.contacts[0] as { ar: string }).ar = 'Changed';
  const [first, second] = await reading;
  expect([first, second]).toEqual([names(), names()]);
});

test('a large change is made at the end, and nobody sees a part of it', async () => {
  const before = names();
  const seen: string[][] = [];
  const watching = pause().then(() => seen.push(names()));
  expect(await changed(() => seen.push(names()))).toEqual([[...before, ...before].map((name) => `${name}!`)]);
  await watching;
  expect(seen).toEqual([before, before]);
});

test('it starts again when the books have changed meanwhile', async () => {
  const before = names();
  const other = { ...(S.contacts[0] as (typeof S.contacts)[0]), id: 'new', ar: 'New' };
  const after = [...before, 'New'].map((name) => `${name}!`);
  // The second start also covers the added contact: A and New become A!, New!, A!, New!.
  expect(await changed(() => append(S.contacts, other))).toEqual([[...after, ...after]]);
});

// A refusal reaches `make` as a function that throws; for a closed dialog `make` isn't called, so
// the list stays empty.
test.each<[string, (button: { isConnected: boolean }) => void, unknown[]]>([
  ['refused', () => Object.assign(keep(S.contacts[0] as object), { terms: -1 }), ['Refused']],
  ['of a dialog that was closed', (button) => Object.assign(button, { isConnected: false }), []],
])('a change %s leaves no trace', async (_, meanwhile, made) => {
  const before = names();
  expect(await changed(meanwhile)).toEqual(made);
  expect(names()).toEqual(before);
});
