import { totalmem } from 'node:os';

/** The bytes of memory that this machine has, or the container that the server runs in. */
export const MACHINE_MEMORY = Math.min(totalmem(), process.constrainedMemory() || Number.POSITIVE_INFINITY);
