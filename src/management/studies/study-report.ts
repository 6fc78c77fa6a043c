/*
 * Prints the open study as a standalone page and exports it as a workbook. `install` registers
 * both actions, and each looks up the open study at the moment it runs. Printing opens the window
 * first, fills it with markup assembled from the calculated figures, the entered assumptions, the
 * statements and the scenarios, and then adds the styles and fonts. The order matters, because the
 * browser ties permission for the window to the click.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { elementOf, markupOf } from '../../kernel/morph.ts';
import { P, S } from '../../kernel/state.ts';
import { L, nm, yearsText } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { exportExcel } from '../../output/workbooks/export-excel.ts';
import { cur, M, ownOrder } from '../../shell/cells.ts';
import { toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { drawAll } from '../../shell/tables/more-rows.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import { openStudy } from './studies.ts';
import { fsCalc, fsN } from './study-figures.ts';
import look from './study-report.css?inline';
import { scenarioPanel } from './study-sensitivity.ts';
import { statementTables } from './study-statements.ts';
import { fsP, fsVerdict, ratio } from './study-verdict.ts';
import { studySheet } from './study-workbook.ts';

/** The printed report of a feasibility study, and its workbook. */

const latin = (text: string | number): Html => html`<span class="num">${text}</span>`;

function keyFigures(study: Readonly<FeasibilityStudy>): Html {
  // Calculated without a shock, so these are the figures of the assumptions as entered. `payback`
  // is undefined when the outlay isn't recovered, which is shown as a dash.
  const { npv, irr, r, payback, pi, capTot } = fsCalc(study);
  const figures: readonly (readonly [Piece, Piece])[] = [
    ['NPV', html`${M(npv, 0)} ${cur()}`],
    ['IRR', latin(fsP(irr))],
    [L('معدل الخصم', 'Discount rate'), latin(fsP(r, 2))],
    [L('الاسترداد', 'Payback'), payback === undefined ? '—' : M(payback, 1)],
    [L('مؤشر الربحية', 'Profitability index'), latin(ratio(pi))],
    [L('الاستثمار', 'Investment'), M(capTot, 0)],
  ];
  return html`
    <dl>
      ${figures.map(
        ([name, value]) => html`
          <div>
            <dt>${name}</dt>
            <dd>${value}</dd>
          </div>
        `,
      )}
    </dl>
  `;
}

function assumptions({ years, ramp1, ramp2, infl, wc, tax, loan, lr, lt }: Readonly<FeasibilityStudy>): Html {
  // Percentages are printed just as they were entered, so ramps of 70 and 90 read "70% / 90%".
  // Only values that are formatted as amounts or as year counts pass through `fsN` first.
  const rows: readonly (readonly [Piece, Piece])[] = [
    [L('مدة الدراسة', 'Period'), yearsText(fsN(years))],
    [L('نسبة التشغيل سنة 1 / 2', 'Capacity year 1 / 2'), html`${latin(`${ramp1}%`)} / ${latin(`${ramp2}%`)}`],
    [L('التضخم في التكاليف', 'Cost inflation'), latin(`${infl}%`)],
    [L('رأس المال العامل', 'Working capital'), html`${latin(`${wc}%`)} ${L('من الإيرادات', 'of revenue')}`],
    [L('الضريبة', 'Tax'), latin(`${tax}%`)],
    [L('القرض', 'Loan'), html`${M(fsN(loan), 0)} ${latin(`@ ${lr}%`)} / ${yearsText(fsN(lt))}`],
  ];
  return html`
    <section>
      <h2>${L('الافتراضات الرئيسية', 'Key assumptions')}</h2>
      <table>
        <thead>
          <tr>
            <th>${L('البند', 'Item')}</th>
            <th class="n">${L('القيمة', 'Value')}</th>
          </tr>
        </thead>
        <tbody>
          ${rows.map(
            ([name, value]) => html`
              <tr>
                <td>${name}</td>
                <td class="n">${value}</td>
              </tr>
            `,
          )}
        </tbody>
      </table>
    </section>
  `;
}

function report(study: Readonly<FeasibilityStudy>): Html {
  const figures = fsCalc(study);
  const { g, text } = fsVerdict(figures);
  // `drawAll` works on elements, not on markup. The tables are therefore built as an element,
  // completed, and only then turned back into markup below; taking the markup earlier would lose
  // what `drawAll` changes.
  const tables = elementOf(html`<div>${statementTables(study, figures)}${scenarioPanel(study)}</div>`);
  drawAll(tables);
  // Empty parts are dropped before joining, so a study without a sector leaves no stray separator.
  const head = [nm(S.settings.company), study.sector, latin(todayISO())].filter(Boolean).map(ownOrder);
  return html`
    <h1>${study.name}</h1>
    <p>${html.join(head, ' · ')}</p>
    <p class="verdict ${g}">${text}</p>
    ${keyFigures(study)}
    ${assumptions(study)}
    ${markupOf(tables)}
    <footer>
      ${L(
        'أُعدت بواسطة ترقل. التقديرات مبنية على الافتراضات المدخلة وليست ضماناً للنتائج.',
        'Prepared with Tarqel. Projections rest on the assumptions entered and are not a guarantee of results.',
      )}
    </footer>
  `;
}

/** Opens the report in a new window, which prints itself and stays open. */
async function printStudy(study: Readonly<FeasibilityStudy>): Promise<void> {
  // Browsers allow the window only directly after the click, before anything is loaded.
  const page = window.open('', '_blank');
  // `window.open` returns null when the browser blocks the window.
  if (!page) {
    toast(L('اسمح بالنوافذ المنبثقة للطباعة', 'Allow pop-ups to print'), true);
    return;
  }
  const { document: paper } = page;
  paper.title = study.name;
  paper.documentElement.lang = P.lang;
  paper.documentElement.dir = P.lang === 'en' ? 'ltr' : 'rtl';
  // The element comes from this window, and `adoptNode` hands it over to the document of the new
  // one.
  paper.body.append(paper.adoptNode(elementOf(html`<main>${report(study)}</main>`)));
  // The page gets its layout before the fonts are loaded, so it isn't unstyled while the import is
  // pending.
  const style = paper.createElement('style');
  style.textContent = look;
  paper.head.append(style);
  const { FONT_FACES } = await import('../../output/print/font-faces.ts');
  // Assigning `textContent` replaces the whole sheet, so `look` has to be included again.
  style.textContent = FONT_FACES + look;
  // The delay leaves the browser time to apply the fonts and lay out the page before the print
  // dialog opens.
  setTimeout(() => page.print(), 600);
}

export function install(): void {
  // Wraps an action so that it runs on the study open at the click, not at installation, and does
  // nothing when none is open.
  const withOpen = (run: (study: Readonly<FeasibilityStudy>) => unknown) => () => {
    const study = openStudy();
    return study && run(study);
  };
  ACT.add(null, { fsprint: withOpen(printStudy), fsxl: withOpen((study) => exportExcel(() => studySheet(study))) });
}
