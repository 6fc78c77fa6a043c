import { formatted } from './formatting.ts';
import type { Said } from './history.ts';

/** Reveals replies word by word. */

const TICK = 28;

export function createReveal(done: (message: Said) => void) {
  let timer: ReturnType<typeof setInterval> | undefined;
  /** The reply that is being revealed, and how many of its words and blanks are shown. */
  let current: Said | undefined;
  let count = 0;

  function stop(): void {
    clearInterval(timer);
    timer = undefined;
  }

  return {
    isRunning: () => timer !== undefined,
    stop,
    /** Reveals a reply in its bubble; one that has been drawn again goes on where it was. */
    start(message: Said, text: HTMLElement, scroll: () => void): void {
      stop();
      if (current !== message) [current, count] = [message, 0];
      const pieces = matchMedia('(prefers-reduced-motion: reduce)').matches ? [] : message.content.split(/(\s+)/);
      const show = (): void => {
        text.replaceChildren(...formatted(pieces.slice(0, count).join('')));
        scroll();
      };
      show();
      timer = setInterval(
        () => {
          count += 2;
          show();
          if (count < pieces.length) return;
          stop();
          done(message);
        },
        pieces.length ? TICK : 0,
      );
    },
  };
}
