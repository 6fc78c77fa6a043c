/*
 * Puts leases into the menu, the routes, the alerts and the list of entry sources while their
 * screens are still unloaded. install does this once at start; the screens follow through a
 * dynamic import when a route or the card action needs them. It also wraps reverseEntry, so that
 * reversing a commencement entry from anywhere ends its lease.
 */
import { SRC } from '../../documents/entry-source.ts';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { counted, L } from '../../kernel/texts.ts';
import { entry } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { reverseEntry } from '../../ledger/posting/posting.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { cur } from '../../shell/cells.ts';
import { IC } from '../../shell/icons.ts';
import { xNav } from '../../shell/module-kit.ts';
import { later, onDemand } from '../../shell/on-demand.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { ROUTES } from '../../shell/routes.ts';
import { canRoute, ROUTE_PERM } from '../../tenancy/rights.ts';
import { isLockedMonth, lastMonth } from '../month-run.ts';
import './lease-entries.rules.ts';
import { monthsDue } from './lease-schedule.rules.ts';
import { isRunning, lease } from './leases.rules.ts';

/** What is there of leases before their screens are opened: the menu entry, the alert, the source of their entries. */

function unposted(asOf: string): DashboardAlert | undefined {
  if (!canRoute('leases')) return undefined;
  // Locked months are taken out because posting skips them; otherwise the alert would stay on with
  // nothing the user could do about it. Leases that are not running give no months at all.
  const months = S.leases.flatMap((lease) => monthsDue(lease, lastMonth(asOf))).filter(({ ym }) => !isLockedMonth(ym));
  if (!months.length) return undefined;
  // One sum serves both kinds of lease: an exempt month has only `exp`, a measured one only `dep`
  // and `int`. The first month of the tests' lease costs 975.49 + 39.02 = 1,014.51, whatever is
  // paid in it.
  const cost = `${fmt(sum(months, ({ dep, int, exp }) => dep + int + exp))} ${cur()}`;
  return {
    s: 'warn',
    ic: 'lease',
    t: counted(
      months.length,
      [
        'شهر من قيود الإيجار لم يُرحّل',
        'شهران من قيود الإيجار لم يُرحّلا',
        '# أشهر من قيود الإيجار لم تُرحّل',
        '# شهراً من قيود الإيجار لم يُرحّل',
      ],
      ['1 month of lease entries not posted', '# months of lease entries not posted'],
    ),
    d: L(
      `التكلفة ${cost}. افتح عقود الإيجار واضغط «ترحيل الأشهر المستحقة»`,
      `Cost ${cost}. Open Leases and press "Post months due"`,
    ),
    go: 'leases',
  };
}

/**
 * A function, so that the import starts when it is called and not when this module is loaded. A
 * static import would load the screens at once.
 */
const screens = () => import('./leases-screen.ts');

export function install(): void {
  IC['lease'] =
    'M4 20.5V9a1.5 1.5 0 0 1 1.5-1.5H10M10 20.5V5a1.5 1.5 0 0 1 1.5-1.5h7A1.5 1.5 0 0 1 20 5v15.5M2.5 20.5h19M13.5 7.5h3M13.5 11.5h3M13.5 15.5h3M7 11.5h.01M7 15.5h.01';
  xNav('gl', 'budget', ['leases', 'عقود الإيجار', 'Leases', 'lease'], 'gl.view');
  ROUTES.set('leasecard', { ar: 'عقد إيجار', en: 'Lease', ic: 'lease', g: ['المحاسبة', 'Accounting'], k: 'gl' });
  ROUTE_PERM['leasecard'] = 'gl.view';
  onDemand(['leases', 'leasecard'], screens);
  ACT.add(null, { lscard: later(screens, ({ showLease }, element: HTMLElement) => showLease(idOf(element))) });
  SRC['lease'] = {
    ar: 'إيجار',
    en: 'Lease',
    open: ['lscard', 'فتح عقد الإيجار', 'Open lease'],
    find: lease,
    // Three answers: a text warns that the reversal ends the lease, `undefined` says nothing
    // special, and an empty string is given once the commencement entry has been reversed.
    reversal({ id, src }) {
      const known = lease(src?.id);
      // Once the commencement entry is reversed, the months are as well, to enter the lease anew.
      if (!known || !isRunning(known)) return entry(known?.initE)?.reversedBy ? '' : undefined;
      // Reversing a single month leaves the lease running, so there is nothing to warn of.
      if (known.initE !== id) return undefined;
      return L(
        'ينتهي العقد بهذا العكس، فلا تُرحّل له أشهر أخرى. لتصحيحه اعكس أشهره المرحّلة أيضاً وأدخل عقداً جديداً.',
        'This ends the lease: no more months are posted. To correct it, reverse its posted months as well and enter a new lease.',
      );
    },
  };
  // The earlier function goes first: if it refuses by throwing, the lease keeps its status. The id
  // is compared with `initE`, so reversing a month's entry ends nothing.
  reverseEntry.wrap('leases', (earlier) => (id, date, memo) => {
    const reversal = earlier(id, date, memo);
    const ended = S.leases.find(({ initE }) => initE === id);
    if (ended) keep(ended).status = 'ended';
    return reversal;
  });
  addAlerts('leases', unposted);
}
