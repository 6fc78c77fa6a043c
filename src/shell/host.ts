/** The page around this one, when there is one: what it can do is asked for by name. */

/** Whether the page runs inside another page's frame; a browser that does not tell means yes. */
export const IN_FRAME: boolean = (() => {
  try {
    return window.top !== window.self;
  } catch {
    return true;
  }
})();

export interface HostAnswer {
  ok: boolean;
  /** Why not: `declined` when the user did not want it. */
  code?: string;
  /** What went wrong, in the host's words. */
  error?: string;
}

const answered = (port: MessagePort, patience?: number): Promise<HostAnswer | undefined> =>
  new Promise((done) => {
    port.onmessage = ({ data }: MessageEvent<HostAnswer>) => done(data);
    if (patience) setTimeout(done, patience);
  });

/**
 * Hands a file to the host to save it. Answers nothing when no host offers that. The host gets a port
 * with the question `downloads`, answers `{ ok: true }` on it, gets name and data, and answers again.
 */
export async function saveThroughHost(name: string, data: Blob | string): Promise<HostAnswer | undefined> {
  const { port1: port, port2: theirs } = new MessageChannel();
  try {
    const offer = answered(port, 1000);
    window.parent.postMessage({ tarqel: 'downloads' }, '*', [theirs]);
    if (!(await offer)?.ok) return undefined;
    const result = answered(port);
    port.postMessage({ name, data });
    return await result;
  } finally {
    port.close();
  }
}
