/*
 * Turns text into a QR code, as one SVG path for forms and as a PNG data URL for the hook that
 * install wraps. The PNG is made from the same SVG, drawn with its quiet border onto a canvas;
 * empty text or a failed drawing gives null.
 */
import { encode } from 'uqr';
import { type Html, html } from '../../kernel/html.ts';
import { qrDataURL } from '../../tenancy/two-step.ts';

/** Scanners need a white border of four modules. */
const QUIET = 4;

/** A QR code as SVG. On white paper it needs no border. */
export function qrImage(text: string, border = 0): Html {
  const { size, data } = encode(text, { ecc: 'M', border: 0 });
  let path = '';
  data.forEach((row, y) => {
    for (let x = 0; x < size; x++) {
      const from = x;
      // Joins neighbouring dark modules into one rectangle: the row 1,1,0,1 gives runs of 2 from x
      // = 0 and 1 from x = 3. The loop's own x++ then skips only the light module that ended the
      // run.
      while (row[x]) x++;
      if (x > from) path += `M${from} ${y}h${x - from}v1h${from - x}z`;
    }
  });
  return html`
    <svg
      xmlns="http://www.w3.org/2000/svg"
      viewBox="${-border} ${-border} ${size + 2 * border} ${size + 2 * border}"
      width="220"
      height="220"
      shape-rendering="crispEdges"
    >
      <path d="${path}"/>
    </svg>
  `;
}

/** A QR code as a PNG of 220 × 220 pixels. */
async function picture(text: string): Promise<string | null> {
  if (!text) return null;
  try {
    const image = new Image();
    image.src = `data:image/svg+xml,${encodeURIComponent(qrImage(text, QUIET).text)}`;
    await image.decode();
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = 220;
    const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
    // The SVG paints dark modules only, so the light ones need this white ground.
    pen.fillStyle = '#fff';
    pen.fillRect(0, 0, 220, 220);
    pen.drawImage(image, 0, 0);
    return canvas.toDataURL();
  } catch (error) {
    console.error(error);
    return null;
  }
}

export function install(): void {
  qrDataURL.wrap('qr', () => picture);
}
