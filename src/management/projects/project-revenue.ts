/*
 * Shows the billing tab of a project and prepares the draft entry that brings recorded revenue in
 * line with what was earned. The tab draws from metrics it is given, but the dialog works them out
 * again for the entry date, which may not be today. From the button, control goes to
 * prepareAdjustment, then to showAmounts on each change of date, and finally to createAdjustment,
 * which recalculates once more before it hands the fields to adjustRevenue. Between these steps
 * the state lives in the dialog's own fields and in the open project's id.
 */
import { newestFirst } from '../../documents/document-list.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { isPostingDay } from '../../ledger/posting/posting.ts';
import type { AccountType, Project } from '../../ledger/records.ts';
import { D, docNo, fact, figs, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, type Option, sel, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, ON } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import type { ProjectMetrics } from './earned-value.ts';
import { explained, openId, openProject } from './project-display.ts';
import { projectInvoices } from './project-invoices.ts';
import {
  type Adjustment,
  adjustRevenue,
  isAsset,
  isByHand,
  metricsOn,
  needsAdjustment,
  waitingAdjustment,
} from './revenue-adjustment.ts';

/** What was billed for a project, and what it has earned by its stage of completion. */

const figures = ({ p, CV, bill }: ProjectMetrics): Html =>
  figs([
    [
      L('المفوتر (صافي)', 'Billed (net)'),
      M(bill.net, 0),
      CV !== 0 && html`${pmPct(bill.net / CV)} ${L('من العقد', 'of contract')}`,
    ],
    [L('المحصّل', 'Collected'), M(bill.coll, 0), html`${L('المتبقي على العميل ', 'Outstanding ')}${M(bill.open, 0)}`],
    [L('المحتجزات', 'Retention'), M(bill.ret, 0), html`<span class="num">${p.ret ?? 0}%</span> ${L('من المفوتر', 'of billed')}`],
    [L('المتبقي للفوترة', 'Left to bill'), M(r2(CV - bill.net), 0)],
  ]);

/** The button that prepares the entry, or where the prepared one waits. */
function nextStep(m: ProjectMetrics): Html | false {
  // Checked first: while a draft waits, the button stays away, so the same difference isn't
  // prepared a second time from this tab.
  if (waitingAdjustment(m.p.id))
    return html`
      <p class="hint">
        ${L('مسودة قيد التسوية بانتظار الترحيل في القيود اليومية.', 'The draft adjusting entry waits in Journal entries to be posted.')}
      </p>
    `;
  // Gives false when there is nothing to adjust, and the panel then ends with its figures.
  return (
    needsAdjustment(m) &&
    html`
      <div class="row">
        <button class="btn primary" data-a="pmrev">${L('إعداد قيد التسوية', 'Prepare the adjusting entry')}</button>
        <span class="hint">
          ${L('يُنشأ مسودة قيد تراجعها ثم ترحّلها.', 'Creates a draft entry for you to review and post.')}
        </span>
      </div>
    `
  );
}

/**
 * Sets the revenue earned against the revenue recorded. As the notes in the panel put it, a cost
 * of 400 out of an expected 1,000 is 40% progress, and a contract of 2,000 has then earned 800.
 * This accounting progress is `POC`, a different metric from the `phys` that the progress columns
 * show. A closed project gets another note, because its revenue no longer follows that rule.
 */
function revenuePanel(m: ProjectMetrics): Html {
  // The amount has no sign; the colour here and the caption chosen by isAsset tell which side it
  // is on.
  const difference = html`<span class="num ${m.adj < 0 ? 'worse' : 'good'}">${M(Math.abs(m.adj), 0)}</span>`;
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الإيراد حسب نسبة الإنجاز (IFRS 15)', 'Revenue by stage of completion (IFRS 15)')}</h2>
      </header>
      <p class="hint">
        ${L(
          'طريقة التكلفة إلى التكلفة: نسبة الإنجاز = التكلفة الفعلية ÷ التكلفة المتوقعة عند الإنجاز',
          'Cost-to-cost: progress = actual cost ÷ estimate at completion',
        )}
      </p>
      ${explained([
        [L('نسبة الإنجاز المحاسبية', 'Accounting progress'), pmPct(m.POC, 1), html`${M(m.AC, 0)} ÷ ${M(m.EAC, 0)}`],
        [
          L('الإيراد المستحق', 'Revenue earned'),
          M(m.earned, 0),
          m.p.status === 'closed'
            ? L('المشروع مغلق: ما فُوتر أو سُجّل له', 'Closed project: what was billed or recorded')
            : L('قيمة العقد × نسبة الإنجاز', 'Contract × progress'),
        ],
        [
          L('الإيراد المسجّل في الدفاتر', 'Revenue recorded'),
          M(m.recog, 0),
          L('على حسابات الإيرادات بالمشروع', 'On revenue accounts for the project'),
        ],
        [
          isAsset(m)
            ? L('أصل عقد (إيراد غير مفوتر)', 'Contract asset (unbilled)')
            : L('التزام عقد (فوترة مقدمة)', 'Contract liability (billed ahead)'),
          difference,
          m.adj ? L('الفرق المطلوب تسويته', 'Difference to adjust') : L('لا فرق', 'No difference'),
        ],
      ])}
      ${nextStep(m)}
    </section>
  `;
}

/**
 * Lists a document as soon as one of its lines belongs to the project. The total and the balance
 * are those of the whole document, so an invoice shared by two projects appears in full under
 * both, while the billed figures above count just the project's share.
 */
function invoicesPanel({ p }: ProjectMetrics): Html {
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('فواتير المشروع', 'Project invoices')}</h2>
      </header>
      ${tbl(
        [
          { h: L('الرقم', 'No.'), f: ({ no }) => docNo(no) },
          { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
          { h: L('النوع', 'Type'), f: ({ kind }) => (kind === 'cn' ? L('إشعار دائن', 'Credit note') : L('فاتورة', 'Invoice')) },
          { h: L('الإجمالي', 'Total'), n: true, f: (sale) => M(docTotals(sale).total) },
          { h: L('المتبقي', 'Balance'), n: true, f: (sale) => M(leftOf(sale)) },
        ],
        newestFirst(projectInvoices(p.id)),
        { emptyT: L('لا توجد فواتير على المشروع', 'No invoices on this project') },
      )}
    </section>
  `;
}

export const billingTab = (m: ProjectMetrics): Html => html`
  ${figures(m)}
  ${revenuePanel(m)}
  ${invoicesPanel(m)}
`;

/**
 * Offers the accounts of one type, so that the form can't present a liability where a contract
 * asset is meant.
 */
const accountsOf = (type: AccountType): Option[] => OPT.accs((account) => account.type === type);

/** The amounts on the entry date and the fields. The accounts depend on which side the difference is on. */
function adjustmentForm(project: Readonly<Project>, { date, revenue, balance }: Adjustment): Html {
  // Worked out for the entry date and not taken from the tab, whose metrics may be for another
  // day.
  const m = metricsOn(date, project);
  // The caption and the account list are chosen together, as they must agree. A new date can move
  // the difference to the other side, and then both change.
  const [caption, accounts]: [Piece, Option[]] = isAsset(m)
    ? [L('حساب أصل العقد (إيرادات مستحقة غير مفوترة)', 'Contract asset account (unbilled revenue)'), accountsOf('asset')]
    : [L('حساب التزام العقد (إيرادات مقدمة)', 'Contract liability account (deferred revenue)'), accountsOf('liability')];
  // `data-v` keeps the adjustment as a plain number for createAdjustment to compare. Reading the
  // displayed text instead would miss changes that the formatting hides. The id and the attribute
  // must stay as they are for that check to work.
  return html`
    <dl class="facts" id="pmr_shown" data-v="${m.adj}">
      ${fact(L('الإيراد المستحق', 'Revenue earned'), M(m.earned))}
      ${fact(L('المسجّل', 'Recorded'), M(m.recog))}
      ${fact(L('التسوية', 'Adjustment'), M(m.adj))}
      ${fact(L('المبالغ حتى', 'Amounts up to'), D(date))}
    </dl>
    <div class="fgrid">
      ${fld(L('حساب الإيراد', 'Revenue account'), sel('pmr_rev', accountsOf('revenue'), revenue, { ph: '—' }), 'full', true)}
      ${fld(caption, sel('pmr_bal', accounts, balance, { ph: '—' }), 'full', true)}
      ${fld(L('تاريخ القيد', 'Entry date'), inp('pmr_date', date, { type: 'date', on: 'pmrdate' }), '', true)}
    </div>
    ${
      isByHand(m) &&
      html`
        <p class="hint">
          ${L(
            'نسبة الإنجاز مُدخلة يدوياً ولا تُحفظ قيمها السابقة: تُحسب هذه المبالغ بنسبة اليوم أياً كان تاريخ القيد. إن كانت مختلفة في ذلك التاريخ فصحّح المبلغ في المسودة.',
            "Progress is entered by hand, and earlier values are not kept: these amounts follow today's, whatever the entry date. If it was different on that day, correct the amount in the draft.",
          )}
        </p>
      `
    }
    <p class="hint">
      ${L(
        'من الممارسات المعتادة عكس هذا القيد أول الفترة التالية ثم إعادة احتسابه في نهايتها.',
        'It is common practice to reverse this entry at the start of the next period and recalculate at its end.',
      )}
    </p>
  `;
}

function prepareAdjustment(): void {
  // The project is looked up again by the id in the interface state, and without one no dialog
  // opens. The form starts with today and with the account that has the role `project_rev`, if
  // there is one. The balance account starts empty, so the user has to choose it.
  const project = openProject();
  if (!project) return;
  openModal({
    title: L('قيد تسوية الإيراد حسب نسبة الإنجاز', 'Stage-of-completion revenue adjustment'),
    body: adjustmentForm(project, { date: todayISO(), revenue: openBooks.role('project_rev') ?? '', balance: '' }),
    foot: html`
      <button class="btn primary" data-a="pmrevgo">
        ${L('إنشاء مسودة القيد', 'Create draft entry')}
      </button>
      ${closeButton()}
    `,
  });
}

/**
 * Reads the fields by the ids that adjustmentForm gives them, so this works while the dialog is
 * open. The same values fill the form again when it is redrawn, which is how the chosen accounts
 * outlast a change of date.
 */
const entered = (): Adjustment => ({ date: v('pmr_date'), revenue: v('pmr_rev'), balance: v('pmr_bal') });

/** The amounts follow the entry date. */
function showAmounts(): void {
  // With no open project, or a date that isPostingDay rejects, such as one half typed, the form
  // and its amounts stay as they are.
  const project = openProject();
  if (project && isPostingDay(v('pmr_date'))) redraw('mb', adjustmentForm(project, entered()), true);
}

/** Somebody else may have changed the difference since the dialog has shown it: then nothing is created yet. */
function createAdjustment(): void {
  // A function and not a value, because it has to read the page twice: redrawing the form replaces
  // the number.
  const shown = (): string | undefined => document.getElementById('pmr_shown')?.dataset['v'];
  // Must come before showAmounts. Read afterwards, the new number would be compared with itself
  // and no change would ever be noticed.
  const before = shown();
  showAmounts();
  // If the dialog showed 300 and the difference is now 250, this stops and leaves 250 on screen.
  // Pressing the button again then compares 250 with 250 and goes on. A change of side is caught
  // as well, since the number keeps its sign.
  if (shown() !== before) {
    toast(
      L(
        'تغيّرت المبالغ. راجعها مع الحسابين، ثم أنشئ المسودة',
        'The amounts have changed. Check them and the accounts, then create the draft',
      ),
      true,
    );
    return;
  }
  // The fields are read inside the callback, after any redraw, so the entry is made from what the
  // form holds at that moment.
  finish(
    () => adjustRevenue(openId(), entered()),
    L('أُنشئت مسودة القيد في القيود اليومية', 'Draft entry created in Journal entries'),
  );
}

/**
 * The keys must match the names in the markup: `pmrev` and `pmrevgo` are the `data-a` of the two
 * buttons, and `pmrdate` is the `on` of the date field. Both actions are registered under
 * `gl.create`, since together they lead to a journal entry.
 */
export function install(): void {
  ACT.add('gl.create', { pmrev: prepareAdjustment, pmrevgo: createAdjustment });
  ON.add({ pmrdate: showAmounts });
}
