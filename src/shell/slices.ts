const SLICE_MS = 12;

/** Lets the page answer. */
export const pause = (): Promise<void> => new Promise((resume) => setTimeout(resume));

/**
 * Runs long work in short slices, between which the page answers. The work can be interrupted wherever it yields. Work
 * that changes the books is saved with `before` each pause: changes of other users may arrive during the pause.
 */
export async function inSlices<R>(work: Generator<void, R>, before?: () => unknown): Promise<R> {
  let end = performance.now() + SLICE_MS;
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
    if (performance.now() < end) continue;
    before?.();
    await pause();
    end = performance.now() + SLICE_MS;
  }
}
