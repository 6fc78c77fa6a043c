/** What stands before the token in the address of a reset link. */
export const RESET = '#reset=';

/** A reset link is as good as a password: reports of errors leave out its token. */
export const withoutToken = (text: string): string => text.replace(/#reset=.*/g, RESET);
