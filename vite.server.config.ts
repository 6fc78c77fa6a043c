/*
 * Configures the build of the server for Node.js 20 into dist-server. Each input becomes an entry
 * with a file of its own, so processes can be started from them separately, while code they share
 * goes into hashed chunks.
 */
import { defineConfig } from 'vite';
import { hashOfRules } from './server/books/rules-hash.ts';

/**
 * The hash is worked out when this configuration loads and written into the code in place of
 * __RULES__, so changed rules need a new build.
 */
export default defineConfig({
  publicDir: false,
  define: { __RULES__: JSON.stringify(hashOfRules()) },
  build: {
    target: 'node20',
    ssr: true,
    outDir: 'dist-server',
    rolldownOptions: {
      input: [
        'server/main.ts',
        'server/serve.ts',
        'server/end-with-main.ts',
        'server/request-process.ts',
        'server/ai/pdf-process.ts',
        'server/backup/archive-process.ts',
        'server/backup/restore-process.ts',
        'server/database/transfer.ts',
        'server/testing/seed.ts',
        'server/testing/stand-in-model.ts',
        'server/testing/stand-in-gateway.ts',
        'demo/demonstration.ts',
      ],
      // The server looks for the files of its processes in its own folder.
      output: { chunkFileNames: '[name]-[hash].js' },
    },
  },
});
