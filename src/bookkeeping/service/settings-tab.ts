/*
 * Shows and saves the settings of the service for the open company: the year end, the start and
 * whether withholding tax applies. The form is filled from the stored settings; its button is
 * answered by the action added in install(), which reads the fields and passes them on to be
 * checked, stored and audited. Other tabs calculate their deadlines from these values.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { chk, fld, inp, ticked, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT } from '../../shell/registries.ts';
import { type BkSettings, isYearEnd, settingsOf, sinceOf } from '../records/records.rules.ts';
import { bkSvc } from '../service-mode.ts';

/** The tab of the service settings, which only the operator's people see. */

export function settingsTab(): Html {
  // The start is not taken from here: settingsOf() leaves it empty when none is stored, while
  // sinceOf() supplies a date, which the form then shows and saves.
  const { fyEnd, wht } = settingsOf(S);
  return html`
    <section class="panel" data-form>
      <header class="ph"><h2>${L('إعدادات الخدمة لهذه الشركة', 'Service settings for this company')}</h2></header>
      <div class="fgrid">
        ${fld(L('نهاية السنة المالية (شهر-يوم)', 'Fiscal year end (MM-DD)'), inp('bks_end', fyEnd, { ltr: true, ph: '12-31' }))}
        ${fld(L('بداية الخدمة', 'Service start'), inp('bks_since', sinceOf(S), { type: 'date' }))}
      </div>
      ${chk('bks_wht', wht, L('الشركة تدفع لجهات غير مقيمة (ضريبة استقطاع)', 'The company pays non-residents (withholding tax)'))}
      <p class="hint">
        ${L(
          'المواعيد تُحسب من بداية الخدمة: الإقرارات المستحقة قبلها ليست ضمن مسؤولية الخدمة.',
          'Deadlines count from the service start: filings due before it are outside the service.',
        )}
      </p>
      <p class="hint">
        ${L(
          'فترة إقرار ضريبة القيمة المضافة تُختار في إعدادات الشركة، قسم «الضرائب».',
          'The VAT return period is chosen in the settings of the company, under "Taxes".',
        )}
      </p>
      <div class="row"><button class="btn primary" data-a="bksetsave">${L('حفظ', 'Save')}</button></div>
    </section>
  `;
}

function changeServiceSettings(settings: BkSettings): void {
  // Checked before anything is written, so a wrong year end leaves the settings and the audit
  // trail as they were.
  if (!isYearEnd(settings.fyEnd)) fail('اكتب نهاية السنة بصيغة 12-31', 'Write the year end as 12-31');

  // The order matters: new values replace stored ones, while members that the form does not have,
  // such as a `vatFreq`, stay.
  keep(S).bkSet = { ...S.bkSet, ...settings };
  audit('edit', 'bookkeeping settings', JSON.stringify(settings));
}

export function install(): void {
  ACT.add(null, {
    bksetsave() {
      // The action is registered whoever is viewing, so the side is asked here and not just when
      // the tab is listed. For the client nothing happens.
      if (!bkSvc()) return;
      const settings: BkSettings = {
        fyEnd: v('bks_end'),
        since: v('bks_since'),
        wht: ticked('bks_wht'),
      };
      finish(() => changeServiceSettings(settings), L('تم الحفظ', 'Saved'));
    },
  });
}
