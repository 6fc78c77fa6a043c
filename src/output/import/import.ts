import { errMsg, fail, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { can } from '../../tenancy/rights.ts';
import type { CellContent } from '../workbooks/workbook-reader.ts';
import { balancesImport } from './import-balances.ts';
import { chartImport } from './import-chart.ts';
import { customersImport, suppliersImport } from './import-contacts.ts';
import { invoicesImport } from './import-invoices.ts';
import { itemsImport } from './import-items.ts';
import type { ImportChoices, ImportedRow, ImportTemplate } from './import-kind.ts';
import { ordersImport } from './import-orders.ts';
import { type ColumnMap, FileRow } from './import-rows.ts';

/** Checks the rows of a file and imports the valid ones. */

/** The kinds of import, in the order shown. */
export const IMP: Record<string, ImportTemplate> = {
  coa: chartImport,
  customers: customersImport,
  suppliers: suppliersImport,
  items: itemsImport,
  openinv: invoicesImport,
  ob: balancesImport,
  orders: ordersImport,
};

export const templateOf = (kind: string): ImportTemplate =>
  (Object.hasOwn(IMP, kind) && IMP[kind]) || fail('نوع الاستيراد غير معروف', 'Unknown kind of import');

/** An uploaded file waiting to be imported. */
export interface PendingImport extends ImportChoices {
  k: string;
  name: string;
  rows: readonly (readonly CellContent[])[];
  /** The position of the header row. */
  hdr: number;
  map: ColumnMap;
}

/** The result for a row; `i` is its number in the file, from 1. */
export interface ImportRowResult {
  i: number;
  x?: ImportedRow;
  err: string;
}

export const isValid = ({ x, err }: ImportRowResult): boolean => !err && !x?.skip;

/** Checks all rows below the header. Changes nothing. */
export function impCheck({ k, rows, hdr, map }: PendingImport): ImportRowResult[] {
  const data = rows.flatMap((cells, at) =>
    at > hdr && cells.some((cell) => String(cell).trim()) ? [{ i: at + 1, row: new FileRow(cells, map) }] : [],
  );
  const check = templateOf(k).check(data.map((entry) => entry.row));
  return data.map(({ i, row }) => {
    try {
      return { i, x: { ...check(row), i }, err: '' };
    } catch (error) {
      if (!(error instanceof TErr)) console.error(error);
      return { i, err: errMsg(error) };
    }
  });
}

export const impAllowed = (kind: string): boolean => can(templateOf(kind).right);

/**
 * Imports the valid rows and returns their number. Checks again, because the books may have changed since the
 * preview. Call it inside `guard` or `atomic`.
 */
export function impRun(pending: PendingImport): number {
  const template = templateOf(pending.k);
  if (!impAllowed(pending.k)) fail('لا تملك صلاحية لهذا الإجراء', 'You do not have permission for this action');
  const valid = impCheck(pending).filter(isValid);
  template.post(
    valid.flatMap(({ x }) => x ?? []),
    pending,
  );
  audit('import', template.en, `${valid.length} rows`);
  return valid.length;
}
