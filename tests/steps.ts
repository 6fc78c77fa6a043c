import type { Locator, Page } from '@playwright/test';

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
