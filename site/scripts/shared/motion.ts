/** The visitor has asked for less motion. */
export const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Calls `draw` with the eased share of the time that has passed, until it is 1. Returns what stops it. */
export function climb(duration: number, draw: (share: number) => void): () => void {
  if (isStill) {
    draw(1);
    return () => {};
  }
  const start = performance.now();
  let frame = requestAnimationFrame(function step(now) {
    const passed = Math.min(1, Math.max(0, now - start) / duration);
    draw(passed === 1 ? 1 : 1 - (1 - passed) ** 3);
    if (passed < 1) frame = requestAnimationFrame(step);
  });
  return () => cancelAnimationFrame(frame);
}

/** Calls `change` whenever an element comes into view or leaves it. Without such observation it counts as in view. */
export function whenSeen(element: Element, threshold: number, change: (isInView: boolean) => void): void {
  if (!('IntersectionObserver' in globalThis)) {
    change(true);
    return;
  }
  let last: boolean | undefined;
  const observer = new IntersectionObserver(
    (entries) => {
      const isInView = !!entries.at(-1)?.isIntersecting && (entries.at(-1)?.intersectionRatio ?? 0) >= threshold;
      if (isInView === last) return;
      last = isInView;
      change(isInView);
    },
    { threshold: [0, threshold] },
  );
  observer.observe(element);
}
