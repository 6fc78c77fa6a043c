/*
 * Spreads the expected movements of cash over thirteen weeks that begin with the current one. The
 * functions of cash-flows.ts deliver dated amounts with a sign; flows gathers them, and
 * cashForecast files each under its week and source before it carries the balance from week to
 * week. The assumptions and the users' own items live in the company's data, where the save and
 * delete functions change them. The forecast itself is not stored there.
 */
import './cash-forecast.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { type BalanceMap, balMap, signed } from '../../ledger/balances/balances.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { cashAccounts } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { xMonday } from '../../shell/module-kit.ts';
import {
  type CashFlow,
  collections,
  contracts,
  enteredAhead,
  type Horizon,
  manualItems,
  payments,
  salaries,
  vat,
} from './cash-flows.ts';
import type { CashForecastItem, CashForecastSettings } from './cash-forecast.rules.ts';

/** The cash of the next weeks, computed from the books whenever it is shown. */

export interface CashForecastWeek {
  /** A Monday, and the Sunday after it. */
  from: string;
  to: string;
  /** Amounts by source. */
  in: Record<string, number>;
  /**
   * Positive as well: the side tells the direction, not the sign.
   */
  out: Record<string, number>;
  tin: number;
  tout: number;
  /**
   * In the first week this is the cash of today, not of its Monday.
   */
  open: number;
  close: number;
}

export interface CashForecast {
  W: CashForecastWeek[];
  /** Cash today. */
  open: number;
  min: number;
  /** The weeks that close below the minimum. */
  low: CashForecastWeek[];
}

/**
 * Names for the fixed sources. An item of users has the source "man:" and its id, and is named by
 * its description.
 */
const CFK: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  ar: ['تحصيل فواتير بمواعيدها', 'Invoices due'],
  od: ['تحصيل متوقع من المتأخرات', 'Expected from overdue'],
  con: ['فوترة العقود الدورية', 'Recurring contracts'],
  ap: ['سداد فواتير الموردين', 'Supplier bills'],
  pay: ['صافي الرواتب', 'Net payroll'],
  gosi: ['التأمينات الاجتماعية', 'Social insurance'],
  vat: ['ضريبة القيمة المضافة', 'VAT payable'],
  ahead: ['شيكات وحركات مسجلة بتاريخ لاحق', 'Cheques and entries dated ahead'],
};

export const cfItem = (id: string): Readonly<CashForecastItem> | undefined => S.cfItems.find((item) => item.id === id);

/** The name of a source. */
export function cfLab(source: string): string {
  // An item that is gone, or has an empty description, gets the general label.
  const name = CFK[source];
  return name ? L(...name) : cfItem(source.replace('man:', ''))?.desc || L('بند يدوي', 'Manual item');
}

/**
 * Until somebody saves assumptions, there is no minimum and 70% of overdue invoices is expected.
 */
export const cfSet = (): Readonly<CashForecastSettings> => S.settings.cf ?? { min: 0, odue: 70 };

/** What contracts will bring. The forecast is of use without them, so a contract that can't be read doesn't stop it. */
function contractFlows(horizon: Horizon): CashFlow[] {
  try {
    // Spread inside the try, so that an error raised while the flows are read is caught too, not
    // just one from the call. One failure drops the flows of all contracts.
    return [...contracts(horizon)];
  } catch (error) {
    console.error(error);
    return [];
  }
}

function flows(horizon: Horizon, balances: BalanceMap): CashFlow[] {
  return [
    ...collections(horizon, cfSet().odue),
    ...contractFlows(horizon),
    ...payments(horizon),
    ...salaries(),
    ...vat(horizon, balances),
    ...manualItems(horizon),
    ...enteredAhead(horizon),
  ];
}

/** How many weeks the forecast covers. */
const WEEKS = 13;

export const cashForecast = readOnce((): CashForecast => {
  const today = todayISO();
  const from = xMonday(today);
  const balances = balMap();
  const W = Array.from({ length: WEEKS }, (_, week): CashForecastWeek => {
    const monday = addDays(from, 7 * week);
    return { from: monday, to: addDays(monday, 6), in: {}, out: {}, tin: 0, tout: 0, open: 0, close: 0 };
  });
  // The horizon ends on the last Sunday, 7 * 13 - 1 = 90 days after the first Monday.
  for (const { source, date, amount } of flows({ today, from, to: addDays(from, 7 * WEEKS - 1) }, balances)) {
    // What is late falls into the first week.
    const week = W.find(({ to }) => date <= to);
    // Dates are ISO text, so comparing them as strings follows the calendar. A flow after the last
    // Sunday finds no week and is skipped, as is an amount of half a unit or less.
    if (!week || Math.abs(amount) <= halfUnit()) continue;
    const side = amount > 0 ? week.in : week.out;
    side[source] = r2((side[source] ?? 0) + Math.abs(amount));
  }

  // Opening cash takes entries up to today only. Those dated later arrive through enteredAhead and
  // would otherwise count twice.
  const now = balMap({ to: today });
  const open = sum(cashAccounts(), ({ code }) => signed(code, now.get(code)));
  let balance = open;
  // The weeks must run in order, since each opens with the close of the one before.
  for (const week of W) {
    week.open = balance;
    week.tin = sum(Object.values(week.in));
    week.tout = sum(Object.values(week.out));
    week.close = r2(balance + week.tin - week.tout);
    balance = week.close;
  }
  // A week that closes exactly at the minimum is not low.
  const { min } = cfSet();
  return { W, open, min, low: W.filter(({ close }) => close < min) };
});

export function saveAssumptions(min: number, odue: number): void {
  // The percentage is held between 0 and 100; the minimum is stored as given.
  keep(S.settings).cf = { min, odue: Math.min(100, Math.max(0, odue)) };
}

export function saveItem(input: Omit<CashForecastItem, 'id'>, id: string): void {
  if (!input.desc || !input.amt) fail('أدخل البيان والمبلغ', 'Enter a description and amount');

  const known = cfItem(id);
  // An id that matches nothing, such as an empty one, adds a new item; a known item keeps its id
  // because the input carries none.
  if (known) Object.assign(keep(known), input);
  else keep(S.cfItems).push({ id: uid(), ...input });
}

export function deleteItem(id: string): void {
  const known = cfItem(id);
  // Without this check, an unknown id would give the index -1, and splice would remove the last
  // item.
  if (known) keep(S.cfItems).splice(S.cfItems.indexOf(known), 1);
}
