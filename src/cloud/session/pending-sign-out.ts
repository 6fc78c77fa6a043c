/** Set in the browser's storage after a sign-out that hasn't reached the server yet. */
const SIGNED_OUT = 'tarqel.signedout';

export function rememberSignOut(pending: boolean): void {
  try {
    if (pending) localStorage.setItem(SIGNED_OUT, '1');
    else localStorage.removeItem(SIGNED_OUT);
  } catch {}
}

export function isSignOutPending(): boolean {
  try {
    return localStorage.getItem(SIGNED_OUT) !== null;
  } catch {
    return false;
  }
}
