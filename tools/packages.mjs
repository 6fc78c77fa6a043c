/*
 * Runs `npm ci` if the installed versions differ from `package-lock.json`.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

// Relative paths, here and in the command that follows, start at the folder above `tools`.
process.chdir(fileURLToPath(new URL('..', import.meta.url)));

const packagesOf = (lockFile) => JSON.parse(readFileSync(lockFile, 'utf8')).packages;

/** Whether node_modules holds what package-lock.json asks for. */
function installed() {
  const record = 'node_modules/.package-lock.json';
  if (!existsSync(record)) return false;
  const present = packagesOf(record);
  // The path '' is the project itself. Optional packages may be absent, and extra ones in
  // node_modules go unnoticed.
  return Object.entries(packagesOf('package-lock.json')).every(
    ([path, { version, optional }]) => path === '' || optional || present[path]?.version === version,
  );
}

export function installPackages() {
  if (installed()) return;
  console.error('Installing packages…');
  // Its words go to stderr: stdout belongs to the command.
  const { status } = spawnSync('npm ci --no-audit --no-fund', { shell: true, stdio: ['ignore', 2, 2] });
  // The status is null if npm was ended by a signal, which counts as failure too.
  if (status !== 0) throw 'The packages could not be installed: npm says why above.';
}
