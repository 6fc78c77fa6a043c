import { S } from '../../kernel/state.ts';
import { roleOf } from '../../tenancy/rights.ts';
import { waiting } from '../records/waiting.rules.ts';
import { bkSvc } from '../service-mode.ts';

/** Whether the viewer may create records of the service. */
export function bkCanAct(): boolean {
  const role = roleOf();
  return bkSvc() || role?.id === 'admin' || !!role?.perms.some((right) => right.endsWith('.create'));
}

/** What waits for the viewer: for the service new documents, for the client questions, for both unread messages. */
export function bkBadge(): number {
  const { docsNew, docsQuery, msgsForStaff, msgsForClient } = waiting(S);
  return bkSvc() ? docsNew + msgsForStaff : docsQuery + msgsForClient;
}
