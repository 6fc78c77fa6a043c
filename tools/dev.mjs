/*
 * Starts Vite's development server and prints the seed module's sign-ins.
 */
import { createServer } from 'vite';

const server = await createServer();
await server.listen();
server.printUrls();
const { signIns } = await server.ssrLoadModule('/server/testing/seed.ts');
console.table(signIns());
