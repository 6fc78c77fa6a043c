import { all, byId } from './shared/elements.ts';
import { pageLanguage } from './shared/language.ts';

/**
 * The header gets a ground once the page is scrolled, and a menu on phones. The footer gets the year. Links to sign-in and
 * sign-up open the application in the language of the page.
 */
const header = byId('top');
const menu = byId('burger');

function drawGround(): void {
  header?.classList.toggle('solid', scrollY > 30 || header.classList.contains('open'));
}

function setOpen(isOpen: boolean): void {
  header?.classList.toggle('open', isOpen);
  menu?.setAttribute('aria-expanded', String(isOpen));
  drawGround();
}

addEventListener('scroll', drawGround, { passive: true });
menu?.addEventListener('click', () => setOpen(!header?.classList.contains('open')));
byId('nav')?.addEventListener('click', ({ target }) => {
  if ((target as Element).closest('a')) setOpen(false);
});
drawGround();

for (const link of all('a.js-app, a[href$="?signup"]') as HTMLAnchorElement[])
  link.addEventListener('click', () => {
    const target = new URL(link.href);
    target.searchParams.set('lang', pageLanguage());
    link.href = target.href;
  });

const year = byId('yr');
if (year) year.textContent = String(new Date().getFullYear());
