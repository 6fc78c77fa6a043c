/*
 * Draws the sales board and carries out its actions. The view narrows the opportunities by the
 * search box, then hands the same list to the figures and to a column for each stage, which sorts
 * its share by next date and draws the cards. The actions registered at install open the editor,
 * save, delete or go on to a quotation. They take the id from the clicked element, and saving and
 * quoting also read the open editor.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { compact, sum } from '../../ledger/money.ts';
import { D, firstOf, kpis, M, opener } from '../../shell/cells.ts';
import { closeModal } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, act, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { ofRecord } from '../../tenancy/rights.ts';
import './pipeline.css';
import { editLead, enteredLead } from './lead-editor.ts';
import { ldProb, type Opportunity, STG, type Stage } from './leads.rules.ts';
import { customerForQuotation, deleteLead, isOverdue, pipelineFigures, saveLead } from './leads.ts';

/** The sales pipeline: opportunities as cards in a column for each stage. */

function figures(shown: readonly Opportunity[]): Html {
  // The rate is undefined while no opportunity is closed and shows as a dash; 0% means that some
  // are closed and none was won.
  const { open, openValue, weighted, won, wonValue, rate, overdue } = pipelineFigures(shown);
  return kpis([
    [
      L('قيمة الفرص المفتوحة', 'Open pipeline'),
      M(openValue, 0),
      counted(open, ['فرصة واحدة', 'فرصتان', '# فرص', '# فرصة'], ['1 opportunity', '# opportunities']),
    ],
    [L('القيمة المرجحة', 'Weighted value'), M(weighted, 0), L('القيمة × احتمال الفوز', 'Value × win probability')],
    [
      L('فزنا هذا الشهر', 'Won this month'),
      M(wonValue, 0),
      counted(won, ['فرصة واحدة', 'فرصتان', '# فرص', '# فرصة'], ['1 deal', '# deals']),
    ],
    [
      L('نسبة الفوز', 'Win rate'),
      rate === undefined ? '—' : html`<span class="num">${rate}%</span>`,
      L('من الفرص المغلقة', 'Of closed opportunities'),
    ],
    [L('متابعات متأخرة', 'Overdue follow-ups'), html`<span class="num${overdue > 0 && ' worse'}">${overdue}</span>`],
  ]);
}

function card(record: Opportunity, today: string): Html {
  const { id, co, name, value, nextAct, nextDate } = record;
  // The contact's name serves as the title when there is no company. The small line needs both, so
  // the name is not repeated under itself.
  return html`
    <li data-key="${id}">
      <b>${opener(html` data-a="ldedit" data-id="${id}"`, co || name)}</b>
      ${co && name && html`<small>${name}</small>`}
      <span class="row">${M(value, 0)}<span class="num muted">${ldProb(record)}%</span></span>
      ${
        nextDate &&
        html`
          <small class="${isOverdue(record, today) && 'worse'}">
            ${ico('clock', 13)}<span>${nextAct && `${nextAct} · `}${D(nextDate)}</span>
          </small>
        `
      }
    </li>
  `;
}

function column(stage: Stage, shown: readonly Opportunity[], today: string): Html {
  // ISO dates of our time start with 2, so '9' sorts opportunities without a next date to the end
  // of the column.
  const dueDate = ({ nextDate }: Opportunity): string => nextDate || '9';
  // The filter returns a new array, so sorting it leaves the shared list in its order. Equal dates
  // keep the order in which they are stored.
  const records = shown
    .filter((record) => record.stage === stage)
    .sort((a, b) => (dueDate(a) < dueDate(b) ? -1 : dueDate(a) > dueDate(b) ? 1 : 0));
  return html`
    <section data-key="${stage}">
      <header>
        <h2>${nm(STG[stage])}</h2>
        <small>
          <span class="num">${records.length}</span> · <span class="num">${compact(sum(records, ({ value }) => value))}</span>
        </small>
      </header>
      ${firstOf(records, (some) => html`<ul>${some.map((record) => card(record, today))}</ul>`)}
    </section>
  `;
}

function pipelineView(): ViewResult {
  const today = todayISO();
  // The search narrows the columns and the open figures, while won this month and the win rate
  // still count all of S.leads.
  const shown = S.leads.filter(({ name, co, phone }) => match('pipe', name, co, phone));
  return {
    acts: newButton('ldedit', L('فرصة بيع', 'Opportunity')),
    body: html`
      ${figures(shown)}
      <div class="toolbar">${searchBox('pipe')}</div>
      <div class="board">${(Object.keys(STG) as Stage[]).map((stage) => column(stage, shown, today))}</div>
    `,
  };
}

/** Saves the opportunity and opens a new quotation for its customer, who is made first when there is none. */
function quote(id: string): void {
  const customer = guard(() => {
    // Saving comes first because customerForQuotation works on the stored record: a phone number
    // just typed reaches the new customer. It also sets the stage to prop after the save, unless
    // the opportunity is won.
    saveLead(...enteredLead(), id);
    return customerForQuotation(id);
  });
  // Without a customer there is nothing to quote for, so the dialog stays open with its entries.
  if (!customer) return;
  closeModal();
  refresh();
  act('ordnew', { k: 'qt', ct: customer });
}

export function install(): void {
  VIEWS.add({ pipeline: pipelineView });
  ACT.add(ofRecord.sales, { ldedit: (element) => editLead(idOf(element)) });
  ACT.add('sales.create', {
    // An id that matches no record makes saveLead add an opportunity, while deleteLead does
    // nothing with one.
    ldsave: (button) => finish(() => saveLead(...enteredLead(), idOf(button)), L('تم الحفظ', 'Saved')),
    lddel: (button) => finish(() => deleteLead(idOf(button))),
    ldwin: (button) => quote(idOf(button)),
  });
}
