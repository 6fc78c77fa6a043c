/*
 * Draws the settings section in which a company creates, lists and ends its API keys and webhooks.
 * The section draws what UI.dev holds and has loadLists fetch it when the company has changed or
 * the section was not on the page; the reply is stored there and drawn. Creating and deleting run
 * through change, which afterwards drops UI.dev so that the lists are loaded anew. A new key or
 * secret goes from the reply straight into a dialog and is not kept in UI.dev. Staff see the lists
 * without the forms and the delete buttons.
 */
import './developers.css';
import { call, ofServer } from '../../cloud/connection.ts';
import { type Html, html } from '../../kernel/html.ts';
import { CO_ID, STAFF, UI } from '../../kernel/state.ts';
import { errMsg, L, nm } from '../../kernel/texts.ts';
import { pill, stamp } from '../../shell/cells.ts';
import { closeButton, confirmed, openModal } from '../../shell/dialog.ts';
import { copyText } from '../../shell/downloads/deliver.ts';
import { chk, fld, inp, put, sel, ticked, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { button } from '../../shell/settings/settings.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { withPassword } from '../../tenancy/own-password.ts';
import { api } from '../../tenancy/server-calls.ts';
import { type ApiKey, type DeveloperLists, ENDED, NO_KEY, TOO_MANY, WEBHOOK_EVENTS, type Webhook } from './developers.rules.ts';

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The keys and webhooks of a company, or why they could not be loaded. */
    dev?: (DeveloperLists & { company: string; error?: string }) | undefined;
  }
}

/** Loads the lists of the open company and draws the section again. */
async function loadLists(company: string): Promise<void> {
  // Set before the request, so that the rows of the company that was open before disappear at
  // once. For the same company the old rows stay until the reply comes.
  if (UI.dev?.company !== company) UI.dev = { company, keys: [], hooks: [] };
  let lists: NonNullable<typeof UI.dev>;
  try {
    const reply = ofServer(await api('GET', `/api/devkeys?company=${encodeURIComponent(company)}`)) as DeveloperLists;
    lists = { company, ...reply };
  } catch (error) {
    // The company is kept along with the error. Without it, the drawing that shows the error would
    // request the lists again, and a lasting failure would go round in circles.
    lists = { company, keys: [], hooks: [], error: errMsg(error) };
  }
  // Another company may have been opened during the request; its lists must not be replaced by
  // this late reply.
  if (CO_ID !== company) return;
  UI.dev = lists;
  // Draws only if the section is still open. Otherwise the lists just wait in UI.dev.
  if (UI.route === 'setup' && UI.set === 'api') refresh();
}

/** The next drawing of the section loads the lists again. */
function forgetLists(): void {
  // Without a company in UI.dev, developerSection finds a mismatch and calls loadLists. The tables
  // are empty until the reply arrives.
  UI.dev = undefined;
  refresh();
}

const keysTable = (keys: readonly ApiKey[]): Html =>
  tbl<ApiKey>(
    [
      {
        h: L('الاسم', 'Name'),
        f: ({ name, prefix }) => html`<b><bdi>${name}</bdi></b><br><code class="num muted">${prefix}…</code>`,
      },
      {
        h: L('الصلاحية', 'Scope'),
        // Anything other than "read" is shown as read and write.
        f: ({ scopes }) => (scopes === 'read' ? L('قراءة', 'Read') : L('قراءة وكتابة', 'Read & write')),
      },
      { h: L('أنشأه', 'Made by'), f: ({ by }) => nm(by) || '—' },
      { h: L('آخر استخدام', 'Last used'), f: ({ last_used }) => stamp(last_used, 10) },
      { h: L('الحالة', 'Status'), f: ({ active }) => pill(active ? 'active' : 'cancelled') },
      {
        h: '',
        // A revoked key that is still listed has no button, as there is nothing left to revoke.
        f: ({ id, active }) =>
          active && !STAFF && html`<button class="btn sm danger" data-a="akdel" data-id="${id}">${L('إلغاء', 'Revoke')}</button>`,
      },
    ],
    keys,
    { emptyT: L('لا توجد مفاتيح', 'No keys') },
  );

/**
 * Called for webhooks that are switched off. The last text is the fallback: a status such as 500
 * or the code of a network error ends up there, since only the two special codes have their own
 * reasons.
 */
const whyOff = (status: string): string =>
  status === TOO_MANY
    ? L(
        'أُوقف لأن أحداثاً كثيرة جداً كانت بانتظار الإرسال. احذفه وأضفه من جديد',
        'Switched off: too many events were waiting to be sent. Delete it and add it again',
      )
    : status === ENDED
      ? L(
          'أُوقف مع حساب من أضافه. احذفه وأضفه من جديد إذا كنت تحتاجه',
          'Ended together with the access of the user who added it. Delete it and add it again if you need it',
        )
      : L(
          'أُوقف لأنه لم يستقبل شيئاً ليوم كامل. احذفه وأضفه من جديد',
          'Switched off: nothing got through for a day. Delete it and add it again',
        );

function lastDelivery({ last_status, last_at, active }: Webhook): Html {
  // Statuses are text: "204" starts with 2 and counts as good, while "500" and codes such as
  // NO_KEY are bad. Before the first delivery the status is empty and no badge is made.
  const status = last_status && html`<b class="num ${last_status.startsWith('2') ? 'good' : 'bad'}">${last_status}</b> `;
  return html`
    ${status}${stamp(last_at)}
    ${
      last_status === NO_KEY &&
      html`
        <div class="bad">
          ${L(
            'لا يستطيع الخادم توقيع ما يرسله. احذف الرابط وأضفه من جديد',
            'The server can no longer sign what it sends. Delete the webhook and add it again',
          )}
        </div>
      `
    }
    ${
      !active &&
      html`
        <div class="bad">
          ${whyOff(last_status)}
        </div>
      `
    }
  `;
}

const hooksTable = (hooks: readonly Webhook[]): Html =>
  tbl<Webhook>(
    [
      { h: L('الرابط', 'URL'), f: ({ url }) => html`<code class="num">${url}</code>` },
      {
        h: L('الأحداث', 'Events'),
        // The events arrive as one string. It is split at its commas and joined again with the
        // comma of the chosen language.
        f: ({ events }) => html`<span class="muted">${events.split(',').join(L('، ', ', '))}</span>`,
      },
      { h: L('أضافه', 'Added by'), f: ({ by }) => nm(by) || '—' },
      { h: L('آخر إرسال', 'Last delivery'), f: lastDelivery },
      {
        h: '',
        // Unlike a revoked key, a webhook that is switched off keeps its button, because the
        // messages in lastDelivery ask to delete it and add it again.
        f: ({ id }) =>
          !STAFF &&
          html`
          <button class="btn sm danger" data-a="whdel" data-id="${id}" aria-label="${L('حذف', 'Delete')}">${ico('trash', 16)}</button>
        `,
      },
    ],
    hooks,
    { emptyT: L('لا توجد', 'None') },
  );

/**
 * The commands use the address from which the page was loaded. A doubled backslash in the template
 * gives a single one, which continues the command on the next line in a shell.
 */
const examples = (): string => `curl "${location.origin}/api/v1/invoices?status=issued" \\
  -H "Authorization: Bearer tq_w_…"

curl -X POST "${location.origin}/api/v1/invoices" \\
  -H "Authorization: Bearer tq_w_…" \\
  -H "Content-Type: application/json" \\
  -d '{
    "customer": "C-001",
    "ext": "ORDER-1001",
    "date": "2026-11-07",
    "lines": [{ "desc": "Product A", "qty": 2, "price": 100, "tax": "S" }]
  }'`;

const heading = (icon: string, ar: string, en: string): Html =>
  html`<div class="sec"><b class="iconed">${ico(icon, 18)}${L(ar, en)}</b></div>`;

const newKeyForm = (): Html => html`
  <div class="fgrid">
    ${fld(L('اسم المفتاح', 'Key name'), inp('ak_name', '', { ph: L('اسم المفتاح (مثال: المتجر)', 'Key name (e.g. web store)') }), 'span2')}
    ${fld(
      L('الصلاحية', 'Scope'),
      sel('ak_scope', [
        ['write', L('قراءة وكتابة', 'Read & write')],
        ['read', L('قراءة فقط', 'Read only')],
      ]),
    )}
    ${button('aknew', html`${ico('plus', 16)}${L('مفتاح', 'Key')}`, 'primary')}
  </div>
`;

/**
 * The id of each box is "wh_" and the key of the event; createHook builds the same ids to read
 * them. The first event is ticked from the start.
 */
const newHookForm = (): Html => html`
  <div class="fgrid">
    ${fld(L('رابط الاستقبال', 'Receiving URL'), inp('wh_url', '', { ltr: true, type: 'url', ph: 'https://…' }), 'span2')}
    <div class="full events">
      ${WEBHOOK_EVENTS.map((event, index) => chk(`wh_${event.key}`, index === 0, nm(event)))}
    </div>
    ${button('whnew', html`${ico('plus', 16)}${L('إضافة', 'Add')}`, 'primary')}
  </div>
`;

/**
 * The element "devlists" at the end of the section tells whether the section was already on the
 * page. While it is there, drawing again for the same company loads nothing, so the refresh after
 * a load doesn't start another one.
 */
export function developerSection(): Html {
  // Each time it is opened: keys and webhooks are used all the time.
  if (UI.dev?.company !== CO_ID || !document.getElementById('devlists')) void loadLists(CO_ID);
  // loadLists fills UI.dev before it first waits, so a newly opened company already has its empty
  // lists here.
  const { keys = [], hooks = [], error } = UI.dev ?? {};
  return html`
    ${error && html`<div class="err" role="alert">${error}</div>`}
    ${
      STAFF &&
      html`
        <p class="hint">
          ${L('المفاتيح والإشعارات يديرها العميل بنفسه.', 'Only the client can manage keys and webhooks.')}
        </p>
      `
    }
    ${heading('key', 'مفاتيح الربط', 'API keys')}
    ${!STAFF && newKeyForm()}
    ${keysTable(keys)}
    ${heading('link', 'إشعارات الأحداث (Webhooks)', 'Webhooks')}
    ${!STAFF && newHookForm()}
    ${hooksTable(hooks)}
    ${heading('doc', 'أمثلة', 'Examples')}
    <pre class="examples" id="devlists" dir="ltr">${examples()}</pre>
    <p class="hint">
      ${L('المسارات: ', 'Endpoints: ')}<bdi dir="ltr">/api/v1/company · accounts · contacts · items · invoices · bills</bdi>${L(
        '. إنشاء فاتورة يكون مسودة تُراجع وتُصدر من ترقل، والحقل ext يمنع التكرار. توقيع الإشعارات: ',
        '. New invoices are drafts to review and issue in Tarqel; ext prevents duplicates. Webhook signature: ',
      )}<bdi dir="ltr">X-Tarqel-Signature = sha256 HMAC</bdi>${L(' للنص بالمفتاح السري.', ' of the body with the secret.')}
    </p>
  `;
}

/** Shows a new key or secret, once. */
const showSecret = (title: string, warning: string, secret: string): void =>
  openModal({
    title,
    cls: 'mid',
    once: true,
    body: html`
      <p class="warn">${warning}</p>
      ${fld(title, inp('ak_secret', secret, { ltr: true, ro: true }))}
    `,
    foot: html`
      <button class="btn primary" data-a="akcopy">${ico('copy', 16)}${L('نسخ', 'Copy')}</button>
      ${closeButton(L('تم', 'Done'))}
    `,
  });

/**
 * The lists are dropped only after the work has succeeded; an error skips that step. It also
 * happens when a create function returns early without a reply.
 */
const change = (from: HTMLElement, run: () => Promise<unknown>): Promise<void> =>
  attempt(from, async () => {
    await run();
    forgetLists();
  });

async function createKey(): Promise<void> {
  // Narrows the text of the field to the two scopes of the contract; whatever isn't "read" becomes
  // "write".
  const scope = v('ak_scope') === 'read' ? 'read' : 'write';
  // A key without a name is called "API".
  const body = { company: CO_ID, name: v('ak_name') || 'API', scope } as const;
  const made = await withPassword((password) => call('POST /api/devkeys', { ...body, password }));
  // Without a reply there is no key to show, and the form stays as it was filled in.
  if (!made) return;
  put('ak_name');
  showSecret(
    L('مفتاح ربط جديد', 'New API key'),
    L('انسخ المفتاح الآن، لن يظهر مرة أخرى.', 'Copy the key now; it will not be shown again.'),
    made.key,
  );
}

async function createHook(): Promise<void> {
  // Keeps the order of WEBHOOK_EVENTS, whatever the order of ticking. With no box ticked the list
  // is empty.
  const events = WEBHOOK_EVENTS.map(({ key }) => key).filter((key) => ticked(`wh_${key}`));
  const body = { company: CO_ID, url: v('wh_url'), events };
  const made = await withPassword((password) => call('POST /api/webhooks', { ...body, password }));
  if (!made) return;
  put('wh_url');
  showSecret(
    L('المفتاح السري للإشعارات', 'Webhook secret'),
    L('استخدمه للتحقق من توقيع الإشعارات. لن يظهر مرة أخرى.', 'Use it to verify signatures. It will not be shown again.'),
    made.secret,
  );
}

export function install(): void {
  ACT.add('setup.manage', {
    aknew: (element) => change(element, createKey),
    // The request is sent only if confirmed returns true. It has no body, hence the undefined
    // before the id that fills ":id" in the path.
    akdel: (element) =>
      confirmed(element, L('تأكيد', 'Confirm')) &&
      change(element, () => call('DELETE /api/devkeys/:id', undefined, idOf(element))),
    whnew: (element) => change(element, createHook),
    whdel: (element) => change(element, () => call('DELETE /api/webhooks/:id', undefined, idOf(element))),
  });
  // Copying only reads a field of the open dialog, and it isn't registered under "setup.manage"
  // like the actions above.
  ACT.add(null, {
    akcopy() {
      // The field exists only while the dialog with the secret is on the page; otherwise nothing
      // is copied.
      const field = document.getElementById('ak_secret') as HTMLInputElement | null;
      return field && copyText(field, field.value);
    },
  });
}
