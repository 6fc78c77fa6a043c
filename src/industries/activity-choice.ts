import { type Html, html } from '../kernel/html.ts';
import { redraw } from '../kernel/morph.ts';
import { SUPPORT, type TenantRecord, TREC } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { FORM_FIELDS, FORM_SAVED, fld, sel, v } from '../shell/fields.ts';
import { ON } from '../shell/registries.ts';
import { NEW_COMPANY } from '../tenancy/companies.ts';
import { act as activityOf, indPrep } from './activities.rules.ts';
import { ADDONS, type AddOn } from './add-ons.rules.ts';
import { ACTS } from './catalogue.rules.ts';

/** The choice of the business activity when a company is created. */

declare module '../kernel/state.ts' {
  interface TenantRecord {
    /** The business activity of the subscriber's first company. */
    activity?: string;
  }
}

/** Whether only the operator may choose the activity and switch add-ons. */
export const indLocked = (): boolean => !!TREC && !SUPPORT && !TREC.allowModules;

export const addonName = (addon: AddOn): string => L(ADDONS[addon][0], ADDONS[addon][1]);

const indSel = (id: string, activity: string): Html =>
  sel(
    id,
    ACTS.map((activity) => [activity.id, nm(activity)]),
    activityOf(activity).id,
    { on: 'indhint' },
  );

/** What an activity brings: its description and its add-ons. */
function indHint(id: string): Html {
  const { d, addons } = activityOf(id);
  return html`
    <b>${L(...d)}</b>
    ${addons.map((addon) => html` <span class="tag">✓ ${addonName(addon)}</span>`)}
  `;
}

const activityField = (id: string, activity = ''): Html => html`
  ${fld(L('نشاط الشركة', 'Business activity'), indSel(id, activity), 'full')}
  <div class="full hint" id="${id}_hint">${indHint(activity)}</div>
`;

/** The field's id in the forms that create a company. */
const FIELDS = { subnew: 'ts_act', conew: 'nc_act' };

/** The chosen activity, if the open form asks for one. */
const chosenActivity = (): string => v(FIELDS.subnew) || v(FIELDS.conew);

export function install(): void {
  FORM_FIELDS.add('activity', (form) => {
    if (form === 'subnew') return activityField(FIELDS.subnew);
    return form === 'conew' && !indLocked() ? activityField(FIELDS.conew) : undefined;
  });
  ON.add({ indhint: (field) => redraw(`${field.id}_hint`, indHint(field.value)) });
  NEW_COMPANY.add('activity', (d) => {
    const activity = chosenActivity();
    if (activity) indPrep(d, activity);
  });
  FORM_SAVED.add('activity', (form, record) => {
    const activity = chosenActivity();
    if (form === 'subscription' && activity) (record as TenantRecord).activity = activity;
  });
}
