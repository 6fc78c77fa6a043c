import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { closeButton, openModal } from '../dialog.ts';
import { deliverFile } from '../downloads/deliver.ts';
import { IN_FRAME } from '../downloads/host.ts';

/** Saves a text file; where the page can't download, the user copies it from a dialog. */
export async function exportText(name: string, file: Blob): Promise<boolean> {
  // Long texts freeze the page for a moment.
  const text = IN_FRAME ? await file.text() : '';
  const copy = (): void =>
    openModal({
      title: L(`تصدير: ${name}`, `Export: ${name}`),
      cls: 'mid',
      body: html`
        <p class="hint">
          ${L(
            'التنزيل المباشر غير متاح داخل هذه الصفحة. انسخ المحتوى أو استخدم النسخة المستقلة من النظام للتنزيل كملف.',
            'Direct download is not available inside this page. Copy the content, or use the standalone version to download the file.',
          )}
        </p>
        <textarea class="in" id="exptxt" readonly dir="ltr" rows="14" style="font-family:monospace">${text}</textarea>
      `,
      foot: html`
        <button class="btn primary" data-a="copyexp">${L('نسخ', 'Copy')}</button>
        ${closeButton(L('إغلاق', 'Close'))}
      `,
    });
  return deliverFile(name, file, copy, text);
}
