/*
 * Draws the list of studies and the page of one, and binds their buttons and fields to the
 * functions that change studies. The open study is known only by its id in `UI.f.fsid`; views and
 * actions look it up again each time, so a deleted study is noticed. Indicators are not stored:
 * `fsCalc` derives them whenever the list or the key figures are drawn. Typing redraws just the
 * key figures, while most other changes run through `finish`.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, yearsText } from '../../kernel/texts.ts';
import { project } from '../../ledger/lookups.ts';
import { cur, figs, M, ownOrder } from '../../shell/cells.ts';
import { closeButton, confirmed, openModal } from '../../shell/dialog.ts';
import { go, refresh } from '../../shell/frame.ts';
import { finish, guard, saved } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, type Field, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import { barButton } from '../bar-button.ts';
import { showProject } from '../projects/project-display.ts';
import { redrawLater } from '../redraw-later.ts';
import { type StatusText, statusDot } from '../status-dot.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import {
  addStudyRow,
  createStudy,
  deleteStudy,
  duplicateStudy,
  editStudy,
  openId,
  openStudy,
  projectFromStudy,
  removeStudyRow,
} from './studies.ts';
import { fsCalc, fsN, type StudyFigures } from './study-figures.ts';
import { fsInputs } from './study-inputs.ts';
import { install as report } from './study-report.ts';
import { fsSens, npvFigure } from './study-sensitivity.ts';
import { fsStatements } from './study-statements.ts';
import type { StudyList } from './study-templates.ts';
import { fsP, fsVerdict, fsY, ratio } from './study-verdict.ts';

/** The list of feasibility studies, and the page of one. */

function showStudy(id: string, tab: 'in' | 'out'): void {
  UI.f['fsid'] = id;
  UI.tab['fstab'] = tab;
  go('fstudy');
}

/* The list */

const RESULTS: Record<'g' | 'a' | 'r', StatusText> = {
  g: ['مجدية', 'Viable', 'g'],
  a: ['حدّية', 'Marginal', 'a'],
  r: ['غير مجدية', 'Not viable', 'r'],
};

/**
 * Figures are computed once for each row and drawing, so that the cells share one projection.
 */
type Row = FeasibilityStudy & { figures: StudyFigures };

/**
 * The second line joins the sector and the linked project; a missing sector or a project that
 * can't be found drops out together with its separator.
 */
function studyCell({ name, sector, proj }: Row): Html {
  const linked = project(proj);
  const details = [sector, linked && html`${L('مرتبطة بمشروع ', 'linked to ')}<span class="num">${linked.code}</span>`];
  return html`
    <b>${name || L('بدون اسم', 'Untitled')}</b>
    <span class="s">${html.join(details.filter(Boolean).map(ownOrder), ' · ')}</span>
  `;
}

/**
 * The template name travels in `data-t`, where `fsnew` reads it. Without a template the button is
 * the primary one and creates a blank study.
 */
const newStudy = (caption: string, template = ''): Html => html`
  <button class="btn${!template && ' primary'}" data-a="fsnew" data-t="${template}">
    ${ico(template ? 'copy' : 'plus', 16)}
    <span class="lbl">${caption}</span>
  </button>
`;

function studiesView(): ViewResult {
  // Last changed first. The timestamps are compared as text, and `toSorted` leaves the stored
  // order alone.
  const newest = S.feasibility.toSorted((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : 0));
  return {
    acts: html`${newStudy(L('مثال جاهز', 'Example'), 'lab')}${newStudy(L('دراسة جديدة', 'New study'))}`,
    body: html`
      <p class="hint">
        ${L(
          'قيّم أي استثمار قبل أن تبدأه: فرع جديد، خط إنتاج، معدات، أو مشروع كامل',
          'Appraise any investment before you commit: a new branch, product line, equipment or a whole venture',
        )}
      </p>
      ${
        newest.length
          ? studyTable(newest.map((study) => ({ ...study, figures: fsCalc(study) })))
          : emptyList(
              L('لا توجد دراسات بعد', 'No studies yet'),
              html`
                <p>${L('ابدأ بدراسة فارغة أو بمثال مكتمل تعدّل أرقامه.', 'Start blank or from a complete example you can edit.')}</p>
                ${newStudy(L('ابدأ من مثال', 'Start from an example'), 'lab')}
                ${newStudy(L('دراسة فارغة', 'Blank study'))}
              `,
            )
      }
    `,
  };
}

const studyTable = (rows: readonly Row[]): Html =>
  tbl(
    [
      { h: L('الدراسة', 'Study'), f: studyCell, value: ({ name }) => name },
      { h: L('الاستثمار', 'Investment'), n: true, f: ({ figures }) => M(figures.capTot, 0) },
      { h: L('صافي القيمة الحالية', 'NPV'), n: true, f: ({ figures }) => npvFigure(figures.npv) },
      { h: 'IRR', n: true, f: ({ figures }) => html`<span class="num">${fsP(figures.irr)}</span>` },
      { h: L('الاسترداد', 'Payback'), n: true, f: ({ figures }) => fsY(figures.payback) },
      {
        h: L('النتيجة', 'Result'),
        // Without an investment there is nothing to judge, so the state is grey and the verdict is
        // not asked for.
        f: ({ figures }) => statusDot(figures.capTot ? RESULTS[fsVerdict(figures).g] : ['غير مكتملة', 'Incomplete']),
      },
    ],
    rows,
    { click: 'fsopen' },
  );

/* One study */

const TONES = { g: '', a: 'warnc', r: 'bad' };

/**
 * Also called by `takeField`, which replaces the content of `#fskpis` with the result; it must
 * therefore return the inside of that element and not the element itself.
 */
function fsKpis(study: Readonly<FeasibilityStudy>): Html {
  const figures = fsCalc(study);
  const { npv, irr, eirr, mirr, payback, dpayback, pi, bep, bepY, mos, dscr, r, capTot } = figures;
  const { g, text } = fsVerdict(figures);
  const latin = (figure: string): Html => html`<span class="num">${figure}</span>`;
  // A cover of 1.2 is highlighted, exactly 1.25 is not. It is undefined when no year has debt
  // service, and then nothing is highlighted.
  const cover: Piece =
    dscr !== undefined && dscr < 1.25 ? html`<span class="worse">${ratio(dscr, 'x')}</span>` : ratio(dscr, 'x');
  // The line under the IRR shows the return on equity when there is one, otherwise the MIRR; a
  // study without a loan has no separate equity return. Break-even belongs to year `bepY`: the
  // third, or the last of a shorter study.
  return html`
    <ul class="checks">
      <li class="${TONES[g]}">
        ${ico(g === 'g' ? 'check' : 'alert', 17)}
        <span>
          <b>${text}</b>
          <br>
          ${L('معدل الخصم المستخدم ', 'Discount rate used ')}${latin(fsP(r, 2))}
          ${L(' · الاستثمار ', ' · Investment ')}${M(capTot, 0)} ${cur()}
        </span>
      </li>
    </ul>
    ${figs([
      [L('صافي القيمة الحالية (NPV)', 'Net present value (NPV)'), npvFigure(npv), cur()],
      [
        L('معدل العائد الداخلي (IRR)', 'Internal rate of return (IRR)'),
        latin(fsP(irr)),
        eirr === undefined ? html`MIRR ${latin(fsP(mirr))}` : html`${L('للملاك ', 'Equity ')}${latin(fsP(eirr))}`,
      ],
      [
        L('فترة الاسترداد', 'Payback'),
        fsY(payback),
        html`${L('المخصومة ', 'Discounted ')}${dpayback === undefined ? '—' : M(dpayback, 1)}`,
      ],
      [L('مؤشر الربحية', 'Profitability index'), latin(ratio(pi)), L('أكبر من 1 = مجدٍ', 'Above 1 = viable')],
      [
        html`${L('التعادل (السنة ', 'Break-even (year ')}${bepY})`,
        bep === undefined ? '—' : M(bep, 0),
        html`${L('هامش الأمان ', 'Margin of safety ')}${latin(fsP(mos, 0))}`,
      ],
      [
        L('تغطية خدمة الدين', 'Debt service cover'),
        html`<span class="num">${cover}</span>`,
        L('أدنى سنة · البنوك تطلب 1.25 فأكثر عادة', 'Lowest year · banks usually ask 1.25+'),
      ],
    ])}
  `;
}

/**
 * The keys are the tab names used in `studyView` and stored in `UI.tab.fstab`, so a new tab needs
 * an entry in both places.
 */
const TABS = { in: fsInputs, out: fsStatements, sens: fsSens };

function studyView(): ViewResult {
  const study = openStudy();
  if (!study) {
    // The open study may be gone, for example after its deletion. The route is corrected in place
    // and the list becomes the result of this same drawing.
    UI.route = 'feasibility';
    return studiesView();
  }
  const details: Piece[] = [
    study.sector,
    yearsText(fsN(study.years)),
    html`${L('من ', 'from ')}<span class="num">${study.start}</span>`,
  ];
  // No stored tab means the assumptions, and so does a name that `TABS` doesn't know.
  const draw = TABS[(UI.tab['fstab'] ?? 'in') as keyof typeof TABS] ?? fsInputs;
  return {
    acts: html`
      ${barButton('fsprint', 'print', L('تقرير للطباعة', 'Printable report'))}
      ${barButton('fsxl', 'sheet', 'Excel')}
      ${barButton('fsmore', 'sliders', L('المزيد', 'More'))}
    `,
    body: html`
      <header class="phead">
        <button class="btn ghost sm back" data-a="go" data-r="feasibility">
          ${L('→', '←')} ${L('كل الدراسات', 'All studies')}
        </button>
        <h2>${study.name || L('دراسة جدوى', 'Feasibility study')}</h2>
        <p>${html.join(details.filter(Boolean).map(ownOrder), ' · ')}</p>
      </header>
      <div id="fskpis" class="stacked">${fsKpis(study)}</div>
      ${tabs(
        'fstab',
        [
          ['in', L('الافتراضات', 'Assumptions')],
          ['out', L('القوائم والتدفقات', 'Statements & cash flows')],
          ['sens', L('الحساسية والسيناريوهات', 'Sensitivity & scenarios')],
        ],
        'in',
      )}
      ${draw(study)}
    `,
  };
}

/** Saves every keystroke. The key figures follow once nothing has been typed for a moment. */
function takeField({ value }: Field, path: string): void {
  // The order matters: without the right nothing is changed, and a path whose row has been removed
  // ends here before anything is saved.
  if (!can('gl.create') || !editStudy(openId(), path, value) || !saved()) return;
  // A change of rate mode redraws the screen; other fields leave the inputs alone while the user
  // is typing.
  if (path === 'rmode') refresh();
  redrawLater(250, () => {
    // Looked up after the delay, since by then the study may have been deleted or another one
    // opened.
    const study = openStudy();
    if (study) redraw('fskpis', fsKpis(study));
  });
}

function studyOptions(): void {
  const study = openStudy();
  if (!study) return;
  // A study whose project no longer exists counts as not linked and can be approved again, which
  // matches the check in `projectFromStudy`.
  const linked = project(study.proj);
  openModal({
    title: L('خيارات الدراسة', 'Study options'),
    body: html`
      <div class="stacked">
        <button class="btn" data-a="fsdup">${L('نسخ الدراسة لمقارنة بديل آخر', 'Duplicate to compare another option')}</button>
        ${
          linked
            ? html`
                <button class="btn" data-a="projcard" data-id="${linked.id}">
                  ${L('فتح المشروع المرتبط', 'Open the linked project')}
                </button>
              `
            : html`
                <button class="btn" data-a="fsproj">
                  ${L('اعتماد الدراسة وإنشاء مشروع منها', 'Approve and create a project')}
                </button>
              `
        }
        <button class="btn danger" data-a="fsdel">${L('حذف الدراسة', 'Delete the study')}</button>
      </div>
    `,
    foot: closeButton(L('إغلاق', 'Close')),
  });
}

function deleteOpen(): void {
  // The page is left only when the deletion succeeded; otherwise the study stays open.
  if (finish(() => deleteStudy(openId()))) go('feasibility');
}

function approve(): void {
  const done = L('أُنشئ المشروع بميزانية الاستثمار', 'Project created with the investment budget');
  if (!finish(() => projectFromStudy(openId()), done)) return;
  // The tab is chosen before `showProject` is called, so the project opens on it.
  UI.tab['ptab'] = 'ov';
  // `projectFromStudy` has just written the new id into the study, so it is read from there.
  showProject(openStudy()?.proj ?? '');
}

/**
 * The view names must equal the routes `feasibility` and `fstudy` of the menu. Opening a study and
 * its options are bound without a right, the changing actions under `gl.create`; `takeField` is
 * bound without one and checks it itself.
 */
export function install(): void {
  VIEWS.add({ feasibility: studiesView, fstudy: studyView });
  ON.add({ fs: takeField });
  ACT.add(null, { fsopen: (row) => showStudy(idOf(row), 'in'), fsmore: studyOptions });
  ACT.add('gl.create', {
    fsnew({ dataset }) {
      const study = guard(() => createStudy(dataset['t']));
      // An example already has figures, so it opens on its statements; a blank study opens on the
      // assumptions to be filled in.
      if (study) showStudy(study.id, dataset['t'] ? 'out' : 'in');
    },
    // `data-k` names the list to extend. The cast checks nothing, so the buttons must carry a
    // valid `StudyList` key.
    fsadd: ({ dataset }) => finish(() => addStudyRow(openId(), dataset['k'] as StudyList)),
    fsrm: (button) => finish(() => removeStudyRow(openId(), button.dataset['k'] as StudyList, idOf(button))),
    fsdup: () =>
      finish(
        () => {
          // The copy becomes the open study, on the same tab. If copying fails, the assignment is
          // never reached and the original stays open.
          UI.f['fsid'] = duplicateStudy(openId()).id;
        },
        L('أُنشئت نسخة للمقارنة', 'Copy created for comparison'),
      ),
    fsdel: (button) => confirmed(button, L('تأكيد الحذف', 'Confirm')) && deleteOpen(),
    fsproj: approve,
  });
  report();
}
