/*
 * Puts a check in front of the `hwps` action that exports a salary file. If lines would be
 * rejected, a dialog lists them instead of exporting; its button triggers the same action again
 * with a force mark, which skips the check. Once the wrapped action reports success, the time is
 * stored on the run, and the obligations calendar takes that as proof of the upload.
 */
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { ctyP } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import { employee, payrollRun } from '../../ledger/lookups.ts';
import type { Employee, PayrollRun } from '../../ledger/records.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { guard } from '../../shell/guard.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import { empCell } from '../module-kit.ts';
import { issueList } from './compliance-employees.ts';
import { GV, gvIssues } from './government-checks.ts';

/** Checks a salary file before it is exported: banks reject single lines without saying so in time. */

const isRejected = ({ iban, idNo }: Employee): boolean => !GV.ibanOk(iban) || !idNo || (GV.ksa() && !GV.idOk(idNo));

/** The employees of a run whose lines would be rejected. */
export const rejectedLines = ({ lines }: Readonly<PayrollRun>): Employee[] =>
  lines.flatMap(({ emp }) => employee(emp) ?? []).filter(isRejected);

/**
 * Shows only issues on the two fields that can get a line rejected. Their severity is raised to
 * `bad`, so a shared IBAN, elsewhere a warning, looks as serious as the rest.
 */
function rejectedDialog(id: string, employees: readonly Employee[]): void {
  const today = todayISO();
  const problems = (person: Employee) =>
    gvIssues(person, today)
      .filter(({ k }) => k === 'iban' || k === 'idNo')
      .map((issue) => ({ ...issue, sev: 'bad' as const }));
  openModal({
    cls: 'mid',
    title: L('سطور سيرفضها رفع حماية الأجور', 'Lines the WPS upload will reject'),
    body: html`
      <p class="warn">
        ${L(
          'في هذه السطور آيبان أو رقم هوية غير صحيح، وسيرفضها البنك. صححها ثم صدّر الملف.',
          'These lines have an invalid IBAN or ID and will be rejected by the bank. Fix them, then export.',
        )}
      </p>
      ${tbl(
        [
          { h: L('الموظف', 'Employee'), f: (person) => empCell(person.id) },
          { h: L('المشكلة', 'Problem'), f: (person) => issueList(problems(person)) },
        ],
        employees,
        { click: 'hprof' },
      )}
    `,
    foot: html`
      <button class="btn" data-a="hwps" data-id="${id}" data-force>${L('تصدير على أي حال', 'Export anyway')}</button>
      ${closeButton(L('سأصححها', 'I will fix them'))}
    `,
  });
}

/** Remembers when the file was delivered, which completes the month's obligation. */
function markExported(id: string): void {
  // Without the right to create, the file has still been delivered, but the run stays unmarked.
  const run = payrollRun(id);
  if (!run || !can('hr.create')) return;
  guard(() => {
    keep(run).wpsAt = nowISO();
  });
  refresh();
}

export function install(): void {
  // The wrapper sees both the first click and the forced one from the dialog.
  ACT.wrap('hwps', 'rejected lines', (earlier) => async (button, event) => {
    const id = idOf(button);
    const run = payrollRun(id);
    // `data-force` has no value and reads as an empty text, so it must be compared with undefined;
    // a test for truthiness would reopen the dialog endlessly. Countries without a wage protection
    // file skip the check.
    const rejected = run && ctyP().wps && button.dataset['force'] === undefined ? rejectedLines(run) : [];
    // A run that is not posted or a file that was not delivered makes the earlier action return
    // false, and nothing is marked.
    if (rejected.length) rejectedDialog(id, rejected);
    else if (await earlier(button, event)) markExported(id);
  });
}
