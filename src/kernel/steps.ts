/** Runs work in steps to its end at once. `inSlices` pauses between them. */
export function completed<R>(steps: Generator<void, R>): R {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}
