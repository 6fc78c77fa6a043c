import { TErr } from '../kernel/texts.ts';
import { api, type CallOptions } from '../tenancy/server-calls.ts';
import type { Body, Endpoints, Failure, Reply } from './contract.ts';
import { CLOUD } from './state.ts';

/** How requests reach the server. */

/** A call that did not succeed. */
export class CallError extends TErr {
  /** Of the reply; none when the server could not be reached. */
  readonly status: number | undefined;
  readonly data: Partial<Failure>;
  constructor({ ar, en }: { ar: string; en: string }, status?: number, data: Partial<Failure> = {}) {
    super(ar, en);
    this.status = status;
    this.data = data;
  }
  /** The server itself has answered. After anything else nobody knows whether the request arrived. */
  get isAnswer(): boolean {
    return !!this.status && (this.status < 500 || this.data.code === 'internal');
  }
  /** The server could not be reached: the same call may succeed later. */
  get offline(): boolean {
    return this.status === undefined;
  }
}

/** What the phone shell offers: it keeps the session's token, the page never sees it again. */
interface Bridge {
  setToken(token: string): unknown;
  clearToken(): unknown;
}

/** Whether the page runs inside the phone shell, which serves it from an address of its own. */
const TQ_NATIVE_APP = ['https://localhost', 'tarqel://localhost'].includes(globalThis.location?.origin);

const TQ_NATIVE_BRIDGE: Promise<Bridge | undefined> = TQ_NATIVE_APP
  ? new Promise((found) =>
      addEventListener('tarqel-native-bridge-ready', (event) => found((event as CustomEvent<Bridge>).detail), { once: true }),
    )
  : Promise.resolve(undefined);

const unreachable = (): CallError =>
  new CallError({ ar: 'تعذر الاتصال بالخادم. تحقق من الإنترنت', en: 'Cannot reach the server. Check your connection' });

async function send(method: string, url: string, body?: unknown, { raw, headers, blob }: CallOptions = {}): Promise<unknown> {
  const bridge = await TQ_NATIVE_BRIDGE;
  const request: RequestInit = {
    method,
    headers: {
      'X-Tarqel': '1',
      ...(CLOUD.me && { 'X-Tarqel-Account': CLOUD.me.id }),
      ...(body !== undefined && !raw && { 'Content-Type': 'application/json' }),
      ...headers,
      ...(TQ_NATIVE_APP && { 'X-Tarqel-Mobile': '1' }),
    },
    credentials: TQ_NATIVE_APP ? 'omit' : 'same-origin',
    ...(body !== undefined && { body: raw ? (body as BodyInit) : JSON.stringify(body) }),
  };
  const [ok, status, answer] = await fetch(url, request)
    .then(
      async (response) =>
        [response.ok, response.status, await (blob && response.ok ? response.blob() : response.text())] as const,
    )
    // An answer that breaks off is none.
    .catch(() => {
      throw unreachable();
    });
  if (typeof answer !== 'string') return answer;
  const reply = parsed(answer);
  if (!ok) {
    if (status === 401) await bridge?.clearToken();
    const data = (reply ?? {}) as Partial<Failure>;
    throw new CallError(data.error ?? { ar: `خطأ ${status}`, en: `Error ${status}` }, status, data);
  }
  if (!bridge) return reply;
  if (url === '/api/auth/logout') await bridge.clearToken();
  const { mobileToken, ...rest } = (reply ?? {}) as { mobileToken?: string };
  if (!mobileToken) return reply;
  await bridge.setToken(mobileToken);
  return rest;
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** The reply of the server itself. A proxy or a public network may answer in its place, with a page and as a success. */
export function ofServer(reply: unknown): unknown {
  if (reply === null) throw unreachable();
  return reply;
}

/** Calls an endpoint by its name; the id goes into its address. What is no JSON takes `api`. */
export async function call<E extends keyof Endpoints>(endpoint: E, body?: Body<E>, id = ''): Promise<Reply<E>> {
  const [method, path] = endpoint.split(' ') as [string, string];
  return ofServer(await api(method, path.replace(':id', encodeURIComponent(id)), body)) as Reply<E>;
}

export function install(): void {
  api.wrap('cloud', () => send);
}
