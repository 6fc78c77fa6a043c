import { FAST, isBurst, type Key, scannedCharacter, typedText } from './scan-keys.rules.ts';

/**
 * Tells scans from typing. Keys that follow each other too fast for a person are held back from the focused field.
 * When they turn out to be typing after all, the field gets them in their order.
 */

/** The element in which the keys are pressed. */
export interface KeyTarget {
  /**
   * Which keys are held back: those that are too fast for a person, or all where a single key already does
   * something, as in choice lists. Date fields take keys only from the keyboard itself.
   */
  holds: 'fast' | 'all' | 'none';
  /** Types the texts of keys, if the element still has the focus. */
  type(texts: readonly string[]): void;
  /** Takes back what was typed since the first key. */
  restore(): void;
}

export interface KeyPress extends Key {
  /** Milliseconds of a monotonic clock. */
  at: number;
  /** Sent by a key that is held down. */
  repeat?: boolean;
}

/** A longer gap ends a scan. */
const PAUSE = 60;
/** A scanner that sends no Enter has finished after this time. */
const IDLE = 140;

export interface Detector {
  /** Takes a key and tells whether to hold it back. */
  press(key: KeyPress): boolean;
  /** For Enter and Tab, pressed at that time: completes a scan, if there is one. */
  end(at: number): boolean;
  /** Types what was held back so far, before something else happens in the field. */
  putBack(): void;
}

export function createDetector(focused: () => KeyTarget, scanned: (code: string) => void): Detector {
  /** The scan so far. */
  let buf = '';
  /** The texts of the keys that are held back. */
  let sup: string[] = [];
  let times: number[] = [];
  let target: KeyTarget | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const putBack = (): void => {
    const held = sup;
    sup = [];
    if (held.length) target?.type(held);
  };
  const clear = (): void => {
    clearTimeout(timer);
    buf = '';
    sup = [];
    times = [];
    target = undefined;
  };
  const settle = (): void => {
    putBack();
    clear();
  };
  const complete = (least: number): boolean => {
    if (!isBurst(times, least)) {
      settle();
      return false;
    }
    const code = buf.trim();
    const field = target;
    clear();
    field?.restore();
    if (code) scanned(code);
    return true;
  };

  return {
    putBack,
    end(at) {
      if (at - (times.at(-1) ?? at) > IDLE) settle();
      return complete(4);
    },
    press(key) {
      if (key.key === 'Shift' || key.key === 'CapsLock') return false;
      const character = key.repeat ? undefined : scannedCharacter(key);
      const gap = key.at - (times.at(-1) ?? Number.NEGATIVE_INFINITY);
      if (character === undefined || gap > PAUSE) settle();
      if (character === undefined) return false;
      target ??= focused();
      // A leading space presses the focused button.
      if (target.holds === 'all' && !buf && character === ' ') return false;
      buf += character;
      times.push(key.at);
      clearTimeout(timer);
      // A busy page gets keys late: by its time, the next one may still belong to this scan.
      timer = setTimeout(() => (isBurst(times, 6) ? complete(6) : putBack()), IDLE);
      const text = typedText(key.key);
      if (text && target.holds !== 'none' && (target.holds === 'all' || gap < FAST)) {
        sup.push(text);
        return true;
      }
      putBack();
      return false;
    },
  };
}
