/*
 * Builds first, because the copying code is imported from `dist-server`.
 */
import { build } from './build.mjs';

await build();
const { copyData } = await import('../dist-server/transfer.js');
await copyData(process.argv[3]);
