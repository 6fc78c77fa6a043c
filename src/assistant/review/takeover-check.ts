import { S } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { costLeft } from '../../ledger/assets/assets.ts';
import { balMap, partyTotals, signed } from '../../ledger/balances/balances.ts';
import { add, type Totals } from '../../ledger/balances/journal.ts';
import { ymAdd, ymOf } from '../../ledger/dates.ts';
import { accLabel, asset, descendants, entry, role, sale } from '../../ledger/lookups.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { accumulatedHeader } from '../../ledger/posting/asset-accounts.ts';
import { isTrialBalance } from '../../ledger/posting/imported-balances.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { takeoverFigures } from '../../output/import/takeover-figures.ts';
import { assetRegister } from '../../reports/reports/asset-register.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Whether the balances that came from another program agree with their details. Stock has a check of its own. */

const isFromFile = (entry: Readonly<JournalEntry>): boolean => isTrialBalance(entry) && !entry.typed;

const PARTIES = [
  ['ar', 'dr', 'customers', 'فرق بين العملاء وحسابهم: ', 'Customers and their account differ: '],
  ['ap', 'cr', 'suppliers', 'فرق بين الموردين وحسابهم: ', 'Suppliers and their account differ: '],
] as const;

/** What customers and suppliers owe by name, beside their accounts. Manual entries may post to these without a name. */
function parties(end: string): CloseFinding[] {
  const balances = balMap({ to: end });
  const byName = [...partyTotals({ to: end }).values()];
  return PARTIES.flatMap(([name, side, go, ar, en]): CloseFinding[] => {
    const account = role(name);
    const booked = signed(account, balances.get(account));
    const named = signed(account, { dr: 0, cr: 0, [side]: sum(byName, (totals) => totals[side]) });
    const by = r2(booked - named);
    if (Math.abs(by) <= halfUnit()) return [];
    const advice = L(
      'استورد فواتيرهم الناقصة، أو انقل الفرق بقيد إن كان دفعات مقدمة لها حساب مستقل',
      'Import their missing invoices, or move the difference with an entry if it is advances that have an account of their own',
    );
    return [
      {
        id: `details-${name}`,
        sev: 'bad',
        t: `${L(ar, en)}${fmt(Math.abs(by))} ${cur()}`,
        d: `${L('أرصدتهم ', 'Their balances ')}${fmt(named)} · ${L('الحساب ', 'account ')}${fmt(booked)}. ${advice}`,
        go,
      },
    ];
  });
}

/** The register of fixed assets beside the accounts of its categories. */
function fixedAssets(end: string): CloseFinding[] {
  const balances = balMap({ to: end });
  const brought: Totals = new Map();
  for (const { lines } of S.entries.filter(isTrialBalance)) for (const { acc, dr, cr } of lines) add(brought, acc, dr, cr);
  const balance = (codes: readonly (string | undefined)[], totals: Totals = balances): number => {
    const all = new Set(codes.flatMap((code) => (code ? [code, ...descendants(code)] : [])));
    // Other modules, such as leases, keep their own there.
    const posting = S.accounts.filter(({ code, postable, role }) => postable && !role && all.has(code));
    return sum(posting, ({ code }) => (totals.get(code)?.dr ?? 0) - (totals.get(code)?.cr ?? 0));
  };
  const accumulated = [accumulatedHeader(), ...S.assetCats.map(({ accAcc }) => accAcc)];
  const register = assetRegister(end);
  const compared = [
    [L('التكلفة', 'cost'), sum(register, ({ cost }) => cost), balance(S.assetCats.map(({ assetAcc }) => assetAcc))],
    [L('مجمع الإهلاك', 'accumulated depreciation'), sum(register, ({ accum }) => accum), -balance(accumulated)],
  ] as const;
  const wrong = compared.filter(([, own, booked]) => Math.abs(own - booked) > halfUnit());
  const [[, registered, cost], [, , depreciated]] = compared;
  const isCostMissing = registered < cost;
  // Without a register, depreciation that was posted since the opening balances shows that the accounts are kept by hand.
  // Old assets often stay in the books at 1 each.
  const isByHand = Math.abs(depreciated + balance(accumulated, brought)) > halfUnit() || cost - depreciated <= cost / 100;
  if (!wrong.length || !((isCostMissing && !isByHand) || S.assets.length || S.entries.some(isFromFile))) return [];
  const way = (costLeft('') ?? 0) > 0 ? L('رصيد افتتاحي', 'Opening balance') : L('بدون قيد', 'Register only');
  const advice = L(
    `. أضف الأصل إلى السجل واختر «${way}»: «دفع نقداً / بنك» يدفع ثمنه مرة ثانية`,
    `. Add the asset to the register with "${way}": "Paid by cash / bank" would pay for it again`,
  );
  return [
    {
      id: 'details-fa',
      sev: 'bad',
      t: L('فرق بين سجل الأصول الثابتة وحساباتها', 'The fixed asset register and its accounts differ'),
      d:
        wrong
          .map(
            ([what, own, booked]) =>
              `${what}: ${L('السجل ', 'register ')}${fmt(own)} · ${L('الحسابات ', 'accounts ')}${fmt(booked)}`,
          )
          .join(L('، ', ', ')) + (isCostMissing ? advice : ''),
      go: 'assets',
    },
  ];
}

/**
 * What credit notes, and assets that the earlier program didn't have, have left on the account that offsets opening balances. No
 * trial balance takes it off again.
 */
function postedSince(account: string, end: string): { amount: number; documents: string[] } {
  const lines = S.entries.flatMap((posted) => {
    const own = posted.status === 'posted' && posted.date <= end ? posted.lines.filter(({ acc }) => acc === account) : [];
    if (!own.length) return [];
    const { src, ref } = entry(posted.reversalOf) ?? posted;
    return sale(src?.id)?.kind === 'cn' || asset(src?.id)?.unlisted ? own.map(({ dr, cr }) => ({ ref, amount: cr - dr })) : [];
  });
  return { amount: sum(lines, ({ amount }) => amount), documents: [...new Set(lines.map(({ ref }) => ref))] };
}

/** Once a trial balance has come, nothing is left on the account that offsets opening balances. */
function leftOver(end: string): CloseFinding[] {
  const account = role('opening');
  const left = signed(account, balMap({ to: end }).get(account));
  if (Math.abs(left) <= halfUnit() || !S.entries.some(isFromFile)) return [];
  const { amount, documents } = postedSince(account, end);
  const isSince = Math.abs(left - amount) <= halfUnit();
  return [
    {
      id: 'opening',
      sev: isSince ? 'warn' : 'bad',
      t: `${L('بقي على ', 'Left on ')}${accLabel(account)}: ${fmt(left)} ${cur()}`,
      d: isSince
        ? L(
            `من ${ltr(documents.join('، '))}، لا من البرنامج السابق. انقله بقيد: تكلفة الأصول إلى حقوق الملاك، والمرتجعات إلى المبيعات وضريبتها`,
            `It comes from ${documents.join(', ')}, not from the earlier program. Move it with an entry: the cost of assets to the owners' equity, returns to sales and their VAT`,
          )
        : L(
            'أرصدة البرنامج السابق ناقصة أو محسوبة مرتين. أعد استيراد ميزان المراجعة: يعرض الفرق في كل حساب',
            'Balances of the earlier program are missing or count twice. Import its trial balance again: it shows the difference of each account',
          ),
      go: isSince ? 'journal' : 'import',
    },
  ];
}

/** What the books said on the day of the trial balance, in the reviews of its month and the next. */
function result(month: string): CloseFinding[] {
  const { date = '' } = S.entries.findLast(isFromFile) ?? {};
  if (!date || ![ymOf(date), ymAdd(ymOf(date), 1)].includes(month)) return [];
  const { figures, profit, advice } = takeoverFigures(date);
  return [
    {
      id: 'takeover',
      sev: profit ? 'info' : 'warn',
      t: L(`أرصدة البرنامج السابق في ${ltr(date)}`, `Balances of the earlier program at ${date}`),
      d: `${figures.map(([name, amount]) => `${name} ${fmt(amount)}`).join(' · ')}. ${advice}`,
      go: 'reports',
    },
  ];
}

export const takeover = ({ month, end }: { month: string; end: string }): CloseFinding[] => [
  ...leftOver(end),
  ...parties(end),
  ...fixedAssets(end),
  ...result(month),
];
