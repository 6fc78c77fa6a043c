import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { chromium } from './chromium.mjs';

const out = `.out/test-${process.pid}`;
rmSync(out, { recursive: true, force: true });
mkdirSync(out, { recursive: true });

/** Runs one step, shows what it says and how long it took, and tells whether it passed. */
function step(title, command, env = {}) {
  console.log(`\n== ${title}`);
  const start = performance.now();
  const { status } = spawnSync(command, { shell: true, stdio: 'inherit', env: { ...process.env, ...env } });
  console.log(`== ${title}: ${status === 0 ? 'passed' : 'FAILED'} after ${((performance.now() - start) / 1000).toFixed(1)} s`);
  return status === 0;
}

function counts(file, read) {
  try {
    return read(JSON.parse(readFileSync(`${out}/${file}`, 'utf8')));
  } catch {
    return [0, 0];
  }
}

if (!chromium()) {
  const mayInstall = process.platform === 'linux' && process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0;
  if (mayInstall) {
    step('Chromium', 'apt-get update -q && DEBIAN_FRONTEND=noninteractive apt-get install -yq --no-install-recommends chromium');
  }
  if (!chromium()) throw 'The browser tests need Chromium. Install it, or set CHROMIUM to its program file.';
}

const bin = 'node_modules/.bin';
const steps = [
  step('Types and lint', 'npm run -s check'),
  step('Unit and server tests', `${bin}/vitest run --reporter=default --reporter=json --outputFile.json=${out}/unit.json`),
  step('Build and browser tests', `${bin}/playwright test --reporter=list,json`, {
    PLAYWRIGHT_JSON_OUTPUT_NAME: `${out}/browser.json`,
  }),
];

const unit = counts('unit.json', (report) => [report.numPassedTests, report.numFailedTests]);
const browser = counts('browser.json', ({ stats }) => [stats.expected + stats.flaky, stats.unexpected]);
const failed = unit[1] + browser[1];
// A step can also fail without a failing test: a type error, a build that breaks, a file that cannot be loaded.
const other = steps.includes(false) && failed === 0 ? steps.filter((passed) => !passed).length : 0;
console.log(`\n${unit[0] + browser[0]} passed, ${failed + other} failed`);
process.exit(steps.includes(false) ? 1 : 0);
