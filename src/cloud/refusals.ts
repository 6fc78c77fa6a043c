import { html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { errMsg, L, type Named, nm } from '../kernel/texts.ts';
import { contact } from '../ledger/lookups.ts';
import { ROUTES } from '../shell/routes.ts';
import type { CallError } from './connection.ts';
import { announce } from './notices.ts';
import type { CompanyPatch } from './patch.rules.ts';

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

/** Tells that work is lost, why, and which. */
export function tellRefusal(lost: readonly CompanyPatch[], error?: CallError): void {
  countRefusal();
  const conflict = !error || error.data.code === 'conflict';
  const lines = [...new Set(lost.flatMap(linesOf))].filter(Boolean);
  announce({
    title: conflict ? L('تعارض في الحفظ', 'Save conflict') : L('رفض الخادم العملية', 'The server rejected the change'),
    body: html`<p>${
      conflict
        ? L(
            'عدّل مستخدم آخر نفس المستند في نفس الوقت. تم تحميل أحدث نسخة، وآخر عملية قمت بها لم تُحفظ. راجعها وأعد تنفيذها.',
            'Another user changed the same document at the same time. The latest version is loaded and your last action was not saved. Please review and redo it.',
          )
        : html`${errMsg(error)}<br>${L('تم إلغاء آخر عملية وتحميل البيانات المعتمدة من الخادم.', 'Your last action was cancelled and the server data has been reloaded.')}`
    }</p>${
      lines.length > 1 &&
      html`<p><b>${L('ما لم يُحفظ:', 'Not saved:')}</b></p><ul>${lines.map((line) => html`<li>${line}</li>`)}</ul>`
    }`,
    foot: html`<button class="btn primary" data-a="close">${L('حسناً', 'OK')}</button>`,
  });
}
