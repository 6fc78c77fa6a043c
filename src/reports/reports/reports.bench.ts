/*
 * Measures how long reports take on a large generated company and returns the times by name. It
 * installs the report modules, loads the company, times the aging by itself and on a drawn screen,
 * then draws each report in REP in turn. The order matters: REP must be filled before its keys are
 * read, and the company must be set before anything is timed.
 */
import { median } from '../../../tools/median.ts';
import { setS, UI } from '../../kernel/state.ts';
import { bigCompany } from '../../ledger/testing/big-company.ts';
import { install as catalogue, REP } from '../catalogue.ts';
import { aging as agingOf } from '../periods.ts';
import { install as ratios } from '../ratios/ratio-report.ts';
import { install as reportCharts } from '../report-charts.ts';
import { reading, redrawing } from '../testing.ts';
import { install as aging } from './aging.ts';
import { install as assetRegister } from './asset-register.ts';
import { install as cashFlow } from './cash-flow.ts';
import { install as generalLedger } from './general-ledger.ts';
import { install as partyStatement } from './party-statement.ts';
import { install as payrollSummary } from './payroll-summary.ts';
import { install as position } from './position.ts';
import { install as profit } from './profit.ts';
import { install as projectProfit } from './project-profit.ts';
import { install as stockReports } from './stock-reports.ts';
import { install as trialBalance } from './trial-balance.ts';

const MODULES = [
  catalogue,
  profit,
  position,
  cashFlow,
  ratios,
  trialBalance,
  generalLedger,
  partyStatement,
  aging,
  stockReports,
  assetRegister,
  projectProfit,
  payrollSummary,
  reportCharts,
];

/**
 * Receivables aging over 10,000 invoices, by itself and on a screen that was drawn before; the slowest report with its charts
 * over the whole life of a large company.
 */
export default async function reports(): Promise<Record<string, number>> {
  for (const install of MODULES) install();
  setS(bigCompany());
  const ageingOf = () => agingOf('ar', '2026-06-30');
  // The median of 15 runs keeps a single slow run from setting the result.
  const ageing = { ageing: await median(15, ageingOf), ageingOnScreen: await reading(ageingOf) };
  UI.repOpt = { from: '2021-01-01', to: '2026-06-30', cmp: '1' };
  const times: number[] = [];
  for (const id of Object.keys(REP)) {
    // The report to draw is passed through the shared UI state, so the redraws are awaited one
    // after another.
    UI.rep = id;
    times.push(await redrawing('reports'));
  }
  // The maximum is kept, since an average would hide one slow report among many fast ones.
  return { ...ageing, slowestReport: Math.max(...times) };
}
