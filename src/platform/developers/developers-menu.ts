import { refresh } from '../../shell/frame.ts';
import { lateTab } from '../../shell/on-demand.ts';
import { addSection } from '../../shell/settings/settings.ts';

/** The settings for other systems that work with the company's books. */

export function install(): void {
  const body = lateTab(
    'developers',
    () => import('./developer-section.ts'),
    (part) => part.developerSection(),
    refresh,
  );
  addSection({ key: 'api', ar: 'الربط البرمجي (API)', en: 'Developers (API)', body }, 'invset');
}
