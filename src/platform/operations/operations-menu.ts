/*
 * Adds the server-backed tabs, notices and backup panels to the operator's console while keeping
 * their screens out of the first download. The menu itself needs only labels and a visibility
 * check; the bodies come from `screens.ts` through a dynamic import. Everything registered here
 * first checks that the signed-in account is an owner.
 */
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { refresh } from '../../shell/frame.ts';
import { lateTab } from '../../shell/on-demand.ts';
import { OPERATOR_NOTICES, OPERATOR_SETTINGS, PTAB_X } from '../../tenancy/console.ts';
import { install as keepLists, rowsOf } from '../loaded-lists.ts';

/** Tabs and panels of the operator's console that exist only with the server. */

type Screens = typeof import('./screens.ts');

/**
 * Only the type of `screens.ts` is imported statically, which vanishes at build time; a normal
 * import of a value would pull all screens into the first download.
 */
const late = (name: string, body: (screens: Screens) => Html): (() => Html) =>
  lateTab(name, () => import('./screens.ts'), body, refresh);

/** The number behind the label of a tab, once its list is loaded. */
const counted = (label: string, rows: readonly unknown[] | undefined): string => (rows ? `${label} (${rows.length})` : label);

const isNew = ({ status }: { status: string }): boolean => status === 'new';

export function install(): void {
  keepLists();
  // A function rather than a value, because `CLOUD.kind` can change after `install` has run.
  const show = (): boolean => CLOUD.kind === 'owner';
  PTAB_X.push(
    {
      id: 'leads',
      at: 2,
      show,
      // Counts only new requests. An unloaded list gives no number, whereas a loaded one without
      // new requests gives `(0)`.
      label: () => counted(L('طلبات الموقع', 'Website requests'), CLOUD.leads?.filter(isNew)),
      body: late('leads', (screens) => screens.leadsTab()),
    },
    {
      id: 'jobs',
      at: 3,
      show,
      label: () => counted(L('طلبات التوظيف', 'Job applications'), CLOUD.jobs?.filter(isNew)),
      body: late('jobs', (screens) => screens.jobsTab()),
    },
    {
      id: 'zerik',
      at: 2.5,
      show,
      label: () => L('محادثات زرك', 'Zerik chats'),
      body: late('zerik', (screens) => screens.chatTab()),
    },
    {
      id: 'errors',
      at: 99,
      show,
      // Unlike the requests above, an empty list is turned into `undefined`, so the label shows no
      // `(0)`.
      label: () => counted(L('أخطاء النظام', 'System errors'), CLOUD.errs?.length ? CLOUD.errs : undefined),
      body: late('errors', (screens) => screens.errorsTab()),
    },
    {
      id: 'visits',
      at: 98,
      show,
      label: () => L('زيارات الموقع', 'Site visits'),
      body: late('visits', (screens) => screens.visitsTab()),
    },
  );
  OPERATOR_NOTICES.add('operations', () => {
    if (!show()) return undefined;
    // Without an answer, as before two-step verification is on, the next drawing asks again.
    const notices = rowsOf('notices', () => {});
    return html`${notices?.map(({ ar, en }) => html`<p class="warn" role="status">${L(ar, en)}.</p>`)}`;
  });
  // Made once, outside the callback, so that each drawing of the settings uses the same late body.
  const panels = late('backups', (screens) => screens.backupPanels());
  OPERATOR_SETTINGS.add('backups', () => (show() && CLOUD.patchMode ? panels() : undefined));
}
