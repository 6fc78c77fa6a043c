/*
 * Checks the rules of bookkeeping as plain calculations: dates, settings, the monthly close, the
 * calendar of filings and the summary. The tests build small company documents with books() and
 * mostly pass the current day as an argument, so results do not depend on when they run. Where a
 * rule reads the clock itself, the test sets it, and it is reset afterwards.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { setClock } from '../../kernel/clock.ts';
import type { CompanyData } from '../../kernel/state.ts';
import { ctyP } from '../../ledger/countries.ts';
import * as BK from '../bk.rules.ts';

/**
 * The cast lets a test name just the members it is about. The rules receive the others as
 * undefined, so they must cope with absent lists and settings.
 */
const books = (members: object): CompanyData => members as CompanyData;
/**
 * The name is empty on purpose for the views: a step confirmed by 'sara' is then expected to show
 * her username as its name.
 */
const stamp = (by: string) => ({ by, name: '', at: '2025-07-01T08:00:00.000Z' });

afterEach(() => setClock());

test('dates: months carry years, and the day is that of Riyadh', () => {
  // Three months back from March 2025 is December 2024, and twelve more make December 2023.
  expect(BK.ymAdd('2025-03', -15)).toBe('2023-12');
  expect([BK.monthEnd('2024-02'), BK.monthEnd('2025-02')]).toEqual(['2024-02-29', '2025-02-28']);
  // 28 days of February and one of March; the start day is not counted.
  expect(BK.diff('2025-01-31', '2025-03-01')).toBe(29);
  expect(['2025-12', '2025-13', '2025-1', '2025-001', undefined].filter(BK.isYm)).toEqual(['2025-12']);
  // Riyadh is three hours ahead of UTC, so 22:30 on the 31st is 01:30 on the 1st there: day and
  // month both change.
  setClock(() => Date.parse('2025-03-31T22:30:00Z'));
  expect(BK.today()).toBe('2025-04-01');
  // A start without padded zeros is not accepted as a date, and the result comes from the clock
  // set above.
  expect(BK.sinceOf(books({ bkSet: { since: '2025-7-1' } }))).toBe('2025-04-01');
});

test('settings that are missing or wrong take their defaults', () => {
  expect(BK.settingsOf(books({}))).toEqual({ fyEnd: '12-31', wht: false, since: '' });
  const yearEnd = (fyEnd: string) => BK.settingsOf(books({ bkSet: { fyEnd } }));
  // '02-30' is kept although no February has 30 days: a day past the end of the month is not
  // replaced by the default. The tests of the fiscal year below show how 02-29 is cut to the
  // length of the month.
  expect(['2-28', '13-01', '02-30'].map((text) => yearEnd(text).fyEnd)).toEqual(['12-31', '12-31', '02-30']);
  expect(BK.svcOf({ services: ['entry', 'foo', 'vat'] })).toEqual(['entry', 'vat']);
  expect(BK.svcOf(null)).toEqual([]);
});

describe('the monthly close', () => {
  const services = ['entry', 'bank', 'vat', 'reports'];

  test('is complete with the steps of the package, whatever else was confirmed', () => {
    const steps = { docs: stamp('sara'), review: stamp('sara'), bank: stamp('sara') };
    const doc = books({ bkClose: [{ id: 'CL-2025-06', ym: '2025-06', steps }] });
    // Without services the close has two steps, documents and review. The confirmed bank step is
    // not among them, so it neither counts nor hinders: 2 of 2. With the package it does count,
    // and the unconfirmed steps leave 3 of 5.
    expect(BK.closeView(doc, '2025-06', [])).toMatchObject({ done: 2, total: 2, closed: true });
    expect(BK.closeView(doc, '2025-06', services)).toMatchObject({ done: 3, total: 5, closed: false });
    expect(BK.closeView(doc, '2025-06', services).steps[0]).toMatchObject({ k: 'docs', done: true, name: 'sara' });
  });

  test('shows what the books have ready', () => {
    const entry = (status: string, date: string) => ({ status, date });
    // The entries surround the month on purpose: two posted on its first and last day, a draft
    // inside it and one posted the day after it.
    const doc = (lockDate: string) =>
      books({
        settings: { lockDate },
        entries: [
          entry('posted', '2025-06-01'),
          entry('posted', '2025-06-30'),
          entry('draft', '2025-06-02'),
          entry('posted', '2025-07-01'),
        ],
        bkClose: [{ id: 'CL-2025-06', ym: '2025-06', sent: stamp('ali') }],
      });
    const hints = (lockDate: string) =>
      BK.closeView(doc(lockDate), '2025-06', services)
        .steps.filter(({ hint }) => hint)
        .map(({ k }) => k);
    // A lock on the 29th leaves the last day of June open, so the review is not hinted yet; one
    // day later it is. The documents are hinted in both cases because the client's `sent` stamp is
    // there.
    expect(hints('2025-06-29')).toEqual(['docs']);
    expect(hints('2025-06-30')).toEqual(['docs', 'review']);
    // The draft and the entry of July are left out, which makes 2. An empty lock date means not
    // locked.
    expect(BK.closeView(doc(''), '2025-06', services)).toMatchObject({ entries: 2, locked: false, report: null });
  });
});

describe('the filing calendar', () => {
  const calendar = (bkSet: object, services: string[], day: string, bkFilings: object[] = []) =>
    BK.schedule(books({ bkSet, bkFilings }), services, day);
  const find = (rows: BK.BkScheduledFiling[], id: string) => rows.find((row) => row.id === id);

  test('holds the quarters that have begun and were not due before the service', () => {
    const since = '2025-03-01';
    const rows = calendar({ since }, ['vat'], '2025-07-20');
    // The first quarter began before the service but is due after its start, so it is listed; the
    // quarter before it was due earlier and is not. The third has begun without ending and is
    // 'upcoming', and the fourth has not begun. Days count from the given day: 30 April lies 31 +
    // 30 + 20 = 81 days before 20 July.
    expect(rows.map(({ id, due, status, overdue, days }) => [id, due, status, overdue, days])).toEqual([
      ['vat-2025-Q1', '2025-04-30', 'pending', true, -81],
      ['vat-2025-Q2', '2025-07-31', 'pending', false, 11],
      ['vat-2025-Q3', '2025-10-31', 'upcoming', false, 103],
    ]);
    // Recording a status does not move the due date. A prepared filing stays overdue, and only the
    // submitted one stops being late.
    const recorded = (status: string) =>
      calendar({ since }, ['vat'], '2025-07-20', [{ id: 'vat-2025-Q1', status }])[0] as BK.BkScheduledFiling;
    expect(recorded('prepared')).toMatchObject({ status: 'prepared', overdue: true });
    expect(recorded('submitted')).toMatchObject({ status: 'submitted', overdue: false });
  });

  test('has the due dates of VAT returns in the country of the company', () => {
    const due = (country: string, vatFreq: string) =>
      BK.schedule(
        books({ settings: { company: { country } }, bkSet: { since: '2025-07-01', vatFreq } }),
        ['vat'],
        '2025-07-20',
      )[0]?.due;
    // With the service starting on 1 July, the first row is the period that ended on 30 June.
    // Quarterly and monthly returns share the due day in AE, so the frequency changes the period
    // and not the day.
    expect([due('AE', 'q'), due('OM', 'q'), due('AE', 'm')]).toEqual(['2025-07-28', '2025-07-30', '2025-07-28']);
  });

  test('follows the periods of the company, also where quarters end in other months', () => {
    const settings = { company: { country: 'AE' }, vatCycle: 'q1' };
    const vatReturns = [{ status: 'posted', from: '2025-01-01', to: '2025-03-31' }];
    const rows = BK.schedule(books({ settings, vatReturns, bkSet: { since: '2025-04-01' } }), ['vat'], '2025-06-10');
    // The posted return ends in March, while the quarters of this cycle end in April and July.
    // April therefore stands alone before the first full quarter. The ids follow the span:
    // calendar quarters carry Q, single months the month, other spans their first day.
    expect(rows.map(({ id, from, to, due }) => [id, from, to, due])).toEqual([
      ['vat-2025-Q1', '2025-01-01', '2025-03-31', '2025-04-28'],
      ['vat-2025-04', '2025-04-01', '2025-04-30', '2025-05-28'],
      ['vat-2025-05-01', '2025-05-01', '2025-07-31', '2025-08-28'],
    ]);
  });

  test('keeps the filings of quarters when the company goes on with months', () => {
    const quarters = [
      { id: 'vat-2025-Q1', kind: 'vat', from: '2025-01-01', to: '2025-03-31', status: 'submitted' },
      { id: 'vat-2025-Q2', kind: 'vat', from: '2025-04-01', to: '2025-06-30', status: 'submitted' },
    ];
    // The same two filed quarters are listed under different moments of change, to show that
    // records already made outweigh the newly calculated periods.
    const listed = (vatChanges: object[]) => {
      const settings = { company: { country: 'SA' }, vatChanges };
      const doc = books({ settings, bkFilings: quarters, bkSet: { since: '2025-04-01' } });
      return BK.schedule(doc, ['vat'], '2025-08-10').map(({ id, due, status, overdue }) => [id, due, status, overdue]);
    };
    const filed = [
      ['vat-2025-Q1', '2025-04-30', 'submitted', false],
      ['vat-2025-Q2', '2025-07-31', 'submitted', false],
    ];
    // In both cases the months begin with July. When the change dates from April, the months April
    // to June are already covered by the filed second quarter and must not appear a second time.
    const months = [
      ['vat-2025-07', '2025-08-31', 'pending', false],
      ['vat-2025-08', '2025-09-30', 'upcoming', false],
    ];
    expect(listed([{ from: '2025-07-01', cycle: 'm' }])).toEqual([...filed, ...months]);
    // A colleague has recorded a quarter at the moment of the change.
    expect(listed([{ from: '2025-04-01', cycle: 'm' }])).toEqual([...filed, ...months]);
  });

  test('knows the due dates of monthly filings, and their order on the same day', () => {
    const rows = calendar({ since: '2025-06-01', wht: true, vatFreq: 'm' }, ['payroll', 'vat'], '2025-07-20');
    expect(find(rows, 'gosi-2025-06')).toMatchObject({ due: '2025-07-15', status: 'pending', overdue: true, days: -5 });
    expect(find(rows, 'wht-2025-06')?.due).toBe('2025-07-10');
    expect(find(rows, 'vat-2025-06')?.due).toBe('2025-07-31');
    // Due on the 15th of June as well: ends of fiscal years are free.
    const together = calendar({ since: '2025-06-01', fyEnd: '02-15' }, ['payroll', 'zakat'], '2025-06-20');
    // The year ending 2025-02-15 is due 120 days later: 13 days to the end of February, then 31,
    // 30 and 31, and 15 in June. The gosi filing for May falls on that day too, and the expected
    // order puts it first.
    expect(together.filter(({ due }) => due === '2025-06-15').map(({ kind }) => kind)).toEqual(['gosi', 'zakat']);
  });

  test('has no VAT returns in countries without VAT', () => {
    const settings = { company: { country: 'KW' } };
    expect(BK.schedule(books({ bkSet: { since: '2025-05-01' }, settings }), ['vat'], '2025-07-20')).toEqual([]);
  });

  test('has withholding tax only for packages with entries or VAT', () => {
    const kinds = (services: string[]) => BK.kindsFor(services, BK.settingsOf(books({ bkSet: { wht: true } })));
    // The company's setting alone is not enough: with `wht` true, a package of payroll only still
    // has no withholding tax.
    expect([kinds(['payroll']), kinds(['entry'])]).toEqual([['gosi'], ['wht']]);
  });

  // Each row gives the year end, the year in which it falls, the period and the due date, 120 days
  // after the end. 02-29 becomes the 28th in a common year, and the next year still starts on 1
  // March.
  test.each([
    ['06-30', 2025, '2024-07-01', '2025-06-30', '2025-10-28'],
    ['02-29', 2025, '2024-03-01', '2025-02-28', '2025-06-28'],
    ['02-29', 2024, '2023-03-01', '2024-02-29', '2024-06-28'],
    ['12-31', 2024, '2024-01-01', '2024-12-31', '2025-04-30'],
  ])('the fiscal year to %s in %i', (fyEnd, year, from, to, due) => {
    const settings = BK.settingsOf(books({ bkSet: { fyEnd } }));
    // The range is one calendar year, and a fiscal year is named after the year in which it ends:
    // zakat-2025 may start in July 2024.
    const periods = BK.bkPeriods('zakat', settings, `${year}-01-01`, `${year}-12-31`, ctyP('SA'));
    expect(periods.find(({ id }) => id === `zakat-${year}`)).toMatchObject({ from, to, due });
  });
});

test('the figures of a company', () => {
  const doc = books({
    bkSet: { since: '2025-03-01' },
    bkDocs: [
      { status: 'new', at: '2025-07-02T09:00:00.000Z' },
      { status: 'query', at: '2025-06-30T09:00:00.000Z' },
    ],
    bkMsgs: [
      { side: 'c', at: '1' },
      { side: 's', at: '2' },
      { side: 's', at: '3', seen: true },
    ],
  });
  // Each side counts the unseen messages of the other, so the seen one is not counted, though it
  // is still the latest. Of the two documents, the one from July counts for the month of the given
  // day.
  expect(BK.summary(doc, ['vat'], '2025-07-20')).toMatchObject({
    docsNew: 1,
    docsQuery: 1,
    docsMonth: 1,
    msgsForStaff: 1,
    msgsForClient: 1,
    lastMsg: '3',
    closeYm: '2025-06',
    overdue: [{ id: 'vat-2025-Q1' }],
    next: { id: 'vat-2025-Q2', days: 11 },
  });
  // The month to close is normally the one before the given day. February would lie before the
  // start of the service, so the month stays March.
  expect(BK.summary(doc, [], '2025-03-05').closeYm).toBe('2025-03');
  const empty = { docsNew: 0, closeDone: 0, closeTotal: 2, closeYm: '2025-07', next: null, since: '2025-07-01' };
  // Without any books the start falls on the first of the given month, which makes July itself the
  // month to close. No services means no next filing and the two basic steps.
  expect(BK.summary(undefined, [], '2025-07-20')).toMatchObject(empty);
});
