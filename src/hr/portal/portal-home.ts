/*
 * Draws the opening tab, with a clock card, four figures, alerts, request buttons and coming
 * leave, and carries out the clock button. Drawing starts at essHome and reads the PortalView,
 * plus the message kept in ESS.punchMsg. A press on the clock button runs punch, which finds the
 * position if the view asks for it, sends the record, stores the outcome in ESS.punchMsg and
 * renders again, so that clockCard can show it. The message lives in ESS because the markup is
 * rebuilt on each draw.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { setHtml } from '../../kernel/morph.ts';
import { counted, dayNoun, daysText, errMsg, L, nm, TErr } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { dateRange, M, opener } from '../../shell/cells.ts';
import { render } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { ACT } from '../../shell/registries.ts';
import { essLocate } from '../attendance/device-position.ts';
import { documentName, jobTitle, ltName } from '../module-kit.ts';
import type { PortalActs, PortalReply } from './portal-calls.rules.ts';
import { EXPIRES_SOON, essCard } from './portal-parts.ts';
import { alone, ESS, leftWith, send } from './portal-session.ts';
import type { PortalView } from './portal-view.rules.ts';
import { firstName } from './portal-words.rules.ts';

/** The first screen of the portal: clocking in, and what is new. */

function greeting({ emp }: PortalView): Html {
  const name = nm(emp);
  // Leaving out empty parts before joining keeps a lone title or department free of a stray
  // separator.
  const post = [jobTitle(emp), nm(emp.dept)].filter(Boolean).join(' · ');
  // Spreading the name splits it by code point, so a first character outside the basic plane is
  // not cut in half. An empty name gives a question mark.
  return html`
    <div class="hi">
      <p>
        ${L('مرحباً', 'Hello')} <b>${firstName(name)}</b>
        <small>${post}</small>
      </p>
      <span class="av">${[...name][0] ?? '?'}</span>
    </div>
  `;
}

/**
 * What the clock card says and offers. Without a kind the card shows neither the times nor a
 * button, as on a day of leave.
 */
interface ClockState {
  icon: string;
  title: string;
  /** The button records this. */
  kind?: 'in' | 'out';
  /**
   * Comes together with kind, as the text of the same button.
   */
  caption?: string;
}

/**
 * The order of the tests decides. Leave wins over everything, even over times already recorded. A
 * day off counts as a rest day only until something is recorded; after that it is treated like a
 * working day. With a clock-out present the day is completed, and the button then records a newer
 * clock-out.
 */
function clockState({ leave, off, offDayPunch, in: arrived, out }: PortalView['punch']): ClockState {
  if (leave) return { icon: 'cal', title: L('أنت في إجازة اليوم', 'You are on leave today') };
  const isRecorded = !!(arrived || out);
  const clockIn = { kind: 'in', caption: L('تسجيل الحضور', 'Clock in') } as const;
  // Spreading false adds no properties, so a rest day gets its button only where offDayPunch
  // permits it.
  if (off && !isRecorded) return { icon: 'sun', title: L('يوم راحة', 'Rest day'), ...(offDayPunch && clockIn) };
  if (!isRecorded) return { icon: 'clock', title: L('لم تسجل حضورك بعد', 'Not clocked in yet'), ...clockIn };
  return out
    ? {
        icon: 'clock',
        title: L('انتهى دوام اليوم', 'Day completed'),
        kind: 'out',
        caption: L('تحديث الانصراف', 'Update clock out'),
      }
    : { icon: 'clock', title: L('أنت في الدوام', 'You are clocked in'), kind: 'out', caption: L('تسجيل الانصراف', 'Clock out') };
}

/**
 * An empty time is drawn as dashes and marked with its own class.
 */
const clockTime = (caption: string, time: string): Html => html`
  <div>
    <dt>${caption}</dt>
    <dd class="num${!time && ' no'}">${time || '--:--'}</dd>
  </div>
`;

/**
 * An empty list of sites joins to an empty string, which selects the text saying that none are
 * set.
 */
function sitesLine({ sites }: PortalView['punch']): Html {
  const names = sites.map((site) => nm(site)).join(L('، ', ', '));
  return html`
    <p class="k">
      ${ico('pin', 15)}
      <span>
        ${names ? L(`الحضور من: ${names}`, `Clock in at: ${names}`) : L('لم تُحدد مواقع للحضور بعد', 'No clock-in sites set yet')}
      </span>
    </p>
  `;
}

function clockCard({ punch }: PortalView): Html {
  const { icon, title, kind, caption } = clockState(punch);
  const { shift, geo, leave } = punch;
  // Belongs to the latest attempt. A new punch or a change of tab clears it.
  const message = ESS.punchMsg;
  return html`
    <h2>${ico(icon, 18)}${title}</h2>
    <p class="k">
      ${
        leave
          ? L('استمتع بوقتك', 'Enjoy your time off')
          : html`<span>${nm(shift)} · <span class="num">${shift.start}–${shift.end}</span></span>`
      }
    </p>
    ${
      kind &&
      html`
        <dl>
          ${clockTime(L('الحضور', 'In'), punch.in)}
          ${clockTime(L('الانصراف', 'Out'), punch.out)}
        </dl>
        <button class="btn${kind === 'in' && ' primary'}" data-a="esspunch" data-k="${kind}">
          ${ico(geo ? 'pin' : kind, 20)}${caption}
        </button>
        ${geo && sitesLine(punch)}
        ${
          message &&
          html`<p class="msg${message.bad && ' bad'}" role="status">${ico(message.bad ? 'alert' : 'check', 16)}${message.t}</p>`
        }
      `
    }
  `;
}

/** A figure with its name above and a line beneath; with a tab, it opens that. */
const tile = (name: string, figure: Piece, more: Piece, tab?: string): Html => {
  const content = html`<span>${name}</span><b>${figure}</b><small>${more}</small>`;
  // A tile without a tab is a plain block, so nothing that looks like a button is left without an
  // action.
  return tab ? html`<button data-a="esstab" data-v="${tab}">${content}</button>` : html`<div>${content}</div>`;
};

function tiles({ balance, reqs, slips, month }: PortalView): Html {
  // A request is open while it waits for the manager or for HR; any other status is left out of
  // the count.
  const open = reqs.filter(({ status }) => status === 'mgr' || status === 'hr').length;
  // Takes the first payslip as the latest, so the view has to list them newest first. With no
  // payslips, last is undefined and the tile shows a dash.
  const [last] = slips;
  // Both kinds of minutes go into one figure: 12 late and 8 early are shown as 20.
  const minutes = month.late + month.early;
  return html`
    <section class="four">
      ${tile(
        L('رصيد الإجازة السنوية', 'Annual leave balance'),
        M(balance.available - balance.pending, 1),
        dayNoun(balance.available - balance.pending),
        'me',
      )}
      ${tile(L('طلبات قيد الإجراء', 'Requests in progress'), open, counted(open, ['طلب', 'طلبان', 'طلبات', 'طلباً'], ['request', 'requests']), 'reqs')}
      ${tile(L('آخر راتب', 'Last salary'), last ? M(last.net, 0) : '—', last && monLabel(last.period, true), 'pay')}
      ${tile(
        L('أيام الحضور هذا الشهر', 'Days present this month'),
        month.present,
        L(`غياب ${month.absent} · تأخير ${minutes} د`, `absent ${month.absent} · late ${minutes}m`),
      )}
    </section>
  `;
}

/**
 * Gives false when there is nothing to report, so that no empty list is drawn.
 */
function alerts({ teamReqs, expiries }: PortalView): Html | false {
  // Requests at 'hr' no longer wait for this manager and are not counted.
  const waiting = teamReqs.filter(({ status }) => status === 'mgr').length;
  // The limit has no lower end, so expired documents are listed too. A left of -3 is worded as
  // expired and passed on as 3, while 0 still counts as expiring.
  const soon = expiries.filter(({ left }) => left <= EXPIRES_SOON);
  if (!waiting && !soon.length) return false;
  return html`
    <ul class="alerts">
      ${
        waiting > 0 &&
        html`
          <li class="warnc">
            ${ico('check', 18)}
            <span>
              ${opener(
                html` data-a="esstab" data-v="team"`,
                counted(
                  waiting,
                  [
                    'لديك طلب من فريقك بانتظار موافقتك',
                    'لديك طلبان من فريقك بانتظار موافقتك',
                    'لديك # طلبات من فريقك بانتظار موافقتك',
                    'لديك # طلباً من فريقك بانتظار موافقتك',
                  ],
                  ['1 team request awaits your decision', '# team requests await your decision'],
                ),
              )}
            </span>
          </li>
        `
      }
      ${soon.map(({ k, left }) => {
        const name = documentName(k);
        const when =
          left < 0
            ? L(`منتهي منذ ${daysText(-left, true)}`, `expired ${daysText(-left)} ago`)
            : L('ينتهي خلال ', 'expires in ') + daysText(left, true);
        return html`<li class="warnc">${ico('id', 18)}<span>${name} ${when}</span></li>`;
      })}
    </ul>
  `;
}

/** The kinds of request with their icons and the captions of their buttons. */
const ASK = [
  ['leave', 'cal', 'طلب إجازة', 'Request leave'],
  ['advance', 'coins', 'طلب سلفة', 'Request an advance'],
  ['letter', 'doc', 'طلب خطاب', 'Request a letter'],
  ['other', 'inbox', 'طلب آخر', 'Other request'],
] as const;

const upcoming = (leaves: PortalView['leaves']): Html => html`
  <ul class="entries">
    ${leaves.map(
      ({ type, from, to, days }) => html`
        <li>
          <div>
            <b>${ltName(type)}</b>
            <small>${dateRange(from, to)}</small>
          </div>
          <span>${days} ${L('ي', 'd')}</span>
        </li>
      `,
    )}
  </ul>
`;

export function essHome(view: PortalView): Html {
  // Compares the last day, not the first, so leave that has already begun stays listed through its
  // final day.
  const leaves = view.leaves.filter(({ to }) => to >= view.today);
  return html`
    <section class="clockin" data-theme="dark">
      ${greeting(view)}
      ${view.punch.allowed && clockCard(view)}
    </section>
    <div class="view">
      ${tiles(view)}
      ${alerts(view)}
      ${essCard(
        L('طلب جديد', 'New request'),
        html`
          <div class="ask">
            ${ASK.map(
              ([kind, icon, ar, en]) =>
                html`<button data-a="essreq" data-k="${kind}">${ico(icon, 20)}<span>${L(ar, en)}</span></button>`,
            )}
          </div>
        `,
      )}
      ${leaves.length > 0 && essCard(L('إجازاتي القادمة', 'My upcoming leave'), upcoming(leaves))}
    </div>
  `;
}

/** What a recorded clock-in or clock-out is answered with. */
function recorded(kind: string, { time, site, dist, late = 0, view }: PortalReply): string {
  // The reply names the site by its Arabic name, which is looked up among the sites of the fresh
  // view to show it in the current language. A site that is not found there is shown as it came,
  // and without a site the place is left out.
  const place = site && (nm(view.punch.sites.find(({ ar }) => ar === site)) || site);
  // Each part brings its own leading space or dot, which is why they are joined with nothing
  // between. A late clock-in may read: Clocked in at 08:12 at Gate (35 m) · late 12 min.
  return [
    kind === 'in'
      ? L(`تم تسجيل الحضور الساعة ${time}`, `Clocked in at ${time}`)
      : L(`تم تسجيل الانصراف الساعة ${time}`, `Clocked out at ${time}`),
    place && L(` من ${place} (${dist} م)`, ` at ${place} (${dist} m)`),
    late > 0 &&
      counted(
        late,
        [' · تأخير دقيقة', ' · تأخير دقيقتين', ' · تأخير # دقائق', ' · تأخير # دقيقة'],
        [' · late 1 min', ' · late # min'],
      ),
  ]
    .filter(Boolean)
    .join('');
}

async function punch(button: HTMLButtonElement): Promise<void> {
  // Anything but 'out' is taken as a clock-in.
  const kind = button.dataset['k'] === 'out' ? 'out' : 'in';
  // Dropped before the attempt, so that an old result cannot be taken for the new one.
  ESS.punchMsg = undefined;
  // Stops a second press while the position and the reply are awaited.
  button.disabled = true;
  try {
    const asked: PortalActs['punch'] = { kind };
    // The position is asked for only when the view calls for it. If essLocate throws, nothing is
    // sent and its error becomes the message.
    if (ESS.view?.punch.geo) {
      setHtml(button, html`${ico('pin', 20)}${L('جارٍ تحديد موقعك…', 'Finding your location…')}`);
      Object.assign(asked, await essLocate());
    }
    ESS.punchMsg = { t: recorded(kind, await send('punch', asked)), bad: false };
  } catch (error) {
    // When leftWith accepts the error, neither a message nor a redraw follows.
    if (leftWith(error)) return;
    // A TErr is an expected failure with a text of its own. Other errors are logged as well, since
    // the message alone may not tell their cause.
    if (!(error instanceof TErr)) console.error(error);
    ESS.punchMsg = { t: errMsg(error), bad: true };
  }
  // Reached after success and after failure, as both leave a message to show.
  render();
}

export function install(): void {
  ACT.add(null, { esspunch: (button) => alone(() => punch(button as HTMLButtonElement)) });
}
