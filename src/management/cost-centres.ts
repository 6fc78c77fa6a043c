import { optional } from '../kernel/operation.ts';
import type { Named } from '../kernel/texts.ts';

/** The active cost centres, in stored order. */
export const ccList = optional<[], readonly (Named & { id: string })[]>('ccList');
