/*
 * Checks what happens when two pages dispatch pallets from the same stock before either has seen
 * the other's dispatch. Both pages belong to one demo server and sign in as the same user. Work is
 * done on a page first and reaches the other only through exchanges, so the order of the
 * `exchange` calls decides whose dispatch stands. The refused one is picked up from the page's
 * `lost` list and given to `dispatchAgain`.
 */
import { expect, test } from 'vitest';
import { applyAddon } from '../../src/industries/ind.rules.ts';
import { type EnteredLine, saveStorageDoc, wPost } from '../../src/industries/storage/storage-documents.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import type { Contact } from '../../src/ledger/records.ts';
import { refusal } from '../../src/ledger/testing/testing.ts';
import { dispatchAgain } from '../../src/warehouse/pallets/dispatch-again.ts';
import { install as pallets } from '../../src/warehouse/pallets/pallets.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

const server = await demo();
setP({ lang: 'en', theme: 'auto', view: 'auto' });
pallets();

const open = async (): Promise<SyncedPage> =>
  new SyncedPage(await server.as('admin'), { id: 'admin', username: 'admin' } as User).load();

/** Posts a receipt or dispatch of pallets with 10 boxes each. */
const post = (kind: 'in' | 'out', pallets: number, lpns?: string[]) => () => {
  // Without `lpns` the key is left out altogether, and the posting picks the pallets itself.
  const line: EnteredLine = { sku: 'TEA', qty: 10 * pallets, pallets, lot: '', exp: '', ...(lpns && { lpns }) };
  const head = { ct: 'client', date: '2026-05-01', zone: 'Z1', ref: '', plate: '', driver: '', tempC: '', notes: '' };
  return wPost(saveStorageDoc({ kind, ...head, lines: [line] })).id;
};
/**
 * Pallets still in stock are left out: WR-00001-03 on dispatch WD-00002 gives '03 WD-00002'.
 */
const palletsOut = ({ books }: SyncedPage) =>
  books.wmsPallets.flatMap(({ lpn, out }) => (out ? [`${lpn.slice(-2)} ${books.wmsDocs.find(({ id }) => id === out)?.no}`] : []));

test('two people dispatch the same pallets at the same moment: the second takes the next ones', async () => {
  const [first, second] = [await open(), await open()];
  first.work(() => {
    applyAddon(S, 'wms');
    S.contacts.push({ id: 'client', kind: 'customer', code: 'C-900', ar: 'عميل', en: 'Client', active: true } as Contact);
    S.wmsZones = [{ id: 'Z1', code: 'Z1', ar: 'منطقة', en: 'Zone', temp: 'ambient', range: '', cap: 100, active: true }];
    const sku = { unit: 'box', perPallet: 10, temp: 'ambient', expiry: false, active: true } as const;
    S.wmsSkus.push({ id: 'TEA', ct: 'client', code: 'TEA', ar: 'شاي', en: 'Tea', barcode: '', ...sku });
    post('in', 5)();
  });
  // The first page must send the receipt before the second fetches, or the second would have no
  // pallets to dispatch.
  await first.exchange();
  await second.exchange();

  // Neither page exchanges between these two postings, so both choose from five pallets and both
  // start at 01.
  first.work(post('out', 2));
  second.work(post('out', 1));
  await first.exchange();
  await second.exchange();
  // Emptying the list lets the check below prove that the repeated dispatch was not lost too.
  const [lost] = second.lost.splice(0);
  second.work(() => lost && dispatchAgain(lost));
  await second.exchange();
  expect([second.lost, palletsOut(second)]).toEqual([[], ['01 WD-00001', '02 WD-00001', '03 WD-00002']]);

  // A scanned pallet is not replaced.
  await first.exchange();
  // Pallets 01 to 03 are gone, so this takes 04, the one that the second page names.
  first.work(post('out', 1));
  second.work(post('out', 1, ['WR-00001-04']));
  await first.exchange();
  await second.exchange();
  const [scanned] = second.lost;
  expect(second.work(() => refusal(() => scanned && dispatchAgain(scanned)))).toBe(
    'Pallet WR-00001-04 has left with another dispatch at the same moment',
  );
});
