import { version } from '../../package.json';

/** The application's version, shown in Settings and sent with error reports. */
export const APP = { ver: version } as const;
