import { CO_ID, UI } from '../kernel/state.ts';
import { refresh } from '../shell/frame.ts';

let waiting: ReturnType<typeof setTimeout> | undefined;

/** Draws the screen, or a part of it, once nothing has been typed for a while, unless the user has left it. */
export function redrawLater(delay: number, draw: () => void = refresh): void {
  const [company, route] = [CO_ID, UI.route];
  clearTimeout(waiting);
  waiting = setTimeout(() => {
    if (CO_ID === company && UI.route === route) draw();
  }, delay);
}
