import { defineConfig } from 'vite';

export default defineConfig({
  publicDir: false,
  build: {
    target: 'node20',
    ssr: true,
    outDir: 'dist-server',
    rolldownOptions: {
      input: ['main', 'serve', 'thread', 'pdf-thread', 'archive-thread', 'seed', 'transfer', 'stand-in-model', 'stand-in-gateway']
        .map((name) => `server/${name}.ts`)
        .concat('demo/demonstration.ts'),
      // The server looks for the files of its threads in its own folder.
      output: { chunkFileNames: '[name]-[hash].js' },
    },
  },
});
