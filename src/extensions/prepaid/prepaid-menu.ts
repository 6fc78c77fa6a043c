/*
 * Hooks prepaid expenses into the shell once install runs. The dashboard asks unposted for an
 * alert on a given day, and that alert, the menu entry and the screen loaded on demand all meet
 * under the key 'prepaid', so a rename has to reach every one of them.
 */
import { SRC } from '../../documents/entry-source.ts';
import { counted, L } from '../../kernel/texts.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { cur } from '../../shell/cells.ts';
import { IC } from '../../shell/icons.ts';
import { xNav } from '../../shell/module-kit.ts';
import { onDemand } from '../../shell/on-demand.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { lastMonth } from '../month-run.ts';
import { postable } from './prepaid.ts';

/** The menu entry of prepaid expenses, their alert, and the source of their entries. */

function unposted(asOf: string): DashboardAlert | undefined {
  // Without the right to open the screen the list is empty and no alert appears. Only finished
  // months count: on 30 April the limit is April, on 29 April it is still March. The screen itself
  // also offers the running month.
  const due = canRoute('prepaid') ? postable(lastMonth(asOf)) : [];
  if (!due.length) return undefined;
  const cost = `${fmt(sum(due, ({ amount }) => amount))} ${cur()}`;
  return {
    s: 'warn',
    ic: 'calendar2',
    t: counted(
      due.length,
      [
        'قسط من المصروفات المقدمة لم يُرحّل',
        'قسطان من المصروفات المقدمة لم يُرحّلا',
        '# أقساط من المصروفات المقدمة لم تُرحّل',
        '# قسطاً من المصروفات المقدمة لم يُرحّل',
      ],
      ['1 instalment of prepaid expenses not posted', '# instalments of prepaid expenses not posted'],
    ),
    d: L(
      `التكلفة ${cost}. افتح المصروفات المقدمة واضغط «ترحيل الأقساط المستحقة»`,
      `Cost ${cost}. Open Prepaid expenses and press "Post due instalments"`,
    ),
    go: 'prepaid',
  };
}

export function install(): void {
  IC['calendar2'] =
    'M5.5 5h13A1.5 1.5 0 0 1 20 6.5V19a1.5 1.5 0 0 1-1.5 1.5h-13A1.5 1.5 0 0 1 4 19V6.5A1.5 1.5 0 0 1 5.5 5zM4 10h16M8.5 3v4M15.5 3v4M9 15l2.2 2.2L15.5 13';
  xNav('gl', 'budget', ['prepaid', 'المصروفات المقدمة', 'Prepaid expenses', 'calendar2'], 'gl.view');
  SRC['prepaid'] = { ar: 'مصروف مقدم', en: 'Prepaid expense' };
  // The dynamic import delays loading; a static import of the screen here would undo that.
  onDemand(['prepaid'], () => import('./prepaid-screen.ts'));
  addAlerts('prepaid costs', unposted);
}
