import { changeRun, PAY_COLUMNS } from '../../documents/payroll/payroll-view.ts';
import { VIEW_MORE, VIEW_PANELS } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { CO_ID } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { payrollRun } from '../../ledger/lookups.ts';
import { isOpenDraft } from '../../ledger/payroll/payroll-run.ts';
import type { PayLine, PayrollRun } from '../../ledger/records.ts';
import { FORMS } from '../../output/forms/form.ts';
import { askWith } from '../../shell/dialog.ts';
import { ico, iconButton } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { EDITION } from '../../tenancy/edition.ts';
import { wageFileName } from '../compliance/wage-file.ts';
import { gapsText, undatedText, undeductedText } from './payroll-gaps.ts';
import { recalculating } from './payroll-link.ts';

/** What human resources add to the view of a payroll run. */

const payslipButton = (run: PayrollRun, line: PayLine): Html =>
  iconButton('pfpdf', ico('receipt', 16), L('قسيمة الراتب', 'Payslip'), html` data-k="payslip" data-id="${run.id}|${line.emp}"`);

function runButtons(run: PayrollRun): Html | undefined {
  if (isOpenDraft(run)) return recalcButton(run.id);
  if (run.status !== 'posted') return undefined;
  return html`<button class="btn" data-a="hwps" data-id="${run.id}">${ico('sheet', 16)}${wageFileName()}</button>`;
}

const recalcButton = (id: string): Html =>
  html`<button class="btn" data-a="hprrecalc" data-id="${id}">${L('إعادة الاحتساب', 'Recalculate')}</button>`;

/** What a draft leaves out. It stands on top of the draft's view, so that approvers see it as well. */
function gapsPanel(run: PayrollRun): Html {
  const gaps = gapsText(run, true).split('\n').filter(Boolean);
  const notes = [undatedText(run), undeductedText(run)].filter(Boolean);
  return html`
    ${gaps.map((gap) => html`<p class="warn">${gap}</p>`)}
    ${notes.map((note) => html`<p class="note">${note}</p>`)}
  `;
}

/** What a draft leaves out by now. While it is open, the page doesn't load by itself what other users change. */
async function presentGaps(id: string): Promise<string> {
  await EDITION.storage.fetch(CO_ID);
  return gapsText(payrollRun(id));
}

/** Asks before a run is posted that leaves something out. */
function askForGaps(id: string, gaps: string): void {
  askWith(html`
    <span class="said">${gaps}</span>
    ${recalcButton(id)}
    <button class="btn danger" data-a="prpost" data-id="${id}" data-anyway>${L('ترحيل على أي حال', 'Post anyway')}</button>
  `);
}

const recalculate = (button: HTMLElement): Promise<void> =>
  changeRun(button, () => recalculating(idOf(button)), L('تمت إعادة احتساب المسير', 'Payroll recalculated'));

export function install(): void {
  PAY_COLUMNS.add('payslips', (run) =>
    run.status === 'posted' && FORMS.has('payslip') ? { h: '', f: (line) => payslipButton(run, line) } : undefined,
  );
  VIEW_MORE.add('hr', (kind, record) => (kind === 'payroll' ? runButtons(record) : undefined));
  VIEW_PANELS.add('payroll gaps', (kind, record) => (kind === 'payroll' ? gapsPanel(record) : undefined));
  ACT.wrap('prpost', 'payroll gaps', (earlier) => async (button, event) => {
    const gaps = button.dataset['anyway'] === undefined && (await presentGaps(idOf(button)));
    // The user may have closed the draft meanwhile.
    if (!button.isConnected) return;
    if (gaps) askForGaps(idOf(button), gaps);
    else await earlier(button, event);
  });
  ACT.add('hr.create', { hprrecalc: recalculate });
}
