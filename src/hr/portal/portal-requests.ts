/*
 * Lists the employee's requests and runs the dialog for a new one. FORMS holds, for each kind, how
 * to draw its fields, how to read them and, for some, how to preview what follows from them.
 * requestForm opens the dialog from that table, changes in the fields redraw the preview in
 * er_box, and sendRequest reads the same fields and sends them. Fields are found by their ids in
 * the page, so reading has to happen while the dialog is open. Sending and cancelling go through
 * essRun and essDo, and the screen is drawn again only after a reply.
 */
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { type CompanyData, P } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { M } from '../../shell/cells.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { area, fld, follow, inp, type Option, sel, v, vn } from '../../shell/fields.ts';
import { render } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { leaveDays } from '../leave/leave.rules.ts';
import { reqPill } from '../module-kit.ts';
import type { HrRequest } from '../records.rules.ts';
import { LANGUAGES, reqSummary, reqTitle, reqTrail } from '../requests/request-words.ts';
import { type Label, LETTER, LT } from '../tables.rules.ts';
import type { PortalActs } from './portal-calls.rules.ts';
import { tabHead } from './portal-parts.ts';
import { ESS, essDo, essRun } from './portal-session.ts';
import type { PortalView } from './portal-view.rules.ts';

/** The employee's own requests, and the form for a new one. */

const requestEntry = (request: HrRequest): Html => html`
  <li data-key="${request.id}">
    <div>
      <b>${reqTitle(request)}</b>
      <small class="num">${request.no}</small>
      ${reqPill(request.status)}
    </div>
    <p>${reqSummary(request)}</p>
    ${request.data.note && html`<p class="muted">${request.data.note}</p>`}
    <details data-keep="open">
      <summary>${L('مسار الطلب', 'Request trail')}${ico('chev', 15)}</summary>
      ${reqTrail(request)}
    </details>
    ${
      (request.status === 'mgr' || request.status === 'hr') &&
      html`
        <button class="btn danger" data-a="esscancel" data-id="${request.id}">${L('إلغاء الطلب', 'Cancel request')}</button>
      `
    }
  </li>
`;

export const essReqs = ({ reqs }: PortalView): Html => html`
  <div class="view">
    ${tabHead(
      L('طلباتي', 'My requests'),
      html`
        <button class="btn primary" data-a="essreq" data-k="leave">${ico('plus', 17)}${L('طلب جديد', 'New request')}</button>
      `,
    )}
    ${
      reqs.length
        ? html`<ul class="reqs">${reqs.map(requestEntry)}</ul>`
        : html`
            <div class="empty">
              <b>${L('لا توجد طلبات', 'No requests yet')}</b>
              <p>
                ${L(
                  'اطلب إجازة أو سلفة أو خطاباً، ويصل طلبك إلى مديرك ثم الموارد البشرية',
                  'Request leave, an advance or a letter; it goes to your manager, then HR',
                )}
              </p>
            </div>
          `
    }
  </div>
`;

type Kind = 'leave' | 'advance' | 'letter' | 'other';

/**
 * What one kind of request supplies to the dialog. read looks up the ids that fields has drawn, so
 * the two have to change together.
 */
interface RequestForm {
  /**
   * A function and not a text, so that the language is chosen when the dialog is drawn.
   */
  caption: () => string;
  fields: (view: PortalView) => Html;
  /** What its fields say. */
  read: () => PortalActs['req'];
  /** Draws what follows from the fields. */
  preview?: () => void;
}

/**
 * Options in the order of the table, with names in the current language.
 */
const named = (table: Readonly<Record<string, Label>>): Option[] => Object.entries(table).map(([key, label]) => [key, nm(label)]);

/** The kinds of leave that an employee can take. */
const leaveTypes = ({ gender }: PortalView['emp']): Option[] =>
  named(LT).filter(([key]) => !(key === 'maternity' && gender === 'M') && !(key === 'paternity' && gender === 'F'));

/**
 * Used both by the preview and for sending, so the days shown are counted from the same values
 * that go out.
 */
const dates = () => ({ lt: v('er_lt'), from: v('er_from'), to: v('er_to') });

function essdays(): void {
  if (!ESS.view) return;
  const { set, balance } = ESS.view;
  const { lt, from, to } = dates();
  // leaveDays expects the data of a whole company but is given only hrSet. The cast hides this
  // from the type check: if leaveDays came to read another part, that part would be undefined
  // here.
  const days = leaveDays({ hrSet: set } as CompanyData, from, to, lt);
  // Pending days are already taken off: with 10 available and 4 pending, asking for 7 days marks
  // the balance of 6. The mark only informs, as sendRequest makes no such test.
  const left = balance.available - balance.pending;
  redraw(
    'er_box',
    html`
      <div>
        <dt>${L('الأيام', 'Days')}</dt>
        <dd class="num">${days}</dd>
      </div>
      ${
        lt === 'annual' &&
        html`
          <div>
            <dt>${L('رصيدك', 'Your balance')}</dt>
            <dd class="num${days > left && ' neg'}">${M(left, 1)}</dd>
          </div>
        `
      }
    `,
  );
}

/** Share of the salary above which an instalment is large. */
const LARGE_INSTALMENT = 0.1;

function essadv(): void {
  const gross = ESS.view?.emp.gross ?? 0;
  // The lower bound of 1 avoids a division by zero while the number of instalments is 0: an amount
  // of 3000 then counts as a single instalment of 3000.
  const instalment = vn('er_amount') / Math.max(1, vn('er_months'));
  // With a gross salary of 8000 the limit is 800. An advance of 3000 over 3 months gives 1000 and
  // a warning, while over 4 months it gives 750 and a plain hint. Without a known salary nothing
  // counts as large.
  const large = gross > 0 && instalment > gross * LARGE_INSTALMENT;
  redraw(
    'er_box',
    html`${
      instalment > 0 &&
      html`
        <p class="${large ? 'warn' : 'hint'}">
          ${L('القسط الشهري', 'Monthly instalment')} <b>${M(instalment)}</b> ${
            large &&
            L('· أعلى من 10% من راتبك وقد تطلب الموارد البشرية تعديله', '· above 10% of your salary; HR may ask you to adjust it')
          }
        </p>
      `
    }`,
  );
}

/**
 * The order of the entries is the order of the kind buttons in the dialog. The ids er_box, er_lt
 * and the rest can be shared or reused between kinds, since only one kind is drawn at a time.
 */
const FORMS: Readonly<Record<Kind, RequestForm>> = {
  leave: {
    caption: () => L('إجازة', 'Leave'),
    // Both dates start at the view's own today, so the first preview already has a full range.
    fields: ({ emp, today }) => html`
      <div class="fgrid">
        ${fld(L('نوع الإجازة', 'Leave type'), sel('er_lt', leaveTypes(emp), 'annual', { on: 'essdays' }), 'full', true)}
        ${fld(L('من', 'From'), inp('er_from', today, { type: 'date', on: 'essdays' }), '', true)}
        ${fld(L('إلى', 'To'), inp('er_to', today, { type: 'date', on: 'essdays', follows: true }), '', true)}
      </div>
      <dl class="view2" id="er_box" role="status"></dl>
    `,
    read: dates,
    preview: essdays,
  },
  advance: {
    caption: () => L('سلفة', 'Advance'),
    fields: () => html`
      <div class="fgrid two">
        ${fld(L('المبلغ', 'Amount'), inp('er_amount', '', { type: 'number', on: 'essadv' }), '', true)}
        ${fld(L('الأقساط', 'Instalments'), inp('er_months', 3, { type: 'number', on: 'essadv' }), '', true)}
      </div>
      <div id="er_box" role="status"></div>
    `,
    // An instalment count of 0 is sent as 1, in line with the preview, which also divides by at
    // least 1.
    read: () => ({ amount: vn('er_amount'), months: vn('er_months') || 1 }),
    preview: essadv,
  },
  letter: {
    caption: () => L('خطاب', 'Letter'),
    fields: () => html`
      <div class="fgrid">
        ${fld(L('نوع الخطاب', 'Letter type'), sel('er_kind', named(LETTER), 'salary'), '', true)}
        ${fld(L('موجّه إلى', 'Addressed to'), inp('er_to', '', { ph: L('مثال: مصرف الراجحي', 'e.g. Al Rajhi Bank') }))}
        ${fld(L('اللغة', 'Language'), sel('er_lang', LANGUAGES, P.lang))}
      </div>
    `,
    read: () => ({ kind: v('er_kind'), to: v('er_to'), lang: v('er_lang') }),
  },
  other: {
    caption: () => L('أخرى', 'Other'),
    fields: () => fld(L('العنوان', 'Subject'), inp('er_subject'), '', true),
    read: () => ({ subject: v('er_subject') }),
  },
};

/**
 * Only the table's own keys are accepted, so a missing name, or an inherited one such as
 * 'toString', falls back to leave. FORMS[kind] therefore always exists for the callers.
 */
const kindOf = ({ dataset }: HTMLElement): Kind => (Object.hasOwn(FORMS, dataset['k'] ?? '') ? (dataset['k'] as Kind) : 'leave');

/** The manager who decides first. */
const route = (manager: string): Html => html`
  <p class="hint">
    ${L('يذهب الطلب أولاً إلى مديرك', 'The request goes first to your manager')} <b>${manager}</b>${L(
      '، ثم الموارد البشرية.',
      ', then HR.',
    )}
  </p>
`;

/**
 * The kind buttons carry the same action that opened the dialog, so choosing another kind runs
 * this function again with that kind. The send button carries the current kind, which tells
 * sendRequest which fields to read.
 */
function requestForm(kind: Kind): void {
  const { view } = ESS;
  if (!view) return;
  const { fields, preview } = FORMS[kind];
  openModal({
    title: L('طلب جديد', 'New request'),
    body: html`
      <div class="seg kinds" role="group">
        ${Object.entries(FORMS).map(
          ([key, { caption }]) => html`
            <button
              data-a="essreq"
              data-k="${key}"${key === kind && html` class="on"`}
              aria-pressed="${String(key === kind)}"
            >
              ${caption()}
            </button>
          `,
        )}
      </div>
      ${fields(view)}
      ${fld(L('ملاحظات', 'Notes'), area('er_note'))}
      ${view.emp.mgr && route(nm(view.emp.mgr))}
    `,
    foot: html`
      <button class="btn primary wide" data-a="esssend" data-k="${kind}">${L('إرسال الطلب', 'Send request')}</button>
    `,
  });
  // Has to follow openModal, because the preview reads the fields from the page and draws into
  // er_box. Without this call the box would stay empty until the first change.
  preview?.();
}

async function sendRequest(kind: Kind): Promise<void> {
  // The kind of request travels as type, because the letter form already returns a kind of its
  // own. The notes field is common to all kinds and is therefore read here.
  const reply = await essRun(() => essDo('req', { type: kind, ...FORMS[kind].read(), note: v('er_note') }));
  // Without a reply the dialog stays open, and the employee's input with it.
  if (!reply) return;
  closeModal();
  // Set before drawing, so that the list of requests comes up even when the form was opened from
  // the home tab.
  ESS.tab = 'reqs';
  render();
  toast(L(`تم إرسال الطلب ${reply.req?.no}`, `Request sent ${reply.req?.no}`));
}

async function cancelRequest(id: string): Promise<void> {
  const reply = await essRun(() => essDo('cancel', { id }), L('تم إلغاء الطلب', 'Request cancelled'));
  // With no reply there is nothing new to draw, so the list stays as it was.
  if (reply) render();
}

export function install(): void {
  ON.add({
    essdays(field) {
      // A new start date is passed on to the end date first, so that the days below are counted
      // from the adjusted pair.
      if (field.id === 'er_from') follow('er_to', field.value);
      // Calls the function of the module: a method's short form does not bring its own name into
      // scope, so this does not call itself.
      essdays();
    },
    essadv,
  });
  ACT.add(null, {
    essreq: (button) => requestForm(kindOf(button)),
    esssend: (button) => sendRequest(kindOf(button)),
    esscancel: (button) => cancelRequest(idOf(button)),
  });
}
