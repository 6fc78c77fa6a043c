import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build as bundle } from 'vite';

const SOURCES = [
  'src',
  'server',
  'demo',
  'site',
  'public',
  'index.html',
  'local.html',
  'package-lock.json',
  'tools/browsers.ts',
  'vite.config.ts',
  'vite.server.config.ts',
  'vite.site.config.ts',
];

function digest() {
  const hash = createHash('sha256');
  for (const source of SOURCES) {
    if (!existsSync(source)) continue;
    const files = statSync(source).isDirectory()
      ? readdirSync(source, { recursive: true }).map((file) => join(source, file))
      : [source];
    for (const file of files.sort()) if (statSync(file).isFile()) hash.update(`${file}\0`).update(readFileSync(file));
  }
  return hash.digest('hex');
}

/** Builds page, server and website into `dist`, `dist-server` and `dist-site` of a folder, unless they already stand for the present sources. */
export async function build(folder = '.') {
  const stamp = join(folder, 'dist-server/.sources');
  const sources = digest();
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === sources) return;
  console.error('Building…');
  // A build that is interrupted has emptied a folder: it stands for no sources.
  rmSync(stamp, { force: true });
  const common = { logLevel: 'warn' };
  await bundle({ ...common, build: { outDir: join(folder, 'dist'), emptyOutDir: true } });
  await bundle({
    ...common,
    configFile: 'vite.server.config.ts',
    build: { outDir: join(folder, 'dist-server'), emptyOutDir: true },
  });
  await bundle({
    ...common,
    configFile: 'vite.site.config.ts',
    build: { outDir: join(folder, 'dist-site'), emptyOutDir: true },
  });
  writeFileSync(stamp, sources);
}
