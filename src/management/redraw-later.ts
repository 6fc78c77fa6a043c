import { CO_ID, UI } from '../kernel/state.ts';
import { refresh } from '../shell/frame.ts';

let waiting: ReturnType<typeof setTimeout> | undefined;

/** Draws the screen again once nothing has been typed for a while, unless the user has left it. */
export function redrawLater(delay: number): void {
  const [company, route] = [CO_ID, UI.route];
  clearTimeout(waiting);
  waiting = setTimeout(() => {
    if (CO_ID !== company || UI.route !== route) return;
    UI.fresh = true;
    refresh();
  }, delay);
}
