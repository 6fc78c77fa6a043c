/*
 * Checks the printed forms of payroll and human resources by their text. Each test records pay,
 * leave, loans or settlements through the program's own functions or directly in the state, builds
 * a form by its kind and id, and compares lines. The printed helper drops the small English
 * labels, ends a line at each closing row, paragraph, box or heading, and puts "|" after each
 * cell, so an expected string such as "Net pay SAR|7,700.00" is one row. Direction marks are
 * removed, since they would break the comparison unseen.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { html } from '../../kernel/html.ts';
import { S, setP } from '../../kernel/state.ts';
import { cancelPayroll, postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { buildForm } from '../../output/forms/form.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { postSettlement, saveSettlement } from '../end-of-service/settlements.ts';
import { install as installAdvances, newLoan, payOutLoan } from '../pay/advances.ts';
import { addPayItem } from '../pay/pay-items.ts';
import { install as installPayroll } from '../pay/payroll-link.ts';
import { install as installPayrollForms } from './payroll-forms.ts';
import { install } from './printed-forms.ts';

// Registration is done once for the file. The last two calls register the form builders under the
// kinds that the tests pass to buildForm: payroll and payslip first, then settlement, leave, loan
// and letter.
beforeAll(() => {
  installAdvances();
  installPayroll();
  installPayrollForms();
  install();
});

// A new company for each test, because the tests change salaries, nationality, currency and leaves
// in place. Both employees earn 6,000 + 1,500 = 7,500 a month, which is 250 a day over 30 days;
// many expected amounts below rest on that.
beforeEach(() => {
  openCompany((d) => {
    Object.assign(d.settings.company, { ar: 'رواق', en: 'Riwaq' });
    const person = {
      ar: 'سالم',
      en: 'Salem',
      nat: 'SA',
      hire: '2021-01-01',
      basic: 6000,
      housing: 1500,
      active: true,
      gosi: false,
    };
    // The second employee overrides the shared names and has neither an ID number nor a job title,
    // so the forms must cope without them. Her manager is the first employee, whose name the leave
    // form has to find.
    d.employees.push(
      { ...person, id: 'e1', code: 'E-001', title: 'مهندس', titleEn: 'Engineer', idNo: '1012345672' },
      { ...person, id: 'e2', code: 'E-002', ar: 'هدى', en: 'Huda', gender: 'F', mgr: 'e1' },
    );
  });
});

/** The lines of a form; the cells of a row are separated by "|". */
const printed = (kind: string, id: string): string[] =>
  (buildForm(kind, id)?.markup.text ?? '')
    .replace(/<small lang="en">[^<]*<\/small>/g, '')
    .split(/<\/(?:tr|p|div|dl|b|h1)>/)
    .map((part) => plainText(html.trusted(part.replace(/<\/(?:t[dh]|dt)>/g, '|'))).replace(/[\u2066\u2069]/g, ''))
    .map((line) => line.replace(/\|$/, ''))
    .filter(Boolean);

const person = (id: string) => S.employees.find((employee) => employee.id === id) as (typeof S.employees)[0];
/**
 * Adds an approved annual leave of the second employee that runs across the end of July. The
 * changes are spread last, so they win over the defaults; a second leave in the same test needs
 * its own id.
 */
const leave = (changes: object): void => {
  const days = { from: '2026-07-28', to: '2026-08-03', days: 7 };
  S.leaves.push({ id: 'l1', no: 'LV-00001', emp: 'e2', type: 'annual', status: 'approved', ...days, ...changes });
};

test('a payroll sheet is marked until it is posted, and shows adjustments only when there are some', () => {
  const draft = preparePayroll('2026-07');
  const form = printed('payroll', draft.id);
  expect(form.filter((line) => line === 'DRAFT')).toHaveLength(2);
  expect(form.join()).not.toContain('Adj.');
  // Two employees at 6,000 and 1,500 each. After the label come basic, housing, allowances,
  // earned, GOSI, advances and net: neither the adjustment nor the tax column is there.
  expect(form.find((line) => line.startsWith('|Total'))).toBe('|Total|12,000.00|3,000.00|0.00|15,000.00|0.00|0.00|15,000.00');

  // A penalty for one of the two employees is enough to bring in the column and its explanation
  // for the whole sheet.
  addPayItem({ emp: 'e1', period: '2026-06', kind: 'ded', type: 'penalty', amount: 100 });
  const run = postPayroll(preparePayroll('2026-06').id);
  expect(printed('payroll', run.id).join()).toContain('Adj.: overtime and extras less');
  // A cancelled run can still be printed, and keeps its number next to the mark.
  cancelPayroll(run.id);
  expect(printed('payroll', run.id)).toEqual(expect.arrayContaining(['CANCELLED', run.no]));
});

test('on a payslip, earnings less deductions are the net pay, and leave counts up to the end of the month', () => {
  leave({});
  addPayItem({ emp: 'e2', period: '2026-07', kind: 'earn', type: 'bonus', amount: 250 });
  addPayItem({ emp: 'e2', period: '2026-07', kind: 'ded', type: 'penalty', amount: 50 });
  // Items and leave are entered before the run is prepared. Earnings are 6,000 + 1,500 + 250 =
  // 7,750, less 50 gives 7,700. Of the 7 days of leave, 28 to 31 July fall within the month, hence
  // 4.
  const run = postPayroll(preparePayroll('2026-07').id);
  // The id of a payslip joins the run and the employee with "|".
  const form = printed('payslip', `${run.id}|e2`);
  expect(form).toEqual(
    expect.arrayContaining([
      'الراتب الأساسي|6,000.00|جزاءات واستقطاعات|50.00',
      'بدل السكن|1,500.00||',
      'Total earnings|7,750.00|Total deductions|50.00',
      'Net pay SAR|7,700.00',
      'أيام الإجازات|4',
    ]),
  );
  expect(buildForm('payslip', `${run.id}|e2`)?.name).toBe('Payslip E-002 2026-07');
  // Without any records the attendance is left out.
  expect(printed('payslip', `${run.id}|e1`).join()).not.toContain('أيام الحضور');
});

test('a payslip after a settlement names the days that the settlement has paid', () => {
  // The settlement pays 12 days, 12 × 250 = 3,000. The payslip then deducts these and 2,500 for
  // the time after 20 July, which equals 10 days of a 30-day month. What remains is 7,500 - 3,000
  // - 2,500 = 2,000, or 8 days.
  const { id } = saveSettlement({ emp: 'e1', date: '2026-07-20', reason: 'end', salDays: 12, add: 0, ded: 0 });
  postSettlement(id);
  const run = postPayroll(preparePayroll('2026-07').id);
  expect(printed('payslip', `${run.id}|e1`)).toEqual(
    expect.arrayContaining([
      'الراتب الأساسي|6,000.00|أيام صُرفت في المخالصة النهائية (12)|3,000.00',
      'بدل السكن|1,500.00|أيام خارج فترة الخدمة|2,500.00',
      'Net pay SAR|2,000.00',
    ]),
  );
});

test('the instalments of an advance add up to its amount', () => {
  const loan = newLoan(person('e1'), 1000, 3, '2026-11');
  // The pattern picks rows that start with a digit in their first cell, which leaves out the
  // heading and the total. The months also cross into a new year.
  expect(printed('loan', loan.id).filter((line) => /^\d\|/.test(line))).toEqual([
    '1|Nov 2026|333.33',
    '2|Dec 2026|333.33',
    '3|Jan 2027|333.34',
  ]);
  // The loan returned by newLoan is the record that the form reads, so the change shows in the
  // next print. Zero months must give one instalment of the whole amount.
  Object.assign(loan, { months: 0 });
  expect(printed('loan', loan.id)).toContain('1|Nov 2026|1,000.00');
});

test('a settlement shows the figures that were used, and the currency in words of the language', () => {
  // The first instalment is due in December, after the service ends in July, so the whole 900 is
  // still open and the settlement recovers it.
  payOutLoan(newLoan(person('e1'), 900, 3, '2026-12').id, '1102', '2026-07-01');
  const draft = saveSettlement({ emp: 'e1', date: '2026-07-31', reason: 'resign', salDays: 0, add: 0, ded: 0 });
  // A change of pay after the draft doesn't touch the printed figures.
  person('e1').basic = 9000;
  const form = printed('settlement', draft.id);
  // The day pay is worked back from the draft's own amount and days. At the raised salary it would
  // be (9,000 + 1,500) / 30 = 350 instead of 250.
  const dayPay = (draft.leaveAmt / draft.leaveDays).toFixed(2);
  expect(dayPay).toBe('250.00');
  expect(form.find((line) => line.startsWith('بدل رصيد'))).toContain(`${draft.leaveDays.toFixed(2)} days × 250.00|`);
  // Five years at half of 7,500 are 18,750, and the rest of the service at the full wage adds
  // 4,376.71. The label rounds the years to 0.584, but the amount uses the unrounded fraction;
  // 0.584 itself would give 4,380.
  expect(form.find((line) => line.startsWith('مكافأة'))).toMatch(
    /^مكافأة نهاية الخدمة\|Half wage × 5.000 \+ full wage × 0.584 yrs = 23,126.71 × 66.7%\|/,
  );
  expect(form).toContain('سلف مستردة||(900.00)');
  expect(form.join()).toContain('I, Salem, ID 1012345672, acknowledge receipt of all my dues stated above, totalling SAR ');

  setP({ lang: 'ar', theme: 'auto', view: 'auto' });
  expect(printed('settlement', draft.id).join()).toMatch(/أقر أنا سالم، .* ريال سعودي، .* لدى رواق/);
  // The Arabic name of the currency is used for SAR alone; another currency keeps its code within
  // the Arabic sentence.
  S.settings.currency = 'AED';
  expect(printed('settlement', draft.id).join()).toMatch(/البالغة [\d,.]+ AED،/);
});

test('a leave form shows the balance at the time of the leave, and who decides', () => {
  leave({});
  // Prints the form anew at each call, so the comparison after the second leave sees the changed
  // state.
  const row = (name: string) => printed('leave', 'l1').find((line) => line.startsWith(name));
  const before = row('الرصيد المتاح');
  const after = row('Balance after');
  expect(Number(before?.split('|')[1]) - Number(after?.split('|')[1])).toBeCloseTo(7);
  // This leave begins after the first one, so it must not alter the balance on a reprint of the
  // earlier form.
  leave({ id: 'l2', from: '2026-12-01', to: '2026-12-10', days: 10 });
  expect([row('الرصيد المتاح'), row('Balance after')]).toEqual([before, after]);
  const form = printed('leave', 'l1');
  // Work resumes on the day after the last day of leave. Without a request there is no number, and
  // the manager's name comes from the employee's record instead of an approval.
  expect(form).toEqual(
    expect.arrayContaining(['تاريخ العودة للعمل|4 Aug 2026', 'رقم الطلب|—', 'المدير المباشر / Direct managerSalem']),
  );
});

describe('letters', () => {
  // Puts the id together in the order that letterForm takes it apart. The addressee is left empty,
  // which gives the general salutation, and the extra text is encoded so that a "|" in it doesn't
  // split the id.
  const letter = (emp: string, kind: string, lang: string, o: { salary?: boolean; extra?: string; request?: string } = {}) =>
    printed(
      'letter',
      [emp, kind, lang, o.salary ? '1' : '0', '', encodeURIComponent(o.extra ?? ''), o.request ?? ''].join('|'),
    ).join('\n');

  test('speak of a woman in both languages', () => {
    const english = letter('e2', 'salary', 'en', { salary: true, request: 'HRQ-00007' });
    expect(english).toContain('Riwaq certifies that Ms. Huda, a Saudi national, ID no. —, has been employed');
    expect(english).toContain(
      'Her total monthly salary is SAR 7,500.00 (basic 6,000.00, housing 1,500.00, other allowances 0.00).',
    );
    expect(english).toContain('Ref.: HRQ-00007');
    const arabic = letter('e2', 'experience', 'ar', { salary: true });
    for (const part of ['السيدة/ هدى، سعودية الجنسية', 'عملت لديها', 'وحتى تاريخه', 'ونتمنى لها', 'وتتقاضى', 'بناءً على طلبها'])
      expect(arabic).toContain(part);
    // A letter without a request makes its own reference from today's date and the employee code
    // without its hyphen; the date in these tests is 15 July 2026.
    expect(arabic).toContain('HRL-20260715-E002');
  });

  test('name the nationality in their own language, and the last day of those who have left', () => {
    Object.assign(person('e1'), { nat: 'IN', end: '2026-06-30' });
    expect(letter('e1', 'salary', 'ar')).toContain('الجنسية: هندي');
    expect(letter('e1', 'experience', 'en')).toContain('worked with us as Engineer from 2021-01-01 to 2026-06-30.');
    // The language of the letter comes from its id, so an English letter must stay English while
    // the viewer reads Arabic.
    setP({ lang: 'ar', theme: 'auto', view: 'auto' });
    expect(letter('e1', 'salary', 'en')).toContain('nationality: Indian');
  });

  test('take the extra text as purpose, as last paragraph, or as the whole letter', () => {
    expect(letter('e1', 'noc', 'en')).toContain('no objection to the purpose stated in the request.');
    const given = letter('e1', 'noc', 'en', { extra: 'his travel | abroad' });
    // Two pieces mean that the text occurs exactly once: as the purpose, and not again as a
    // paragraph of its own.
    expect(given.split('his travel | abroad')).toHaveLength(2);
    expect(given).toContain('no objection to his travel | abroad.');
    // The angle brackets must come out as text and not as a tag, and the paragraph stands directly
    // before the closing.
    expect(letter('e1', 'salary', 'en', { extra: 'He is <on> leave.' })).toContain('He is <on> leave.\nThis letter is issued');
    expect(letter('e1', 'other', 'en')).toContain('Dear Sir/Madam,\nThis letter is issued');
  });
});
