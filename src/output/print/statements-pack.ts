/*
 * Adds a button for the financial statements to the reports, asks for the options in a dialog and
 * turns them into a downloaded PDF. The registered actions run in two steps: one opens the form,
 * the other reads it, keeps the answers in UI.fsp and starts the PDF. The next opening of the form
 * is filled from that same state. Page numbers can be written only when the sheets exist as
 * elements, so this happens between laying them out and making the file.
 */
import { html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { CURU, S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { REPORT_ACTS } from '../../reports/catalogue.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { chk, fld, inp, sel, ticked, v, vn } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { tell, toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import type { StatementsPackOptions } from '../statements/statements-table.ts';
import { loadPDF } from './print.ts';

/** The financial statements as one PDF: options dialog and download. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The options used last. */
    fsp?: StatementsPackOptions;
  }
}

function fsForm(): void {
  // Undefined until the form has been sent once; the fields then fall back to today, the current
  // user or a default. The ?? keeps a stored 0 for decimals, an unticked comparison and an emptied
  // approval date as they were.
  const last = UI.fsp;
  openModal({
    cls: 'mid',
    title: L('القوائم المالية الكاملة (PDF)', 'Full financial statements (PDF)'),
    body: html`
      <p class="hint">
        ${L(
          'غلاف وفهرس، ثم قائمة المركز المالي، وقائمة الربح أو الخسارة (IFRS 18)، وقائمة التغيرات في حقوق الملكية، وقائمة التدفقات النقدية، والإيضاحات مع توقيعات الاعتماد. كل قائمة في صفحة مستقلة.',
          'Cover and contents, then financial position, profit or loss (IFRS 18), changes in equity, cash flows and notes with approval signatures. Each statement on its own page.',
        )}
      </p>
      <div class="fgrid">
        ${fld(L('القوائم كما في', 'Statements as at'), inp('fs_to', last?.to ?? todayISO(), { type: 'date' }), '', true)}
        ${fld(L('تاريخ الاعتماد', 'Approval date'), inp('fs_ad', last?.adate ?? todayISO(), { type: 'date' }))}
        ${fld(L('المدير المالي', 'Chief Financial Officer'), inp('fs_prep', last?.prep ?? nm(CURU)))}
        ${fld(L('المدير العام', 'General Manager'), inp('fs_appr', last?.appr))}
        ${fld(
          L('الكسور العشرية', 'Decimals'),
          sel(
            'fs_dp',
            [
              [0, L('أرقام صحيحة', 'Whole numbers')],
              [2, L('خانتان عشريتان', 'Two decimals')],
            ],
            last?.dp ?? 0,
          ),
        )}
        ${chk('fs_cmp', last?.cmp ?? true, L('مقارنة بالسنة السابقة', 'Compare with prior year'))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="fspackgo">${ico('dl', 16)}${L('تنزيل PDF', 'Download PDF')}</button>
      <button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>
    `,
  });
}

/** Creates the PDF and saves it. */
async function fsPDF(options: StatementsPackOptions): Promise<void> {
  toast(L('جارٍ تجهيز القوائم المالية…', 'Preparing the financial statements…'));
  try {
    const company = nm(S.settings.company);
    const { fsBuild, withSheets, pdfOf } = await loadPDF();
    const { name, markup } = fsBuild(options);
    const file = await withSheets(markup, (sheets) => {
      // The first sheet bearing the key counts, so a statement running over several sheets is
      // listed at its start. Behind one cover and one contents sheet the first statement has index
      // 2 and is listed as 3.
      for (const entry of sheets.flatMap((sheet) => [...sheet.querySelectorAll<HTMLElement>('[data-page]')])) {
        const first = sheets.findIndex((sheet) => sheet.dataset['statement'] === entry.dataset['page']);
        entry.textContent = String(first + 1);
      }
      // The cover has index 0 and gets no number, yet it is counted: the sheet after it shows 2,
      // in step with the contents.
      for (const [i, sheet] of sheets.entries()) if (i) sheet.append(elementOf(html`<p class="fs-no">${i + 1}</p>`));
      return pdfOf(sheets, name);
    });
    await deliverFile(`${company} - ${name}.pdf`, file);
  } catch (error) {
    // Failures while loading, building or saving end here as a message, so callers need not catch
    // them.
    tell(error);
  }
}

export function install(): void {
  REPORT_ACTS.add(
    'statements',
    () => html`
      <button class="btn primary" data-a="fspack">
        ${ico('dl', 16)}
        <span class="lbl">${L('القوائم المالية PDF', 'Financial statements PDF')}</span>
      </button>
    `,
  );
  ACT.add('reports.view', {
    fspack: fsForm,
    fspackgo() {
      // The fields are read before closeModal runs, since their values live in the form.
      UI.fsp = {
        to: v('fs_to') || todayISO(),
        adate: v('fs_ad'),
        prep: v('fs_prep'),
        appr: v('fs_appr'),
        dp: vn('fs_dp'),
        cmp: ticked('fs_cmp'),
      };
      closeModal();
      return fsPDF(UI.fsp);
    },
  });
}
