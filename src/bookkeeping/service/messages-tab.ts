/*
 * Shows the conversation between client and accountant and lets those who may act write in it. A
 * hook on render runs after each draw: it scrolls to the end when the thread has been opened or
 * has grown, and a moment later marks the other side's messages as seen. The variable last carries
 * the state from one draw to the next, while the messages themselves live in S.bkMsgs.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { localTime } from '../../ledger/dates.ts';
import { stamp } from '../../shell/cells.ts';
import { area, inCell, put, v } from '../../shell/fields.ts';
import { refresh, render } from '../../shell/frame.ts';
import { saved, succeeded } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT } from '../../shell/registries.ts';
import type { BkMsg } from '../records/records.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkAccountantName, side } from './client.ts';
import { hasUnseen, markSeen, postMessage } from './messages.ts';
import { bkCanAct } from './viewer.ts';

/** The tab with the thread between client and accountant. */

export const bkMsgHTML = (message: Readonly<BkMsg>): Html => html`
  <li${message.side === side() && html` class="own"`}>
    <p dir="auto">${message.text}</p>
    ${
      message.doc &&
      html`
        <button class="link" data-a="bkdocview" data-id="${message.doc}">${ico('clip', 14)}${L('المستند', 'Document')}</button>
      `
    }
    <small><bdi>${message.byName || message.by}</bdi> · ${stamp(message.at)}</small>
  </li>
`;

/**
 * The first ten characters are the date part, as in 2025-03-01, so two messages of one day compare
 * as equal whatever their hour.
 */
const dayOf = (message: BkMsg | undefined): string => localTime(message?.at ?? '').slice(0, 10);

/** The messages, with a line where a day begins. */
const thread = (): Html[] =>
  S.bkMsgs.map((message, index) => {
    const day = dayOf(message);
    // Each message is compared with the one before it, which relies on S.bkMsgs being in order of
    // time. For the first message the index is -1, the lookup gives undefined, and dayOf works
    // with an empty time.
    const begins = dayOf(S.bkMsgs[index - 1]) !== day;
    return html`${begins && html`<li class="day"><span class="num">${day}</span></li>`}${bkMsgHTML(message)}`;
  });

function composer(): Html {
  const hint = L('اكتب رسالتك…', 'Write your message…');
  return html`
    <div class="write" data-form>
      ${inCell(
        () => hint,
        () => area('bk_text', '', { ph: hint }),
      )}
      <button class="btn primary" data-a="bkmsgsend">${L('إرسال', 'Send')}</button>
    </div>
  `;
}

/**
 * The id bk_thread is how isShown and scrollToEnd find the panel, so it has to stay in step with
 * them.
 */
export const messagesPanel = (): Html => html`
  <section class="panel thread" id="bk_thread">
    <header class="ph">
      <h2>
        ${
          bkSvc()
            ? html`${L('المحادثة مع ', 'Conversation with ')}<bdi>${nm(S.settings.company)}</bdi>`
            : html`${L('المحادثة مع محاسبك · ', 'Conversation with your accountant · ')}<bdi>${bkAccountantName()}</bdi>`
        }
      </h2>
    </header>
    ${
      S.bkMsgs.length
        ? html`<ul class="talk" role="log">${thread()}</ul>`
        : html`<p class="hint">${L('ابدأ المحادثة', 'Start the conversation')}</p>`
    }
    ${bkCanAct() && composer()}
  </section>
`;

const isShown = (): boolean => !!document.getElementById('bk_thread');

/** The last message of the thread when it was drawn before; nothing while it is not shown. */
let last: string | undefined;

const scrollToEnd = (): void => document.getElementById('bk_thread')?.scrollIntoView({ block: 'end' });

/** Scrolls a thread that was opened or has grown to its end. What the viewer has read is then marked as seen. */
function threadDrawn(): void {
  // Three cases are kept apart: undefined when the thread isn't on the page, an empty string when
  // it is shown without messages, and otherwise the id of the last message.
  const newest = isShown() ? (S.bkMsgs.at(-1)?.id ?? '') : undefined;
  if (newest && newest !== last) scrollToEnd();
  // Storing undefined while the thread is hidden makes the next opening scroll again, even if no
  // message has come in. A redraw with the same last message leaves the reader's position alone.
  last = newest;
  if (newest === undefined || !bkCanAct() || !hasUnseen()) return;
  // The conditions are checked again inside the timer because the page may have changed within the
  // 400 ms. Several draws can each start a timer; once one has marked the messages, the others
  // find nothing unseen and stop. The refresh doesn't loop for the same reason.
  setTimeout(() => {
    // An open dialog may show records of an earlier state, which can't be changed.
    if (!isShown() || document.getElementById('ov') || !hasUnseen()) return;
    markSeen();
    saved();
    refresh();
  }, 400);
}

function send(): void {
  const text = v('bk_text');
  if (!text || !bkCanAct()) return;
  // When posting fails, the text stays in the field and can be sent again.
  if (!succeeded(() => postMessage(text))) return;
  put('bk_text');
  refresh();
  // The field is looked up by id after the delay, since the refresh may have replaced the element
  // that was there before.
  setTimeout(() => document.getElementById('bk_text')?.focus(), 30);
}

export function install(): void {
  render.wrap('bookkeeping', (earlier) => () => {
    // The page has to be drawn first, as threadDrawn looks for the panel in the document.
    earlier();
    threadDrawn();
  });
  ACT.add(null, { bkmsgsend: send });
}
