/*
 * Shows the ledger accounts of an employee with their balances, and leads from there to the ledger
 * report. `accountsOf` leaves out the kinds for which no account is found, so its list may be
 * shorter than `EMP_ACC` or empty.
 */
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { EMP_ACC } from '../../ledger/chart.ts';
import { acc, accLabel } from '../../ledger/lookups.ts';
import type { Account, Employee } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { closeModal } from '../../shell/dialog.ts';
import { go } from '../../shell/frame.ts';
import { ACT } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { canRoute } from '../../tenancy/rights.ts';

/** The personal accounts of an employee: current, advances, custody. */
export const accountsOf = ({ accs }: Employee): Account[] => EMP_ACC.flatMap(({ kind }) => acc(accs?.[kind]) ?? []);

const ledgerButton = (code: string): Html =>
  html`<button class="btn sm" data-a="empgl" data-acc="${code}">${L('كشف الحساب', 'Ledger')}</button>`;

export function accountsPanel(employee: Employee): Html | false {
  const accounts = accountsOf(employee);
  // Without accounts the caller gets `false` and no panel is drawn, not even its heading.
  if (!accounts.length) return false;
  // The balances of the ledger are fetched once and looked up by code for each row.
  const balances = balMap();
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('حسابات الموظف', 'Employee accounts')}</h2></header>
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: ({ code }) => accLabel(code) },
          { h: L('الرصيد', 'Balance'), n: true, f: ({ code }) => M(signed(code, balances.get(code))) },
          { h: '', f: ({ code }) => canRoute('reports') && ledgerButton(code) },
        ],
        accounts,
      )}
    </section>
  `;
}

export function install(): void {
  ACT.add('reports.view', {
    empgl(button) {
      // The report and its account are set before `go`, so that the screen opens on them. The
      // dialog closes first, as it would otherwise cover the report.
      UI.rep = 'gl';
      UI.repOpt = { acc: button.dataset['acc'] ?? '' };
      closeModal();
      go('reports');
    },
  });
}
