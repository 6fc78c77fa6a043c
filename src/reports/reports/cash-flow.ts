import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { role } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { type DatedOptions, dateBar, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';
import type { Period } from '../periods.ts';
import { capitalParts } from './capital-payments.ts';
import { withoutDepreciation } from './cash-days.ts';
import { cat18 } from './profit-category.ts';
import { amountLine, checkLine, type StatementLine, statement } from './statement.ts';

/** Statement of cash flows, direct method: cash entries classified by the account on their other side. */

export type CashSection = 'op' | 'inv' | 'fin';

/** One line of the statement; money in is positive. */
export interface CashLine {
  section: CashSection;
  label: string;
  amount: number;
}

export interface CashFlow {
  /** Grouped by section, in journal order. Lines with a zero amount are included. */
  lines: CashLine[];
  opening: number;
  closing: number;
}

const SECTIONS: readonly (readonly [key: CashSection, ar: string, en: string])[] = [
  ['op', 'التدفقات من الأنشطة التشغيلية', 'Cash from operating activities'],
  ['inv', 'التدفقات من الأنشطة الاستثمارية', 'Cash from investing activities'],
  ['fin', 'التدفقات من الأنشطة التمويلية', 'Cash from financing activities'],
];

function sectionOf(account: Account): CashSection {
  if (account.type === 'expense' && cat18(account) === 'fin') return 'fin';
  if (account.type === 'revenue' && cat18(account) === 'inv') return 'inv';
  if (account.code.startsWith('12')) return 'inv';
  if (account.type === 'equity' || account.code.startsWith('22')) return 'fin';
  return account.role === 'gain_disp' || account.role === 'loss_disp' ? 'inv' : 'op';
}

export function cashFlow({ from, to }: Period): CashFlow {
  const accounts = new Map(
    S.accounts.map(
      (account) =>
        [account.code, { cash: account.cash, label: nm(account), section: account.cash ? 'op' : sectionOf(account) }] as const,
    ),
  );
  const capital = capitalParts();
  const payables = capital.size ? role('ap') : '';
  const lines = new Map<string, CashLine>();
  const add = (section: CashSection, label: string, amount: number): void => {
    const key = `${section}|${label}`;
    const line = lines.get(key);
    if (line) line.amount += amount;
    else lines.set(key, { section, label, amount });
  };
  /** Entries that buy or sell an asset, including their reversals. */
  const assetEntries = new Map<string, 'asset' | 'disposal'>();
  let opening = 0;
  let closing = 0;
  for (const entry of S.entries) {
    if (entry.status !== 'posted') continue;
    const kind = entry.src?.t === 'asset' || entry.src?.t === 'disposal' ? entry.src.t : assetEntries.get(entry.reversalOf ?? '');
    if (kind) assetEntries.set(entry.id, kind);
    if (entry.date > to) continue;
    let movesCash = false;
    for (const { acc, dr, cr } of entry.lines) {
      if (!accounts.get(acc)?.cash) continue;
      movesCash = true;
      closing += dr - cr;
      if (entry.date < from) opening += dr - cr;
    }
    if (!movesCash || entry.date < from) continue;
    const part = capital.get(entry.id) ?? 0;
    for (const { acc, dr, cr } of withoutDepreciation(entry.lines)) {
      const account = accounts.get(acc);
      if (account?.cash) continue;
      let amount = cr - dr;
      if (part && acc === payables) {
        add('inv', L('شراء أصول ثابتة', 'Purchase of fixed assets'), -part);
        amount += part;
      }
      add(
        kind ? 'inv' : (account?.section ?? 'op'),
        kind === 'disposal' ? L('متحصلات بيع أصول ثابتة', 'Proceeds from asset disposals') : (account?.label ?? acc),
        amount,
      );
    }
  }
  const rounded = [...lines.values()].map((line) => ({ ...line, amount: r2(line.amount) }));
  return {
    lines: SECTIONS.flatMap(([key]) => rounded.filter((line) => line.section === key)),
    opening: r2(opening),
    closing: r2(closing),
  };
}

function cashFlowReport(options: DatedOptions): ReportResult {
  const { lines, opening, closing } = cashFlow(options);
  const change = sum(lines, (line) => line.amount);
  const section = ([key, ar, en]: (typeof SECTIONS)[number]): StatementLine[] => {
    const sectionLines = lines.filter((line) => line.section === key && line.amount);
    sectionLines.sort((a, b) => Math.abs(b.amount) - Math.abs(a.amount));
    return [
      { label: L(ar, en), cls: 'hdr' },
      ...sectionLines.map((line) => amountLine(line.label, line.amount, { indent: 1 })),
      amountLine(
        L('صافي ', 'Net ') + L(ar, en),
        sum(sectionLines, (line) => line.amount),
        { cls: 'tot' },
      ),
    ];
  };
  return {
    title: L('قائمة التدفقات النقدية (الطريقة المباشرة)', 'Cash flow statement (direct method)'),
    period: periodText(options),
    bar: dateBar(options),
    body: html`
      ${statement(
        ['', ''],
        [
          ...SECTIONS.flatMap(section),
          amountLine(L('صافي التغير في النقدية', 'Net change in cash'), change, { cls: 'grand' }),
          amountLine(L('النقدية أول الفترة', 'Cash at beginning'), opening),
          amountLine(L('النقدية آخر الفترة', 'Cash at end'), closing, { cls: 'grand' }),
        ],
      )}
      ${checkLine(
        Math.abs(opening + change - closing) <= halfUnit(),
        L('مطابق لأرصدة حسابات النقدية والبنوك', 'Reconciles to cash and bank balances'),
        L('غير مطابق', 'Does not reconcile'),
      )}
    `,
    csv: reportData('cash-flow.csv', lines, {
      section: (line) => line.section,
      line: (line) => line.label,
      amount: (line) => line.amount,
    }),
  };
}

export function install(): void {
  REP['cf'] = cashFlowReport;
}
