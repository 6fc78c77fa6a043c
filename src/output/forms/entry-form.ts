/*
 * Builds the printed journal voucher for one ledger entry. Boxes at the top give its date,
 * reference, source and description; the table lists the accounts with their debits and credits,
 * and the debit total is spelled out in words below. It reads the entry and changes nothing.
 */
import { sourceOf } from '../../documents/entry-source.ts';
import { html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { acc, contact, entry, project } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';
import { bl, boxes, docPeople, type Form, latin, linesTable, pfBox, pfDate, typed, wordsBox } from './form.ts';
import { asTyped, code, DRAFT, found, numbered, TOTAL } from './form-parts.ts';

/**
 * A draft is stamped as such; otherwise an entry with `reversedBy` set is stamped as reversed.
 * Zero amounts leave their cell blank, so a line shows just the side it was posted to.
 */
export function entryForm(id: string): Form {
  // An unknown id ends here with an error, before any other lookup.
  const doc = found(entry(id));
  const { prepared, approved } = docPeople(doc);
  // Used twice, in the foot of the table and for the words. The credit total is added up
  // separately from its own column.
  const debit = sum(doc.lines, (line) => line.dr);
  return {
    t: ['قيد يومية', 'Journal Voucher'],
    ...numbered(doc),
    stamp: doc.status === 'draft' ? DRAFT() : !!doc.reversedBy && L('معكوس', 'REVERSED'),
    body: html`
      ${boxes(
        pfBox(bl('التاريخ', 'Date'), pfDate(doc.date)),
        pfBox(bl('المرجع', 'Reference'), code(doc.ref)),
        pfBox(bl('المصدر', 'Source'), nm(sourceOf(doc))),
        pfBox(bl('البيان', 'Description'), asTyped(doc.memo), 'full'),
      )}
      ${linesTable(
        [
          ['الحساب', 'Account'],
          ['اسم الحساب', 'Account name'],
          ['الطرف', 'Party'],
          ['المشروع', 'Project'],
          ['مدين', 'Debit', true],
          ['دائن', 'Credit', true],
        ],
        doc.lines.map((line) => [
          latin(line.acc),
          html`${nm(acc(line.acc))}${line.note && html`<small>${typed(line.note)}</small>`}`,
          nm(contact(line.ct)),
          code(project(line.proj)?.code),
          line.dr !== 0 && M(line.dr),
          line.cr !== 0 && M(line.cr),
        ]),
        ['', TOTAL(), '', '', M(debit), M(sum(doc.lines, (line) => line.cr))],
      )}
      ${wordsBox(debit)}
    `,
    sig: [
      ['أعدّه', 'Prepared by', prepared],
      ['راجعه', 'Reviewed by'],
      ['اعتمده', 'Approved by', approved],
      ['المدير المالي', 'Finance manager'],
    ],
  };
}
