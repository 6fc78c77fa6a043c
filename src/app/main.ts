/*
 * Hands the server edition to `start`, the same function that gets LOCAL in local.ts.
 */
import { SERVER } from '../cloud/edition.ts';
import { start } from './start.ts';

start(SERVER);
