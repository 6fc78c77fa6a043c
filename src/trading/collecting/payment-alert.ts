/*
 * Adds a dashboard alert that counts and names the invoices with an online payment still to be
 * posted, and leads to the sales view. It reads the stored link states and asks no gateway.
 */
import { S } from '../../kernel/state.ts';
import { counted, ltr } from '../../kernel/texts.ts';
import { addAlerts, type DashboardAlert, listed } from '../../reports/dashboards/alerts.ts';
import { isOpenLink } from './payment-links.rules.ts';

/** Invoices that were paid online, and whose receipts are not posted yet. */
function unpostedPayments(): DashboardAlert | undefined {
  // A link with `posted` set to "pending" is not open, so receipts awaiting approval are not
  // counted.
  const paid = S.sales.filter(({ pay }) => isOpenLink(pay) && pay.status === 'paid');
  if (!paid.length) return undefined;
  return {
    s: 'warn',
    ic: 'link',
    t: counted(
      paid.length,
      ['دفعة إلكترونية لم تُرحّل', 'دفعتان إلكترونيتان لم تُرحّلا', '# مدفوعات إلكترونية لم تُرحّل', '# دفعة إلكترونية لم تُرحّل'],
      ['1 online payment not posted', '# online payments not posted'],
    ),
    d: listed(paid, ({ no }) => ltr(no)),
    go: 'sales',
  };
}

export function install(): void {
  addAlerts('online payments', unpostedPayments);
}
