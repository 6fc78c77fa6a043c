import { L, nm } from '../../kernel/texts.ts';
import { accLabel, contact } from '../../ledger/lookups.ts';
import type { Voucher } from '../../ledger/records.ts';

/** How receipts and payments are named on screens. */

export const isReceipt = (kind: string): boolean => kind === 'rcpt';

export const voucherName = (kind: string): string => (isReceipt(kind) ? L('سند قبض', 'Receipt') : L('سند صرف', 'Payment'));

/** What the exchange difference of a receipt or payment is called. */
export const differenceName = (kind: string, difference: number): string =>
  isReceipt(kind) === difference < 0 ? L('ربح فروق عملة', 'Exchange gain') : L('خسارة فروق عملة', 'Exchange loss');

/** Who a receipt came from, or a payment went to. */
export const vPayee = (voucher: Pick<Voucher, 'ct' | 'payee' | 'counterAcc'>): string =>
  nm(contact(voucher.ct)) || voucher.payee || accLabel(voucher.counterAcc ?? '');

/** Whether a voucher is spread over several accounts. */
export const vMulti = (voucher: Readonly<Voucher>): boolean => !voucher.ct && (voucher.lines?.length ?? 0) > 1;
