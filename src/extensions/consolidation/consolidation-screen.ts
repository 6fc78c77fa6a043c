/*
 * Shows the consolidation in three tabs and handles the changes made there. Each drawing runs the
 * same path: check that there are two companies, ask for data not yet loaded, consolidate the
 * chosen period, and hand the result to the tab. The loaded data and its error are shared through
 * CONSOL, the chosen tab through UI.f. Changes go to the functions of group-companies.ts, wrapped
 * in finish.
 */
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { periodFields } from '../../reports/catalogue.ts';
import { chosenPeriod, type Period } from '../../reports/periods.ts';
import { figure } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, type Field, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { emptyList } from '../../shell/tables/tables.ts';
import { mayChange } from '../../tenancy/rights.ts';
import { statementsTab } from './consolidated-statements.ts';
import { type ConsolidatedCompany, consolidate, withoutRate } from './consolidation.ts';
import { worksheetTab } from './consolidation-worksheet.ts';
import {
  CONSOL,
  cnCfg,
  cnCos,
  deleteAdjustment,
  isIncomplete,
  loadMissing,
  reloadGroup,
  saveAdjustment,
  setGroupCompany,
} from './group-companies.ts';
import { adjustmentDialog, settingsTab, typedAdjustment } from './group-settings.ts';

/** The consolidated figures of the group, with the open company as the parent. */

/** The chosen tab. It filters nothing, so an empty table doesn't offer to clear it. */
const chosenTab = (): string => UI.f['cnt'] ?? 'st';

/**
 * The three functions take the same result, so the view can call whichever is chosen without
 * knowing which it is.
 */
const TABS = { st: statementsTab, ws: worksheetTab, set: settingsTab };

const toolbar = (period: Period) => html`
  <div class="toolbar">
    ${periodFields(period, 'cn_', 'hday:cn')}
    ${seg(
      'filt',
      [
        ['st', L('القوائم الموحدة', 'Consolidated statements')],
        ['ws', L('ورقة التوحيد', 'Worksheet')],
        ['set', L('الشركات والاستبعادات', 'Companies & eliminations')],
      ],
      chosenTab(),
      { key: 'cnt' },
    )}
    <button class="btn" data-a="cnreload">${L('تحديث البيانات', 'Reload data')}</button>
  </div>
`;

/**
 * An error takes the place of the loading text, so a failed load doesn't look like one that is
 * still running.
 */
const loadingPanel = () => html`
  <section class="panel">
    ${CONSOL.err ? html`<div class="err">${CONSOL.err}</div>` : emptyList(L('جارٍ تحميل بيانات شركات المجموعة…', 'Loading the group companies…'))}
  </section>
`;

/** Stands in place of figures that would leave out a company. */
const missingRates = (companies: readonly ConsolidatedCompany[]): Html => html`
  <section class="panel">
    <div class="err">
      ${L('لا يوجد سعر صرف لدفاتر: ', 'There is no exchange rate for the books of: ')}
      ${html.join(
        companies.map(({ company, cur }) => html`<b>${nm(company)}</b> (${ltr(cur)})`),
        L('، ', ', '),
      )}. ${L(
        'القوائم الموحدة لا تكتمل بدونه. أدخله في «الشركات والاستبعادات»، أو أخرج الشركة من التوحيد.',
        'The consolidated statements are incomplete without it. Enter it under "Companies & eliminations", or leave the company out.',
      )}
    </div>
  </section>
`;

function consolidationView(): ViewResult {
  // A parent alone has nothing to combine, so the view stops before it asks for data.
  if (cnCos().length < 2)
    return {
      body: html`
        <section class="panel">
          ${emptyList(
            L('التوحيد يحتاج شركتين على الأقل', 'Consolidation needs at least two companies'),
            L(
              'أضف شركات المجموعة من إعدادات الاشتراك (شركة أم وشركات تابعة)، ثم ارجع هنا لتجميع قوائمها.',
              "Add the group's companies to your subscription (a parent and its subsidiaries), then come back to combine their statements.",
            ),
          )}
        </section>
      `,
    };
  // Has to come before the check below, which keeps consolidate from running on a group with
  // companies still absent.
  loadMissing();
  if (CONSOL.loading || isIncomplete()) return { body: loadingPanel() };
  const { from, to } = chosenPeriod('cn');
  // A tab name that isn't in TABS falls back to the statements.
  const tab = TABS[chosenTab() as keyof typeof TABS] ?? statementsTab;
  const result = consolidate(from, to);
  // The settings tab is exempt: the rate is entered there, so blocking it would leave no way out
  // of the message. The other two tabs give way to the message as soon as one company lacks a
  // rate.
  const missing = tab === settingsTab ? [] : withoutRate(result);
  return { body: html`${toolbar({ from, to })}${missing.length ? missingRates(missing) : tab(result)}` };
}

/**
 * Tells the compiler that the field has checked, which the other kinds of field lack.
 */
const isBox = (field: Field): field is HTMLInputElement => field.type === 'checkbox';

function changeCompany(field: Field, argument: string): void {
  // The argument is a company's id, a dot and the name of the member to set; anything after a
  // second dot is dropped.
  const [id = '', member = ''] = argument.split('.');
  // A box gives true or false. An emptied field gives an empty string and skips figure, so
  // clearing a value stays different from typing 0.
  const value = isBox(field) ? field.checked : field.value.trim() && figure(field.value);
  finish(() => setGroupCompany(id, { [member]: value }));
}

export function install(): void {
  VIEWS.add({ consol: consolidationView });
  ON.add({
    cnset(field, argument, kind) {
      // Other kinds of event are ignored, so a figure is not stored while it is half typed.
      if (kind === 'change') changeCompany(field, argument);
    },
  });
  ACT.add('reports.view', {
    cnreload() {
      // The order matters: refresh draws the view again, and that drawing calls loadMissing, so
      // the reset has to be done by then.
      reloadGroup();
      refresh();
    },
  });
  // Everybody with the right to see reports may change these settings, except read-only users.
  ACT.add(() => (mayChange() ? 'reports.view' : 'gl.create'), {
    // Without a matching id, find gives undefined, and the dialog opens for a new adjustment. For
    // users who may not change anything, the right asked for is gl.create instead of reports.view.
    cnadj: (element) => adjustmentDialog(cnCfg().adj.find(({ id }) => id === idOf(element))),
    // The fields are read inside the callback, when finish runs it, and not beforehand.
    cnadjsave: (button) => finish(() => saveAdjustment(typedAdjustment(), idOf(button)), L('تم الحفظ', 'Saved')),
    cnadjdel: (button) => finish(() => deleteAdjustment(idOf(button))),
  });
}
