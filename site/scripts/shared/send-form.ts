/** Sends what a visitor has entered to the service. */

/** The server's reason for refusing, by language. Empty when there was no answer, or none that can be read. */
export type Refusal = Partial<Record<'ar' | 'en', string>>;

/** Returns nothing when the form has arrived. */
export async function send(path: string, values: object): Promise<Refusal | undefined> {
  try {
    const response = await fetch(path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'X-Tarqel': '1' },
      body: JSON.stringify(values),
    });
    return response.ok ? undefined : ((await response.json()).error ?? {});
  } catch {
    return {};
  }
}

/** Measures how long a visitor takes: programs send forms at once. */
export function stopwatch(): () => number {
  const start = performance.now();
  return () => Math.round(performance.now() - start);
}

/** The texts of a form's fields by name. */
export function textsOf(form: HTMLFormElement): Record<string, string> {
  const fields = [...new FormData(form)].filter((field): field is [string, string] => typeof field[1] === 'string');
  return Object.fromEntries(fields);
}
