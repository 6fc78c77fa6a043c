import { defineConfig } from 'vite';

export default defineConfig({
  publicDir: false,
  build: {
    target: 'node20',
    ssr: true,
    outDir: 'dist-server',
    rolldownOptions: { input: ['server/main.ts', 'server/serve.ts', 'server/seed.ts', 'server/transfer.ts'] },
  },
});
