import type { Employee } from '../../ledger/records.ts';

/** What human resources proposes for a new portal account. */

/** A username made from the e-mail address, else from the employee's number. */
export function suggestedUsername({ email = '', code }: Pick<Employee, 'email' | 'code'>): string {
  const [name = ''] = email.toLowerCase().split('@');
  return name.replace(/[^a-z0-9._-]/g, '') || `emp.${code.toLowerCase().replace(/[^a-z0-9]/g, '')}`;
}

/** Without letters that are easily confused with digits or with each other. */
const LETTERS = 'abcdefghjkmnpqrstuvwxyz';

/** A temporary password that is easy to type on a phone: a word and a number. */
export function essTempPw(): string {
  const [number = 0, ...letters] = crypto.getRandomValues(new Uint32Array(7));
  const word = letters.map((value) => LETTERS[value % LETTERS.length]).join('');
  return word.charAt(0).toUpperCase() + word.slice(1) + String(1000 + (number % 9000));
}
