import { all, byId, root } from './shared/elements.ts';

/** The bar on top shows how much of an article is read, the table of contents in which part the reader is. */
const bar = byId('prog');
const links = all('.toc a') as HTMLAnchorElement[];
const headings = links.map((link) => byId(decodeURIComponent(link.hash.slice(1))));

function draw(): void {
  const room = root.scrollHeight - root.clientHeight;
  if (bar) bar.style.inlineSize = `${room > 0 ? (root.scrollTop / room) * 100 : 0}%`;
  const reached = headings.filter((heading) => heading && heading.getBoundingClientRect().top < innerHeight * 0.35).length;
  links.forEach((link, at) => {
    link.classList.toggle('on', at === Math.max(0, reached - 1));
  });
}

addEventListener('scroll', draw, { passive: true });
draw();
