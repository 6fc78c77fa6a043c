/** Whether a linked document belongs to another customer or supplier. Some stock documents have none. */
export const isOfOther = (ct: string, linked: Readonly<{ ct?: string }> | undefined): boolean => !!linked?.ct && linked.ct !== ct;
