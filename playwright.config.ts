import { defineConfig } from '@playwright/test';
import { chromium } from './tools/chromium.mjs';

// With BASE_URL the tests use a server that runs already. Otherwise every run starts its own, on a port of its own.
const running = process.env['BASE_URL'];
process.env['PORT'] ??= String(20000 + (process.pid % 12000));
const port = process.env['PORT'];
const executablePath = chromium();

// Chromium loads two pages of its own for the suggestions under the address bar of every window, which takes longer than ours,
// and starts a spare process for the next page.
// Only its last list of disabled features counts, so this one has those of Playwright as well.
const disabledFeatures = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'TcpPortRandomizationWin',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
];

export default defineConfig({
  testDir: 'tests',
  outputDir: `.out/${port}/results`,
  fullyParallel: true,
  // Tests with several people take longer on a busy machine.
  timeout: 120_000,
  expect: { timeout: 15_000 },
  forbidOnly: !!process.env['CI'],
  ...(!running && {
    webServer: { command: 'node tools/run.mjs demo', url: `http://127.0.0.1:${port}`, stdout: 'pipe', timeout: 120_000 },
  }),
  use: {
    baseURL: running ?? `http://127.0.0.1:${port}`,
    screenshot: 'only-on-failure',
    // A test presses faster than a hand: what still slides in would be missed.
    contextOptions: { reducedMotion: 'reduce' },
    launchOptions: {
      ...(executablePath && { executablePath }),
      args: [
        '--disable-quic',
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        '--no-first-run',
        `--disable-features=${disabledFeatures.join()}`,
      ],
    },
  },
});
