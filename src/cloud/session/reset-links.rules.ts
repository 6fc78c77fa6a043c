/** The address of a reset link ends with this and the token. */
export const RESET = '#reset=';

/** Error reports leave out the token of a reset link: it's as good as a password. */
export const withoutToken = (text: string): string => text.replace(/#reset=.*/g, RESET);
