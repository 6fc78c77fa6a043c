import { SUPPORT, TREC } from '../kernel/state.ts';
import type {} from '../tenancy/records.ts';

/** Whether one of the operator's people works in the books of a client. The operator's own books don't count. */
export const bkSvc = (): boolean => !!SUPPORT && !!TREC && !TREC.internal;
