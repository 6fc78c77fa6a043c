import { L, nm } from '../../kernel/texts.ts';
import type { StockKind } from '../../ledger/records.ts';
import { RTYPES } from '../../tenancy/approvals/requests.rules.ts';

/** How stock documents are named. Their kind is also their numbering key, their approval type and their kind of lines. */

export const stockName = (kind: StockKind): string => nm(RTYPES[kind]);

/** Receipts come from a supplier, deliveries go to a customer. */
export const withParty = (kind: StockKind): boolean => kind === 'grn' || kind === 'dn';
export const partyName = (kind: StockKind): string => (kind === 'grn' ? L('المورد', 'Supplier') : L('العميل', 'Customer'));
