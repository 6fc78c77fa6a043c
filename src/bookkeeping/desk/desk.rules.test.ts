/*
 * Checks the sums and the choice of the next deadline for the desk, and how `serviceOf` carries
 * the assignment and the first day of service from one change to the next. The clients are built
 * by a cast and have only `companies`, so the functions tested with them must not read the tenant
 * or the package.
 */
import { expect, test } from 'vitest';
import type { TenantRecord } from '../../kernel/state.ts';
import { serviceOf } from '../clients.rules.ts';
import type { BkSummary } from '../records/summary.rules.ts';
import { bkAgg, bkNextOf, type DeskClient, deskTotals, overdueIn, waitingIn } from './desk.rules.ts';

/**
 * The id doubles as the label; the tests depend only on the id, the date and the days.
 */
const due = (id: string, date: string, days: number): BkSummary['next'] => ({
  id,
  kind: 'vat',
  due: date,
  days,
  status: 'pending',
  label: { ar: id, en: id },
});

/** A client with these figures for each company; a company without figures has not been loaded. */
const client = (...figures: (Partial<BkSummary> | undefined)[]): DeskClient =>
  ({
    companies: figures.map((sum) => ({
      sum: sum && { docsNew: 0, msgsForStaff: 0, docsQuery: 0, overdue: [], next: null, closed: false, ...sum },
    })),
  }) as unknown as DeskClient;

const VAT = { id: 'vat-2026-Q1', kind: 'vat', due: '2026-04-30', label: { ar: '', en: '' } } as const;

test('the desk adds up the companies whose figures are known', () => {
  // 3 documents and 1 message make 4 waiting. The second company has no figures and adds 0.
  const one = client({ docsNew: 3, msgsForStaff: 1, docsQuery: 2, overdue: [VAT] }, undefined);
  expect([waitingIn(one), overdueIn(one), bkAgg(one, (sum) => sum.docsQuery)]).toEqual([4, 1, 2]);
  // The two filings lie on either side of the limit: 14 days still count as soon, 15 don't, hence
  // `dueSoon` is 1.
  const other = client({ closed: true, next: due('a', '2026-05-14', 14) }, { next: due('b', '2026-05-15', 15) });
  expect(deskTotals([one, other])).toEqual({
    companies: 4,
    docsNew: 3,
    unread: 1,
    overdue: 1,
    dueSoon: 1,
    closed: 1,
    isComplete: false,
  });
  expect(deskTotals([other]).isComplete).toBe(true);
});

test('the next deadline of a client is the earliest; on the same day that of the first company', () => {
  // The position of the company becomes the id of its filing, so the result tells which company
  // was chosen.
  const ids = (...dates: (string | null)[]) =>
    bkNextOf(client(...dates.map((date, i) => ({ next: date ? due(String(i), date, 1) : null }))))?.id;
  expect([ids('2026-05-02', '2026-05-01'), ids('2026-05-01', '2026-05-01'), ids(null, '2026-05-03'), ids(null)]).toEqual([
    '1',
    '0',
    '1',
    undefined,
  ]);
});

test('the first day of the service stays; nobody serves a subscriber without it', () => {
  const sami = { id: 's', name: 'Sami' };
  // Each step starts from the record that the previous one left. Without a package Sami is dropped
  // in the first and fourth steps, but the day set in the second survives all later ones, even the
  // return in May.
  const steps: [plan: string, person: typeof sami | undefined, today: string][] = [
    ['', sami, '2026-01-01'],
    ['bk-s', sami, '2026-02-01'],
    ['bk-m', undefined, '2026-03-01'],
    ['', sami, '2026-04-01'],
    ['bk-m', sami, '2026-05-01'],
  ];
  const record = { id: 'T1' } as TenantRecord;
  expect(
    steps.map((step) => {
      const { bkAcct, bkAcctName, bkSince } = Object.assign(record, serviceOf(record, ...step));
      return [bkAcct, bkAcctName, bkSince];
    }),
  ).toEqual([
    ['', '', ''],
    ['s', 'Sami', '2026-02-01'],
    ['', '', '2026-02-01'],
    ['', '', '2026-02-01'],
    ['s', 'Sami', '2026-02-01'],
  ]);
});
