import { html, type Piece } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { errMsg, L, type Named, nm } from '../kernel/texts.ts';
import { contact } from '../ledger/lookups.ts';
import { ROUTES } from '../shell/routes.ts';
import type { CallError } from './connection.ts';
import { announce } from './notices.ts';
import type { CompanyPatch } from './patch.rules.ts';
import { CLOUD } from './state.ts';

type Rec = Named & Record<string, string | undefined> & { src?: { id?: string } };

/** What people call a record: its number and name, or what its entry says about it. */
const title = (one: Rec): string =>
  one['memo'] || [one['no'] || one['code'], nm(one) || one['desc'] || nm(S && contact(one['ct']))].filter(Boolean).join(' · ');

/** What was changed, line by line, for people to find and do again. An entry speaks for its document. */
function linesOf({ ops, keys }: CompanyPatch): string[] {
  const held = S as unknown as Record<string, Rec[] | undefined>;
  const records = ops.map(({ c, id, r }) => (r ?? held?.[c]?.find((one) => one['id'] === id) ?? {}) as Rec);
  const spokenFor = new Set(records.map((one) => one.src?.id));
  const members = keys.map(({ k }) => ROUTES.get(k) ?? ROUTES.get('setup'));
  return [
    ...records.filter((one) => !spokenFor.has(one['id'])).map(title),
    ...members.map((route) => L(route?.ar ?? '', route?.en ?? '')),
  ];
}

/** How often work has been lost since the page was opened. */
export let refusals = 0;
export const countRefusal = (): void => {
  refusals++;
};

/** So many lines are read; of more only the number is told. */
const LINES = 50;

function tell(title: string, text: Piece, list: string, patches: readonly CompanyPatch[]): void {
  const lines = [...new Set(patches.flatMap(linesOf))].filter(Boolean);
  const more = lines.splice(LINES).length;
  announce({
    title,
    body: html`<p>${text}</p>${
      lines.length > 0 &&
      html`<p><b>${list}</b></p><ul>${lines.map((line) => html`<li>${line}</li>`)}${more > 0 && html`<li>${L(`و${more} غيرها`, `and ${more} more`)}</li>`}</ul>`
    }`,
    foot: html`<button class="btn primary" data-a="close">${L('حسناً', 'OK')}</button>`,
  });
}

/** Tells that work is lost, why, and which. */
export function tellRefusal(lost: readonly CompanyPatch[], error?: CallError): void {
  countRefusal();
  const conflict = !error || error.data.code === 'conflict';
  const [ar, en] = CLOUD.patchMode ? ['نفس المستند', 'the same document'] : ['نفس البيانات', 'the same data'];
  tell(
    conflict ? L('تعارض في الحفظ', 'Save conflict') : L('رفض الخادم العملية', 'The server rejected the change'),
    conflict
      ? L(
          `عدّل مستخدم آخر ${ar} في نفس الوقت. تم تحميل أحدث نسخة، وآخر عملية قمت بها لم تُحفظ. راجعها وأعد تنفيذها.`,
          `Another user changed ${en} at the same time. The latest version is loaded and your last action was not saved. Please review and redo it.`,
        )
      : html`${errMsg(error)}<br>${L('تم إلغاء آخر عملية وتحميل البيانات المعتمدة من الخادم.', 'Your last action was cancelled and the server data has been reloaded.')}`,
    L('ما لم يُحفظ:', 'Not saved:'),
    lost,
  );
}

/** Tells what the server no longer holds since a backup of it has been restored. */
export const tellGone = (gone: CompanyPatch): void =>
  tell(
    L('استُعيدت نسخة أقدم', 'An earlier copy was restored'),
    L(
      'عادت دفاتر الشركة على الخادم إلى نسخة احتياطية أقدم. راجع ما حُفظ بعدها وأعد إدخاله إن لزم.',
      'The company’s books on the server have gone back to an earlier backup. Review what was saved since and enter it again if needed.',
    ),
    L('ما لم يعد محفوظاً:', 'No longer saved:'),
    [gone],
  );
