/*
 * Plays sample dashboards in turn, with figures that count up. `show` draws one tab and `wait`
 * sets the timer for the next; both depend on whether the showcase is in view and whether motion
 * is wanted. The tabs come as JSON from an element of the page, and nothing runs without it.
 */
import { all, byId } from '../shared/elements.ts';
import { climb, isStill, whenSeen } from '../shared/motion.ts';
import { rowMarkup, type ShowcaseTab, slotMarkup, whole } from '../shared/showcase-markup.ts';

/** Plays the sample dashboards one after the other while they are in view. */
const PAUSE_MS = 5000;
const CLIMB_MS = 1100;

function play(showcase: HTMLElement, tabs: readonly ShowcaseTab[]): void {
  const [slot, row] = [all('.kd-slot', showcase)[0], all('.kd-row', showcase)[0]];
  const buttons = all('#kd-tabs button');
  let current = 0;
  let isInView = false;
  let timer: ReturnType<typeof setInterval> | undefined;
  let stopClimbing = (): void => {};
  showcase.style.setProperty('--kdt', `${PAUSE_MS}ms`);

  function show(at: number): void {
    const tab = tabs[at];
    if (!tab || !slot || !row) return;
    current = at;
    showcase.classList.remove('in', 'run');
    slot.innerHTML = slotMarkup(tab, 0).text;
    row.innerHTML = rowMarkup(tab).text;
    buttons.forEach((button, place) => {
      button.setAttribute('aria-pressed', String(place === at));
    });
    // Animations start again only after the page has been laid out without their class.
    void showcase.offsetWidth;
    showcase.classList.add('in');
    showcase.classList.toggle('run', isInView && !isStill);
    // Ends the previous climb, so that two never run side by side.
    stopClimbing();
    const figures = all('[data-v]', showcase);
    stopClimbing = climb(CLIMB_MS, (share) => {
      // The share grows to 1, so a figure of 200 shows 100 at one half.
      for (const figure of figures) figure.textContent = whole(Number(figure.dataset['v']) * share);
    });
  }

  function wait(): void {
    // Clearing first leaves at most one timer, and a click gives the chosen tab its full pause.
    // After the last tab the remainder leads back to 0.
    clearInterval(timer);
    if (isInView && !isStill) timer = setInterval(() => show((current + 1) % tabs.length), PAUSE_MS);
  }

  buttons.forEach((button, at) => {
    button.addEventListener('click', () => {
      show(at);
      wait();
    });
  });
  // Fills the showcase before its visibility is known, so the class "run" is still left out here.
  show(0);
  whenSeen(showcase, 0.2, (now) => {
    // Has to be set before `show` and `wait`, which both read it. Coming into view replays the
    // current tab from its start; leaving stops the timer.
    isInView = now;
    if (now) show(current);
    else showcase.classList.remove('run');
    wait();
  });
}

const showcase = byId('kd');
const data = byId('kd-data')?.textContent;
if (showcase && data) play(showcase, JSON.parse(data));
