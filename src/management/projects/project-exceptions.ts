/*
 * Turns project metrics into short warnings. Each rule in ofProject compares a metric with a limit
 * and adds a severity with an Arabic and an English text; the last step makes these into rows
 * headed by the project's code and name. projectExceptions joins the rows of all projects and
 * sorts on severity alone, so rows of equal severity keep the order of the projects and of the
 * rules.
 */
import { counted, L, nm } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import type { ProjectMetrics } from './earned-value.ts';

export interface ProjectException {
  red: boolean;
  title: string;
  text: string;
}

const amount = (value: number): string => fmt(value, 0);
const percent = (fraction = 0): string => `${Math.round(fraction * 100)}%`;

function ofProject({ p, CV, CPI, SPI, phys, plan, fMargin, late, adj, bill }: ProjectMetrics): ProjectException[] {
  const found: [red: boolean, ar: string, en: string][] = [];
  // A forecast loss takes the place of the cost warning below, so a project never gets both.
  if (CV && fMargin < 0) {
    const loss = amount(-fMargin);
    found.push([
      true,
      `خسارة متوقعة عند الإنجاز ${loss} — المعيار يتطلب إثبات الخسارة المتوقعة فوراً`,
      `Forecast loss at completion ${loss} — the expected loss should be recognised now`,
    ]);
  } else if (CPI !== undefined && CPI < 0.9) {
    // A CPI of 0 has no reciprocal and shows as ∞. A CPI of 0.8 gives 1.25 and is not yet red.
    const cost = CPI ? (1 / CPI).toFixed(2) : '∞';
    found.push([CPI < 0.8, `التكلفة أعلى من المخطط: كل ريال مخطط يكلف ${cost}`, `Over cost: each planned unit costs ${cost}`]);
  }
  if (SPI !== undefined && SPI < 0.9)
    found.push([
      SPI < 0.8,
      `متأخر عن الجدول: أُنجز ${percent(phys)} مقابل ${percent(plan)} مخطط`,
      `Behind schedule: ${percent(phys)} done vs ${percent(plan)} planned`,
    ]);
  if (late) {
    const text = counted(
      late,
      ['مهمة تجاوزت موعدها', 'مهمتان تجاوزتا موعدهما', '# مهام تجاوزت موعدها', '# مهمة تجاوزت موعدها'],
      ['1 task past its end date', '# tasks past their end date'],
    );
    found.push([false, text, text]);
  }
  // Measured against the contract value: at 1,000, an unbilled 100 passes and 101 is reported.
  if (CV && adj > 0.1 * CV)
    found.push([
      false,
      `إيراد مستحق غير مفوتر ${amount(adj)} — راجع جدول الفوترة`,
      `Unbilled earned revenue ${amount(adj)} — review the billing schedule`,
    ]);
  if (CV && bill.open > 0 && bill.open > 0.25 * CV)
    found.push([false, `ذمم مفتوحة مرتفعة على العميل ${amount(bill.open)}`, `High open receivable ${amount(bill.open)}`]);
  return found.map(([red, ar, en]) => ({ red, title: `${p.code} · ${nm(p)}`, text: L(ar, en) }));
}

/** What needs a decision, the severe first. */
export const projectExceptions = (all: readonly ProjectMetrics[]): ProjectException[] =>
  all.flatMap(ofProject).sort((a, b) => Number(b.red) - Number(a.red));
