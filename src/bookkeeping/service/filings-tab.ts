/*
 * Draws the list of statutory filings and the dialog for a single one. The rows come from the
 * schedule, which is worked out from S at each draw and carries the saved record of a filing,
 * where there is one, in rec. The dialog is built by openFiling: an entry form in service mode,
 * otherwise the recorded facts. Saving reads the form by its field ids, hands the values to
 * recordFiling, then redraws the page and opens the dialog again, in that order. The chosen filter
 * sits in UI.f under bkf, so it outlasts a redraw.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { ctyP, localTerms } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import type { VatSettlement } from '../../ledger/records.ts';
import { vatSettlementOf } from '../../ledger/vat/vat-periods.ts';
import { cur, D, dateRange, fact, M } from '../../shell/cells.ts';
import { closeButton, confirmed, openModal } from '../../shell/dialog.ts';
import { area, fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, succeeded } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type BkScheduledFiling, FST, schedule } from '../records/filings.rules.ts';
import { type BkFiling, settingsOf } from '../records/records.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkDays, bkFilName, bkFilPer, bkFilPill, bkSvcs } from './client.ts';
import { filingById, recordFiling, removeFiling } from './filings.ts';

/** The tab of statutory filings, and the dialog in which the accountant records them. */

function deadlines(): Html {
  const { vatDue, cit } = ctyP();
  // A number counts days from the end of the period, so 30 gives "within 30 days of the end of the
  // period". Any other value is worded as the end of the following month; if it is falsy, the VAT
  // entry below drops out and this text goes unused.
  const limit =
    typeof vatDue === 'number'
      ? L(`خلال ${vatDue} يوماً من نهاية الفترة`, `within ${vatDue} days of the end of the period`)
      : L('بنهاية الشهر التالي للفترة', 'by the end of the month after the period');
  // Entries that don't apply come out as falsy values and are filtered away, so the joined
  // sentence has no gaps. Social insurance has no condition and is therefore in the list for every
  // country. With cit[1] at 120, the zakat entry reads "within 120 days of the fiscal year end".
  const duties = [
    vatDue && L(`ضريبة القيمة المضافة ${limit}`, `VAT ${limit}`),
    L('التأمينات الاجتماعية يوم 15 من الشهر التالي', `${localTerms('GOSI')} by the 15th of the following month`),
    cit &&
      L(
        `${bkFilName({ kind: 'zakat' })} خلال ${cit[1]} يوماً من نهاية السنة المالية`,
        `${bkFilName({ kind: 'zakat' })} within ${cit[1]} days of the fiscal year end`,
      ),
    settingsOf(S).wht && L('ضريبة الاستقطاع يوم 10 من الشهر التالي', 'withholding tax by the 10th of the following month'),
  ].filter(Boolean);
  return html`
    <p class="hint">
      ${L('مواعيد الالتزامات حسب الأنظمة: ', 'Statutory deadlines: ')}${duties.join(L('، و', '; '))}.
    </p>
  `;
}

/** The settlement of a VAT period in the books. */
const settlementOf = (filing: BkScheduledFiling): VatSettlement | undefined =>
  filing.kind === 'vat' ? vatSettlementOf(filing) : undefined;

/**
 * Looks for a reference in two steps: the one typed by the accountant wins, and without it a VAT
 * filing falls back to the number of its settlement in the books. Filings of other kinds without a
 * typed reference get an empty cell.
 */
const reference = (filing: BkScheduledFiling): Html | string => {
  const { rec } = filing;
  if (rec?.ref) return html`<span class="num code">${rec.ref}</span>`;
  const vatReturn = settlementOf(filing);
  return vatReturn ? `${L('إقرار النظام ', 'System return ')}${vatReturn.no}` : '';
};

export function filingsTab(): Html {
  // Until a filter is picked nothing is stored under bkf, and the filings still to be submitted
  // are shown.
  const chosen = UI.f['bkf'] ?? 'open';
  const all = schedule(S, bkSvcs());
  const isFiled = ({ status }: BkScheduledFiling): boolean => status === 'submitted';
  // A filing that is merely prepared counts as open, because isFiled accepts no status but
  // submitted. The filed ones run from the latest due date to the earliest, so 2025-04-30 stands
  // above 2025-01-31. That sort works on the new array made by filter and leaves the order of all
  // untouched. A stored filter value that is none of the three keys gives undefined here, which
  // the table call replaces with all.
  const rows = {
    open: all.filter((filing) => !isFiled(filing)),
    done: all.filter(isFiled).sort((a, b) => b.due.localeCompare(a.due)),
    all,
  }[chosen];
  return html`
    ${deadlines()}
    <section class="panel">
      <header class="ph">
        <h2>${L('الإقرارات', 'Filings')}</h2>
        ${seg(
          'filt',
          [
            ['open', L('المستحقة', 'Due')],
            ['done', L('المقدمة', 'Filed')],
            ['all', L('الكل', 'All')],
          ],
          chosen,
          { key: 'bkf' },
        )}
      </header>
      ${tbl(
        [
          {
            h: L('الإقرار', 'Filing'),
            f: (filing) => html`<b>${bkFilName(filing)}</b><span class="s">${bkFilPer(filing)}</span>`,
          },
          {
            h: L('الموعد النظامي', 'Due date'),
            f: (filing) => html`${D(filing.due)}${!isFiled(filing) && html`<span class="s">${bkDays(filing.days)}</span>`}`,
          },
          { h: L('المرجع', 'Reference'), f: reference },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ rec }) => !!rec?.amount && M(rec.amount) },
          { h: L('الحالة', 'Status'), f: bkFilPill },
        ],
        rows ?? all,
        {
          click: 'bkfilview',
          emptyT: chosen === 'open' ? L('لا توجد إقرارات مستحقة', 'No filings due') : L('لا توجد إقرارات', 'No filings'),
        },
      )}
    </section>
  `;
}

/**
 * Serves both a first entry and a correction. Without a record it proposes submitted and today's
 * date; with one it shows the stored values, even an empty date, so that opening an old record
 * doesn't slip today's date into it. A stored amount of null becomes an empty field. The bkf_ ids
 * are the contract with save, which reads the same names.
 */
const form = (rec: Readonly<BkFiling> | null): Html => html`
  <div class="fgrid">
    ${fld(
      L('الحالة', 'Status'),
      sel(
        'bkf_status',
        (['prepared', 'submitted'] as const).map((status) => [status, nm(FST[status])]),
        rec?.status ?? 'submitted',
      ),
    )}
    ${fld(L('تاريخ التقديم', 'Filing date'), inp('bkf_date', rec ? rec.date : todayISO(), { type: 'date' }))}
    ${fld(L('رقم المرجع / الإيصال', 'Reference / receipt no.'), inp('bkf_ref', rec?.ref, { ltr: true }))}
    ${fld(L('المبلغ المستحق', 'Amount due'), inp('bkf_amount', rec?.amount ?? '', { type: 'number' }))}
    ${fld(L('ملاحظة للعميل', 'Note for the client'), area('bkf_note', rec?.note), 'full')}
  </div>
  ${
    !rec &&
    html`
      <p class="hint">
        ${L('بعد الحفظ تستطيع إرفاق إيصال التقديم.', 'After saving you can attach the filing receipt.')}
      </p>
    `
  }
`;

/**
 * The read-only counterpart of form. Each fact gets a falsy value when its field is empty, and an
 * amount of null or 0 is turned into false by the double negation, so no bare 0 is printed.
 */
const recorded = ({ date, ref, amount, note }: Readonly<BkFiling>): Html => html`
  <dl class="facts">
    ${fact(L('تاريخ التقديم', 'Filing date'), date && D(date))}
    ${fact(L('المرجع', 'Reference'), ref && html`<span class="num code">${ref}</span>`)}
    ${fact(L('المبلغ', 'Amount'), !!amount && html`${M(amount)} ${cur()}`)}
  </dl>
  ${note && html`<p class="said" dir="auto">${note}</p>`}
`;

function openFiling(id: string): void {
  const filing = filingById(id);
  // The id may no longer match a period of the schedule, for instance when the services or
  // settings it is computed from have changed; nothing is opened then.
  if (!filing) return;
  const { rec, from, to, due } = filing;
  const vatReturn = settlementOf(filing);
  // Outside service mode a filing without a record has nothing to show, so a message replaces the
  // dialog. Further down this also guarantees that the read-only branch has a record. In service
  // mode the dialog opens regardless, since that is where the record is first made.
  if (!rec && !bkSvc()) {
    toast(L('لم يُسجّل هذا الإقرار بعد', 'This filing is not recorded yet'));
    return;
  }
  // The attachment panel is requested just for a filing that has a record, because the bkfile kind
  // finds its owner in S.bkFilings. The remove button depends on the record too. Title, period and
  // due date come from the schedule and so are there before anything is saved.
  openModal({
    title: html`${bkFilName(filing)} · ${bkFilPer(filing)} ${bkFilPill(filing)}`,
    cls: 'mid',
    ...(rec && { att: ['bkfile', id] as const }),
    body: html`
      <dl class="facts">
        ${fact(L('الفترة', 'Period'), dateRange(from, to), 'span2')}
        ${fact(L('الموعد النظامي', 'Due date'), D(due))}
        ${fact(
          L('الإقرار في النظام', 'Return in the system'),
          vatReturn && html`<button class="link" data-a="go" data-r="vat">${vatReturn.no}</button>`,
        )}
        ${fact(L('سجّله', 'Recorded by'), rec && (rec.name || rec.by))}
      </dl>
      ${bkSvc() ? form(rec) : rec && recorded(rec)}
    `,
    foot: bkSvc()
      ? html`
        <button class="btn primary" data-a="bkfilsave" data-id="${id}">${ico('check')}${L('حفظ', 'Save')}</button>
        ${
          rec &&
          html`<button class="btn danger" data-a="bkfildel" data-id="${id}">${L('إلغاء التسجيل', 'Remove record')}</button>`
        }
        ${closeButton()}
      `
      : closeButton(L('إغلاق', 'Close')),
  });
}

function save(id: string): void {
  // The filing is looked up again by id instead of being carried over from the dialog, so
  // recordFiling gets the rec of the present state and can tell a change from a first entry.
  const filing = filingById(id);
  if (!filing || !bkSvc()) return;
  // The select offers just prepared and submitted, which is what the cast relies on. A new status
  // needs to be added to the options in form as well.
  const entry = {
    status: v('bkf_status') as BkFiling['status'],
    date: v('bkf_date'),
    ref: v('bkf_ref'),
    amount: vn('bkf_amount'),
    note: v('bkf_note'),
  };
  // A failure, such as a submitted filing without a valid date, ends here. The page isn't redrawn
  // and the dialog isn't reopened, so the entries aren't replaced by stored values.
  if (!succeeded(() => recordFiling(filing, entry), L('تم حفظ الإقرار', 'Filing saved'))) return;
  refresh();
  // The files of a filing need its record.
  openFiling(id);
}

/** Opens a filing, also from other screens. */
export const view = (row: HTMLElement): void => openFiling(idOf(row));

export function install(): void {
  ACT.add(null, {
    bkfilsave: (button) => save(idOf(button)),
    // The conditions run from left to right: service mode first, then the confirmation, and the
    // removal once both hold. Putting finish earlier would delete without asking.
    bkfildel: (button) => bkSvc() && confirmed(button, L('تأكيد', 'Confirm')) && finish(() => removeFiling(idOf(button))),
  });
}
