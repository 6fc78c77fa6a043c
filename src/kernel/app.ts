import { version } from '../../package.json';

/** What the application says about itself. */
export const APP = { ver: version } as const;
