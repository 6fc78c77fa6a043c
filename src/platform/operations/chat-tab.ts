/*
 * Shows how far visitors get with the chat assistant and what was asked recently, fetching the
 * figures when they are first drawn. `chatTab` finds nothing in `CLOUD.chat`, starts `load` and
 * returns a placeholder; the answer is stored there and the redraw then shows it. Choosing a
 * period or reloading empties `CLOUD.chat` and redraws, so both take that same path.
 */
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html } from '../../kernel/html.ts';
import { OWNER, UI } from '../../kernel/state.ts';
import { counted, L } from '../../kernel/texts.ts';
import { M, stamp } from '../../shell/cells.ts';
import { refresh } from '../../shell/frame.ts';
import { tell } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { api } from '../../tenancy/server-calls.ts';
import type { ChatStats } from '../../widget/chat.rules.ts';
import { loading, refreshButton } from '../loaded-lists.ts';

/** The console's tab of the assistant: how far visitors come with it, and what people ask. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The period of the figures in days. */
    chatDays?: number;
  }
}

/**
 * Kept as text because each entry is both value and caption of a button, and the current choice is
 * passed as text too.
 */
const PERIODS = ['7', '30', '90'] as const;

/** The period whose figures are being loaded. */
let loadingDays = 0;

/**
 * Changing from 30 to 90 days during a load sends a second request and sets `loadingDays` to 90.
 * The answer for 30 then fails the check after the `await` and is dropped, whichever of the two
 * arrives first.
 */
async function load(): Promise<void> {
  const days = UI.chatDays ?? 30;
  // Redraws while a request is out call this again; the same period must not be asked for twice.
  if (days === loadingDays) return;
  loadingDays = days;
  const { me } = CLOUD;
  try {
    const stats = (await api('GET', `/api/owner/chat?days=${days}`)) as ChatStats;
    // Somebody else may have signed in, or another period been chosen.
    if (CLOUD.me !== me || days !== loadingDays) return;
    CLOUD.chat = stats;
    if (OWNER && UI.pt === 'zerik') refresh();
  } catch (error) {
    tell(error);
  } finally {
    // A request that was overtaken must leave the mark of the newer one in place.
    if (days === loadingDays) loadingDays = 0;
  }
}

type Counts = ChatStats['counts'];

/**
 * Adds up one column of the matching rows. Without `who` the rows of customers and visitors count
 * together: opens of 4 by visitors and 2 by users give 6, or 4 with `'visitor'`.
 */
const total = (counts: Counts, of: 'n' | 's', kind: Counts[number]['kind'], who?: Counts[number]['who']): number =>
  counts.filter((row) => row.kind === kind && (!who || row.who === who)).reduce((sum, row) => sum + row[of], 0);

function funnel({ counts, signups }: ChatStats): Html {
  const steps = [
    [L('رأوا ترحيب زرك', 'Saw the greeting'), total(counts, 'n', 'teaser')],
    [L('فتحوا المحادثة', 'Opened the chat'), total(counts, 's', 'open', 'visitor')],
    [L('تكلموا مع زرك', 'Talked to Zerik'), total(counts, 's', 'message', 'visitor')],
    [L('طلبوا تجربة من المحادثة', 'Requested a trial in chat'), total(counts, 'n', 'trial')],
    [L('سجّلوا تجربة ذاتية', 'Signed up for a trial'), signups],
  ] as const;
  // The steps come from different counts, so a later one can exceed the first; the scale therefore
  // follows the largest. With 40 and 10 the bars are 100.0% and 25.0% wide. The floor of 1 avoids
  // dividing by zero when nothing was counted.
  const largest = Math.max(1, ...steps.map(([, value]) => value));
  return html`
    <ul class="hbars">
      ${steps.map(
        ([label, value]) => html`
          <li>
            <span>${label}</span>
            ${M(value, 0)}
            <div class="meter" style="--k: var(--c3)">
              <i style="inline-size: ${((100 * value) / largest).toFixed(1)}%"></i>
            </div>
          </li>
        `,
      )}
    </ul>
  `;
}

const customers = ({ counts }: ChatStats): Html => html`
  <p class="hint">
    ${L('العملاء المسجّلون: ', 'Signed-in customers: ')}
    ${L('الرسائل ', 'messages ')}${M(total(counts, 'n', 'message', 'user'), 0)}${L('، التحويلات لفريق الدعم ', ', handed to the team ')}
    ${M(total(counts, 'n', 'handoff'), 0)}
  </p>
`;

const questions = ({ recent }: ChatStats): Html =>
  tbl(
    [
      {
        h: L('الوقت', 'Time'),
        f: ({ at }) => stamp(at),
      },
      { h: L('من', 'Who'), f: ({ who }) => (who === 'user' ? L('عميل', 'Customer') : L('زائر', 'Visitor')) },
      { h: L('الصفحة', 'Page'), f: ({ page }) => html`<code dir="ltr">${page}</code>` },
      { h: L('الرسالة', 'Message'), f: ({ text }) => html`<bdi>${text}</bdi>` },
    ],
    recent,
    { emptyT: L('لا محادثات بعد', 'No chats yet') },
  );

export function chatTab(): Html {
  const { chat } = CLOUD;
  if (!chat) {
    void load();
    return loading();
  }
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('مسار الزوار مع زرك', 'Visitor funnel with Zerik')}</h2>
        <small>${counted(chat.days, ['آخر يوم', 'آخر يومين', 'آخر # أيام', 'آخر # يوماً'], ['Last day', 'Last # days'])}</small>
        <span class="sp"></span>
        ${seg(
          'chatdays',
          PERIODS.map((days) => [days, days]),
          String(chat.days),
          { label: L('الفترة بالأيام', 'Period in days') },
        )}
        ${refreshButton('chatreload')}
      </header>
      ${funnel(chat)}
      ${customers(chat)}
    </section>
    <section class="panel">
      <header class="ph"><h2>${L('آخر ما سأله الناس', 'What people asked recently')}</h2></header>
      ${questions(chat)}
    </section>
  `;
}

function reload(): void {
  CLOUD.chat = null;
  refresh();
}

export function install(): void {
  ACT.add(null, {
    chatreload: reload,
    // A missing, zero or non-numeric value falls back to 30, the same default as in `load`.
    chatdays(button) {
      UI.chatDays = Number(button.dataset['v']) || 30;
      reload();
    },
  });
}
