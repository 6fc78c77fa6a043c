/*
 * Runs the asset register against a newly opened company: registration, monthly depreciation,
 * disposal, editing and deletion, and the move of a category to separate accounts. The tests call
 * the real operations and read the outcome back as ledger lines, balances and refusal texts, so
 * wording, line order and rounding are part of what they fix. They share the state S, which is
 * reopened before each test; codes like FA-00001 or 120101 therefore depend on the order in which
 * a test adds its assets. Depreciation must be run month by month, so a disposal or a cancellation
 * is usually preceded by the runs up to the month it needs.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { bal } from '../balances/balances.ts';
import { issueSale, saveSale } from '../documents/sales.ts';
import { acc, assetCat } from '../lookups.ts';
import { faCatAccounts, faCatSub, faDropAccounts, faNextCode } from '../posting/asset-accounts.ts';
import { OPENING } from '../posting/imported-balances.ts';
import { deleteDraft, saveJournalDraft } from '../posting/posting.ts';
import type { AssetCategory, FixedAsset } from '../records.ts';
import { ledgerOf, openCompany, post, refusal } from '../testing/testing.ts';
import { faConvertCat } from './asset-category.ts';
import { accumDep, addAsset, createAssetRecord, defaultDepStart, deleteAsset, type NewAsset, updateAsset } from './assets.ts';
import { cancelLastDep, nbv, nextDepPeriod, previewDep, runDepreciation } from './depreciation.ts';
import { type Disposal, disposeAsset, invoiceAtPrice } from './disposal.ts';

beforeEach(() => {
  openCompany();
});

/**
 * The defaults give round figures: 1000 over 10 months is 100 a month. A purchase on the 10th
 * starts depreciating in its own month, so 2026-01 is the first run unless a test overrides the
 * date.
 */
const add = (more: Partial<NewAsset> = {}): FixedAsset =>
  addAsset({
    ar: 'رافعة',
    en: 'Crane',
    cat: 'EQP',
    date: '2026-01-10',
    cost: 1000,
    life: 10,
    funding: 'cash',
    method: '1102',
    ...more,
  });
/** Every asset of the category on one pair of accounts. */
const oneAccount = (id = 'EQP') => Object.assign(assetCat(id) as AssetCategory, { perAsset: false });
/**
 * Posts every run up to and including the given month. Months are compared as text, which works
 * because the year comes first and both parts have a fixed width; when the next month is already
 * later, nothing is posted.
 */
const runThrough = (ym: string): void => {
  while (nextDepPeriod() <= ym) runDepreciation(nextDepPeriod());
};

describe('adding an asset', () => {
  test('posts its cost as it was paid, on accounts of its own', () => {
    // VAT is 15% of the net cost: the bank pays 10,000 + 1,500, while the asset account takes
    // 10,000 alone. The project goes on the asset line and not on those of bank and VAT.
    const crane = add({ cost: 10000, withVat: true, proj: 'P1' });
    expect(ledgerOf(crane.je)).toEqual([
      'Dr Crane · FA-00001 10,000.00 · P1',
      'Cr Bank - current account 11,500.00',
      'Dr VAT input 1,500.00',
    ]);
    // The equity line is what remains after the opening depreciation, 60,000 − 15,000 = 45,000. An
    // opening depreciation also requires a start month, which is why depStart is given.
    const opening = add({ cost: 60000, life: 60, funding: 'opening', openAccum: 15000, depStart: '2026-01' });
    expect(ledgerOf(opening.je)).toEqual([
      'Dr Crane · FA-00002 60,000.00',
      'Cr Opening balance equity 45,000.00',
      'Cr Acc. dep. - Crane · FA-00002 15,000.00',
    ]);
    expect(add({ funding: 'none' }).je).toBeUndefined();
  });

  test('posts nothing when its cost has come with a trial balance, also in the locked period', () => {
    S.settings.lockDate = '2025-12-31';
    const old = { date: '2024-05-01', funding: 'opening', openAccum: 400, depStart: '2026-01' } as const;
    // Without a trial balance the cost would need an entry of its own, so the lock date applies to
    // the old purchase date.
    expect(refusal(() => add(old))).toBe('The period is locked through 2025-12-31. Cannot post on 2024-05-01');
    S.settings.lockDate = '';
    // The lock is lifted for this one posting, whose date falls in the locked period. The opening
    // flag and the OPENING reference are set by hand to make an ordinary entry count as a trial
    // balance.
    Object.assign(post('2025-12-31', '1201', '3102', 1000), { opening: true, ref: OPENING });
    S.settings.lockDate = '2025-12-31';
    // The old asset precedes the trial balance, which still has 1,000 of cost for it, so it posts
    // nothing and the lock does not matter. The one of 2026-01-10 is later than the trial balance
    // and posts its own entry.
    expect([add(old).je, !!add({ ...old, date: '2026-01-10' }).je]).toEqual([undefined, true]);
  });

  test('posts its cost when the trial balance has none left for it, or the earlier program did not have it', () => {
    const old = { date: '2024-05-01', funding: 'opening', cost: 54_000 } as const;
    Object.assign(post('2025-12-31', '1201', '3102', 92_000), { opening: true, ref: OPENING });
    // An explicit listed: false wins over the 92,000 that is left in the trial balance, so this
    // asset posts its 54,000 on top: 92,000 + 54,000 = 146,000.
    const own = add({ ...old, listed: false });
    const cost = (): number => bal('1201') + bal(own.assetAcc ?? '');
    expect([own.unlisted, cost()]).toEqual([true, 146_000]);
    // A cost that differs by rounding still counts as brought, since the 92,000 left is more than
    // half of 92,000.4. After that −0.4 is left, yet the asset of 9 posts nothing because listed:
    // true decides before the amount is looked at.
    const listed = add({ ...old, cost: 92_000.4 });
    expect([listed.je, add({ ...old, cost: 9, listed: true }).je, cost()]).toEqual([undefined, undefined, 146_000]);
    // Now −9.4 is left, which is not above half of 54,000, so without an answer in listed the
    // asset is taken as unlisted and posts its cost.
    const another = add(old);
    expect([another.unlisted, bal('3102')]).toEqual([true, 200_000]);
    deleteAsset(another.id);
    // This asset has no entry, so deleting it removes the record and frees its share of the trial
    // balance. That leaves 92,000 − 9 = 91,991, enough to cover the next asset of 54,000 without
    // an entry.
    deleteAsset(listed.id);
    expect([bal('3102'), add(old).je]).toEqual([146_000, undefined]);
  });

  test('brings back the cost of an asset that was deleted after the trial balance', () => {
    const van = { date: '2024-05-01', funding: 'opening', ar: 'شاحنة', en: 'Van', cat: 'VEH' } as const;
    add({ ...van, ar: 'حافلة', en: 'Bus', cost: 900 });
    add({ ...van, cost: 78_000 });
    // It has left out what these have brought.
    Object.assign(post('2025-12-31', '1201', '3102', 500), { opening: true, ref: OPENING });
    const books = (): unknown[] => [bal('3102'), S.assets.filter(({ status }) => status === 'active').length];
    // Three ways to enter the van again: said to be listed, with nothing said, and under another
    // name. The last is still recognised by its equal cost. Each round deletes the van that the
    // round before brought back, so cancelled replacements must not count as having replaced it.
    for (const more of [{ listed: true }, {}, { en: 'Truck', ar: 'ناقلة' }]) {
      const last = S.assets.findLast(({ cost, status }) => cost === 78_000 && status === 'active');
      deleteAsset(last?.id ?? '');
      // 900 of the bus and 500 of the trial balance remain. The reversal carries the van's own
      // date, because an opening asset is taken back on the day it was entered.
      expect([...books(), S.entries.at(-1)?.date]).toEqual([1_400, 1, van.date]);
      expect(add({ ...van, cost: 78_000, ...more }).unlisted).toBeUndefined();
      expect(books()).toEqual([79_400, 2]);
    }
    // One van was deleted after the trial balance and one is already back, so a further one
    // replaces nothing. It falls under the ordinary rule, where listed: true means that no entry
    // is posted.
    expect(add({ ...van, cost: 78_000, listed: true }).je).toBeUndefined();
  });

  test('comes on top of a trial balance that had only what was registered before', () => {
    const old = { date: '2024-05-01', funding: 'opening' } as const;
    expect(add({ ...old, cost: 92_000 }).unlisted).toBeUndefined();
    // This trial balance has no fixed asset cost at all. Since an opening asset was posted before
    // it, that counts as zero left and not as unknown, so the next asset is marked unlisted and
    // posts.
    Object.assign(post('2025-12-31', '1102', '3101', 500), { opening: true, ref: OPENING });
    expect(add({ ...old, cost: 54_000 })).toMatchObject({ unlisted: true, je: expect.any(String) });
  });

  test('a refusal leaves neither asset nor accounts nor a used number', () => {
    // The values sit just beyond their limits: a cost of 0.001 rounds to zero, a salvage of 1000
    // equals the cost, and an opening depreciation of 901 exceeds 1000 − 100. The paying account
    // is checked after the record has been created, inside the atomic step.
    const cases: [string, Partial<NewAsset>][] = [
      ['Choose an asset category', { cat: 'X' }],
      ['Enter the asset name', { ar: '', en: '' }],
      ['Invalid date', { date: '' }],
      ['Cost must be greater than zero', { cost: 0.001 }],
      ['Salvage value must be lower than cost', { salvage: 1000 }],
      ['Useful life in months is required', { life: 0 }],
      ['Enter the month in which depreciation starts like this: 2026-07', { depStart: '0026-07' }],
      ['Opening accumulated depreciation is only for opening balances', { openAccum: 1 }],
      ['Opening accumulated depreciation is out of range', { funding: 'opening', openAccum: 901, salvage: 100 }],
      [
        'In "Depreciation starts", enter the first month that the opening depreciation does not include',
        { funding: 'opening', openAccum: 400 },
      ],
      ['Choose the paying account', { method: '1103' }],
      ['Account is inactive: 1102 · Bank - current account', {}],
    ];
    // Closing the account affects the last case, which changes nothing else and so gets as far as
    // posting. The cases above it are refused before that.
    Object.assign(acc('1102') ?? {}, { active: false });
    expect(cases.map(([, more]) => refusal(() => add(more)))).toEqual(cases.map(([text]) => text));
  });
});

describe('depreciation', () => {
  test('starts in the month of a purchase up to the 15th, else in the next', () => {
    // The 15th still belongs to the first half, and a late December purchase starts in January of
    // the next year.
    expect(['2026-01-15', '2026-01-16', '2026-12-31'].map(defaultDepStart)).toEqual(['2026-01', '2026-02', '2027-01']);
  });

  // The last month takes what rounding leaves: over 7 months, six charges of 142.86 make 857.16,
  // so the seventh is 142.84. Over 3 months the last is a cent higher instead.
  test.each([
    [1000, 0, 3, [333.33, 333.33, 333.34]],
    [1000, 0, 7, [142.86, 142.86, 142.86, 142.86, 142.86, 142.86, 142.84]],
    [1000, 100, 4, [225, 225, 225, 225]],
    [100, 0, 3, [33.33, 33.33, 33.34]],
  ])('%d less %d over %d months', (cost, salvage, life, months) => {
    const a = add({ cost, salvage, life });
    const charged = [];
    // Runs until the preview is empty rather than for a fixed number of months, so a charge too
    // many or too few shows up in the list.
    for (let due = previewDep(nextDepPeriod()); due.length; due = previewDep(nextDepPeriod())) {
      charged.push(due[0]?.amt);
      runDepreciation(nextDepPeriod());
    }
    expect(charged).toEqual(months);
    expect(nbv(a)).toBe(salvage);
    // A month in which nothing is due can still be run and gives a run without lines, so the
    // sequence does not stop at a fully depreciated asset.
    expect(runDepreciation(nextDepPeriod())).toMatchObject({ total: 0, lines: [] });
  });

  test('posts one entry a month, by expense account, project and accumulated account', () => {
    oneAccount();
    oneAccount('VEH');
    add({ proj: 'P1' });
    add();
    add();
    add({ cat: 'VEH' });
    // Four assets at 100 each become four lines. The expense is split by project, 100 for P1 and
    // 300 for the rest, although those 300 come from two categories; the credit is split by
    // accumulated account, 300 and 100.
    const run = runDepreciation('2026-01');
    expect(ledgerOf(run.je)).toEqual([
      'Dr Depreciation expense 100.00 · P1',
      'Cr Acc. dep. - equipment 300.00',
      'Dr Depreciation expense 300.00',
      'Cr Acc. dep. - vehicles 100.00',
    ]);
  });

  test('goes month by month, and only the latest run is cancelled', () => {
    const a = add();
    expect(refusal(() => cancelLastDep())).toBe('No depreciation run to cancel');
    expect(refusal(() => runDepreciation('2026-02'))).toBe('Depreciation runs in sequence. The next month is 2026-01');
    runThrough('2026-02');
    cancelLastDep();
    // The accumulated figure comes from the posted runs and the balance from the ledger. Both must
    // return to January's 100 after the cancellation, the balance as a credit.
    expect([nextDepPeriod(), accumDep(a), bal(a.accAcc ?? '')]).toEqual(['2026-02', 100, -100]);
    const expense = acc('5205') ?? {};
    Object.assign(expense, { active: false });
    expect(refusal(() => runDepreciation('2026-02'))).toBe('Account is inactive: 5205 · Depreciation expense');
    Object.assign(expense, { active: true });
    // The cancelled February run keeps its number, so its repetition is the third. The run refused
    // in between has used none.
    expect(runDepreciation('2026-02').no).toBe('DEP-00003');
    S.settings.lockDate = '2026-02-28';
    expect(refusal(() => cancelLastDep())).toBe(
      'Feb 2026 is in the period locked through 2026-02-28. Unlock it in Settings first, then cancel the depreciation and run it again',
    );
  });

  test('begins in the month of the purchase, whatever earlier start was typed', () => {
    add({ depStart: '2016-01' });
    // The asset was bought on 2026-01-10. Were the typed 2016 taken as it is, ten years of runs
    // would come due before the purchase.
    expect(nextDepPeriod()).toBe('2026-01');
  });

  test('a run that a disposal relied on stays', () => {
    const a = add();
    const other = add();
    runThrough('2026-03');
    disposeAsset(a.id, { date: '2026-03-20' });
    // The disposal lies in the run's own month: cancelling the run would leave depreciation of an asset that is gone.
    expect(refusal(() => cancelLastDep())).toMatch(/^The disposal of asset .+ on 2026-.+ relies on this run$/);
    // April was run after the disposal and contains just the other asset, so it can be cancelled.
    // That asset keeps January to March, 300.
    runThrough('2026-04');
    cancelLastDep();
    expect([nextDepPeriod(), accumDep(other)]).toEqual(['2026-04', 300]);
  });
});

describe('disposal', () => {
  // Three runs leave a book value of 700, and April is not charged because the asset goes in that
  // month. The figures in this group start from these 700.
  const sell = (more: Partial<Disposal> = {}) => {
    const a = add();
    runThrough('2026-03');
    return ledgerOf(disposeAsset(a.id, { date: '2026-04-10', method: '1101', ...more }).dispJe);
  };

  test('takes cost and depreciation out and shows gain or loss', () => {
    // The gain is measured on the net price, 800 − 700 = 100. VAT of 120 is added to the cash
    // received and does not touch the gain.
    expect(sell({ proceeds: 800, withVat: true })).toEqual([
      'Cr Crane · FA-00001 1,000.00',
      'Dr Acc. dep. - Crane · FA-00001 300.00',
      'Dr Cash on hand 920.00',
      'Cr VAT output 120.00',
      'Cr Gain on disposal of assets 100.00',
    ]);
    expect(S.assets[0]).toMatchObject({ status: 'disposed', dispGain: 100, dispVat: 120 });
  });

  test('at no price everything left is a loss; at book value there is none', () => {
    expect(sell()[2]).toBe('Dr Loss on disposal of assets 700.00');
    // The runs through March are already posted, so a second asset in the same company would be in
    // none of them. Reopening gives it its own three months.
    openCompany();
    // Cost, accumulated depreciation and cash balance at 700, so no line for gain or loss is
    // posted.
    expect(sell({ proceeds: 700 })).toHaveLength(3);
  });

  // The amount may match the invoice without VAT, 800, or with it, 920. The right amount on
  // 2026-05-20 finds nothing for an invoice of 2026-04-02, and neither does a price of zero.
  test.each<[string, number, string | undefined]>([
    ['2026-04-10', 800, 'net'],
    ['2026-04-10', 920, 'with VAT'],
    ['2026-05-20', 800, undefined],
    ['2026-04-10', 801, undefined],
    ['2026-04-10', 0, undefined],
  ])('on %s at %i finds the invoice that has charged it: %s', (date, proceeds, found) => {
    const lines = [{ desc: 'Crane', qty: 1, price: 800, tax: 'S', acc: '4103' }];
    const { id } = issueSale(saveSale({ ct: 'cust', date: '2026-04-02', lines }).id);
    // This second invoice stays a draft. It is what the case of 801 would find if drafts counted.
    saveSale({ ct: 'cust', date: '2026-04-02', lines: [{ ...lines[0], price: 801 }] as typeof lines });
    expect(invoiceAtPrice({ date, proceeds })?.id).toBe(found && id);
  });

  test('is refused until the months before are depreciated, and when later ones are', () => {
    const a = add();
    runThrough('2026-02');
    const dispose = (more: Partial<Disposal>) => refusal(() => disposeAsset(a.id, { date: '2026-04-10', ...more }));
    // A disposal in April needs the runs through March, and February is the last one here. The
    // second date is one day before the purchase.
    expect([dispose({}), dispose({ date: '2026-01-09' })]).toEqual([
      'Run depreciation through Mar 2026 before disposal',
      'Disposal date is before acquisition',
    ]);
    runThrough('2026-03');
    expect(dispose({ proceeds: 1 })).toBe('Choose the receiving account');
    expect(dispose({ date: '2026-02-20' })).toBe(
      'The asset is depreciated beyond Feb 2026. Choose a later date or cancel that depreciation first',
    );
    disposeAsset(a.id, { date: '2026-04-10' });
    // Without a month the disposed asset is worth nothing; as of March, before it went, it still
    // has its 700. It also no longer appears in the preview for April.
    expect([previewDep('2026-04'), nbv(a), nbv(a, '2026-03')]).toEqual([[], 0, 700]);
    expect(dispose({})).toBe('Asset is not active');
  });
});

test('what is posted cannot be changed or deleted', () => {
  const a = add();
  // The purchase entry fixes life and salvage value, so 99 and 5 are ignored without a refusal.
  // The name stays free and is carried on to the asset's own account.
  updateAsset(a.id, { ar: 'حفارة', en: 'Digger', life: 99, salvage: 5 });
  expect([a.en, a.life, a.salvage, acc(a.assetAcc)?.en]).toEqual(['Digger', 10, 0, 'Digger · FA-00001']);
  const free = add({ funding: 'none' });
  updateAsset(free.id, { ar: '', en: 'Free', life: 24, salvage: 40 });
  expect([free.life, free.salvage, free.depStart]).toEqual([24, 40, '2026-01']);
  // This asset has no purchase entry, but being disposed is enough to lock it: the new life and
  // method are dropped and the name is taken.
  const sold = disposeAsset(add({ funding: 'none' }).id, { date: '2026-01-25' });
  updateAsset(sold.id, { ar: '', en: 'Sold', life: 24, depMethod: 'sl' });
  expect([sold.en, sold.life, sold.depMethod]).toEqual(['Sold', 10, undefined]);
  // No life is given, as with an asset from a bill, and a missing life becomes 1 month. The source
  // alone makes the asset count as posted, without an entry id on the asset.
  const billed = createAssetRecord({
    ar: '',
    en: 'Billed',
    cat: 'EQP',
    date: '2026-01-20',
    cost: 5,
    src: { t: 'bill', id: 'b' },
  });
  const named = { ar: '', en: 'Free' };
  expect([
    refusal(() => updateAsset('x', {})),
    refusal(() => updateAsset(free.id, { life: 1 })),
    refusal(() => updateAsset(free.id, named)),
    refusal(() => updateAsset(free.id, { ...named, life: 24, depStart: '7/2026' })),
    refusal(() => deleteAsset(billed.id)),
  ]).toEqual([
    'Asset not found',
    'Enter the asset name',
    'Useful life in months is required',
    'Enter the month in which depreciation starts like this: 2026-07',
    'This asset came from a supplier bill. Cancel the bill to remove it',
  ]);
  // A bill's asset keeps its life, here 1, while salvage value, method and start month can be set
  // until its first depreciation.
  const plan = { en: 'Billed', salvage: 1, depMethod: 'ddb', depStart: '2026-01', life: 99 } as const;
  updateAsset(billed.id, plan);
  expect(billed).toMatchObject({ ...plan, life: 1 });
  // Taken out directly, because deleteAsset refuses an asset that came from a bill.
  S.assets.splice(S.assets.indexOf(billed), 1);
  runThrough('2026-01');
  expect(refusal(() => deleteAsset(a.id))).toBe('Cannot delete an asset with depreciation or a disposal');
  // Cancelling the run brings the posted depreciation back to zero, and with that the same asset
  // can be deleted.
  cancelLastDep();
  deleteAsset(a.id);
  deleteAsset(free.id);
  // What carries the reversed entry is closed; what never carried anything is gone.
  expect([a.status, acc(a.assetAcc)?.active]).toEqual(['cancelled', false]);
  // The asset without an entry leaves the register together with its account. The bank is back at
  // zero because the other one's purchase was reversed.
  expect([S.assets.includes(free), acc(free.assetAcc), bal('1102')]).toEqual([false, undefined, 0]);
  expect(refusal(() => updateAsset(a.id, named))).toBe('The asset is cancelled');
});

describe('accounts of assets', () => {
  test('new codes follow those beside them', () => {
    expect([faNextCode(S, '12'), faNextCode(S, '129'), faNextCode(S, '1201')]).toEqual(['1210', '1295', '120101']);
    const under = (parent: string, codes: string[]) => {
      for (const one of codes)
        S.accounts.push({ code: one, parent, type: 'asset', ar: '', en: '', postable: true, active: true, role: null });
      return faNextCode(S, parent);
    };
    // Numbers grow by a digit when they run out: 1299 is followed by 12910 and 120199 by 1201100,
    // which keeps the parent's code in front. A code that does not end in digits, like 1202X, is
    // passed over. Each case uses another parent, since the pushed accounts stay in the chart.
    expect([under('129', ['1299']), under('1201', ['120101', '120199']), under('1202', ['120207', '1202X'])]).toEqual([
      '12910',
      '1201100',
      '120208',
    ]);
  });

  test('a category whose accounts carry nothing changes to one pair for each asset by itself', () => {
    const a = add();
    // The category's two accounts become headers that can't be posted to, and the asset gets the
    // first code below each.
    expect([a.assetAcc, a.accAcc, acc('1201')?.postable, acc('1291')?.postable]).toEqual(['120101', '129101', false, false]);
    expect(acc('129101')).toMatchObject({
      parent: '1291',
      fa: a.id,
      ar: 'مجمع إهلاك رافعة · FA-00001',
      type: 'asset',
      role: null,
    });
    const line = { dr: 1, cr: 0, proj: '', cc: '', ct: '', note: '' };
    saveJournalDraft({ date: '2026-01-01', lines: [{ acc: '1202', ...line }] });
    Object.assign(assetCat('FUR') ?? {}, { accAcc: '1294' });
    expect(['VEH', 'FUR', 'CMP'].map((id) => faCatSub(assetCat(id)))).toEqual([false, false, false]);
    faDropAccounts(a);
    // The account carries the purchase entry, so it is closed and not removed from the chart.
    expect(acc('120101')?.active).toBe(false);
  });

  test('assets that were registered before the category changes get their accounts with it', () => {
    const line = { acc: '1201', dr: 1, cr: 0, proj: '', cc: '', ct: '', note: '' };
    // Even a draft on the category's account counts as something it carries, and holds the change
    // back while the first asset is added.
    const draft = saveJournalDraft({ date: '2026-01-01', lines: [line] });
    const first = add({ funding: 'none' });
    expect(first.assetAcc).toBeUndefined();
    deleteDraft(draft.id);
    const second = add();
    // Adding the second asset triggers the change and supplies the first as well, in the order of
    // registration.
    expect([first.accAcc, second.accAcc]).toEqual(['129101', '129102']);
  });

  test('a new category gets the accounts that it does not name', () => {
    const cat = faCatAccounts({ code: 'TOOL', ar: 'عدد', en: '', perAsset: true, expAcc: '5205' });
    expect(cat).toMatchObject({ assetAcc: '1210', accAcc: '1295', expAcc: '5205' });
    // The English name falls back to the Arabic one when it is empty. The account is a header, as
    // each asset will get its own below it.
    expect(acc('1295')).toMatchObject({ parent: '129', en: 'Acc. dep. - عدد', postable: false, faCat: 'TOOL' });
    // The expense account is created as postable, because depreciation is posted to it directly
    // and not by asset.
    expect(acc(faCatAccounts({ code: 'X' }).expAcc)).toMatchObject({
      code: '5212',
      parent: '52',
      type: 'expense',
      postable: true,
    });
  });

  test('moving a category posts one entry and closes the old accounts', () => {
    oneAccount();
    const a = add({ proj: 'P1' });
    const b = add({ cost: 500 });
    runThrough('2026-01');
    // A small difference that the register does not explain. 0.03 does not prevent the move, and
    // it stays behind on the closed account instead of going to an asset.
    post('2026-01-31', '1201', '5210', 0.03);
    (assetCat('EQP') as AssetCategory).perAsset = undefined;
    const { e, n } = faConvertCat('EQP', '2026-02-01');
    // Cost and depreciation move to each asset's pair, 1,000 and 100 for the first, 500 and 50 for
    // the second. The old accounts are relieved of the totals, 1,500 and 150.
    expect([n, ...ledgerOf(e)]).toEqual([
      2,
      'Dr Crane · FA-00001 1,000.00 · P1',
      'Cr Acc. dep. - Crane · FA-00001 100.00',
      'Dr Crane · FA-00002 500.00',
      'Cr Acc. dep. - Crane · FA-00002 50.00',
      'Cr Equipment (before conversion) 1,500.00',
      'Dr Acc. dep. - equipment (before conversion) 150.00',
    ]);
    expect([bal('1201'), bal(a.assetAcc ?? ''), bal(b.accAcc ?? ''), acc('1201')?.active]).toEqual([0.03, 1000, -50, false]);
    expect(assetCat('EQP')).toMatchObject({ assetAcc: '1210', accAcc: '1295', perAsset: true });
  });

  test('an account that another category uses stays open after the move', () => {
    oneAccount();
    Object.assign(assetCat('VEH') as AssetCategory, { perAsset: false, accAcc: '1291' });
    add();
    add({ cat: 'VEH' });
    faConvertCat('EQP', '2026-01-15');
    expect([acc('1201')?.active, acc('1291')?.active]).toEqual([false, true]);
    // Has no expectation of its own: the run would be refused with an error if 1291, where the
    // other category's depreciation still goes, had been closed.
    runThrough('2026-01');
  });

  test('what was posted before the move is taken back on the accounts that the assets have now', () => {
    oneAccount();
    const [a, b] = [add(), add({ cost: 500 })];
    runThrough('2026-01');
    faConvertCat('EQP', '2026-02-01');
    // January was posted on 1291 and then moved. Reversing it there would leave 150 on the old
    // account and the assets' own accounts uncleared, so the reversal must follow the assets.
    cancelLastDep();
    expect([bal(a.accAcc ?? ''), bal(b.accAcc ?? ''), bal('1291')]).toEqual([0, 0, 0]);
    deleteAsset(a.id);
    expect([bal(a.assetAcc ?? ''), bal(b.assetAcc ?? ''), bal('1201')]).toEqual([0, 500, 0]);
  });

  test('a category is not moved twice, nor away from a balance that the register does not explain', () => {
    oneAccount();
    add();
    // 0.06 is more than the move tolerates, unlike the 0.03 in the test above.
    post('2026-01-31', '1201', '5210', 0.06);
    expect([refusal(() => faConvertCat('X')), refusal(() => faConvertCat('EQP'))]).toEqual([
      'Category not found',
      "The balance of 1201 · Equipment (1,000.06) does not equal the cost of the category's active assets (1,000.00). Clear the difference first",
    ]);
    // The first asset of an unused category already switches it to separate accounts, so there is
    // nothing left to move.
    add({ cat: 'VEH' });
    expect(refusal(() => faConvertCat('VEH'))).toBe('The category already uses one account per asset');
  });
});
