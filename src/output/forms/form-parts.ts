import { type Html, html, type Piece } from '../../kernel/html.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { acc } from '../../ledger/lookups.ts';
import type { DocTotals } from '../../ledger/records.ts';
import { cur, M } from '../../shell/cells.ts';
import { bl, type Form, latin, typed } from './form.ts';

/** Small parts shared by the document forms. */

export const found = <T>(record: T | undefined): T => record ?? fail('المستند غير موجود', 'Document not found');

export const DRAFT = (): string => L('مسودة', 'DRAFT');
export const CANCELLED = (): string => L('ملغى', 'CANCELLED');
export const TOTAL = (): string => L('الإجمالي', 'Total');

/** The number below the title, and the file name. Drafts have no number. */
export const numbered = ({ no }: { no: string }): Pick<Form, 'no' | 'name'> => ({
  no: no ? latin(no) : DRAFT(),
  name: no || 'draft',
});

export const code = (text: string | undefined): Piece => (text ? latin(text) : '');
export const account = (accCode: string): Html => html`${latin(accCode)} · ${nm(acc(accCode))}`;

/** A line of the totals. */
export const sumRow = (ar: string, en: string, amount: number): Html => html`
  <div>
    <dt>${bl(ar, en)}</dt>
    <dd>${M(amount)}</dd>
  </div>
`;
export const grandRow = (amount: number): Html => html`
  <div class="grand">
    <dt>${TOTAL()} ${latin(cur())}</dt>
    <dd>${M(amount)}</dd>
  </div>
`;

/** The totals of what is sold. The discount stands first: from the net on, the amounts add up. */
export const totalRows = ({ disc, net, vat, total }: DocTotals): Html => html`
  ${disc !== 0 && sumRow('الخصم', 'Discount', disc)}
  ${sumRow('الإجمالي غير شامل الضريبة', 'Total excl. VAT', net)}
  ${sumRow('ضريبة القيمة المضافة', 'VAT', vat)}
  ${grandRow(total)}
`;

export const note = (text: Piece): Html => html`<div class="pf-note">${text}</div>`;

/** Text with line breaks as typed; each line gets its own direction. */
export const asTyped = (text = ''): Piece =>
  text ? text.split('\n').map((line) => html`<p>${typed(line) || '\u00A0'}</p>`) : '';
