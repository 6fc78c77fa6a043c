import { parentPort, workerData } from 'node:worker_threads';
import { createApp } from './app.ts';
import { askForTurns } from './database/write-turn.ts';
import type { ThreadAnswer, ThreadWork } from './threads.ts';

/** Answers one request in a worker thread, see `createThreads`. */

const { options, request, turns } = workerData as ThreadWork;
const { url, body, ...head } = request;
const app = await createApp({ ...options, writeTurn: askForTurns(turns) });
const response = await app.request(url, { ...head, body });
const answer: ThreadAnswer = { status: response.status, headers: [...response.headers], body: await response.arrayBuffer() };
// `close` waits for work that a change has started and that is still being stored.
await app.close();
parentPort?.postMessage(answer, [answer.body]);
