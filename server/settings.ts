import { accessSync, constants, mkdirSync } from 'node:fs';
import { resolve } from 'node:path';

/** What can be set from outside, through the environment. The README lists every one. */
export interface Settings {
  port: number;
  /** The address to listen on; without one, all of the machine's. */
  host: string | undefined;
  /** The folder that holds everything there is to back up. */
  data: string;
}

/** Ends with one sentence about what the person who starts the server can change. */
export function refuse(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

export function settingsFrom(env: NodeJS.ProcessEnv): Settings {
  const port = Number(env['PORT'] || 8080);
  if (!Number.isInteger(port) || port < 0 || port > 65535) refuse(`PORT must be a number from 0 to 65535, not "${env['PORT']}".`);
  const data = resolve(env['DATA'] || 'data');
  try {
    mkdirSync(data, { recursive: true });
    accessSync(data, constants.W_OK);
  } catch {
    refuse(`The data folder ${data} cannot be written. Set DATA to one that can.`);
  }
  return { port, host: env['HOST'] || undefined, data };
}
