import { demoCompany } from '../src/assistant/demo-company/demo-company.rules.ts';
import { createApp } from './app.ts';
import { settingsFrom } from './settings.ts';
import { fill, visitor } from './testing/seed.ts';

// The development server has a data folder of its own, so that its well-known passwords are never used elsewhere.
const DATA = `node_modules/.dev-data-${process.env['PORT'] || 5173}`;
const { site: _site, ...settings } = settingsFrom({ DATA, TWO_STEP: 'optional', ...process.env });

/** The API inside the dev server, which serves the page itself. */
export const app = await createApp({ ...settings, hashCost: 10 });

// Starts with the users and books of the demonstration.
if (!(await visitor(app).call('GET /api/setup/status')).hasOwner) await fill(app, demoCompany());
