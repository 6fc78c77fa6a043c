/** The address of a reset link ends with this and the token. */
export const RESET = '#reset=';

/** Removes the token of a reset link from an error report, as it works like a password. */
export const withoutToken = (text: string): string => text.replace(/#reset=.*/g, RESET);
