/*
 * Offers the operator a table of add-ons with buttons and turns a click into a change of
 * S.settings. A button carries its action in data-a and its add-on in data-k; the handlers in ACT
 * check that key, then run switchOn or switchOff inside finish. Both test the rights first, then
 * change the settings and write the audit entry. The wrapped canRoute and the table read the same
 * list of add-ons, so a switch affects both.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { S, SUPPORT, TREC } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { pill } from '../shell/cells.ts';
import { finish } from '../shell/guard.ts';
import { ACT } from '../shell/registries.ts';
import { addSection, hint } from '../shell/settings/settings.ts';
import { tbl } from '../shell/tables/tables.ts';
import { can, canRoute } from '../tenancy/rights.ts';
import { act as activityOf, applyAddon } from './activities.rules.ts';
import { addonName, indLocked } from './activity-choice.ts';
import { ADDONS, type AddOn, addonsOf, has } from './add-ons.rules.ts';

/** The section of the settings that switches add-ons on and off, and the screens that they open and close. */

const CLUB_ROUTES = ['clubdash', 'clubdesk', 'members', 'clubsubs', 'clubplans'];

/** The add-on that a screen belongs to. */
function addonOfRoute(route: string): AddOn | undefined {
  if (route.startsWith('wms')) return 'wms';
  // CLUB_ROUTES has to match the screens in club-screens.ts. A club screen missing from it belongs
  // to no add-on and stays open while the club is off.
  if (CLUB_ROUTES.includes(route)) return 'club';
  return route === 'contracts' ? 'contracts' : undefined;
}

/**
 * Runs first in both switches, because their next step already changes the settings.
 */
function checkSwitching(): void {
  if (!can('setup.manage')) fail('لا تملك صلاحية الإعدادات', 'You cannot change settings');
  if (indLocked())
    fail(
      'نشاط الشركة والوحدات يتحكم فيها مزود الخدمة. تواصل معه لتعديلها',
      'The business activity and modules are managed by your service provider. Contact them to change them',
    );
}

function switchOn(addon: AddOn): void {
  checkSwitching();
  applyAddon(S, addon, S.settings.activity);
  audit('edit', 'module on', addon);
}

/** Hides an add-on. Its records stay. */
function switchOff(addon: AddOn): void {
  checkSwitching();
  // Filtering copes with an add-on that is not in the list: wms and contracts without wms leaves
  // contracts, and an empty list stays empty. Accounts and items are not touched.
  keep(S.settings).addons = addonsOf(S).filter((other) => other !== addon);
  audit('edit', 'module off', addon);
}

const switchButton = (action: string, addon: string, caption: string): Html =>
  html`<button class="btn sm" data-a="${action}" data-k="${addon}">${caption}</button>`;

function addonState(addon: AddOn, maySwitch: boolean): Html {
  if (has(S, addon))
    return html`
      <div class="row">
        ${pill('ok', L('مفعّلة', 'On'))}
        ${maySwitch && switchButton('indoff', addon, L('إخفاء', 'Hide'))}
      </div>
    `;
  return maySwitch ? switchButton('indon', addon, L('تفعيل', 'Switch on')) : pill('inactive', L('غير مفعّلة', 'Off'));
}

function operatorNote(): Html | false {
  if (indLocked())
    return html`
      <p class="warn">
        ${L(
          'النشاط والوحدات يتحكم فيها مزود الخدمة. لتفعيل وحدة أو إخفائها تواصل معه.',
          'The activity and modules are managed by your service provider. Contact them to switch a module on or off.',
        )}
      </p>
    `;
  // The double negation makes the result a plain false when SUPPORT is unset, as the return type
  // demands. A missing TREC counts as not allowing modules, so the note appears.
  return (
    !!SUPPORT &&
    !TREC?.allowModules &&
    html`
      <p class="warn">
        ${L(
          'العميل لا يستطيع تعديل هذه الصفحة، وأنت تعدّلها الآن كمالك للمنصة.',
          'The client cannot change this page; you are editing it as the platform owner.',
        )}
      </p>
    `
  );
}

function activitySection(): Html {
  const activity = activityOf(S.settings.activity);
  // This decides just which buttons are drawn; checkSwitching tests the same two conditions again
  // on a click.
  const maySwitch = can('setup.manage') && !indLocked();
  return html`
    <div class="kpi">
      ${L('نشاط الشركة', 'Business activity')}
      <b>${nm(activity)}</b>
      ${L(...activity.d)}
    </div>
    ${tbl(
      [
        {
          h: L('الوحدة', 'Module'),
          f: ({ id }) => html`
            <b>${addonName(id)}</b>
            <p class="hint">${L(ADDONS[id][2], ADDONS[id][3])}</p>
          `,
        },
        { h: L('الحالة', 'Status'), f: ({ id }) => addonState(id, maySwitch) },
      ],
      (Object.keys(ADDONS) as AddOn[]).map((id) => ({ id })),
    )}
    ${operatorNote()}
    ${hint(
      'تفعيل وحدة يضيف حساباتها وبنودها ومناطقها الافتراضية لدليل الحسابات دون المساس بالموجود. الإخفاء يخفي القوائم فقط وتبقى البيانات محفوظة.',
      'Switching a module on adds its accounts, items and default zones without touching what exists. Hiding only removes the menus; the data is kept.',
    )}
  `;
}

const addonIn = (button: HTMLElement): AddOn => {
  const key = button.dataset['k'] ?? '';
  // hasOwn refuses inherited names such as toString, which the in operator would accept.
  if (!Object.hasOwn(ADDONS, key)) fail('الوحدة غير موجودة', 'Module not found');
  return key as AddOn;
};

export function install(): void {
  addSection({ key: 'activity', ar: 'النشاط والوحدات', en: 'Activity & modules', body: activitySection }, 'fiscal');
  canRoute.wrap('add-ons', (earlier) => (route) => {
    const addon = addonOfRoute(route);
    // The wrapper can only narrow the earlier answer: contracts is refused while its add-on is
    // off, and other routes pass on to the earlier check.
    return (!addon || has(S, addon)) && earlier(route);
  });
  // The operations check the right themselves, with a reason of their own.
  ACT.add(null, {
    indon(button) {
      const addon = addonIn(button);
      finish(() => switchOn(addon), L('تم تفعيل ', 'Switched on: ') + addonName(addon));
    },
    indoff(button) {
      const addon = addonIn(button);
      finish(() => switchOff(addon), L('أُخفيت الوحدة، وبياناتها محفوظة', 'Module hidden; its data is kept'));
    },
  });
}
