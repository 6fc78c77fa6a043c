import { mkdirSync } from 'node:fs';
import { createApp } from './app.ts';
import { settingsFrom } from './settings.ts';

const { data } = settingsFrom(process.env);
mkdirSync(data, { recursive: true });

/** The API inside the dev server, which serves the page itself. */
export const app = createApp({ data });
