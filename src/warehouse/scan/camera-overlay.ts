import { html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { placeOf } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import './scanning.css';

/** The full-screen camera picture in which codes are read. There is one at most. */

export interface Camera {
  overlay: HTMLElement;
  video: HTMLVideoElement;
  /** Stays open after a code. */
  continuous: boolean;
  /** What ends the reading and frees the camera. */
  stops: (() => void)[];
}

export let CAM: Camera | undefined;

/** Closes the camera scanner. */
export function camStop(): void {
  const open = CAM;
  CAM = undefined;
  open?.overlay.remove();
  for (const stop of open?.stops ?? []) stop();
}

/** A scanner for a single code closes with the first one, wherever it comes from. */
export function closeAfterScan(): void {
  if (!CAM?.continuous) camStop();
}

const overlayHTML = (continuous: boolean) => html`
  <div class="camera" data-theme="dark" data-own role="dialog" aria-modal="true" aria-labelledby="camt">
    <video playsinline muted></video>
    <i></i>
    <header>
      <h2 id="camt">${L('وجّه الكاميرا إلى الباركود', 'Point the camera at the barcode')}</h2>
      <button class="btn" data-a="camclose">${ico('x', 16)}${L('إغلاق', 'Close')}</button>
    </header>
    <p role="status">
      ${continuous && L('المسح المتتابع مفعّل: امسح الأصناف واحداً تلو الآخر', 'Continuous scanning: scan items one after another')}
    </p>
  </div>
`;

export function openCamera(continuous: boolean): Camera {
  camStop();
  const overlay = elementOf(overlayHTML(continuous));
  const camera: Camera = {
    overlay,
    video: overlay.querySelector('video') as HTMLVideoElement,
    continuous,
    stops: [placeOf(document.activeElement)],
  };
  // Keeps Escape from the dialog beneath.
  overlay.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    camStop();
  });
  document.body.append(overlay);
  overlay.querySelector('button')?.focus();
  CAM = camera;
  return camera;
}

/** Shows the code that was read last. */
export function showCode({ overlay }: Camera, code: string): void {
  const line = overlay.querySelector('p');
  if (line) line.textContent = ltr(code);
}
