import { IC } from '../shell/icons.ts';
import { addRoute, NAV } from '../shell/routes.ts';

/** The menu group of the project screens. Projects move there from the accounting group. */
export function install(): void {
  IC['pm'] = 'M4 6.5h16M4 12h11M4 17.5h6';
  NAV.splice(
    NAV.findIndex(({ k }) => k === 'an'),
    0,
    { g: ['إدارة المشاريع', 'Projects'], k: 'pm', ic: 'pm', items: [] },
  );
  addRoute('pm', ['projects', 'المشاريع', 'Projects', 'folder']);
}
