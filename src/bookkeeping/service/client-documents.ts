import { S } from '../../kernel/state.ts';
import { nm } from '../../kernel/texts.ts';
import { DOCK } from '../records/labels.rules.ts';
import type { BkDoc } from '../records/records.rules.ts';

/** Documents that the client has sent: to find and to name them. */

export const docById = (id: string): Readonly<BkDoc> | undefined => S.bkDocs.find((document) => document.id === id);

export const bkDocKind = (kind: string): string => (Object.hasOwn(DOCK, kind) ? nm(DOCK[kind]) : kind);

/** How the audit trail and lists of attachments name a document. */
export const docTitle = ({ kind, ym }: Readonly<BkDoc>): string => `${bkDocKind(kind)} ${ym}`;

/** Whether a document is about what employees are paid. */
export const isOfPayroll = (id: string): boolean => docById(id)?.kind === 'payroll';

/** Whether the client may still change the document. */
export const isOpenToClient = ({ status }: Readonly<BkDoc>): boolean => status === 'new' || status === 'query';
