import { S } from '../../kernel/state.ts';
import { customerAccounts } from '../../ledger/balances/party-accounts.ts';
import { paidFor } from '../../ledger/documents/settled.ts';
import { r2 } from '../../ledger/money.ts';
import { docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import type { Project, Sale } from '../../ledger/records.ts';

/** What was billed to customers for projects. */

/** Amounts billed for a project up to a date. */
export interface ProjectBilling {
  /** Without VAT. */
  net: number;
  /** With VAT. */
  gross: number;
  /** Received from the customer, also on account. */
  coll: number;
  /** Still owed by the customer. */
  open: number;
  /** Number of invoices. */
  n: number;
  /** Held back by the customer until the end; included in all of the above. */
  ret: number;
}

type Billed = Pick<ProjectBilling, 'net' | 'gross' | 'coll' | 'n'>;

/** The net amount of a document by project. */
function netByProject(sale: Sale): Map<string, number> {
  const nets = new Map<string, number>();
  for (const line of sale.lines) {
    const id = line.proj || sale.proj;
    if (id) nets.set(id, (nets.get(id) ?? 0) + lineCalc(line).net);
  }
  return nets;
}

/** Issued invoices and credit notes with a line for the project. */
export const projectInvoices = (id: string): Sale[] =>
  S.sales.filter((sale) => sale.status === 'issued' && netByProject(sale).has(id));

/** What the amounts on account of customers pay of their open invoices. */
const paidOnAccount = (): Map<string, number> =>
  new Map(
    [...customerAccounts().values()].flatMap(({ documents }) =>
      documents.map(({ document, balance, owed }) => [document.id, balance - owed] as const),
    ),
  );

/** What was billed for each project, from one pass over all invoices. Without a date, all of them count. */
export function billedByProject(asOf?: string): Map<string, Billed> {
  const billed = new Map<string, Billed>();
  const onAccount = paidOnAccount();
  for (const sale of S.sales) {
    if (sale.status !== 'issued' || (asOf && sale.date > asOf)) continue;
    const nets = netByProject(sale);
    if (!nets.size) continue;
    const { net, total } = docTotals(sale);
    if (!net) continue;
    const sign = sale.kind === 'cn' ? -1 : 1;
    for (const [id, own] of nets) {
      const sums = billed.get(id) ?? { net: 0, gross: 0, coll: 0, n: 0 };
      sums.net += sign * own;
      sums.gross += (sign * total * own) / net;
      if (sale.kind === 'inv') {
        sums.coll += ((paidFor(sale.id) + (onAccount.get(sale.id) ?? 0)) * own) / net;
        sums.n++;
      }
      billed.set(id, sums);
    }
  }
  return billed;
}

export function pmBilling(project: Readonly<Project>, asOf?: string, billed = billedByProject(asOf)): ProjectBilling {
  const own = billed.get(project.id) ?? { net: 0, gross: 0, coll: 0, n: 0 };
  const [net, gross, coll] = [r2(own.net), r2(own.gross), r2(own.coll)];
  return { net, gross, coll, open: r2(gross - coll), n: own.n, ret: r2((net * (project.ret ?? 0)) / 100) };
}
