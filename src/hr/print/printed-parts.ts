/*
 * Supplies the boxes, amounts and signed statements that the printed forms of human resources have
 * in common. The functions read the company, its departments and the currency from the shared
 * state at the time of printing and return markup or plain words. Signatory prepares the names for
 * a sentence, which the form then hands to statement for layout.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { localTerms } from '../../ledger/countries.ts';
import type { Employee } from '../../ledger/records.ts';
import { bl, latin, pfBox, typed } from '../../output/forms/form.ts';
import { cur, M, wholeCodes } from '../../shell/cells.ts';
import { jobTitle } from '../module-kit.ts';

/** Parts shared by the printed forms of human resources. */

/** The currency within a sentence. */
export const curWord = (en: boolean): string => (cur() === 'SAR' && !en ? 'ريال سعودي' : cur());

export const amount = (value: number): Html => html`${M(value)} ${latin(cur())}`;

/**
 * The job title steps in only when sub is undefined, as for an advance to someone without an ID
 * number. Parts that render to nothing are dropped before joining, so no separator is left
 * hanging: "E-001 · Engineer", or just "E-001".
 */
export const employeeBox = (person: Employee, sub: Piece = jobTitle(person)): Html =>
  pfBox(
    bl('الموظف', 'Employee'),
    nm(person),
    'wide',
    html.join(
      [latin(person.code), typed(sub)].filter((part) => !html`${part}`.empty),
      ' · ',
    ),
  );

export const idBox = ({ idNo }: Employee): Html =>
  pfBox(bl('رقم الهوية / الإقامة', localTerms('ID / Iqama')), idNo ? latin(idNo) : '');

export const departmentBox = ({ deptId }: Employee): Html =>
  pfBox(bl('الإدارة', 'Department'), nm(S.departments?.find(({ id }) => id === deptId)));

const dots = (count: number): string => '.'.repeat(count);

/** The names in a statement that the employee signs. */
export function signatory(person: Employee): { name: string; id: string; company: string } {
  // A missing ID number becomes ten dots to be filled in by hand. The English text tries the
  // Arabic company name before the general word.
  const { ar, en } = S.settings.company;
  return { name: nm(person), id: ltr(person.idNo || dots(10)), company: L(ar || 'الشركة', en || ar || 'the company') };
}

/** A statement that the employee signs, on the form or with the line for it beneath. */
export const statement = (text: string, withLine = false): Html => html`
  <div class="pf-text">
    <p>${wholeCodes(text)}</p>
    ${
      withLine &&
      html`
        <p class="line">
          <span>${L('الاسم: ', 'Name: ')}${dots(30)}</span>
          <span>${L('التوقيع: ', 'Signature: ')}${dots(30)}</span>
          <span>${L('التاريخ: ', 'Date: ')}${dots(20)}</span>
        </p>
      `
    }
  </div>
`;
