/*
 * Draws the page that lists the leases, with four key figures above the table. leaseList works out
 * each lease's position once with lsNow and uses the result for the rows, the count of open months
 * and the button that posts them. The liability, asset and cost figures come from ledger accounts
 * instead, so they also contain what was entered on those accounts by hand, and need not equal the
 * sum of the rows.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, monthsText, nm } from '../../kernel/texts.ts';
import { balMaps, signed } from '../../ledger/balances/balances.ts';
import { fyStartFor, todayISO } from '../../ledger/dates.ts';
import { contact, openBooks } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { kpis, M } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { LFQN, leaseTerm, lsStatus, monthsToPost } from './lease-cells.ts';
import { lsNow } from './lease-schedule.rules.ts';

/** The list of leases, with the figures of all of them. */

function figures(open: number): Html {
  // Taken once, so that the start of the financial year and the end of the range belong to the
  // same day.
  const today = todayISO();
  // Two sets of balances from one call, in the order of the filters: without dates for the
  // liability and the asset, and from the start of the financial year for interest and
  // depreciation.
  const [all, year] = balMaps([{}, { from: fyStartFor(today), to: today }]);
  // Balances are looked up by account code, so the role is resolved first. A role without an
  // account gives an empty code, which is passed on in place of `undefined`.
  const balance = (role: string, balances = all): number => {
    const code = openBooks.role(role) ?? '';
    return signed(code, balances.get(code));
  };
  // The second figure is a sum, not a difference, because the depreciation account comes in
  // negative: 4,001.97 and -1,000.49 give 3,001.48. r2 removes what adding decimals leaves behind.
  return kpis([
    [L('التزامات الإيجار', 'Lease liabilities'), M(balance('lease_liab'), 0), L('رصيد الحساب اليوم', 'Account balance today')],
    [
      L('صافي أصول حق الاستخدام', 'Right-of-use assets, net'),
      // Accumulated depreciation is an asset account with a credit balance.
      M(r2(balance('rou_asset') + balance('rou_accdep')), 0),
      L('بعد الإهلاك', 'After depreciation'),
    ],
    [
      L('فائدة وإهلاك السنة', 'Interest and depreciation this year'),
      M(r2(balance('lease_int', year) + balance('rou_dep', year)), 0),
      L('من بداية السنة المالية', 'Financial year to date'),
    ],
    [
      L('أشهر لم تُرحّل', 'Months not posted'),
      open,
      open ? html`<span class="worse">${L('حتى الشهر الماضي', 'up to last month')}</span>` : L('كل شيء مرحّل', 'All posted'),
    ],
  ]);
}

export function leaseList(): ViewResult {
  // Each row is the lease's own fields, the lease itself, and `s`, `liab` and `due` from lsNow.
  // The columns read the flat fields, while leaseTerm and lsStatus are handed `lease`. lsNow
  // builds the whole schedule, so it is run here once per lease and not in the columns.
  const rows = S.leases.map((lease) => ({ ...lease, lease, ...lsNow(lease) }));
  // Counts months, not leases: one lease with three open months adds 3. A lease that is over adds
  // 0. The button for posting is drawn from this number too, so it disappears together with the
  // warning in the figures.
  const open = sum(rows, ({ due }) => due);
  return {
    acts: html`
      ${
        open > 0 &&
        html`
          <button class="btn" data-a="lsrunall">
            ${ico('check', 16)}
            <span class="lbl">${L('ترحيل الأشهر المستحقة', 'Post months due')}</span>
          </button>
        `
      }
      ${newButton('lsedit', L('عقد إيجار جديد', 'New lease'))}
    `,
    body: html`
      ${figures(open)}
      <section class="panel">
        <header class="ph">
          <h2>${L('عقود الإيجار', 'Leases')}</h2>
          <small>
            ${L(
              'المستأجر وفق IFRS 16: التزام بالقيمة الحالية للدفعات، وأصل حق استخدام يُهلك على مدة العقد',
              'Lessee under IFRS 16: a liability at the present value of the payments, and a right-of-use asset depreciated over the term',
            )}
          </small>
        </header>
        ${tbl(
          [
            {
              h: L('العقد', 'Lease'),
              f: ({ code, desc, ct }) => html`<b>${code}</b> ${desc}<span class="s">${nm(contact(ct))}</span>`,
            },
            {
              h: L('المدة', 'Term'),
              f: ({ lease, s }) => html`${leaseTerm(lease)}<span class="s">${monthsText(s.n)}</span>`,
            },
            {
              h: L('الدفعة', 'Payment'),
              n: true,
              f: ({ pay, freq }) => html`${M(pay)}<span class="s">${L(...LFQN[freq])}</span>`,
              value: ({ pay }) => pay,
            },
            { h: L('الالتزام اليوم', 'Liability today'), n: true, f: ({ exempt, liab }) => (exempt ? '—' : M(liab, 0)) },
            {
              h: L('الحالة', 'Status'),
              f: ({ lease, due }) => html`${lsStatus(lease)}<span class="s">${monthsToPost(due)}</span>`,
            },
          ],
          rows,
          {
            click: 'lscard',
            emptyT: L('لا توجد عقود إيجار بعد', 'No leases yet'),
            empty: L(
              'أضف عقد مكتب أو مستودع أو سيارة لتُحسب قيوده حسب IFRS 16.',
              'Add an office, warehouse or vehicle lease and its IFRS 16 entries are worked out for you.',
            ),
          },
        )}
      </section>
    `,
  };
}
