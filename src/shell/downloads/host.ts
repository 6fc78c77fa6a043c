/** Talks to the page that embeds this one, if any. */

/** Whether the page runs in a frame; a browser that refuses to tell counts as yes. */
export const IN_FRAME: boolean = (() => {
  try {
    return window.top !== window.self;
  } catch {
    return true;
  }
})();

export interface HostAnswer {
  ok: boolean;
  /** `declined` when the user refused. */
  code?: string;
  /** The error message of the host. */
  error?: string;
}

const answered = (port: MessagePort, patience?: number): Promise<HostAnswer | undefined> =>
  new Promise((done) => {
    port.onmessage = ({ data }: MessageEvent<HostAnswer>) => done(data);
    if (patience) setTimeout(done, patience);
  });

/**
 * Asks the host page to save a file; undefined when it doesn't offer that. The host gets a port with the message
 * `downloads`, answers `{ ok: true }`, receives name and data and answers again.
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
