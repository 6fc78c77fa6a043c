/*
 * Shows what an employee would be awarded on a chosen day for a chosen reason, without storing an
 * award. The three choices live in `UI.f` under `eosE`, `eosD` and `eosR`. A changed field reaches
 * `calculatorChanged` with the letter from its `heosc:` action, which stores the value and calls
 * `refresh`; `awardCalculator` reads the choices back, fills the gaps with defaults and gets the
 * figures from `eosb`.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import type { Employee } from '../../ledger/records.ts';
import { kpis, M } from '../../shell/cells.ts';
import { fld, inp, type Option, sel } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { codeAndName } from '../../shell/options.ts';
import type { Field } from '../../shell/registries.ts';
import { eosRuleHint } from '../../shell/settings/end-of-service.ts';
import { isDate } from '../basics.rules.ts';
import { activeEmps } from '../module-kit.ts';
import { EOS_R } from '../tables.rules.ts';
import { eosb } from './end-of-service.rules.ts';

/** The end-of-service award of an employee on any day, for any reason. */

/** The reasons as options. Where two have the same effect and so the same label, one is enough. */
export const reasonOptions = (): Option[] =>
  Object.entries(EOS_R)
    .filter(([, { en }], index, all) => all.findIndex(([, other]) => other.en === en) === index)
    .map(([key, label]) => [key, nm(label)]);

/**
 * Keeps trailing zeros: 2.5 with three decimals reads 2.500.
 */
export const years = (value: number, decimals: number): Html =>
  html`<span class="num">${value.toFixed(decimals)}</span> ${L('سنة', 'yrs')}`;

/**
 * Works the award out anew on each drawing, so the figures follow the current records and
 * settings.
 */
function awardFigures(person: Readonly<Employee>, date: string, reason: string): Html {
  const award = eosb(S, person, date, reason);
  return kpis([
    [L('الأجر المعتمد', 'Wage basis'), M(award.wage)],
    [L('مدة الخدمة', 'Service'), years(award.years, 3)],
    [L('المكافأة الكاملة', 'Full award'), M(award.full)],
    [L('نسبة الاستحقاق', 'Entitled share'), pmPct(award.factor, 1)],
    [L('المكافأة المستحقة', 'Award due'), M(award.amount)],
  ]);
}

export function awardCalculator(): Html {
  // Falls back from the chosen employee to the first active one, then to anyone on record. With no
  // employees at all `person` is undefined, and the figures and the hint are left out.
  const person = employee(UI.f['eosE']) ?? activeEmps()[0] ?? S.employees[0];
  // An empty string counts as no choice here, as it does for the reason below.
  const date = UI.f['eosD'] || todayISO();
  const reason = UI.f['eosR'] || 'end';
  // Inactive employees are offered too, so an award can be worked out for somebody who has left.
  const everybody = S.employees.map((person) => [person.id, codeAndName(person)] as const);
  return html`
    <div class="fgrid">
      ${fld(L('الموظف', 'Employee'), sel('eos_emp', everybody, person?.id, { on: 'heosc:E' }))}
      ${fld(L('تاريخ انتهاء الخدمة', 'End of service date'), inp('eos_date', date, { type: 'date', on: 'heosc:D' }))}
      ${fld(L('السبب', 'Reason'), sel('eos_reason', reasonOptions(), reason, { on: 'heosc:R' }))}
    </div>
    ${person && awardFigures(person, date, reason)}
    ${person && html`<p class="hint">${eosRuleHint()}</p>`}
  `;
}

/** Keeps a choice of the calculator: `E` employee, `D` date, `R` reason. */
export function calculatorChanged(field: Field, argument: string): void {
  // The letter must match the keys that `awardCalculator` reads: `D` gives `eosD`.
  const key = `eos${argument}`;
  // An unchanged value causes no refresh. A date that `isDate` rejects is ignored, so the last
  // valid one stays in use.
  if (UI.f[key] === field.value || (argument === 'D' && !isDate(field.value))) return;
  UI.f[key] = field.value;
  refresh();
}
