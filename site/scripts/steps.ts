/*
 * Drives each `.kv` figure through its steps by writing the current one into data-p and marking
 * its button. `show` is the only way to a step, whether by timer, click or return into view, and
 * each call restarts the timer. `whenSeen` stops both the timer and the SVG animations while the
 * figure is out of view. With reduced motion all of this is skipped and the figure stays at "all".
 */
import { all } from './shared/elements.ts';
import { isStill, whenSeen } from './shared/motion.ts';

/** Figures that go through four steps by themselves while they are in view. */
const STEPS = 4;
const PAUSE_MS = 4200;

function bind(figure: HTMLElement): void {
  // A figure that is already bound is left alone, as a second binding would add a second timer.
  if (figure.dataset['kvb']) return;
  figure.dataset['kvb'] = '1';
  const drawings = [...figure.querySelectorAll('svg')];
  // Returns before any button is bound or timer started, so data-p keeps this value.
  if (isStill) {
    figure.dataset['p'] = 'all';
    for (const drawing of drawings) drawing.pauseAnimations();
    return;
  }
  const buttons = all('.kv-steps button', figure);
  let current = 1;
  let timer: ReturnType<typeof setInterval> | undefined;
  function show(step: number): void {
    current = step;
    figure.dataset['p'] = String(step);
    buttons.forEach((button, at) => {
      button.setAttribute('aria-current', String(at + 1 === step));
    });
    // The old timer goes first, so that a step chosen by click stays for the full pause.
    clearInterval(timer);
    // Steps count from 1, and after the last comes the first: 3 % 4 + 1 is 4, 4 % 4 + 1 is 1.
    timer = setInterval(() => show((current % STEPS) + 1), PAUSE_MS);
  }
  buttons.forEach((button, at) => {
    button.addEventListener('click', () => show(at + 1));
  });
  // Sets the first step without waiting for the observer, which reports later.
  show(1);
  whenSeen(figure, 0.05, (isInView) => {
    figure.classList.toggle('kv-off', !isInView);
    for (const drawing of drawings) isInView ? drawing.unpauseAnimations() : drawing.pauseAnimations();
    // Goes on with the step at which the figure was left, with a new full pause.
    if (isInView) show(current);
    else clearInterval(timer);
  });
}

for (const figure of all('.kv')) bind(figure);
