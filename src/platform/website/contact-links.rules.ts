/** Addresses of links to people who have written to the operator. What they entered is encoded, so that it stays one part of the address. */

export const mailAddress = (email: string): string => `mailto:${encodeURIComponent(email).replace('%40', '@')}`;

/** The web address in a text, if it is one that a browser opens as a page. */
export const webAddress = (text: string): string | undefined => (/^https?:\/\/\S+$/i.test(text) ? text : undefined);
