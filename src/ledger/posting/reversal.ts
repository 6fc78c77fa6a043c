/** Stock moves refer to their document by its id. Moves that reverse a cancelled document have this suffix after the id. */
export const REVERSAL = ':x';

export const isReversal = (doc: string): boolean => doc.endsWith(REVERSAL);

/** The id of the document behind a move. */
export const documentOf = (doc: string): string => (isReversal(doc) ? doc.slice(0, -REVERSAL.length) : doc);
