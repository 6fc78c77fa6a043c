import { isolated, L } from '../kernel/texts.ts';
import { IN_FRAME, saveThroughHost } from './host.ts';
import { toast } from './messages.ts';

const unavailable = (): void =>
  toast(
    L(
      'التنزيل غير متاح في هذا العرض. استخدم النسخة المستقلة من النظام',
      'Downloads are not available in this view. Use the standalone version',
    ),
    true,
  );

/** Copies a text that the page shows. Where the browser does not allow that, it is selected, to be copied by hand. */
export async function copyText(shown: HTMLElement, text = shown.textContent): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    if (shown instanceof HTMLTextAreaElement) shown.select();
    else getSelection()?.selectAllChildren(shown);
    // Without an encrypted connection a page may only copy what is selected.
    if (!document.execCommand('copy')) return;
  }
  toast(L('تم النسخ', 'Copied'));
}

/** Has the browser download a file. */
function download(name: string, file: Blob): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = name;
  link.click();
  // The browser reads the file after the click.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}

/**
 * The one way in which a file leaves the system. The user reads how that went, and the caller whether it
 * has left. `otherwise` runs where no file can be saved; `forHost` is what the page around this one gets
 * in place of the file.
 */
export async function deliverFile(
  name: string,
  file: Blob,
  otherwise: () => void = unavailable,
  forHost: Blob | string = file,
): Promise<boolean> {
  const safe = name.replace(/\s*[\\/:*?"<>|]+\s*/g, ' ');
  if (!IN_FRAME) {
    download(safe, file);
    toast(L(`تم تنزيل الملف ${isolated(safe)}`, `Downloaded ${isolated(safe)}`));
    return true;
  }
  const answer = await saveThroughHost(safe, forHost);
  if (!answer) otherwise();
  else if (answer.ok) toast(L('تم حفظ الملف', 'File saved'));
  else if (answer.code === 'declined') toast(L('تم إلغاء التنزيل', 'Download cancelled'));
  else toast([L('تعذر حفظ الملف', 'Could not save the file'), answer.error].filter(Boolean).join(': '), true);
  return !!answer?.ok;
}
