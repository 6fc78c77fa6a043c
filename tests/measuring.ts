import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { type Browser, type BrowserContext, chromium, type Page } from '@playwright/test';
import { TENANT } from '../server/testing/seed.ts';
import { chromium as program } from '../tools/chromium.mjs';
import { busyCompany } from './busy-company.ts';

const PORT = 20000 + (process.pid % 12000);
const PORTS = { demo: PORT, dev: PORT + 1 };

/** Where `npm run demo` puts its build. */
export const BUILD = `.out/${PORTS.demo}`;

type Command = keyof typeof PORTS;

const servers = new Map<Command, Promise<string>>();

async function start(command: Command): Promise<string> {
  const port = PORTS[command];
  const url = `http://localhost:${port}`;
  const env = { ...process.env, PORT: String(port), HOST: 'localhost' };
  const server = spawn(process.execPath, ['tools/run.mjs', command], { env, stdio: ['ignore', 'ignore', 'inherit'] });
  server.unref();
  process.once('exit', () => {
    server.kill();
    for (const folder of ['.dev-data', '.vite']) rmSync(`node_modules/${folder}-${port}`, { recursive: true, force: true });
  });
  while (!(await fetch(`${url}/api/setup/status`).catch(() => undefined))?.ok) {
    if (server.exitCode !== null) throw new Error(`\`npm run ${command}\` has ended`);
    await wait(100);
  }
  return url;
}

/** The address of the server that a command starts. All measurements share it until this process ends. */
export function serving(command: Command): Promise<string> {
  const url = servers.get(command) ?? start(command);
  servers.set(command, url);
  return url;
}

/** Gives `use` a browser and the address of the development server. */
export async function inBrowser<T>(use: (browser: Browser, url: string) => Promise<T>): Promise<T> {
  const url = await serving('dev');
  const browser = await chromium.launch({ executablePath: program() });
  try {
    return await use(browser, url);
  } finally {
    await browser.close();
  }
}

/** A browser in which a user is signed in. */
export async function signedIn(browser: Browser, url: string, login = 'admin'): Promise<BrowserContext> {
  const context = await browser.newContext({ baseURL: url, extraHTTPHeaders: { 'X-Tarqel': '1' } });
  await context.request.post('/api/auth/login', { data: { login, password: 'tarqel2026' } });
  return context;
}

const BUSY = 'Clarge1';
let busyStored: Promise<void> | undefined;

/** Stores the books of a busy customer as a new company. */
async function storeBusyCompany({ request }: BrowserContext): Promise<void> {
  const data = gzipSync(JSON.stringify({ data: busyCompany(), version: 0, tenant: TENANT }));
  const headers = { 'Content-Type': 'application/json', 'Content-Encoding': 'gzip' };
  const answer = await request.put(`/api/companies/${BUSY}`, { data, headers, timeout: 120_000 });
  if (!answer.ok()) throw new Error(await answer.text());
}

/** A page with the books of a busy customer. All measurements share them, as storing them takes long. */
export async function openBusyCompany(browser: Browser, url: string): Promise<Page> {
  const context = await signedIn(browser, url);
  busyStored ??= storeBusyCompany(context);
  await busyStored;
  const page = await context.newPage();
  const session = JSON.stringify({ k: 'user', t: TENANT, u: '', c: BUSY });
  await page.addInitScript((pointer) => sessionStorage.setItem('tarqel.session2', pointer), session);
  await page.goto('/#setup');
  await page.locator('#view').waitFor({ timeout: 120_000 });
  return page;
}

/** Runs code in the page that may await, such as imports of its modules. Gives what the code returns. */
export const run = <T>(page: Page, code: string): Promise<T> => page.evaluate(`(async () => {${code}})()`);

/** CPU time of the page's main thread in milliseconds; independent of the machine's load. */
export async function worked(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0);
  };
}

/** Code for the page: runs an operation, which is over when its changes have been uploaded. */
export const UPLOADED = `
  const { succeeded } = await import('/src/shell/guard.ts');
  const uploaded = (run) => new Promise((done, fail) => {
    const indicator = document.getElementById('sync');
    new MutationObserver((_, observer) => {
      if (indicator.matches('.saving')) return;
      observer.disconnect();
      if (indicator.matches('.ok')) done();
      else fail(new Error(indicator.textContent));
    }).observe(indicator, { attributes: true, childList: true, subtree: true });
    if (!succeeded(run)) fail(new Error('The operation was refused'));
  });`;
