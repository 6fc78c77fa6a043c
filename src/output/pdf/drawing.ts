/*
 * Walks the elements of a sheet in the document and writes what the browser has laid out as PDF
 * pages. For each page `contentOf` goes through the whole sheet again, shifted up by the height of
 * the pages before. `draw` and `drawContent` call each other down the tree and collect
 * instructions in a layer, whose parts are joined at the end. Fonts, pictures and opacities gather
 * in `shared` across all sheets, so `end` has to follow the last `add`.
 */
import { type Box, drawBox, type Layer, pixels, type ToPage } from './boxes.ts';
import type { FindFonts } from './font-files.ts';
import { pdfText, short, startPdf } from './pdf-file.ts';
import { copyOf, placed, SHARPNESS } from './pictures.ts';
import { collectResources } from './resources.ts';
import { type TextLook, textDrawing } from './text.ts';
import { runsOf } from './text-runs.ts';

/** Writes laid out sheets as PDF pages: boxes and text as the browser has placed them. */

/** Width of a sheet in pixels. */
export const WIDTH = 794;

/** A4 in points. */
const PAGE = { width: 595.28, height: 841.89 } as const;
const SCALE = PAGE.width / WIDTH;
/**
 * Height of a page in pixels of the sheet, about 1122.94.
 */
const PAGE_HEIGHT = PAGE.height / SCALE;

const newLayer = (): Layer => ({ boxes: [], borders: [], content: [], above: [] });
const drawingOf = ({ boxes, borders, content, above }: Layer): string => [...boxes, ...borders, ...content, ...above].join('\n');

export interface PdfDrawing {
  /** Adds a sheet that is laid out in the document. */
  add(sheet: HTMLElement): void;
  end(): Promise<Blob>;
}

export function drawPdf(findFonts: FindFonts, title: string): PdfDrawing {
  const pdf = startPdf();
  const shared = collectResources();
  const { pictures } = shared;
  const text = textDrawing(shared, findFonts);
  const pages: number[] = [];
  // Pages refer to the tree and the resources by number before either can be written, so the
  // numbers are reserved here and filled in `end`.
  const [root, tree, resources] = [pdf.reserve(), pdf.reserve(), pdf.reserve()];

  /** An SVG drawing that needs no style sheet. */
  function pictureOf(svg: SVGSVGElement, width: number, height: number): string {
    const copy = svg.cloneNode(true) as SVGSVGElement;
    // A clone carries no computed styles. Both lists are in document order, so the same index
    // means the same part, and its values include what it inherits from outside the drawing.
    const parts = [...svg.querySelectorAll('*')];
    [...copy.querySelectorAll<SVGElement>('*')].forEach((part, i) => {
      const { fill, stroke, strokeWidth, opacity } = getComputedStyle(parts[i] as Element);
      Object.assign(part.style, { fill, stroke, strokeWidth, opacity });
    });
    copy.setAttribute('xmlns', 'http://www.w3.org/2000/svg');
    copy.setAttribute('width', String(width * SHARPNESS));
    copy.setAttribute('height', String(height * SHARPNESS));
    const markup = new XMLSerializer().serializeToString(copy);
    const picture = new Image();
    picture.src = `data:image/svg+xml,${encodeURIComponent(markup)}`;
    // Decoding is asynchronous but `add` isn't, so the promise is handed over instead of awaited.
    pictures.waitFor(picture.decode());
    return pictures.add(markup, width * SHARPNESS, height * SHARPNESS, copyOf(picture));
  }

  function drawImage(element: HTMLImageElement, style: CSSStyleDeclaration, box: Box): string {
    const { naturalWidth, naturalHeight, src } = element;
    // An image that isn't loaded has no natural size, and the divisions below need one.
    if (!naturalWidth || !naturalHeight) return '';
    let { left, top, right, bottom } = box;
    if (style.objectFit === 'contain') {
      const scale = Math.min((right - left) / naturalWidth, (bottom - top) / naturalHeight);
      // An image of 50 × 50 in a box of 200 × 100 gets the scale 2 and a margin of 50 on the left
      // and right.
      const [x, y] = [(right - left - naturalWidth * scale) / 2, (bottom - top - naturalHeight * scale) / 2];
      [left, right, top, bottom] = [left + x, right - x, top + y, bottom - y];
    }
    // Large images are reduced to the pixels that the box needs; small ones are never enlarged. If
    // `SHARPNESS` were 2, an image 1000 wide in a box of 100 would get 0.2.
    const size = Math.min(1, ((right - left) * SHARPNESS) / naturalWidth);
    return placed(pictures.add(`${size} ${src}`, naturalWidth * size, naturalHeight * size, copyOf(element)), {
      left,
      top,
      right,
      bottom,
    });
  }

  function contentOf(sheet: HTMLElement, from: number): string {
    const origin = sheet.getBoundingClientRect();
    const toPage: ToPage = ({ left, right, top, bottom }) => ({
      left: left - origin.left,
      right: right - origin.left,
      top: top - origin.top - from,
      bottom: bottom - origin.top - from,
    });

    function drawContent(element: Element, style: CSSStyleDeclaration, layer: Layer): void {
      drawBox(element, style, layer, toPage, shared.painted);
      if (element instanceof HTMLImageElement) {
        layer.content.push(drawImage(element, style, toPage(element.getBoundingClientRect())));
        return;
      }
      if (element instanceof SVGSVGElement) {
        const box = toPage(element.getBoundingClientRect());
        layer.content.push(placed(pictureOf(element, box.right - box.left, box.bottom - box.top), box));
        return;
      }
      let look: TextLook | undefined;
      for (const child of element.childNodes) {
        if (child instanceof HTMLElement || child instanceof SVGSVGElement) draw(child, layer);
        else if (child instanceof Text && child.data.trim()) {
          look ??= text.lookOf(style, sheet);
          for (const run of runsOf(child, look.isRtl)) {
            const box = toPage(run);
            // A line of text that crosses the page break is drawn on both pages, each showing its
            // part.
            if (box.bottom > 0 && box.top < PAGE_HEIGHT) layer.content.push(text.draw({ ...run, ...box }, look));
          }
        }
      }
    }

    function draw(element: HTMLElement | SVGSVGElement, layer: Layer): void {
      const style = getComputedStyle(element);
      // The computed style is live, so the transform has to be read before it is switched off
      // below.
      const { transform, opacity: alpha } = style;
      if (transform === 'none' && alpha === '1') {
        drawContent(element, style, layer);
        return;
      }
      // What is turned or translucent is drawn above the rest, as the browser does.
      const above = newLayer();
      const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = (transform.match(/-?[\d.]+(e-?\d+)?/g) ?? []).map(Number);
      const [x = 0, y = 0] = style.transformOrigin.split(' ').map(pixels);
      // Measured rectangles include the transform. Without it, the element and its children are
      // measured upright, and the matrix turns them just once.
      element.style.transform = 'none';
      const { left, top } = toPage(element.getBoundingClientRect());
      drawContent(element, style, above);
      // Brings back the transform of the style sheet, which the pass for the next page reads
      // again.
      element.style.transform = '';
      // A quarter turn can yield numbers like 6.1e-17, and PDF knows no exponents.
      const matrix = [a, b, c, d].map((value) => value.toFixed(5)).join(' ');
      const [right, down] = [left + x, top + y];
      // Keeps the transform origin in place: a quarter turn (0, 1, -1, 0) around (100, 50) needs
      // the shift (150, -50), which maps that point to itself.
      const shift = `${short(right + e - a * right - c * down)} ${short(down + f - b * right - d * down)}`;
      layer.above.push(`q ${shared.opacity(Number(alpha))} ${matrix} ${shift} cm`, drawingOf(above), 'Q');
    }

    const layer = newLayer();
    draw(sheet, layer);
    return drawingOf(layer);
  }

  return {
    add(sheet) {
      const { height } = sheet.getBoundingClientRect();
      // Pages are a fraction of a pixel taller than A4; that must not add an empty page.
      for (let from = 0; from === 0 || height - from > 4; from += PAGE_HEIGHT) {
        // Scales pixels to points and flips the y axis: the pixel (0, 0) lands at (0, 841.89), the
        // top left corner of the page.
        const content = pdf.addStream(`${SCALE} 0 0 ${-SCALE} 0 ${PAGE.height} cm\n${contentOf(sheet, from)}`);
        pages.push(
          pdf.add(
            `<</Type/Page/Parent ${tree} 0 R/MediaBox[0 0 ${PAGE.width} ${PAGE.height}]/Contents ${content} 0 R/Resources ${resources} 0 R>>`,
          ),
        );
      }
    },
    async end() {
      // Only now is it known which resources the pages use; all pages share this one object.
      pdf.add(await shared.write(pdf), resources);
      pdf.add(`<</Type/Pages/Count ${pages.length}/Kids[${pages.map((page) => `${page} 0 R`).join(' ')}]>>`, tree);
      pdf.add(`<</Type/Catalog/Pages ${tree} 0 R>>`, root);
      return pdf.end(root, pdf.add(`<</Title${pdfText(title)}/Creator${pdfText('Tarqel')}>>`));
    },
  };
}
