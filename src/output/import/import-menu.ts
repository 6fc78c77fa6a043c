/*
 * Adds the import to the menu, limits who sees it, and loads its screen through a dynamic import
 * when the route or a typed journal review asks for it.
 */
import './kinds/order-numbers.rules.ts';
import { reviewTyped } from '../../documents/journal/journal-editor.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { later, onDemand } from '../../shell/on-demand.ts';
import { addRoute } from '../../shell/routes.ts';
import { can, canRoute, ROUTE_PERM } from '../../tenancy/rights.ts';

/** The menu entry of the import. */
export function install(): void {
  addRoute('sys', ['import', 'استيراد البيانات', 'Import data', 'import'], 'attachments');
  ROUTE_PERM['import'] = null;
  // Hides the screen from users who can't import anything.
  const mayImport = (): boolean => (['gl.create', 'sales.create', 'purch.create', 'inv.create'] as const).some(can);
  // The earlier rule must still agree, and routes other than import keep its answer unchanged. One
  // of the four rights is enough.
  canRoute.wrap('import', (earlier) => (route) => earlier(route) && (route !== 'import' || mayImport()));
  const screen = () => import('./import-screen.ts');
  onDemand(['import'], screen);
  reviewTyped.wrap('import', () => later(screen, ({ reviewDraft }, draft: Readonly<JournalEntry>) => reviewDraft(draft)));
}
