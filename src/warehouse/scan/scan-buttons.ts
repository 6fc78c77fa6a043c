/*
 * Adds the scanning icons and two camera buttons to the registries shared by the screens. Nothing
 * happens until `install` runs. The conditions for a button sit in callbacks, so route, rights and
 * document are read when a registry calls them, and undefined stands for no button. Both buttons
 * carry the action `camscan`, while the action registered here is `camclose`, which stops the
 * camera.
 */
import { lineKind } from '../../documents/lines/line-kinds.ts';
import { LINE_BUTTONS } from '../../documents/lines/lines.ts';
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { IC, ico } from '../../shell/icons.ts';
import { isMobile } from '../../shell/preferences.ts';
import { ACT, BAR_BUTTONS } from '../../shell/registries.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { camStop } from './camera-overlay.ts';

/** The icons of scanning, and the buttons that open the camera on other screens. */

const ICONS = {
  scan: 'M3.5 8V5A1.5 1.5 0 0 1 5 3.5h3M16 3.5h3A1.5 1.5 0 0 1 20.5 5v3M20.5 16v3a1.5 1.5 0 0 1-1.5 1.5h-3M8 20.5H5A1.5 1.5 0 0 1 3.5 19v-3M8 8.5v7M12 8.5v7M16 8.5v7',
  cam: 'M4.5 7.5h3L9 5h6l1.5 2.5h3A1.5 1.5 0 0 1 21 9v9a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 18V9a1.5 1.5 0 0 1 1.5-1.5zM12 10a3.5 3.5 0 1 1 0 7 3.5 3.5 0 0 1 0-7z',
  label:
    'M5 5.5h14A1.5 1.5 0 0 1 20.5 7v10a1.5 1.5 0 0 1-1.5 1.5H5A1.5 1.5 0 0 1 3.5 17V7A1.5 1.5 0 0 1 5 5.5zM7.5 9v6M10.5 9v6M13.5 9v6M16.5 9v6',
  count:
    'M8.5 5h-2A1.5 1.5 0 0 0 5 6.5v13A1.5 1.5 0 0 0 6.5 21h11a1.5 1.5 0 0 0 1.5-1.5v-13A1.5 1.5 0 0 0 17.5 5h-2M9.5 3h5a1 1 0 0 1 1 1v2a1 1 0 0 1-1 1h-5a1 1 0 0 1-1-1V4a1 1 0 0 1 1-1zM8.5 13.5l2.5 2.5 4.5-5',
  sign: 'M3.5 16.5c3-7.5 6-11 7.3-9.8 1.6 1.5-3 8.3-1.6 9.3 1.3 1 3-3.5 4.5-3s0 3 1.5 3 2-1.5 5.3-1.5M3.5 20.5h17',
  grid: 'M5 4h4.5a1 1 0 0 1 1 1v4.5a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM14.5 4H19a1 1 0 0 1 1 1v4.5a1 1 0 0 1-1 1h-4.5a1 1 0 0 1-1-1V5a1 1 0 0 1 1-1zM5 13.5h4.5a1 1 0 0 1 1 1V19a1 1 0 0 1-1 1H5a1 1 0 0 1-1-1v-4.5a1 1 0 0 1 1-1zM14.5 13.5H19a1 1 0 0 1 1 1V19a1 1 0 0 1-1 1h-4.5a1 1 0 0 1-1-1v-4.5a1 1 0 0 1 1-1z',
};

/** Screens with a camera button of their own. */
const WITH_CAMERA = ['scan', 'pos', 'count', 'aaudit'];

const barButton = (): Html => html`
  <button class="btn icon" data-a="camscan" title="${L('مسح بالكاميرا', 'Scan with the camera')}">${ico('cam')}</button>
`;

/**
 * Inside a form, a button without `type="button"` would submit it.
 */
const lineButton = (): Html => html`
  <button class="btn sm" type="button" data-a="camscan" data-cont title="${L('المسح بالكاميرا', 'Scan with the camera')}">
    ${ico('cam', 15)}${L('مسح', 'Scan')}
  </button>
  <span class="hint">${L('يمكنك المسح بالقارئ مباشرة', 'You can scan with a reader directly')}</span>
`;

export function install(): void {
  // The till opens the camera without the other screens of the warehouse.
  ACT.add(null, { camclose: camStop });
  // Replaces icons of the same name, unlike `back` below, which is set only where none exists.
  Object.assign(IC, ICONS);
  // Another module may have drawn it already.
  IC['back'] ??= 'M4 7h16M4 12h10M4 17h16';
  // On a mobile device, the route `pos` gets no button here because it is in `WITH_CAMERA`; a
  // route outside that list gets one if the user may open `scan`.
  BAR_BUTTONS.add('scan', () => (isMobile() && !WITH_CAMERA.includes(UI.route) && canRoute('scan') ? barButton() : undefined));
  // A document without `lk` has no kind to look up, so that is tested first. `scanHandle` makes
  // the same test for an `item` column before it puts a code into the lines, so the button doesn't
  // appear where the lines would not take the scan.
  LINE_BUTTONS.add('scan', (doc) => (doc.lk && lineKind(doc.lk).columns(doc).includes('item') ? lineButton() : undefined));
}
