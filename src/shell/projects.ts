/*
 * Defines projects as a kind of master record, lists them with revenue, cost and margin, and opens
 * a card for one of them. The kind is registered as soon as the module loads; the list and the
 * card's action wait for `install`. The list takes the figures of all projects from one
 * `projectMap` call, while the card asks `projectPL` and `balMap` for a single id. None of these
 * figures is written back to the books.
 */
import { type Html, html, type Piece } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { balMap, signed } from '../ledger/balances.ts';
import { TYPES } from '../ledger/chart.ts';
import { todayISO } from '../ledger/dates.ts';
import { accLabel, contact, project } from '../ledger/lookups.ts';
import { sum } from '../ledger/money.ts';
import { nextCode } from '../ledger/numbers.ts';
import { projectMap, projectPL } from '../ledger/projects.ts';
import type { Project } from '../ledger/records.ts';
import { projectInUse } from '../ledger/references.ts';
import { D, fact, M, pill } from './cells.ts';
import { closeButton, openModal } from './dialog.ts';
import {
  CARD_BUTTONS,
  CARD_PANELS,
  CARD_TOP,
  codeCell,
  F,
  firstRecord,
  MASTER,
  type MasterDescriptor,
  masterKind,
  newButton,
} from './master.ts';
import { OPT } from './options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from './registries.ts';
import { match, searchBox, tbl } from './tables.ts';

/**
 * Merges into the interface in master.ts, so the compiler knows the kind `project` and its record
 * type. It leaves nothing at run time.
 */
declare module './master.ts' {
  interface MasterKinds {
    project: MasterDescriptor<Project>;
  }
}

MASTER.project = masterKind<Project>('project', {
  coll: 'projects',
  one: ['مشروع', 'project'],
  // A function, so each call reads the books that are open then; `S` can be replaced while the
  // page is open.
  newCode: () => nextCode(S.projects, 'P-'),
  defaults: () => ({ status: 'active', active: true, start: todayISO() }),
  inUse: projectInUse,
  wide: true,
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
    F('ar', 'اسم المشروع', 'Project name (Arabic)', 'text', { req: true, cls: 'span2' }),
    F('en', 'الاسم بالإنجليزية', 'Project name (English)', 'text', { ltr: true, cls: 'span2' }),
    F('ct', 'العميل', 'Customer', 'sel', { opts: OPT.customers, find: contact, ph: '—' }),
    F('start', 'تاريخ البداية', 'Start date', 'date'),
    F('end', 'تاريخ النهاية', 'End date', 'date'),
    F('budget', 'ميزانية التكلفة', 'Cost budget', 'num'),
    F('status', 'الحالة', 'Status', 'sel', {
      // Built on each call, because `L` picks the language at that moment. The view below compares
      // the stored value `closed`, so the two must stay in step.
      opts: () => [
        ['active', L('قيد التنفيذ', 'In progress')],
        ['closed', L('مغلق', 'Closed')],
      ],
    }),
    F('active', 'يظهر في المستندات', 'Available in documents', 'chk', { def: true }),
  ],
});

/**
 * `whole` must not be zero; both callers test it first. A margin of 50 on 200 gives 25%, a loss of
 * 50 gives -25%.
 */
const percent = (part: number, whole: number): string => `${Math.round((part / whole) * 100)}%`;

type Row = Project & { rev: number; cost: number; margin: number };

const marginCell = ({ rev, margin }: Row): Html => html`
  ${M(margin)}
  <span class="s"><span class="num">${rev ? percent(margin, rev) : '—'}</span></span>
`;

/**
 * The mark compares the amounts, not the rounded share: with a budget of 1000, costs of 1004 show
 * 100% and are still marked. A missing or zero budget gives a dash.
 */
const budgetCell = ({ budget, cost }: Row): Piece =>
  budget ? html`<span class="num${cost > budget && ' worse'}">${percent(cost, budget)}</span>` : '—';

function projectsView(): ViewResult {
  const profits = projectMap();
  const customers = new Map(S.contacts.map((contact) => [contact.id, nm(contact)]));
  // The zeros stand before the spread: a project that `projectMap` doesn't hold keeps them, since
  // spreading undefined adds nothing. Without them the totals would add up undefined.
  const rows: Row[] = S.projects
    .filter((project) => match('projects', project.code, project.ar, project.en))
    .map((project) => ({ ...project, rev: 0, cost: 0, margin: 0, ...profits.get(project.id) }));
  // The footer adds up `rows`, so a search narrows the totals too. Its eight entries match the
  // eight columns by position; a new column needs one there as well.
  return {
    acts: newButton('project', L('مشروع جديد', 'New project')),
    body: html`
      <div class="toolbar">${searchBox('projects')}</div>
      ${tbl(
        [
          { h: L('الرمز', 'Code'), f: codeCell },
          {
            h: L('المشروع', 'Project'),
            f: (row) => html`
              <b>${nm(row)}</b>
              ${row.ct && html`<span class="s">${customers.get(row.ct)}</span>`}
            `,
          },
          { h: L('المدة', 'Period'), minor: 1, f: (row) => html`${D(row.start)} ${L('←', '→')} ${D(row.end)}` },
          { h: L('الإيرادات', 'Revenue'), n: true, f: (row) => M(row.rev) },
          { h: L('التكاليف', 'Costs'), n: true, f: (row) => M(row.cost) },
          { h: L('الهامش', 'Margin'), n: true, f: marginCell, value: (row) => row.margin },
          { h: L('استهلاك الميزانية', 'Budget used'), n: true, f: budgetCell },
          { h: L('الحالة', 'Status'), f: (row) => pill(row.status === 'closed' ? 'closed' : 'active') },
        ],
        rows,
        {
          click: 'projcard',
          empty: firstRecord('project'),
          foot: [
            '',
            L('الإجمالي', 'Total'),
            '',
            M(sum(rows, (row) => row.rev)),
            M(sum(rows, (row) => row.cost)),
            M(sum(rows, (row) => row.margin)),
            '',
            '',
          ],
        },
      )}
    `,
  };
}

function projectCard(id: string): void {
  const stored = project(id);
  if (!stored) return;
  const { rev, cost, margin } = projectPL(id);
  const balances = balMap({ proj: id });
  // The table explains the result only: balance sheet accounts that the project touched are left
  // out, and `has` ensures that `get` below finds an entry.
  const accounts = S.accounts.filter(
    ({ code, type, postable }) => postable && (type === 'revenue' || type === 'expense') && balances.has(code),
  );
  openModal({
    title: nm(stored),
    cls: 'mid',
    body: html`
      ${CARD_TOP('project', stored)}
      <dl class="facts">
        ${fact(L('العميل', 'Customer'), nm(contact(stored.ct)) || '—')}
        ${fact(L('الإيرادات', 'Revenue'), M(rev))}
        ${fact(L('التكاليف', 'Costs'), M(cost))}
        ${fact(L('الهامش', 'Margin'), M(margin))}
        ${fact(L('الميزانية', 'Budget'), stored.budget ? M(stored.budget) : '—')}
      </dl>
      ${CARD_PANELS('project', stored)}
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: ({ code }) => accLabel(code) },
          { h: L('النوع', 'Type'), f: ({ type }) => nm(TYPES[type]) },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ code }) => M(signed(code, balances.get(code))) },
        ],
        accounts,
      )}
    `,
    foot: html`
      ${CARD_BUTTONS('project', stored)}
      <button class="btn" data-a="medit" data-k="project" data-id="${id}">${L('تعديل', 'Edit')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/**
 * The route is the one in the menu, and `projcard` is the name in the table's `click` option.
 */
export function install(): void {
  VIEWS.add({ projects: projectsView });
  ACT.add('gl.view', { projcard: (element) => projectCard(idOf(element)) });
}
