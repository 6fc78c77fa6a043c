/** When the log is a file on a full disk, Node.js would end the process with the first line that it can't write. */
for (const log of [process.stdout, process.stderr]) log.on('error', () => {});
