/*
 * Draws the manager's tab of the portal and carries out approvals and rejections. essTeam turns
 * the view into cards for waiting requests, members and past decisions. A button on a waiting
 * request opens a dialog through decision, and the button in that dialog calls decide, which sends
 * the answer to the server. Both steps carry the request id and the choice in data attributes, and
 * the reply replaces ESS.view before the page is drawn again.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { pill } from '../../shell/cells.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { area, fld, v } from '../../shell/fields.ts';
import { render } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { jobTitle, reqPill } from '../module-kit.ts';
import { reqSummary, reqTitle } from '../requests/request-words.ts';
import { essCard, tabHead } from './portal-parts.ts';
import { ESS, essDo, essRun } from './portal-session.ts';
import type { PortalView } from './portal-view.rules.ts';

/** What a manager sees of the team, and decides. */

type TeamRequest = PortalView['teamReqs'][number];

/** Decisions that are shown. */
const PAST = 15;

const decideButton = (id: string, ok: boolean): Html => html`
  <button class="btn ${ok ? 'primary' : 'danger'}" data-a="essdecide" data-id="${id}" data-ok="${ok ? '1' : '0'}" data-key="${ok}">
    ${ico(ok ? 'check' : 'x', 16)}${ok ? L('موافقة', 'Approve') : L('رفض', 'Reject')}
  </button>
`;

const waitingEntry = (request: TeamRequest): Html => html`
  <li>
    <div>
      <b>${nm(request.empName)}</b>
      <small>${reqTitle(request)} <span class="num">${request.no}</span></small>
    </div>
    <p>${reqSummary(request)}</p>
    ${request.data.note && html`<p class="muted">${request.data.note}</p>`}
    <div class="two">
      ${decideButton(request.id, true)}
      ${decideButton(request.id, false)}
    </div>
  </li>
`;

/**
 * Leave goes before a rest day: a member on leave whose day is also off shows as on leave.
 */
function presence({ onLeave, off }: PortalView['team'][number]): Html {
  if (onLeave) return pill('partial', L('في إجازة', 'On leave'));
  return off ? pill('draft', L('يوم راحة', 'Rest day')) : pill('paid', L('على رأس العمل', 'At work'));
}

const memberEntry = (member: PortalView['team'][number]): Html => html`
  <li>
    <div>
      <b>${nm(member)}</b>
      <small>${jobTitle(member)}</small>
    </div>
    ${presence(member)}
  </li>
`;

const decidedEntry = (request: TeamRequest): Html => html`
  <li>
    <div>
      <b>${nm(request.empName)}</b>
      <small>${reqTitle(request)} · ${reqSummary(request)}</small>
    </div>
    ${reqPill(request.status)}
  </li>
`;

export function essTeam({ team, teamReqs }: PortalView): Html {
  // Status 'mgr' means that the manager has yet to decide. Everything else in teamReqs is past
  // that point, and as the view sorts requests by creation, newest first, the slice keeps the 15
  // most recently created, not the most recently decided.
  const waiting = teamReqs.filter(({ status }) => status === 'mgr');
  const decided = teamReqs.filter(({ status }) => status !== 'mgr').slice(0, PAST);
  return html`
    <div class="view">
      ${tabHead(L('فريقي', 'My team'))}
      ${essCard(
        L('بانتظار قرارك', 'Awaiting your decision'),
        waiting.length
          ? html`<ul class="reqs">${waiting.map(waitingEntry)}</ul>`
          : html`<p class="muted">${L('لا يوجد ما ينتظرك', 'Nothing awaiting you')}</p>`,
        waiting.length > 0 && html`<b class="ct">${waiting.length}</b>`,
      )}
      ${essCard(
        L('أعضاء الفريق', 'Team members'),
        html`<ul class="entries">${team.map(memberEntry)}</ul>`,
        html`<span class="tag">${team.length}</span>`,
      )}
      ${
        decided.length > 0 &&
        essCard(L('قراراتي السابقة', 'My past decisions'), html`<ul class="entries">${decided.map(decidedEntry)}</ul>`)
      }
    </div>
  `;
}

/**
 * Data attributes are text, so the choice travels as '1' or '0'. Testing for truth would not do,
 * since '0' is a non-empty string.
 */
const isApproval = ({ dataset }: HTMLElement): boolean => dataset['ok'] === '1';

function decision(id: string, ok: boolean): void {
  // The request is looked up again in the present view, which may have been replaced since the
  // button was drawn. If it is no longer there, no dialog opens.
  const request = ESS.view?.teamReqs.find((one) => one.id === id);
  if (!request) return;
  const title = reqTitle(request);
  openModal({
    title: ok ? L(`موافقة: ${title}`, `Approve ${title}`) : L(`رفض: ${title}`, `Reject ${title}`),
    body: html`
      <p><b>${nm(request.empName)}</b> · ${reqSummary(request)}</p>
      ${fld(ok ? L('ملاحظة (اختياري)', 'Note (optional)') : L('السبب', 'Reason'), area('ed_note'), '', !ok)}
    `,
    foot: html`
      <button class="btn wide ${ok ? 'primary' : 'danger'}" data-a="essdecidego" data-id="${id}" data-ok="${ok ? '1' : '0'}">
        ${ok ? L('موافقة وإرسال للموارد البشرية', 'Approve & send to HR') : L('رفض الطلب', 'Reject request')}
      </button>
    `,
  });
}

async function decide(id: string, ok: boolean): Promise<void> {
  const done = ok
    ? L('تمت الموافقة وأُرسل الطلب للموارد البشرية', 'Approved and sent to HR')
    : L('تم رفض الطلب', 'Request rejected');
  // essRun gives undefined both after a refusal and when another operation is still waiting. The
  // dialog then stays open with the note as typed. After success the new view is already in ESS,
  // so render draws the request in its new place.
  if (!(await essRun(() => essDo('decide', { id, ok, note: v('ed_note') }), done))) return;
  closeModal();
  render();
}

export function install(): void {
  ACT.add(null, {
    essdecide: (button) => decision(idOf(button), isApproval(button)),
    essdecidego: (button) => decide(idOf(button), isApproval(button)),
  });
}
