import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { closeButton, openModal } from '../dialog.ts';
import { deliverFile } from '../downloads/deliver.ts';

/** Saves a text as a file; where the page can't download, the user copies it from a dialog. */
export function exportText(name: string, text: string, type = 'text/csv;charset=utf-8'): Promise<boolean> {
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
  return deliverFile(name, new Blob(['\uFEFF', text], { type }), copy, text);
}
