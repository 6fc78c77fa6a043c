/*
 * Turns the values from the settings form into ones that may be stored, or refuses them. Defaults
 * and limits are applied first and the rules are tested on the result, so an empty field is never
 * refused for being too low. The first broken rule ends the check with its message. The input
 * isn't changed; a new object is returned.
 */
import { fail } from '../kernel/texts.ts';
import { ctyP } from '../ledger/countries.ts';
import type { CompanyData, HrSettings } from '../ledger/records.ts';
import { country, DEF } from './basics.rules.ts';

/** The HR settings as they are stored. */

/**
 * Puts defaults where nothing was entered and refuses what the law or the other settings don't allow. Days of
 * leave and the overtime factor are never below those of the company's country.
 */
export function checkedSettings<T extends Required<Omit<HrSettings, 'formerHours'>>>(d: CompanyData, entered: T): T {
  const { leave, otRate } = ctyP(country(d));
  const [annual, annual5] = leave;
  // A zero or empty value takes its default through ||, while negative minutes and days are raised
  // to 0. An accuracy of 5 becomes 10, but 0 becomes the default.
  const settings = {
    ...entered,
    start: entered.start || DEF.start,
    end: entered.end || DEF.end,
    hours: entered.hours || DEF.hours,
    grace: Math.max(0, entered.grace),
    early: Math.max(0, entered.early),
    otRate: entered.otRate || otRate,
    annual: entered.annual || annual,
    annual5: entered.annual5 || annual5,
    allowNeg: Math.max(0, entered.allowNeg),
    alertDays: entered.alertDays || DEF.alertDays,
    maxAcc: Math.max(10, entered.maxAcc || DEF.maxAcc),
    payAcct: entered.payAcct.replace(/\s/g, '').toUpperCase(),
  };

  if (settings.weekend.length > 3) fail('أيام الراحة الأسبوعية ثلاثة أيام كحد أقصى', 'Up to three weekly rest days');
  // A site whose active is missing counts as active; only false rules it out.
  if (settings.geo && !d.workSites.some(({ active }) => active !== false))
    fail('أضف موقع بصمة واحداً على الأقل قبل الإلزام', 'Add at least one clock-in site before requiring it');
  // Compares times as text, which works for two-digit hours: '06:00' comes before '14:00', so a
  // shift past midnight is refused.
  if (settings.end <= settings.start) fail('نهاية الدوام يجب أن تكون بعد بدايته', 'The shift end must be after its start');
  if (settings.hours < 1 || settings.hours > 12) fail('ساعات العمل اليومية من 1 إلى 12', 'Daily hours must be between 1 and 12');
  if (settings.annual < annual)
    fail(`الإجازة السنوية لا تقل نظاماً عن ${annual} يوماً`, `Annual leave cannot be less than ${annual} days by law`);
  if (settings.annual5 < annual5)
    fail(`الإجازة بعد خمس سنوات لا تقل عن ${annual5} يوماً`, `Leave after five years cannot be less than ${annual5} days`);
  if (settings.otRate < otRate) fail(`معامل العمل الإضافي لا يقل عن ${otRate}`, `The overtime factor cannot be below ${otRate}`);
  return settings;
}
