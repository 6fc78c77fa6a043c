import type { Locator, Page } from '@playwright/test';
import { SCAN_KEYS } from '../src/warehouse/scan/scan-keys.rules.ts';

/** Steps shared by many tests. */

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

/** Types as fast as a person: the page takes faster keys for a scan. */
export const typeText = (page: Page, text: string): Promise<void> => page.keyboard.type(text, { delay: 40 });

/** Presses Enter like somebody who has seen what the last press did: one that is repeated at once is ignored. */
export async function pressNext(control: Locator): Promise<void> {
  await control.page().waitForTimeout(600);
  await control.press('Enter');
}

/** Fills in the sign-in card, in Arabic. */
export async function signIn(page: Page, login: string, password: string): Promise<void> {
  await page.getByLabel('اسم المستخدم أو البريد الإلكتروني').fill(login);
  await page.getByLabel('كلمة المرور', { exact: true }).fill(password);
  await page.keyboard.press('Enter');
}

/** Signs in another user to the books that `openBooks` has opened. */
export async function takeOver(page: Page, user: string, route: string): Promise<void> {
  await page.evaluate(
    (pointer) => sessionStorage.setItem('tarqel.session2', pointer),
    JSON.stringify({ k: 'user', t: 'T1', u: user, c: 'C1' }),
  );
  await page.goto(`/local.html#${route}`);
  await page.reload();
}

/** The time of the last key, in milliseconds. */
let clock = 0;

/** Presses keys with given gaps in milliseconds. The times go along, so that a slow machine changes nothing. */
export async function pressAt(page: Page, keys: readonly string[], gaps: readonly number[] = [8]): Promise<void> {
  const session = await page.context().newCDPSession(page);
  clock = Math.max(Date.now(), clock + 500);
  for (const [n, key] of keys.entries()) {
    clock += gaps[Math.min(n, gaps.length - 1)] ?? 0;
    const timestamp = clock / 1000;
    const code = Object.keys(SCAN_KEYS).find((code) => SCAN_KEYS[code]?.includes(key)) ?? key;
    const text = key === 'Enter' ? '\r' : key;
    const windowsVirtualKeyCode = key === 'Enter' ? 13 : 0;
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', key, code, text, timestamp, windowsVirtualKeyCode });
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', key, code, timestamp, windowsVirtualKeyCode });
  }
  await session.detach();
}

/** Scans a code: a scanner types it at once and ends with Enter. */
export const scan = (page: Page, code: string): Promise<void> => pressAt(page, [...code, 'Enter']);
