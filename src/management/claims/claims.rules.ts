import { L, nm } from '../../kernel/texts.ts';
import type { Books } from '../../ledger/books.ts';
import { role } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import type { LineInput } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { offer } from '../../ledger/rules/offers.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';

export interface ExpenseClaimLine {
  date: string;
  desc: string;
  acc: string;
  /** Without VAT. */
  amt: number;
  vat: number;
  proj: string;
  cc?: string;
}

/** What an employee has spent for the company. */
export interface ExpenseClaim {
  id: string;
  no: string;
  emp: string;
  date: string;
  /** The employee's account that settles it: `cur` reimburses, `cust` takes it off the cash in custody. */
  via: 'cur' | 'cust';
  note: string;
  lines: ExpenseClaimLine[];
  /** `sub`: awaiting approval, `ok`: approved and posted, `rej`: rejected. */
  status: 'draft' | 'sub' | 'ok' | 'rej';
  je?: string;
  /** When and by whom it was approved. */
  at?: string;
  by?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    claims: ExpenseClaim[];
  }
}

export function claimTot({ lines }: Pick<ExpenseClaim, 'lines'>): { net: number; vat: number; total: number } {
  const net = sum(lines, (line) => line.amt);
  const vat = sum(lines, (line) => line.vat);
  return { net, vat, total: r2(net + vat) };
}

/** What an approved claim posts. */
export function claimLines(claim: Readonly<ExpenseClaim>, books: Books): LineInput[] {
  const { vat, total } = claimTot(claim);
  const employee = books.find('employees', claim.emp);
  const vatNote = L('ضريبة مدخلات مطالبة ', 'Input VAT on claim ') + claim.no;
  return [
    ...claim.lines.map((line) => ({ acc: line.acc, dr: r2(line.amt), proj: line.proj, cc: line.cc, note: line.desc })),
    ...(vat ? [{ acc: role('vat_in', books), dr: vat, note: vatNote }] : []),
    { acc: employee?.accs?.[claim.via] ?? '', cr: total, note: nm(employee) },
  ];
}

COLLECTIONS.push({
  name: 'claims',
  key: 'id',
  numbered: 'no',
  counters: ['exp'],
  modules: ['hr'],
  gate: 'hr',
  lasting: {},
  posts: ['claim'],
  entryLines: (claim: ExpenseClaim, books) => [{ je: claim.je, date: claim.date, lines: claimLines(claim, books) }],
  mustPost: ({ status }: ExpenseClaim) => status === 'ok',
});
NAMED.employees.push(['claims', 'emp']);
NAMED.projects.push(['claims', 'lines.proj']);
ACCOUNTS_IN.push(['claims', 'lines.acc']);
offer({ in: ['claims', 'lines.acc'], of: 'accounts', fits: ({ type }) => type === 'expense', needed: true });

/** Claims settled from custody take no more than the employee holds. The payment into custody may be cancelled later. */
addBookRule('employee custody', {
  changesOnly: true,
  touches: { claims: ({ emp, via, status }) => (via === 'cust' && status === 'ok' ? [emp] : []) },
  check(id, books) {
    const employee = books.find('employees', id);
    const by = r2(books.sum('credit balance', employee?.accs?.cust ?? ''));
    if (by <= halfUnit()) return undefined;
    return {
      ar: `المطالبات تتجاوز العهدة لدى ${employee?.ar || employee?.en} بمقدار ${fmt(by)}`,
      en: `The claims exceed the custody held by ${employee?.en || employee?.ar} by ${fmt(by)}`,
      by,
    };
  },
});
