/*
 * Checks that the templates of the business activities fit a company's books and can be applied
 * without harm to what is there. Each activity is first taken through a sale, a purchase and a
 * payment in two countries, and the books are checked at the end. The other tests switch add-ons
 * on in companies of other activities, apply templates twice, and apply them over existing
 * accounts, settings and plans. The books are changed in place, so a test that compares before and
 * after keeps a copy or a second company.
 */
import { expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import { ctyApply } from '../ledger/countries.ts';
import { approveBill, saveBill } from '../ledger/documents/bills.ts';
import { issueSale, saveSale } from '../ledger/documents/sales.ts';
import { postVoucher } from '../ledger/documents/vouchers.ts';
import { docTotals } from '../ledger/posting/lines.ts';
import { checkBooks } from '../ledger/rules/check-books.ts';
import { ledgerOf, openCompany, TODAY } from '../ledger/testing/testing.ts';
import { saveAccount } from '../shell/accounts/accounts.ts';
import * as IND from './ind.rules.ts';

const added = <T extends { code: string }>(list: readonly T[], before: readonly T[]): T[] =>
  list.filter(({ code }) => !before.some((record) => record.code === code));

// Every activity runs twice, once for each country, with the currency and the tax rate in percent
// that the country should bring.
test.each(
  IND.ACTS.flatMap(
    ({ id }) =>
      [
        [id, 'SA', 'SAR', 15],
        [id, 'OM', 'OMR', 5],
      ] as const,
  ),
)('%s in %s: its accounts fit the chart, and it can sell, buy and pay', (activity, country, currency, rate) => {
  const before = openCompany();
  const d = openCompany((books) => {
    IND.indPrep(books, activity);
    ctyApply(books, country);
  });
  const accounts = added(d.accounts, before.accounts);
  const template = IND.act(activity);
  // `addAccounts` skips a code that the chart already has. Equal lists therefore show that no code
  // of the template clashes with the standard chart.
  expect(accounts.map(({ code }) => code)).toEqual((template.accounts ?? []).map(({ code }) => code));
  // A parent is null when the chart has no header with that code and the same type, so null here
  // would mean a template account without a place in the chart.
  expect(accounts.map(({ parent }) => parent)).not.toContain(null);
  // Saving an account in the chart applies all of the chart's rules.
  for (const account of structuredClone(accounts))
    expect(saveAccount({ ...account, cash: false }, account.code)).toMatchObject(account);

  const services = d.items.filter(({ type }) => type === 'service');
  const revenue = accounts.filter(({ type }) => type === 'revenue').map(({ code }) => code);
  // The item lines leave `acc` empty, so their account has to come from the item. The other lines
  // name 4101 and each revenue account that the activity added.
  const sold = [
    ...services.map(({ id, en, tax = 'S' }) => ({ item: id, desc: en, qty: 1, price: 100, tax, acc: '' })),
    ...['4101', ...revenue].map((acc) => ({ desc: 'Service', qty: 1, price: 100, tax: 'S', acc })),
  ];
  const invoice = issueSale(saveSale({ ct: 'cust', date: TODAY, lines: sold }).id);
  const taxed = sold.filter(({ tax }) => tax === 'S').length;
  // Every line is 100 net, so a taxed line carries exactly `rate` in tax: three taxed lines at 15
  // give 45.
  expect(docTotals(invoice)).toMatchObject({ net: 100 * sold.length, vat: rate * taxed });
  // The item lines were put first in `sold`, so the slice lines up with the template's items, and
  // each must have reached the account that holds its role.
  expect(invoice.lines.slice(0, services.length).map(({ acc }) => acc)).toEqual(
    (template.items ?? []).map(({ revRole }) => d.accounts.find(({ role }) => role === revRole)?.code),
  );

  const bought = ['5203', ...accounts.filter(({ type, cash }) => type !== 'revenue' && !cash).map(({ code }) => code)];
  const bill = approveBill(
    saveBill({ ct: 'sup', date: TODAY, lines: bought.map((acc) => ({ desc: 'Cost', qty: 1, price: 10, tax: 'Z', acc })) }).id,
  );
  // The total is read from the bill, so the payment below settles it in full.
  const amount = docTotals(bill).total;
  const payment = postVoucher({
    kind: 'pay',
    ct: 'sup',
    date: TODAY,
    method: '1102',
    amount,
    alloc: [{ doc: bill.id, amt: amount }],
  });
  expect(ledgerOf(payment.je)[1]).toContain('Accounts payable');
  expect(checkBooks(d)).toEqual([]);
  expect(d.settings).toMatchObject({ activity, currency });
});

test('an activity or an add-on that is applied again changes nothing', () => {
  for (const { id, addons } of IND.ACTS) {
    const d = IND.apply(openCompany(), id);
    // A deep copy, because `apply` changes `d` itself and would otherwise change the value to
    // compare with as well.
    const once = structuredClone(d);
    IND.apply(d, id);
    for (const addon of addons) IND.applyAddon(d, addon, id);
    expect(d).toEqual(once);
  }
});

// The expected objects are matched in part, but their arrays must have the same length. An empty
// `{}` among the club plans thus stands for a plan that must exist, whatever it contains.
test.each<[string, string, IND.AddOn, codes: string[], expected: object]>([
  [
    'contracts',
    'general',
    'contracts',
    ['4130', '5130', '5131', '5132'],
    { items: [{ code: 'SRV-MON', price: 0, revAcc: '4130' }], wmsZones: [], clubPlans: [] },
  ],
  [
    'storage',
    'trading',
    'wms',
    ['4110', '4111', '4112', '2110', '1205', '5110', '5111', '5112'],
    {
      settings: { activity: 'trading', addons: ['wms'], wms: { handIn: 25, rates: { frozen: 8 } } },
      wmsZones: [{ id: 'Z1', code: 'Z-01', en: 'Ambient zone', temp: 'ambient', range: '15–25°C', cap: 500 }],
    },
  ],
  [
    'the club',
    'retail',
    'club',
    ['4120', '4121', '4122', '2120', '1207', '5120', '5121', '5122'],
    {
      settings: { club: { deferred: true } },
      clubPlans: [{ id: 'P1M' }, {}, {}, { price: 2700, freeze: 30 }, { id: 'PDAY', days: 1 }],
    },
  ],
])('%s can be switched on in a company of another activity', (_, activity, addon, codes, expected) => {
  const d = IND.indPrep(openCompany(), activity);
  const before = [...d.accounts];
  // Empties the list so that the contracts case, which expects exactly one item, sees only what
  // the add-on brings.
  d.items.length = 0;
  IND.applyAddon(d, addon, activity);
  expect(added(d.accounts, before).map(({ code }) => code)).toEqual(codes);
  if (addon !== 'contracts') d.items.length = 0;
  expect(d).toMatchObject(expected);
});

test('cold storage starts with a zone for each temperature and its own handling prices', () => {
  const d = IND.indPrep(openCompany(), 'cold');
  expect(d.wmsZones.map(({ code, temp }) => `${code} ${temp}`)).toEqual(['Z-01 chilled', 'Z-02 frozen', 'Z-03 ambient']);
  // This activity lists `wms` among its own add-ons, so `applyAddon` uses its prices, with 30 for
  // `handIn`, and not the 25 of the activity named in `SOURCE`.
  expect(d.settings).toMatchObject({ addons: ['wms', 'contracts'], wms: { handIn: 30, handOut: 30 } });
  // The company's rates are its own, not those of the catalogue.
  if (d.settings.wms) d.settings.wms.rates.frozen = 99;
  expect(IND.act('cold').wms?.rates.frozen).toBe(8);
});

test('what a company has already stays as it is', () => {
  const d = openCompany(({ accounts, settings, clubPlans }) => {
    const account = { parent: null, ar: '', postable: true, active: true };
    // The first account takes a code of the club template, so that one is skipped. The second
    // holds the role `club_rev`, so 4120 is still added, but without a role.
    accounts.push(
      { ...account, code: '4121', type: 'revenue', en: 'Shop', role: null },
      { ...account, code: '4900', type: 'revenue', en: 'Members', role: 'club_rev' },
    );
    settings.club = { deferred: false };
    clubPlans.push({
      id: 'own',
      code: 'OWN',
      ar: '',
      en: '',
      months: 1,
      days: 0,
      price: 1,
      tax: 'S',
      freeze: 0,
      visits: 0,
      active: true,
    });
  });
  IND.applyAddon(d, 'club');
  const account = (code: string) => S.accounts.find((account) => account.code === code);
  expect(account('4121')).toMatchObject({ en: 'Shop', role: null });
  expect(account('4120')).toMatchObject({ en: 'Membership revenue', role: null });
  // `addItems` leaves `revAcc` out when no account holds the role of the item, as can happen when
  // the account that would bring it was skipped.
  expect(d.items.at(-1)).not.toHaveProperty('revAcc');
  expect(d.settings.club).toEqual({ deferred: false });
  // The standard plans, five for a company without any, are not added beside its own.
  expect(d.clubPlans).toHaveLength(1);
});

test('an unknown activity counts as the general one, which adds nothing', () => {
  const plain = openCompany();
  // `act` compares ids in a list, so even the name of an inherited member such as 'constructor'
  // finds nothing and falls back to the first activity.
  for (const id of ['', 'general', 'constructor', undefined]) {
    const d = IND.indPrep(openCompany(), id);
    expect([d.accounts, d.items, d.settings.activity]).toEqual([plain.accounts, plain.items, 'general']);
    expect(IND.addonsOf(d)).toEqual([]);
  }
});
