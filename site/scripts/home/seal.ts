/*
 * Lets a seal be dragged with the pointer. Each has its own offset from its original place, which
 * outlasts a drag, and a starting point that is set only while one is going on.
 */
import { all, root } from '../shared/elements.ts';

/** The seal can be dragged about. A double click sends it back to its place. */
for (const seal of all('.close-card .seal')) {
  let [x, y] = [0, 0];
  let start: readonly [x: number, y: number] | undefined;
  const move = (): void => {
    seal.style.translate = `${x}px ${y}px`;
  };

  // The Arabic title is kept under the key that the language switch looks up, so it can translate
  // the seal even if the title starts in English.
  seal.dataset['oTitle'] = 'اسحب الزرك';
  seal.setAttribute('title', root.lang === 'en' ? 'Drag the seal' : 'اسحب الزرك');
  seal.addEventListener('pointerdown', (event) => {
    // Subtracting the offset lets a new drag go on from where the last ended: with x at 40 and the
    // pointer at 300, start is 260, and moving to 310 gives 50.
    start = [event.clientX - x, event.clientY - y];
    // Moves keep arriving here even when the pointer leaves the seal.
    seal.setPointerCapture(event.pointerId);
    Object.assign(seal.style, { cursor: 'grabbing', transition: 'none', zIndex: '5' });
  });
  seal.addEventListener('pointermove', (event) => {
    if (!start) return;
    [x, y] = [event.clientX - start[0], event.clientY - start[1]];
    move();
  });
  for (const end of ['pointerup', 'pointercancel'])
    seal.addEventListener(end, () => {
      start = undefined;
      seal.style.cursor = 'grab';
    });
  seal.addEventListener('dblclick', () => {
    [x, y] = [0, 0];
    // Dragging turned transitions off; the way back is animated.
    seal.style.transition = 'translate 0.3s';
    move();
  });
}
