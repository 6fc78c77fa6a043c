import { type Html, html } from '../../kernel/html.ts';
import { fmt } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';

/** An amount on a bank account: money in green, money out in red brackets. */
export const signedAmount = (amount: number): Html =>
  amount > 0 ? html`<span class="num good">${fmt(amount)}</span>` : M(amount);
