/** A surface that takes a signature by finger, pen or mouse. */

export const PAD = { width: 900, height: 300 };
const PICTURE = { width: 450, height: 150 };

/** The surfaces on which something has been drawn. */
const INKED = new WeakSet<HTMLCanvasElement>();

const padOf = (id: string): HTMLCanvasElement | null => document.getElementById(id) as HTMLCanvasElement | null;

/** Makes the surface draw what a pointer writes on it. */
export function sigPadInit(id: string): void {
  const pad = padOf(id);
  const pen = pad?.getContext('2d');
  if (!pad || !pen) return;
  Object.assign(pen, { lineWidth: 2.4, lineCap: 'round', lineJoin: 'round', strokeStyle: '#10213f' });
  const at = ({ clientX, clientY }: PointerEvent): [x: number, y: number] => {
    const { left, top, width, height } = pad.getBoundingClientRect();
    return [((clientX - left) * pad.width) / width, ((clientY - top) * pad.height) / height];
  };
  let isPressed = false;
  const release = (): void => {
    isPressed = false;
  };
  pad.addEventListener('pointerdown', (event) => {
    event.preventDefault();
    pad.setPointerCapture(event.pointerId);
    isPressed = true;
    pen.beginPath();
    pen.moveTo(...at(event));
  });
  pad.addEventListener('pointermove', (event) => {
    if (!isPressed) return;
    event.preventDefault();
    pen.lineTo(...at(event));
    pen.stroke();
    // Closing the dialog now asks first.
    if (!INKED.has(pad)) pad.dispatchEvent(new Event('change', { bubbles: true }));
    INKED.add(pad);
  });
  for (const end of ['pointerup', 'pointercancel', 'pointerleave']) pad.addEventListener(end, release);
}

export function clearPad(id: string): void {
  const pad = padOf(id);
  if (!pad) return;
  pad.getContext('2d')?.clearRect(0, 0, pad.width, pad.height);
  INKED.delete(pad);
}

/** The signature on white ground as a PNG data URL; empty when nothing was drawn. */
export function signatureOn(id: string): string {
  const pad = padOf(id);
  if (!pad || !INKED.has(pad)) return '';
  const picture = Object.assign(document.createElement('canvas'), PICTURE);
  const context = picture.getContext('2d');
  if (!context) return '';
  context.fillStyle = '#fff';
  context.fillRect(0, 0, picture.width, picture.height);
  context.drawImage(pad, 0, 0, picture.width, picture.height);
  return picture.toDataURL('image/png');
}
