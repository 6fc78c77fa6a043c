/*
 * Adds a tab to the employee file with two panels, the employee's advances and pay items. The
 * buttons in the panel headings carry the employee's id in data-emp, and the actions in
 * pay-items-screen.ts use it to open their dialogs with that employee chosen.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import type { Employee } from '../../ledger/records.ts';
import { ico } from '../../shell/icons.ts';
import { FILE_TABS } from '../employee-file.ts';
import { lnTable, piTable } from './pay-tables.ts';

/** Advances and pay items in the file of an employee. */

const heading = (title: string, action: string, caption: string, employee: string): Html => html`
  <header class="ph">
    <h2>${title}</h2>
    <span class="sp"></span>
    <button class="btn sm" data-a="${action}" data-emp="${employee}">${ico('plus', 16)}${caption}</button>
  </header>
`;

function advancesTab({ id }: Employee): Html {
  // Latest month first; periods written as YYYY-MM sort correctly as text. filter returns a new
  // array, so sorting leaves S.payItems in its own order.
  const items = S.payItems.filter(({ emp }) => emp === id).sort((a, b) => (a.period < b.period ? 1 : -1));
  return html`
    <section class="panel">
      ${heading(L('السلف بأقساط', 'Instalment advances'), 'hlnnew', L('سلفة جديدة', 'New advance'), id)}
      ${lnTable(
        S.loans.filter(({ emp }) => emp === id),
        false,
      )}
    </section>
    <section class="panel">
      ${heading(L('استحقاقات واستقطاعات متغيرة', 'Variable earnings & deductions'), 'hpinew', L('إضافة بند', 'Add item'), id)}
      ${piTable(items, false)}
    </section>
  `;
}

export function install(): void {
  FILE_TABS.add({ ln: advancesTab });
}
