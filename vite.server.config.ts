import { defineConfig } from 'vite';

export default defineConfig({
  publicDir: false,
  build: {
    target: 'node20',
    ssr: true,
    outDir: 'dist-server',
    rolldownOptions: {
      input: ['main', 'serve', 'thread', 'seed', 'transfer', 'stand-in-model'].map((name) => `server/${name}.ts`),
      // The server looks for `thread.js` in its own folder.
      output: { chunkFileNames: '[name]-[hash].js' },
    },
  },
});
