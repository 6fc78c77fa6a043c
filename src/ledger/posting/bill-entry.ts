import type { Books } from '../books.ts';
import { role } from '../lookups.ts';
import { r2 } from '../money.ts';
import type { Bill, BillLine, LineInput } from '../records.ts';
import { faAssetAcc } from './asset-accounts.ts';
import { gather } from './entry-lines.ts';
import { docTotals, lineCalc } from './lines.ts';
import { postedTo } from './opening-documents.ts';

/** The tax to withhold from a net amount at the rate of the bill. */
export const withheldBy = ({ whtRate }: Pick<Bill, 'whtRate'>, net: number): number => r2((net * (Number(whtRate) || 0)) / 100);

/** The debits of a line: assets on the accounts that carry them, everything else on the line's account. */
function debitsOf(line: BillLine, books: Books): Pick<LineInput, 'acc' | 'dr'>[] {
  const assets = ((line.asset && line.assets) || []).flatMap((id) => books.find('assets', id) ?? []);
  return assets.length
    ? assets.map((asset) => ({ acc: faAssetAcc(asset, books), dr: asset.cost }))
    : [{ acc: line.acc, dr: lineCalc(line).net }];
}

/** The entry lines of an approved bill. */
export function billLines(bill: Readonly<Bill>, books: Books): LineInput[] {
  const { total, vat, rcv } = docTotals(bill);
  const { wht = 0 } = bill;
  const accountOf = postedTo(bill, 'ap', books);
  const debits = bill.lines.flatMap((line) =>
    debitsOf(line, books).map(({ acc, dr }) => ({
      acc: accountOf(acc),
      dr,
      proj: line.proj || bill.proj,
      cc: line.cc || bill.cc,
    })),
  );
  return [
    ...gather(debits),
    ...(vat ? [{ acc: role('vat_in', books), dr: vat }] : []),
    ...(rcv
      ? [
          { acc: role('vat_in', books), dr: rcv },
          { acc: role('vat_out', books), cr: rcv },
        ]
      : []),
    ...(wht ? [{ acc: role('wht_pay', books), cr: wht }] : []),
    { acc: role('ap', books), cr: r2(total - wht), ct: bill.ct, proj: bill.proj },
  ];
}
