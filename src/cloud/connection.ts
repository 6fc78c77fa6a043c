import { TErr } from '../kernel/texts.ts';
import { api, type CallOptions } from '../tenancy/server-calls.ts';
import type { Body, Endpoints, Failure, Reply } from './contract.ts';
import { TQ_NATIVE_APP } from './first-request.ts';
import { CLOUD } from './state.ts';
import { fetchWhole } from './transfer.ts';

/** Sends requests to the server. */

/** The error of a failed request. */
export class CallError extends TErr {
  /** The status of the reply; undefined when the server could not be reached. */
  readonly status: number | undefined;
  readonly data: Partial<Failure>;
  constructor({ ar, en }: { ar: string; en: string }, status?: number, data: Partial<Failure> = {}) {
    super(ar, en);
    this.status = status;
    this.data = data;
  }
  /** Whether the server itself has answered. Otherwise, the request may have arrived or not. */
  get isAnswer(): boolean {
    return !!this.status && (this.status < 500 || this.data.code === 'internal');
  }
  /** Whether the server could not be reached. The same request may succeed later. */
  get offline(): boolean {
    return this.status === undefined;
  }
  /** Whether the account has to do something first, see `Gate`. */
  get gated(): boolean {
    return this.data.code === 'password_required' || this.data.code === 'mfa_required';
  }
}

/** The interface of the phone app. It keeps the token of the session, so that the page can't read it. */
interface Bridge {
  setToken(token: string): unknown;
  clearToken(): unknown;
}

const TQ_NATIVE_BRIDGE: Promise<Bridge | undefined> = TQ_NATIVE_APP
  ? new Promise((found) =>
      addEventListener('tarqel-native-bridge-ready', (event) => found((event as CustomEvent<Bridge>).detail), { once: true }),
    )
  : Promise.resolve(undefined);

const unreachable = (): CallError =>
  new CallError({ ar: 'تعذر الاتصال بالخادم. تحقق من الإنترنت', en: 'Cannot reach the server. Check your connection' });

async function send(method: string, url: string, body?: unknown, options: CallOptions = {}): Promise<unknown> {
  const { raw, headers } = options;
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
  const [{ ok, status }, answer] = await (options.sent ?? fetchWhole(url, request, options)).catch(() => {
    throw unreachable();
  });
  if (typeof answer !== 'string') return answer;
  const reply = parsed(answer);
  const data = (reply ?? {}) as Partial<Failure>;
  if (!ok || data.error) {
    if (status === 401) await bridge?.clearToken();
    // The answer of a proxy that can't reach the server.
    if (!data.error && status >= 502 && status <= 504) throw unreachable();
    // The server can't reach its database.
    if (data.error && data.code === 'away') throw new CallError(data.error);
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

/** Refuses answers that aren't from the server: a proxy or a public network may answer with its own page and status 200. */
export function ofServer(reply: unknown): unknown {
  if (reply === null) throw unreachable();
  return reply;
}

/** Calls an endpoint by its name; the id goes into its address. Files are sent and fetched with `api`. */
export async function call<E extends keyof Endpoints>(
  endpoint: E,
  body?: Body<E>,
  id = '',
  options?: CallOptions,
): Promise<Reply<E>> {
  const [method, path] = endpoint.split(' ') as [string, string];
  const query = options?.since === undefined ? '' : `?since=${options.since}`;
  return ofServer(await api(method, path.replace(':id', encodeURIComponent(id)) + query, body, options)) as Reply<E>;
}

export function install(): void {
  api.wrap('cloud', () => send);
}
