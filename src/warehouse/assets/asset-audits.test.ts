/*
 * Exercises fixed asset audits from start to close against a small register that is set up again
 * before each test, so scans and changed places don't leak from one test into the next. The tests
 * start an audit, record scans through recordAsset and then either read aaResult or close the
 * audit. Since aaResult reads the scans and the register as they are at the time of the call, a
 * test can change an asset between scan and result. Results are flattened to strings of ids, so
 * the order of entries is checked too.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { asset } from '../../ledger/lookups.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { bcResolve } from '../codes/code-resolver.ts';
import { bcLocCode } from '../codes/printed-codes.ts';
import { aaResult, addLocations, closeAudit, recordAsset, startAudit } from './asset-audits.ts';

/** DESK and LAMP are in Room 1, CAR in Room 2, SAFE nowhere; OLD was disposed. */
beforeEach(() => {
  openCompany((d) => {
    // OLD shares Room 1 with DESK and LAMP, so an audit of that room shows that status counts as
    // well as place.
    const places = { DESK: 'Room 1', LAMP: 'Room 1', CAR: 'Room 2', SAFE: '', OLD: 'Room 1' };
    d.assets = Object.entries(places).map(
      ([id, location]) =>
        ({ id, code: id, ar: id, en: id, location, status: id === 'OLD' ? 'disposed' : 'active' }) as FixedAsset,
    );
  });
});

const scan = (audit: { id: string }, id: string, loc = '') => recordAsset(audit.id, asset(id) as FixedAsset, loc);

/** "moved: CAR DESK": the assets in each part of the result. */
const result = (audit: Parameters<typeof aaResult>[0]) => {
  const { expected, found, moved, missing } = aaResult(audit);
  // Found and moved entries wrap their asset, whereas expected and missing hold bare assets.
  // Expected ids follow the register, found ids the order of scanning.
  const ids = (list: readonly (FixedAsset | { asset: FixedAsset })[]) =>
    list.map((entry) => ('asset' in entry ? entry.asset.id : entry.id)).join(' ');
  return { expected: ids(expected), found: ids(found), moved: ids(moved), missing: ids(missing) };
};

test('the result compares places; assets from outside the scope count as found', () => {
  const audit = startAudit('Room 1', '');
  scan(audit, 'DESK', 'Room 1');
  scan(audit, 'CAR', 'Room 1');
  // SAFE is scanned without a place and has none in the register. The two empty strings match, so
  // it isn't moved.
  scan(audit, 'SAFE');
  expect(result(audit)).toEqual({ expected: 'DESK LAMP', found: 'DESK CAR SAFE', moved: 'CAR', missing: 'LAMP' });
  expect(result(startAudit('', ''))).toMatchObject({ expected: 'DESK LAMP CAR SAFE', found: '', missing: 'DESK LAMP CAR SAFE' });
});

test('an asset that is deleted after it was scanned is neither found nor missing', () => {
  const audit = startAudit('', '');
  for (const id of ['DESK', 'CAR']) scan(audit, id, 'Room 1');
  // Cancelling takes CAR out of both sides: it is no longer active, so not expected, and its scan
  // is dropped from the found assets.
  Object.assign(asset('CAR') as FixedAsset, { status: 'cancelled' });
  expect(result(audit)).toEqual({ expected: 'DESK LAMP SAFE', found: 'DESK', moved: '', missing: 'LAMP SAFE' });
});

test('two people who scan one asset at the same moment find it once', () => {
  const audit = startAudit('', '');
  scan(audit, 'DESK', 'Room 1');
  // The copy goes straight into the collection because recordAsset would refuse a second scan of
  // DESK.
  S.assetScans.push({ ...(S.assetScans[0] as (typeof S.assetScans)[number]), id: 'other' });
  expect(result(audit).found).toBe('DESK');
});

test('disposed and repeated assets are refused, and so is every scan after closing', () => {
  const audit = startAudit('', '');
  scan(audit, 'DESK');
  expect(refusal(() => scan(audit, 'DESK'))).toBe('Already scanned: DESK');
  expect(refusal(() => scan(audit, 'OLD'))).toBe('The asset is disposed: OLD');
  // Repeats are refused within one audit only, so a second audit accepts DESK.
  scan(startAudit('', ''), 'DESK');
  closeAudit(audit.id, false);
  expect(refusal(() => scan(audit, 'LAMP'))).toBe('The audit is closed');
  expect(refusal(() => closeAudit(audit.id, true))).toBe('The audit is closed');
});

test.each([
  [true, 'Room 1'],
  [false, 'Room 2'],
])('closing with update %s leaves the moved asset in %s', (updates, location) => {
  const audit = startAudit('', '');
  scan(audit, 'CAR', 'Room 1');
  scan(audit, 'DESK');
  closeAudit(audit.id, updates);
  // DESK was scanned without a place, so it counts as moved from Room 1, but closing skips empty
  // places and leaves it there.
  expect([asset('CAR')?.location, asset('DESK')?.location, asset('LAMP')?.status]).toEqual([location, 'Room 1', 'active']);
  expect(S.assetAudits[0]).toMatchObject({
    no: 'AA-00001',
    status: 'closed',
    result: { expected: 4, found: 2, missing: ['LAMP', 'SAFE'], moved: ['CAR', 'DESK'] },
  });
});

test('the label of a new location is found at once', () => {
  addLocations(['Room 1', 'Roof']);
  expect(S.settings.bc?.locs).toEqual(['Roof']);
  expect(bcResolve(bcLocCode('Roof'))).toEqual({ t: 'loc', name: 'Roof' });
});
