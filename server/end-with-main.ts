import cluster from 'node:cluster';

/**
 * `main.ts` has the server processes load this before anything else. When it has just been killed, already the first message
 * that Node.js sends to it fails, and would end the process with a stack trace.
 */
cluster.worker?.on('error', () => process.exit());
