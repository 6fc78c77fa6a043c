/*
 * Gets a text out of the page by the best way available. Outside a frame the browser downloads it;
 * inside one the host is asked to save it. If the download throws or the host answers `none`, a
 * dialog shows the text for copying.
 */
import { html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { openModal } from './dialog.ts';
import { IN_FRAME, saveThroughHost } from './host.ts';
import { toast } from './messages.ts';

/** Has the browser download a file. */
export function download(name: string, file: Blob): void {
  // The link is never added to the page; a click from code works without that.
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = name;
  link.click();
  // The browser reads the file after the click.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}

/** Lets the user save a text as a file; where that cannot be, they copy it. */
export async function exportText(name: string, text: string, type = 'text/csv;charset=utf-8'): Promise<void> {
  if (!IN_FRAME) {
    try {
      // The byte order mark lets spreadsheet programs recognise UTF-8, without which Arabic may
      // come out garbled. The host and the dialog get the text without it.
      download(name, new Blob(['\uFEFF', text], { type }));
      toast(L(`تم تنزيل الملف ${name}`, `Downloaded ${name}`));
      return;
    } catch (error) {
      // No return here: control goes on to the dialog below.
      console.error(error);
    }
  } else {
    const result = await saveThroughHost(name, text);
    if (result === 'saved') toast(L('تم حفظ الملف', 'File saved'));
    if (result === 'failed') toast(L('تعذر حفظ الملف', 'Could not save the file'), true);
    // After `saved` or `failed` the user has already been told, so only `none` goes on to the
    // dialog.
    if (result !== 'none') return;
  }
  openModal({
    title: L(`تصدير: ${name}`, `Export: ${name}`),
    cls: 'mid',
    body: html`<p class="hint">${L(
      'التنزيل المباشر غير متاح داخل هذه الصفحة. انسخ المحتوى أو استخدم النسخة المستقلة من النظام للتنزيل كملف.',
      'Direct download is not available inside this page. Copy the content, or use the standalone version to download the file.',
    )}</p><textarea class="in" id="exptxt" readonly dir="ltr" rows="14" style="font-family:monospace">${text}</textarea>`,
    foot: html`<button class="btn primary" data-a="copyexp">${L('نسخ', 'Copy')}</button><button class="btn" data-a="close">${L('إغلاق', 'Close')}</button>`,
  });
}
