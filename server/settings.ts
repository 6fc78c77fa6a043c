/** What can be set from outside, through the environment. The README lists every one. */
export interface Settings {
  port: number;
  /** The address to listen on; without one, all of the machine's. */
  host: string | undefined;
  /** The folder that holds everything there is to back up. */
  data: string;
}

export function settingsFrom(env: NodeJS.ProcessEnv): Settings {
  const port = Number(env['PORT'] || 8080);
  if (!Number.isInteger(port) || port < 0 || port > 65535)
    throw new Error(`PORT must be a number from 0 to 65535, not "${env['PORT']}".`);
  return { port, host: env['HOST'] || undefined, data: env['DATA'] || 'data' };
}
