import { byId } from './shared/elements.ts';

/** The header gets a ground once the page is scrolled, and a menu on phones. The footer gets the year. */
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

const year = byId('yr');
if (year) year.textContent = String(new Date().getFullYear());
