/*
 * Runs the checks, the unit tests and the browser tests one after another as child processes, adds
 * up their results and exits with 1 if anything failed. A failed step doesn't keep the later ones
 * from running. Reports lie in a folder named after the process, so simultaneous runs keep theirs
 * apart.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { chromium } from './chromium.mjs';

const out = `.out/test-${process.pid}`;
mkdirSync(out, { recursive: true });
let passed = 0;
let failed = 0;

/** Runs one step and shows what it says. `count` reads from its report how many tests passed and failed. */
function step(title, command, report, count) {
  console.log(`\n== ${title}`);
  const start = performance.now();
  const file = `${out}/${report}.json`;
  // Playwright takes the place of its JSON report from this variable; the unit tests get theirs on
  // the command line.
  const env = { ...process.env, PLAYWRIGHT_JSON_OUTPUT_NAME: file };
  const { status } = spawnSync(command, { shell: true, stdio: 'inherit', env });
  let counts = [0, 0];
  try {
    if (report) counts = count(JSON.parse(readFileSync(file, 'utf8')));
  } catch {
    // Without a report the step has failed as a whole, which its exit code says.
  }
  passed += counts[0];
  // Failures in the report count one by one. If it names none but the exit code isn't 0, the step
  // adds one: three failed tests add 3, a crash without a report adds 1.
  failed += counts[1] || (status === 0 ? 0 : 1);
  console.log(`== ${title}: ${status === 0 ? 'passed' : 'FAILED'} after ${((performance.now() - start) / 1000).toFixed(1)} s`);
}

if (!chromium()) {
  if (process.platform === 'linux' && process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0) {
    const install = 'apt-get update -q && DEBIAN_FRONTEND=noninteractive apt-get install -yq --no-install-recommends chromium';
    spawnSync(install, { shell: true, stdio: 'inherit' });
  }
  if (!chromium()) throw 'The browser tests need Chromium. Install it, or set CHROMIUM to its program file.';
}

step('Types and lint', 'npm run -s check');
step(
  'Unit and server tests',
  `npx vitest run --reporter=default --reporter=json --outputFile.json=${out}/unit.json`,
  'unit',
  (report) => [report.numPassedTests, report.numFailedTests],
);
step('Build and browser tests', 'npx playwright test --reporter=list,json', 'browser', ({ stats }) => [
  stats.expected,
  stats.unexpected,
]);

console.log(`\n${passed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);
