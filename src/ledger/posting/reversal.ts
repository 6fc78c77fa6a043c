/** Stock moves name their document by its id; those that reverse a cancelled document have this mark behind it. */
export const REVERSAL = ':x';

export const isReversal = (doc: string): boolean => doc.endsWith(REVERSAL);

/** The id of the document behind a move. */
export const documentOf = (doc: string): string => (isReversal(doc) ? doc.slice(0, -REVERSAL.length) : doc);
