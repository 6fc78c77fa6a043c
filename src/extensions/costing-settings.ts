/*
 * Adds a settings section where a company chooses how stock issues are valued: moving weighted
 * average, or first in, first out. The choice lives in S.settings.costing, which the section reads
 * through costing. The save action writes it through setCosting, which tests the right and leaves
 * an audit entry. install registers the section and the action, and wraps the label that the
 * reports take from costMethod.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { costMethod } from '../reports/reports/stock-reports.ts';
import { fld, sel, v } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { ACT } from '../shell/registries.ts';
import { addSection, button, hint, row } from '../shell/settings/settings.ts';
import { can } from '../tenancy/rights.ts';

/** The settings of stock and fixed assets: how stock issues are valued. */

type CostingMethod = 'avg' | 'fifo';

/**
 * A company that has never chosen has no value here and counts as 'avg', so setting 'avg' on it is
 * no change.
 */
const costing = (): CostingMethod => S.settings.costing ?? 'avg';

const METHODS: Readonly<Record<CostingMethod, readonly [ar: string, en: string]>> = {
  avg: ['المتوسط المرجح المتحرك', 'Moving weighted average'],
  fifo: ['الوارد أولاً صادر أولاً (FIFO)', 'First in, first out (FIFO)'],
};

/** Chooses the method for the issues to come; posted ones keep their values. */
export function setCosting(method: CostingMethod): void {
  if (!can('setup.manage')) fail('لا تملك صلاحية الإعدادات', 'You cannot change settings');
  // Choosing the current method again ends here, so the audit log gets a line only for a real
  // change. The right is tested before, so a user without it is refused even then.
  if (method === costing()) return;

  keep(S.settings).costing = method;
  audit('edit', 'settings', `costing ${method}`);
}

function costingSection(): Html {
  // Without the right the field is read-only and the save button is left out; setCosting tests the
  // right again by itself.
  const ro = !can('setup.manage');
  const methods = (['avg', 'fifo'] as const).map((method) => [method, L(...METHODS[method])] as const);
  return html`
    ${fld(L('طريقة تكلفة المخزون', 'Inventory costing method'), sel('iv_costing', methods, costing(), { ro }))}
    ${hint(
      'تغيير الطريقة يطبق على حركات الصرف القادمة فقط، ولا يعيد تقييم الحركات المرحّلة. اختر الطريقة في بداية سنة مالية وافصح عنها في القوائم.',
      'A change applies to future issues only and does not revalue posted movements. Choose it at the start of a fiscal year and disclose it in the statements.',
    )}
    ${hint(
      'طريقة الإهلاك تُختار لكل أصل في نموذج الأصل: القسط الثابت أو القسط المتناقص المضاعف.',
      'The depreciation method is chosen per asset in the asset form: straight line or double declining balance.',
    )}
    ${!ro && row(button('invsetsave', L('حفظ', 'Save'), 'primary'))}
  `;
}

export function install(): void {
  addSection({ key: 'invset', ar: 'المخزون والأصول', en: 'Inventory & assets', body: costingSection });
  // The operation tests the right and says which one is missing.
  ACT.add(null, {
    invsetsave: () => finish(() => setCosting(v('iv_costing') === 'fifo' ? 'fifo' : 'avg'), L('تم الحفظ', 'Saved')),
  });
  // The method is read at each call, so a change shows without installing again. Under 'avg' the
  // earlier function answers.
  costMethod.wrap('costing', (earlier) => () => (costing() === 'fifo' ? L(...METHODS.fifo) : earlier()));
}
