/** Texts of the list of backups. */

const MB = 1_048_576;

export const sizeText = (bytes: number): string =>
  bytes > MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`;

export const shortName = (name: string): string => name.replace(/^tarqel-/, '').replace(/\.json\.gz$/, '');
