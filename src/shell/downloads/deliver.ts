import { html } from '../../kernel/html.ts';
import { L, ltr, withoutMarks } from '../../kernel/texts.ts';
import { isApp, isIOS } from '../device.ts';
import { toast } from '../messages.ts';
import { prompt } from '../prompt.ts';
import { IN_FRAME, saveThroughHost } from './host.ts';

const unavailable = (): void =>
  toast(
    L(
      'التنزيل غير متاح في هذا العرض. استخدم النسخة المستقلة من النظام',
      'Downloads are not available in this view. Use the standalone version',
    ),
    true,
  );

/** Copies a text to the clipboard, or selects it when the browser refuses. */
export async function copyText(shown: HTMLElement, text = shown.textContent): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    if (shown instanceof HTMLTextAreaElement || shown instanceof HTMLInputElement) shown.select();
    else getSelection()?.selectAllChildren(shown);
    // Over plain HTTP the clipboard is only reachable through the selection.
    if (!document.execCommand('copy')) return;
  }
  toast(L('تم النسخ', 'Copied'));
}

function download(name: string, file: Blob): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = name;
  link.click();
  // Keep the address valid until the browser has read the file.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}

/** Offers a file in the share sheet. Returns whether it was saved or sent. */
async function share(file: File): Promise<boolean> {
  const offer = (): Promise<boolean> =>
    navigator.share({ files: [file] }).then(
      () => true,
      (error: Error) => {
        if (error.name === 'AbortError') return false;
        throw error;
      },
    );
  try {
    return await offer();
  } catch {
    // The sheet opens only right after a press, and the file may have taken longer.
    const question = { title: L('الملف جاهز', 'The file is ready'), body: html`<p><bdi>${file.name}</bdi></p>` };
    return !!(await prompt(question, L('حفظ أو إرسال', 'Save or send'), offer));
  }
}

/**
 * The only way for files to leave the system. Shows the outcome and returns whether the file was delivered.
 * `otherwise` runs where no file can be saved; `forHost` is sent to an embedding page in place of the file.
 */
export async function deliverFile(
  name: string,
  file: Blob,
  otherwise: () => void = unavailable,
  forHost: Blob | string = file,
): Promise<boolean> {
  // Browsers write an underscore for each direction mark.
  const safe = withoutMarks(name).replace(/\s*[\\/:*?"<>|]+\s*/g, ' ');
  const shared = new File([file], safe, { type: file.type });
  // In an app on the home screen of an iPhone, a download may save nothing.
  if (!IN_FRAME && isApp() && isIOS() && navigator.canShare?.({ files: [shared] })) {
    const isShared = await share(shared);
    toast(isShared ? L('تم حفظ الملف أو إرساله', 'File saved or sent') : L('تم إلغاء التنزيل', 'Download cancelled'));
    return isShared;
  }
  if (!IN_FRAME) {
    download(safe, file);
    // An Arabic name runs from the right. Its Latin words, codes, dates and ending keep their order.
    const arabic = safe.replace(/\w[\w-]*(?: \w[\w-]*)*(?:\.\w+$)?|\.\w+$/g, ltr);
    const shown = (/\p{Script=Arabic}/u.test(safe) ? `\u2067${arabic}\u2069` : ltr(safe)).replaceAll('-', '\u2011');
    toast(L(`تم تنزيل الملف ${shown}`, `Downloaded ${shown}`));
    return true;
  }
  const answer = await saveThroughHost(safe, forHost);
  if (!answer) otherwise();
  else if (answer.ok) toast(L('تم حفظ الملف', 'File saved'));
  else if (answer.code === 'declined') toast(L('تم إلغاء التنزيل', 'Download cancelled'));
  else toast([L('تعذر حفظ الملف', 'Could not save the file'), answer.error].filter(Boolean).join(': '), true);
  return !!answer?.ok;
}
