import { WRITTEN } from '../../documents/places.ts';
import { DOC } from '../../kernel/state.ts';
import { guard } from '../../shell/guard.ts';
import { merr } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import type { Follower } from './orders.rules.ts';
import { checkFollower, linkOrder, order } from './orders.ts';

/** Links an order to what the editors save that were opened from it. */

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    /** The order from which the editor was opened. */
    fromOrder?: string;
  }
}

/** Refuses to save when the order has been converted since the editor was opened. */
function checkedSave(action: string, follower: Follower): void {
  ACT.wrap(action, 'orders', (earlier) => (button, event) => {
    const source = order(DOC?.fromOrder);
    try {
      if (source) checkFollower(source, follower, DOC?.id);
    } catch (error) {
      merr(error);
      return undefined;
    }
    return earlier(button, event);
  });
}

export function install(): void {
  checkedSave('salesave', 'sale');
  checkedSave('sdsave', 'stock');
  checkedSave('billsave', 'bill');
  WRITTEN.add('orders', (kind, id) => {
    const source = DOC?.fromOrder;
    if (source && (kind === 'sale' || kind === 'stock' || kind === 'bill')) guard(() => linkOrder(source, kind, id));
  });
}
