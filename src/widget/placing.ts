/** Where the seal button and what opens beside it stand. All lengths are in pixels of the page, which may be zoomed. */

/** Where the user has dragged the button: the side of the window, and the distance from its bottom. */
export interface SealPosition {
  s: 'l' | 'r';
  y: number;
}

interface Size {
  width: number;
  height: number;
}

const BUTTON = 64;
const MARGIN = 20;

/** The corner of the dragged button, kept within the window. */
export const dragged = (x: number, y: number, { width, height }: Size): { x: number; y: number } => ({
  x: Math.min(width - 68, Math.max(4, x)),
  y: Math.min(height - 68, Math.max(4, y)),
});

/** Where a button that is let go at this corner comes to rest. */
export const resting = (x: number, y: number, { width, height }: Size): SealPosition => ({
  s: x + BUTTON / 2 < width / 2 ? 'l' : 'r',
  y: Math.round(height - y - BUTTON),
});

/** `inset` of the button and of what opens beside it, and the greatest height of the latter. */
export function places(
  { s, y }: SealPosition,
  { height }: Size,
  lowest: number,
): { button: string; beside: string; most: number } {
  const low = Math.min(height - 76, Math.max(lowest, y));
  const sides = (top: string, bottom: string): string =>
    s === 'l' ? `${top} auto ${bottom} ${MARGIN}px` : `${top} ${MARGIN}px ${bottom} auto`;
  const above = height - low - BUTTON;
  const opensUp = above >= low;
  return {
    button: sides('auto', `${low}px`),
    beside: opensUp ? sides('auto', `${low + 76}px`) : sides(`${height - low + 12}px`, 'auto'),
    most: Math.max(200, (opensUp ? above : low) - 24),
  };
}
