/**
 * Undefined if $CHROMIUM is unset and the PATH has no match.
 */
export function chromium(): string | undefined;
