/*
 * Compares the amount on the social insurer's invoice with the contributions in a posted payroll.
 * The tab shows one payroll at a time: the picker stores its id in UI.f under gvp and redraws, and
 * shownRun() reads that id back on each drawing. The invoice amount lives on the payroll record
 * itself, so the comparison is worked out anew from the record whenever the tab is drawn.
 * install() has to run before the picker and the buttons respond.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { ctyP, localTerms } from '../../ledger/countries.ts';
import { monLabel } from '../../ledger/dates.ts';
import { payrollRun } from '../../ledger/lookups.ts';
import { fmt, r2 } from '../../ledger/money.ts';
import { payrollTotals } from '../../ledger/payroll/payroll.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import { exportExcel } from '../../output/workbooks/export-excel.ts';
import { kpis, M, pill } from '../../shell/cells.ts';
import { fld, inp, type Option, sel, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { choose } from '../../shell/unsaved.ts';
import { can } from '../../tenancy/rights.ts';
import { empCell } from '../module-kit.ts';
import { gvGosiRows, insuranceSheet, nationalityKind, saveInvoiceAmount } from './insurance-check.ts';

/** The tab of the compliance centre that compares the insurer's invoice with a payroll. */

/** The name of the country's social insurance. */
export const insurer = (): string => L(...ctyP().ss.name);

/** A difference that still counts as a match. */
const TOLERANCE = 0.5;

/**
 * A positive difference means the insurer asks for more than the payroll holds. If the payroll
 * expects 1,612.50, an invoice of 1,612.51 differs by 0.01 and matches, while 1,613.25 differs by
 * 0.75 and gets the warning.
 */
function figures(run: Readonly<PayrollRun>): Html {
  const { gosiEe, gosiEr } = payrollTotals(run);
  const expected = r2(gosiEe + gosiEr);
  const { gosiInv } = run;
  // No amount yet is undefined, and a cleared amount is null. An invoice of 0 is a real amount, so
  // a plain falsy test would wrongly treat it as missing.
  const isOpen = gosiInv === undefined || gosiInv === null;
  const difference = isOpen ? 0 : r2(gosiInv - expected);
  // The difference has been rounded before this test, so a gap of exactly 0.50 counts as a match
  // and is not tipped over by floating-point residue.
  const matches = Math.abs(difference) <= TOLERANCE;
  return kpis([
    [
      L('حسب المسير', 'Per payroll'),
      M(expected),
      html`
        <small>${L('الموظف', 'Employee')} ${M(gosiEe)} · ${L('الشركة', 'Employer')} ${M(gosiEr)}</small>
      `,
    ],
    [L('حسب الفاتورة', 'Per invoice'), isOpen ? '—' : M(gosiInv)],
    [
      L('الفرق', 'Difference'),
      isOpen ? '—' : M(difference),
      !isOpen &&
        (matches
          ? pill('paid', L('مطابق', 'Matches'))
          : pill(
              'overdue',
              L(
                'راجع السطور أدناه: أجر خاضع مختلف أو نسبة مشترك جديد',
                'Check the lines below: a different contributory wage or a new subscriber rate',
              ),
            )),
    ],
  ]);
}

/**
 * The rows carry their own flag, an empty string when there is nothing to point out, and then no
 * pill is drawn.
 */
const linesTable = (run: Readonly<PayrollRun>): Html =>
  tbl(
    [
      { h: L('الموظف', 'Employee'), f: ({ id }) => empCell(id) },
      { h: L('الجنسية', 'Nat.'), f: nationalityKind },
      {
        h: L('الأجر الخاضع', 'Contributory wage'),
        n: true,
        // The base is the wage after the cap has been applied; the label tells the reader why it
        // is lower than the wage paid.
        f: ({ base, capped }) => html`
          ${M(base)}
          ${capped && html`<span class="s">${L('بالحد الأعلى', 'capped')}</span>`}
        `,
      },
      { h: L('حصة الموظف', 'Employee'), n: true, f: ({ ee }) => M(ee) },
      { h: L('حصة الشركة', 'Employer'), n: true, f: ({ er }) => M(er) },
      { h: L('الإجمالي', 'Total'), n: true, f: ({ ee, er }) => html`<b>${M(r2(ee + er))}</b>` },
      { h: '', f: ({ flag }) => flag && pill('partial', flag) },
    ],
    gvGosiRows(run),
  );

/**
 * Reads the rates from the settings at each drawing, so the hint shows today's rates, which need
 * not be those in force when an older payroll was prepared.
 */
function ratesHint(): string {
  const { saudiEe, saudiEr, otherEr, cap } = S.settings.gosi;
  const rate = (percent: number): string => ltr(`${percent}%`);
  return L(
    `النسب الحالية: المواطنون ${rate(saudiEe)} على الموظف و${rate(saudiEr)} على الشركة، وغير المواطنين ${rate(otherEr)} على الشركة، والحد الأعلى ${fmt(cap, 0)}. تُعدَّل من الإعدادات ← الرواتب والتأمينات.`,
    `Current rates: nationals ${rate(saudiEe)} employee and ${rate(saudiEr)} employer, non-nationals ${rate(otherEr)} employer, cap ${fmt(cap, 0)}. Adjust them in Settings → Payroll & social insurance.`,
  );
}

/**
 * filter() returns a new array, so sorting does not reorder S.payrolls. Periods such as 2026-04
 * have a fixed width and can be compared as text; the latest comes first.
 */
const postedRuns = (): PayrollRun[] =>
  S.payrolls.filter(({ status }) => status === 'posted').sort((a, b) => (a.period < b.period ? 1 : -1));

/**
 * Falls back to the latest posted payroll when nothing has been picked or the stored id is not
 * among the posted ones, as can happen after switching to another company.
 */
const shownRun = (): PayrollRun | undefined => postedRuns().find(({ id }) => id === UI.f['gvp']) ?? postedRuns()[0];

export function insuranceTab(): Html {
  const run = shownRun();
  if (!run)
    return html`
      <p class="hint">
        ${L('رحّل مسير رواتب أولاً لمطابقة التأمينات.', localTerms('Post a payroll first to reconcile GOSI.'))}
      </p>
    `;
  const options = postedRuns().map(({ id, period, no }): Option => [id, `${monLabel(period, true)} · ${no}`]);
  // ?? keeps a recorded 0 visible where || would blank it. The field is read-only without the
  // right that the gvinv action also requires, so nobody types an amount they cannot save.
  const invoice = inp('gv_inv', run.gosiInv ?? '', { type: 'number', ro: !can('hr.create') });
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('مطابقة فاتورة ', 'Reconcile the invoice of ')}${insurer()}</h2>
        <span class="sp"></span>
        <button class="btn sm" data-a="gvgosix" data-id="${run.id}">${ico('sheet', 16)}Excel</button>
      </header>
      <div class="row">
        ${fld(L('المسير', 'Payroll'), sel('gv_run', options, run.id, { on: 'gvpick' }))}
        <div data-form data-key="${run.id}">
          ${fld(L('مبلغ فاتورة التأمينات للشهر', localTerms('GOSI invoice amount for the month')), invoice)}
          <button class="btn primary" data-a="gvinv" data-id="${run.id}">${L('مطابقة', 'Reconcile')}</button>
        </div>
      </div>
      ${figures(run)}
      ${linesTable(run)}
      <p class="hint">${ratesHint()}</p>
    </section>
  `;
}

export function install(): void {
  ON.add({
    // The id is stored only in the callback, so the present payroll stays on screen until choose()
    // calls it. The second argument tells choose() which payroll is shown now.
    gvpick: (field) =>
      choose(field, shownRun()?.id ?? '', (id) => {
        UI.f['gvp'] = id;
        refresh();
      }),
  });
  // The field is read at the moment of the click and passed on as typed. saveInvoiceAmount does
  // the checking: it refuses negative or non-numeric text, rounds to two decimals and takes an
  // empty field as clearing the amount.
  ACT.add('hr.create', { gvinv: (button) => finish(() => saveInvoiceAmount(idOf(button), v('gv_inv'))) });
  // Exporting changes nothing, so the right to view is enough. An id without a payroll ends the
  // action before any workbook is built.
  ACT.add('hr.view', {
    gvgosix(button) {
      const run = payrollRun(idOf(button));
      return run && exportExcel(() => insuranceSheet(run));
    },
  });
}
