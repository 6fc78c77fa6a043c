/*
 * Draws the section that names the company's VAT periods and runs the dialog that changes them.
 * The button of `cycleSection` opens `changeDialog`. A choice of cycle there draws the list of
 * first returns again, because that list depends on the cycle. Saving reads both fields and hands
 * them to `changeVatCycle` within `finish`. The actions work once `install` has registered them.
 */
import { type Html, html } from '../../kernel/html.ts';
import { morph } from '../../kernel/morph.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { CC, ctyP } from '../../ledger/countries.ts';
import { monLabel, todayISO, ymAdd } from '../../ledger/dates.ts';
import type { VatCycle } from '../../ledger/records.ts';
import type { VatPeriod } from '../../ledger/vat/vat.ts';
import { changeVatCycle, firstReturns } from '../../ledger/vat/vat-cycle-change.ts';
import { CYCLES, vatCycles } from '../../ledger/vat/vat-cycles.ts';
import { monthsOf, vatReturnDue } from '../../ledger/vat/vat-periods.ts';
import { closeButton, openModal } from '../dialog.ts';
import { fld, sel, v } from '../fields.ts';
import { finish } from '../guard.ts';
import { ACT, ON } from '../registries.ts';
import { button, hint } from './settings.ts';

/** For which periods the company returns its VAT, in the settings of its taxes, and the dialog that changes them. */

/** The months with which the quarters of a cycle end. */
const quarterEnds = (cycle: VatCycle): string =>
  [0, 3, 6, 9].map((months) => monLabel(ymAdd('2026-01', CYCLES[cycle].end - 1 + months))).join(L('، ', ', '));

function cycleName(cycle: VatCycle): string {
  if (cycle === 'm') return L('شهرية', 'Monthly');
  if (cycle === 'b') return L('كل شهرين', 'Every two months');
  // The end months tell quarterly cycles apart, so they are named only where the country offers
  // `q1`. With an `end` of 2, `quarterEnds` adds 1, 4, 7 and 10 months to January: February, May,
  // August and November.
  const isAssigned = ctyP().vatCycles.includes('q1');
  return L('ربع سنوية', 'Quarterly') + (isAssigned ? L(' تنتهي في ', ', ending in ') + quarterEnds(cycle) : '');
}

/** The name of a cycle with the companies that have to take it. */
function cycleOption(cycle: VatCycle): readonly [VatCycle, string] {
  const limit =
    cycle === 'm'
      ? L(' (توريدات فوق 40 مليون ريال)', ' (supplies over SAR 40m)')
      : L(' (توريدات حتى 40 مليون ريال)', ' (supplies up to SAR 40m)');
  return [cycle, cycleName(cycle) + (CC() === 'SA' ? limit : '')];
}

/** The present periods and those to come, with the button that changes them, where the country has several. */
export function cycleSection(): Html | false {
  if (ctyP().vatCycles.length < 2) return false;
  const cycles = vatCycles();
  // ISO dates compare as text in order of time. With starts on 2025-01-01, 2026-01-01 and
  // 2027-01-01 and today 2026-05-10, this gives 1: the names begin with the second cycle, without
  // a date, and the third follows with its start.
  const present = cycles.findLastIndex(({ from }) => from <= todayISO());
  const names = cycles
    .slice(present)
    .map(({ from, cycle }, at) => (at ? L(`من ${ltr(from)}: `, `from ${from}: `) : '') + cycleName(cycle));
  return html`
    <div class="sec"><b>${L('فترة إقرار ضريبة القيمة المضافة', 'VAT return period')}</b></div>
    <div class="row">
      <span>${names.join(L('؛ ', '; '))}</span>
      ${button('setcycle', L('تغيير الفترة', 'Change period'))}
    </div>
  `;
}

/** A return that is overdue from the start shows that by its date. */
function returnOption(period: VatPeriod): readonly [from: string, name: string] {
  const due = vatReturnDue(period.to);
  return [period.from, monthsOf(period) + L(`، آخر موعد ${ltr(due)}`, `, due by ${due}`)];
}

const firstReturnField = (cycle: VatCycle): Html =>
  fld(
    L('أول إقرار للفترة الجديدة', 'First return for the new period'),
    sel('vc_from', firstReturns(cycle).map(returnOption), '', { ph: L('اختر', 'Choose') }),
    '',
    true,
  );

/**
 * Narrows the text of a field to a cycle that the country offers; an empty or unknown value
 * becomes `q`.
 */
const chosenCycle = (value: string): VatCycle => ctyP().vatCycles.find((cycle) => cycle === value) ?? 'q';

function changeDialog(): void {
  // Preselects the last cycle of the list, which may still lie in the future, rather than the
  // present one.
  const { cycle } = vatCycles().at(-1) ?? { cycle: 'q' };
  openModal({
    title: L('تغيير فترة الإقرار', 'Change the return period'),
    body: html`
      <div class="fgrid">
        ${fld(L('فترة الإقرار', 'Return period'), sel('vc_cycle', ctyP().vatCycles.map(cycleOption), cycle, { on: 'vatcycle' }))}
        <div id="vcfirst">${firstReturnField(cycle)}</div>
      </div>
      ${hint('الإقرارات السابقة تبقى بفتراتها ومواعيدها.', 'Earlier returns keep their periods and due dates.')}
    `,
    foot: html`
      <button class="btn primary" data-a="setcyclego">${L('حفظ', 'Save')}</button>
      ${closeButton()}
    `,
  });
}

export function install(): void {
  ON.add({
    vatcycle({ value }) {
      const place = document.getElementById('vcfirst');
      if (place) morph(place, firstReturnField(chosenCycle(value)), true);
    },
  });
  ACT.add('setup.manage', {
    setcycle: changeDialog,
    // Both fields are read inside the callback, so the values are those on the page when `finish`
    // runs it.
    setcyclego: () => finish(() => changeVatCycle(chosenCycle(v('vc_cycle')), v('vc_from')), L('تم الحفظ', 'Saved')),
  });
}
