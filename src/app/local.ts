/*
 * Hands the local edition to `start`, the same function that gets SERVER in main.ts.
 */
import { LOCAL } from '../local/edition.ts';
import { start } from './start.ts';

start(LOCAL);
