import { defineConfig } from 'vite';

export default defineConfig({
  publicDir: false,
  build: {
    target: 'node20',
    ssr: true,
    outDir: 'dist-server',
    rolldownOptions: {
      input: [
        'server/main.ts',
        'server/serve.ts',
        'server/thread.ts',
        'server/ai/pdf-thread.ts',
        'server/backup/archive-thread.ts',
        'server/backup/restore-thread.ts',
        'server/database/transfer.ts',
        'server/testing/seed.ts',
        'server/testing/stand-in-model.ts',
        'server/testing/stand-in-gateway.ts',
        'demo/demonstration.ts',
      ],
      // The server looks for the files of its threads in its own folder.
      output: { chunkFileNames: '[name]-[hash].js' },
    },
  },
});
