/** Returns a function that runs asynchronous work in the order of its calls. Work that fails doesn't stop the next one. */
export function oneAtATime() {
  let last: Promise<unknown> = Promise.resolve();
  return <T>(run: () => T | Promise<T>): Promise<T> => {
    const result = last.then(run);
    last = result.catch(() => {});
    return result;
  };
}
