import { SRC } from '../../documents/entry-source.ts';
import { IC } from '../../shell/icons.ts';
import { xNav } from '../../shell/module-kit.ts';
import { onDemand } from '../../shell/on-demand.ts';
import './prepaid.rules.ts';

/** The menu entry of prepaid expenses, and the source of their entries. */
export function install(): void {
  IC['calendar2'] =
    'M5.5 5h13A1.5 1.5 0 0 1 20 6.5V19a1.5 1.5 0 0 1-1.5 1.5h-13A1.5 1.5 0 0 1 4 19V6.5A1.5 1.5 0 0 1 5.5 5zM4 10h16M8.5 3v4M15.5 3v4M9 15l2.2 2.2L15.5 13';
  xNav('gl', 'budget', ['prepaid', 'المصروفات المقدمة', 'Prepaid expenses', 'calendar2'], 'gl.view');
  SRC['prepaid'] = { ar: 'مصروف مقدم', en: 'Prepaid expense' };
  onDemand(['prepaid'], () => import('./prepaid-screen.ts'));
}
