import { element } from './elements.ts';
import { inApp, L } from './page.ts';
import { dragged, places, resting, type SealPosition } from './placing.ts';
import { hasModel } from './requests.ts';
import { seal } from './seal.ts';
import { read, write } from './storage.ts';

/** The round button in a corner of the page, which the user can drag along the edges. */

/** A press that moves less stays a click. */
const STILL = 6;

const keyOf = (): string => `tq.pos.${inApp() ? 'app' : 'site'}`;

function storedPosition(): SealPosition | undefined {
  const position = read(keyOf(), 'localStorage') as Partial<SealPosition> | null;
  return (position?.s === 'l' || position?.s === 'r') && Number.isFinite(position.y) ? (position as SealPosition) : undefined;
}

const zoom = (): number => Number(getComputedStyle(document.documentElement).zoom) || 1;
const windowSize = () => ({ width: innerWidth / zoom(), height: innerHeight / zoom() });

interface Beside {
  /** What opens beside the button. */
  elements(): HTMLElement[];
  press(): void;
  /** A drag has begun. */
  dragStarted(): void;
}

export function createSealButton({ elements, press, dragStarted }: Beside) {
  const button = element('button', { type: 'button', class: inApp() ? 'tqc-b tqc-app' : 'tqc-b' }, seal());

  function label(isOpen: boolean): void {
    const name = hasModel()
      ? L('تحدث مع زرك، مساعد ترقل', 'Chat with Zerik, the Tarqel assistant')
      : L('راسل فريق ترقل', 'Write to the Tarqel team');
    button.setAttribute('aria-label', name);
    button.setAttribute('aria-expanded', String(isOpen));
    button.title = L(
      'اسحبني لأي مكان على الحافة · نقرتان تعيدني لمكاني',
      'Drag me anywhere along the edge · double-click to put me back',
    );
  }

  function place(): void {
    const size = windowSize();
    const position = storedPosition();
    const isPhone = inApp() && document.body.classList.contains('m');
    const found = position && places(position, size, isPhone ? 82 : 12);
    button.style.inset = found?.button ?? '';
    for (const { style } of elements()) {
      style.inset = found?.beside ?? '';
      style.maxBlockSize = found ? `${found.most}px` : zoom() === 1 ? '' : `${Math.max(260, size.height - 156)}px`;
    }
  }

  /** Where the press began, and where it is within the button. */
  let from: { x: number; y: number; dx: number; dy: number } | undefined;
  let isDragged = false;
  const pointOf = ({ clientX, clientY }: PointerEvent) => ({ x: clientX / zoom(), y: clientY / zoom() });

  button.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    const { x, y } = pointOf(event);
    const box = button.getBoundingClientRect();
    from = { x, y, dx: x - box.left / zoom(), dy: y - box.top / zoom() };
  });
  // Of the window: a quick hand has left the button before it has moved far enough.
  addEventListener('pointermove', (event) => {
    if (!from) return;
    const { x, y } = pointOf(event);
    if (!isDragged && Math.hypot(x - from.x, y - from.y) <= STILL) return;
    if (!isDragged) {
      isDragged = true;
      button.setPointerCapture(event.pointerId);
      button.classList.add('tqc-drag');
      dragStarted();
    }
    const corner = dragged(x - from.dx, y - from.dy, windowSize());
    button.style.inset = `${corner.y}px auto auto ${corner.x}px`;
  });
  function release(): void {
    if (from && isDragged) {
      // The button is larger while it is dragged.
      button.classList.remove('tqc-drag');
      const box = button.getBoundingClientRect();
      write(keyOf(), resting(Math.round(box.left / zoom()), box.top / zoom(), windowSize()), 'localStorage');
      place();
      // The click that follows the release belongs to the drag.
      setTimeout(() => {
        isDragged = false;
      });
    }
    from = undefined;
  }
  addEventListener('pointerup', release);
  addEventListener('pointercancel', release);
  button.addEventListener('click', () => !isDragged && press());
  button.addEventListener('dblclick', () => {
    write(keyOf(), undefined, 'localStorage');
    place();
  });
  addEventListener('resize', place);
  label(false);
  return { button, label, place };
}
