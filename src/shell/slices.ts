import { keep, onKeep, type Recorded, recorded, tryOut } from '../kernel/atomic.ts';
import { CO_ID, GATE, S } from '../kernel/state.ts';
import { completed } from '../kernel/steps.ts';
import { fail } from '../kernel/texts.ts';

const SLICE_MS = 12;

/** Lets the page answer. */
export const pause = (): Promise<void> => new Promise((resume) => setTimeout(resume));

/** Runs the next steps for some time, at least one. */
export function advance<R>(work: Generator<void, R>, ms: number): IteratorResult<void, R> {
  const end = performance.now() + ms;
  for (;;) {
    const step = work.next();
    if (step.done || performance.now() >= end) return step;
  }
}

/**
 * Runs long work in short slices, between which the page answers. The work can be interrupted wherever it yields. Work
 * that changes the books is saved with `before` each pause: changes of other users may arrive during the pause.
 */
export async function inSlices<R>(work: Generator<void, R>, before?: () => unknown): Promise<R> {
  for (;;) {
    const step = advance(work, SLICE_MS);
    if (step.done) return step.value;
    before?.();
    await pause();
  }
}

/** How often work starts again in slices because the books have changed. After that, it runs at once. */
const MOST_STARTS = 3;

let changes = 0;
onKeep(() => {
  changes++;
});

/** Reads the books in slices, all of them as they are at one moment: when they change meanwhile, the work starts again. */
export async function readInSlices<R>(work: () => Generator<void, R>): Promise<R> {
  const company = CO_ID;
  for (let starts = 1; starts <= MOST_STARTS; starts++) {
    const [steps, before] = [work(), changes];
    while (changes === before) {
      const step = advance(steps, SLICE_MS);
      if (step.done) return step.value;
      await pause();
      if (CO_ID !== company)
        fail('فُتحت شركة أخرى في هذه الأثناء. حاول مرة أخرى', 'Another company was opened meanwhile. Try again');
    }
  }
  return completed(work());
}

/** Longer, because each slice repeats the changes of those before it. */
const CHANGE_SLICE_MS = 50;

type LargeChange<R> = [work: () => Generator<void, R>, make: (change: () => R) => unknown];

/**
 * Makes a large change of the books, all of it or nothing. It is worked out in slices, each of which takes its changes
 * out of the books again. Whatever the page draws, saves or uploads between them sees the books as they were before.
 * When they have changed meanwhile, the work starts again. At the end, `make` gets the function that makes the change, or
 * raises why it is refused: call that in `guard`. When the button is gone or another company is open, nothing happens:
 * until the end, the dialog counts as unsaved input, so that nobody leaves it without being warned.
 */
export async function changeInSlices<R>(button: HTMLElement, ...change: LargeChange<R>): Promise<void> {
  const dialog = button.closest<HTMLElement>('.ov');
  if (dialog) dialog.dataset['typed'] = '';
  await prepare(() => button.isConnected, ...change).finally(() => delete dialog?.dataset['typed']);
}

/**
 * Works out a large change like `changeInSlices` only to see its result: the books stay as they are. Raises why the change is
 * refused. When another company was opened, or `isWanted` says no, the result is undefined.
 */
export async function tryInSlices<R>(isWanted: () => boolean, work: () => Generator<void, R>): Promise<R | undefined> {
  let result: R | undefined;
  await prepare(isWanted, work, (change) => {
    result = tryOut(change, (value) => value);
  });
  return result;
}

async function prepare<R>(isWanted: () => boolean, ...[work, make]: LargeChange<R>): Promise<void> {
  const company = CO_ID;
  let steps = work();
  let starts = 1;
  let redo = (): void => {};
  for (;;) {
    let slice: Recorded<IteratorResult<void, R>>;
    try {
      slice = recorded(() => {
        keep(GATE);
        redo();
        return advance(steps, starts > MOST_STARTS ? Number.POSITIVE_INFINITY : CHANGE_SLICE_MS);
      });
    } catch (error) {
      make(() => {
        throw error;
      });
      return;
    }
    const { result } = slice;
    redo = slice.redo;
    if (result.done) {
      make(() => {
        redo();
        return result.value;
      });
      return;
    }
    const [books, before] = [S, changes];
    await pause();
    if (!isWanted() || CO_ID !== company) return;
    if (S === books && changes === before) continue;
    steps = work();
    starts++;
    redo = () => {};
  }
}
