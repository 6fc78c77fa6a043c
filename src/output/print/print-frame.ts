import { type Html, html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';

let last: HTMLElement | undefined;

/**
 * Opens the print dialog for a document, in a hidden frame. `fill` may complete the document first. The frame stays until
 * the next one: iPhones read it while the dialog is open, long after `print` has returned.
 */
export async function printFrame(content: Html, fill: (page: Document) => unknown = () => {}): Promise<void> {
  const frame = elementOf<HTMLIFrameElement>(
    html`
      <iframe
        data-own
        aria-hidden="true"
        style="position:fixed;left:-9999px;width:0;height:0;border:0"
        srcdoc="${content.text}"
      ></iframe>
    `,
  );
  const ready = new Promise((done) => frame.addEventListener('load', done, { once: true }));
  const from = document.activeElement as HTMLElement | null;
  last?.remove();
  last = frame;
  document.body.append(frame);
  try {
    await ready;
    const page = frame.contentDocument as Document;
    await fill(page);
    page.body.getBoundingClientRect();
    await page.fonts.ready;
    await Promise.all([...page.images].map((image) => image.decode().catch(() => {})));
    frame.contentWindow?.focus();
    frame.contentWindow?.print();
  } finally {
    from?.focus();
  }
}
