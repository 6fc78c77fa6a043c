/**
 * Gives short typed access to the document; `all` returns a real array, empty when nothing
 * matches, so callers can index and filter it.
 */
export const root = document.documentElement;

export const byId = (id: string): HTMLElement | null => document.getElementById(id);

export const all = (selector: string, within: ParentNode = document): HTMLElement[] => [
  ...within.querySelectorAll<HTMLElement>(selector),
];
