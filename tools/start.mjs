import { spawn } from 'node:child_process';
import { once } from 'node:events';

// The build takes 500 MB of memory. In a process of its own, all of it is free again when the server runs.
const script = `import('./tools/build.mjs')
  .then(({ build }) => build())
  .catch((error) => {
    console.error(error.code === 'ENOSPC' ? 'The disk is full. Free some space and start again.' : error);
    process.exit(1);
  })`;
const builder = spawn(process.execPath, ['-e', script], { stdio: 'inherit' });
const stop = () => builder.kill('SIGKILL');
process.on('SIGTERM', stop);
const [status] = await once(builder, 'exit');
process.off('SIGTERM', stop);
if (status !== 0) process.exit(1);

await import('../dist-server/main.js');
