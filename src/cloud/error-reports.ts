import { APP } from '../kernel/app.ts';
import { call } from './connection.ts';
import { withoutToken } from './session/reset-links.rules.ts';

/** Reports unexpected errors to the server in the background. */

/** The most reports that one page sends. */
const MOST = 10;
const reported = new Set<string>();

function report(message: unknown, stack = ''): void {
  const msg = String(message ?? '');
  const key = msg.slice(0, 120);
  if (!msg || reported.size >= MOST || reported.has(key)) return;
  reported.add(key);
  const { pathname, hash } = location;
  call('POST /api/client-error', {
    msg: withoutToken(msg),
    stack: withoutToken(stack).slice(0, 3000),
    url: withoutToken(pathname + hash),
    ver: APP.ver,
  }).catch(() => {});
}

/** Whether a script belongs to this application. Without a name, it may do so. */
function isOurs(script: string): boolean {
  if (!script || script.startsWith('/')) return true;
  try {
    const { hostname } = new URL(script);
    return hostname === location.hostname || hostname === 'localhost' || hostname.startsWith('127.');
  } catch {
    return false;
  }
}

/** Called once, when the page starts. */
export function watchErrors(): void {
  addEventListener('error', ({ message, filename, error }) => {
    if (isOurs(filename)) report(message, error?.stack);
  });
  addEventListener('unhandledrejection', ({ reason }) => {
    // Don't report refusals, which the user has already seen.
    if (!reason?.ar && !reason?.status) report(reason?.message ?? reason, reason?.stack);
  });
}
