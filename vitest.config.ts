import { defineConfig } from 'vitest/config';

// Pure rules share their threads, which is three times as fast; whatever keeps state of its own gets a fresh one for each file.
const pure = ['src/{kernel,ledger}/**/*.test.ts', 'src/**/*.rules.test.ts'];
// Some play out a day's work with a server: a busy machine takes its time.
const patient = { testTimeout: 60_000, hookTimeout: 180_000 };

export default defineConfig({
  test: {
    // Modules that have not changed since the last run are not compiled again.
    experimental: { fsModuleCache: true },
    projects: [
      { test: { name: 'pure', include: pure, pool: 'threads', isolate: false, ...patient } },
      {
        test: {
          name: 'isolated',
          include: ['{src,server,site,demo}/**/*.test.ts'],
          exclude: pure,
          provide: { postgres: '' },
          ...patient,
        },
      },
      // The server again, on its other database engine.
      {
        test: {
          name: 'postgres',
          include: ['server/**/*.test.ts'],
          exclude: ['server/database/sqlite.test.ts'],
          globalSetup: 'tools/postgres-for-tests.mjs',
          ...patient,
        },
      },
    ],
  },
});
