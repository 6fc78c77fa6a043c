// Starts every command of package.json: `node tools/run.mjs NAME` runs tools/NAME.mjs.
// Nothing is imported before the version is known, so that an old Node.js gets as far as the sentence about it.
const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Tarqel needs Node.js 20.19 or newer; this is ${process.versions.node}. Get it from https://nodejs.org`);
  process.exit(1);
}

// npm passes a signal on to the shell between it and this process, and the shell keeps it to itself.
const parent = process.ppid;
setInterval(() => process.ppid !== parent && process.kill(process.pid, 'SIGTERM'), 200).unref();

import('./packages.mjs')
  .then(({ installPackages }) => installPackages())
  .then(() => import(`./${process.argv[2]}.mjs`))
  .catch((error) => {
    // What the user can act on is thrown as a text; anything else is a fault and keeps its stack.
    console.error(error);
    process.exit(1);
  });
