/*
 * Marks the navigation link of the section with the tallest visible part. The observer reports
 * only sections whose visibility has crossed a threshold, so the last height of each is kept and
 * all are compared on every report.
 */
import { all, byId } from '../shared/elements.ts';

/** Marks the link of the section that fills most of the window. */
const LEAST_HEIGHT = 80;

const links = all('#nav a[href^="#"]') as HTMLAnchorElement[];
/**
 * Links whose section is not on the page drop out.
 */
const sections = links.flatMap((link) => byId(link.hash.slice(1)) ?? []);
const heights = new Map<Element, number>();

function mark(section: Element | undefined): void {
  for (const link of links) {
    const isMarked = !!section && link.hash === `#${section.id}`;
    link.classList.toggle('on', isMarked);
    if (isMarked) link.setAttribute('aria-current', 'true');
    else link.removeAttribute('aria-current');
  }
}

function draw(entries: readonly IntersectionObserverEntry[]): void {
  for (const { target, isIntersecting, intersectionRect } of entries)
    heights.set(target, isIntersecting ? intersectionRect.height : 0);
  const [tallest] = [...heights].sort(([, height], [, other]) => other - height);
  // With heights of 300 and 120 the first wins; if the tallest is 80 or less, no link is marked.
  mark(tallest && tallest[1] > LEAST_HEIGHT ? tallest[0] : undefined);
}

if (sections.length && 'IntersectionObserver' in globalThis) {
  const observer = new IntersectionObserver(draw, {
    threshold: [0, 0.1, 0.25, 0.5, 0.75, 1],
    rootMargin: '-80px 0px -35% 0px',
  });
  for (const section of sections) observer.observe(section);
  // Marks the link at once; later reports of the observer may change it.
  for (const link of links) link.addEventListener('click', () => mark(byId(link.hash.slice(1)) ?? undefined));
}
