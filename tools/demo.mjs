import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.mjs';

// Throw-away data and a build of its own for every port: several can run side by side.
process.env.PORT ??= '8090';
process.env.HOST ??= '127.0.0.1';
process.env.TWO_STEP ??= 'optional';
const folder = resolve('.out', process.env.PORT);
process.env.DATA = `${folder}/data`;
rmSync(process.env.DATA, { recursive: true, force: true });
mkdirSync(process.env.DATA, { recursive: true });
// 864e5 ms is one day. Recreating `data` has just renewed this port's own folder, so it stays.
for (const old of readdirSync('.out'))
  if (Date.now() - statSync(`.out/${old}`).mtimeMs > 864e5) rmSync(`.out/${old}`, { recursive: true, force: true });

await build(folder);
const load = (name) => import(pathToFileURL(`${folder}/dist-server/${name}.js`).href);
const { demonstrate } = await load('demonstration');
const signIns = await demonstrate(process.env.DATA, { database: process.env.DATABASE_URL });
if (signIns.length) console.table(signIns);
if (!process.env.AI_URL) {
  const { demoModel } = await load('stand-in-model');
  process.env.AI_URL = await demoModel();
  process.env.AI_MODEL = 'stand-in';
}
if (!process.env.PAYMENT_URL) {
  const { startGateway } = await load('stand-in-gateway');
  process.env.PAYMENT_URL = (await startGateway()).url;
}
await load('main');
