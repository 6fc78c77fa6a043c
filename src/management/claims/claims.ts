/*
 * Takes an expense claim from draft through submission to approval or rejection, and posts it to
 * the ledger on approval. Open claims can be saved again, but only submitted ones can be approved
 * or rejected, so a claim is decided once. Approval writes the approver's corrections into the
 * stored claim, then checks and posts it within the same atomic step. Stored records are read-only
 * here until they have gone through `keep`.
 */
import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { ensureEmpAccounts } from '../../ledger/chart.ts';
import { employee, openBooks } from '../../ledger/lookups.ts';
import { fmt, halfUnit } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { checkDate, postEntry } from '../../ledger/posting/posting.ts';
import type { Employee } from '../../ledger/records.ts';
import { claimLines, claimTot, type ExpenseClaim } from './claims.rules.ts';

export const claim = (id: string | undefined): Readonly<ExpenseClaim> | undefined => S.claims.find((claim) => claim.id === id);

/** What the editor of a claim holds. */
export type ClaimInput = Pick<ExpenseClaim, 'emp' | 'date' | 'via' | 'note' | 'lines'>;

export const isOpenClaim = ({ status }: Pick<ExpenseClaim, 'status'>): boolean => status === 'draft' || status === 'sub';

/**
 * Guards both approval and rejection: an unknown id, a draft and a claim already decided all end
 * in the same refusal.
 */
const submitted = (id: string): Readonly<ExpenseClaim> => {
  const found = claim(id);
  return found?.status === 'sub' ? found : fail('المطالبة ليست بانتظار الاعتماد', 'The claim is not awaiting approval');
};

/** Saves a claim as a draft or submits it. A new one gets its number at once. */
export function saveClaim(id: string, input: ClaimInput, status: 'draft' | 'sub'): ExpenseClaim {
  const known = claim(id);
  if (known && !isOpenClaim(known)) fail('المطالبة معتمدة أو مرفوضة', 'The claim is already approved or rejected');
  if (!employee(input.emp)) fail('اختر الموظف', 'Choose the employee');
  if (!input.lines.length) fail('أضف بنداً بحساب ومبلغ', 'Add a line with an account and amount');

  // The number is drawn only after the checks above, so a refused save does not use one up.
  const saved: ExpenseClaim = known ? keep(known) : { id: uid(), no: nextNo('exp'), ...input, status };
  // `ClaimInput` has neither id nor number, so an existing claim keeps both while its content and
  // status are replaced.
  Object.assign(saved, input, { status });
  if (!known) keep(S.claims).push(saved);
  audit(status === 'sub' ? 'submit' : 'edit', 'expense claim', saved.no);
  return saved;
}

/**
 * The half unit absorbs rounding without letting a whole cent through: with 942.99 held a claim of
 * 943.00 is refused, with 943.00 it passes.
 */
function checkCustody({ accs }: Employee, total: number): void {
  const held = bal(accs?.cust ?? '');
  if (total <= held + halfUnit()) return;
  fail(
    `العهدة لدى الموظف ${fmt(held)} أقل من المطالبة. اختر الاسترداد أو سجّل الفرق كاسترداد`,
    `The custody held (${fmt(held)}) is less than the claim. Choose reimbursement instead`,
  );
}

/** Approves a submitted claim and posts it. */
const postClaim = (submitted: Readonly<ExpenseClaim>): ExpenseClaim =>
  atomic(() => {
    // Looked up again at approval, because the approver may have changed the employee.
    const person = employee(submitted.emp) ?? fail('اختر الموظف', 'Choose the employee');
    // Has to come before the custody check and `claimLines`, as both read the employee's accounts.
    ensureEmpAccounts(S, person);
    const { total } = claimTot(submitted);
    // Written as a negated comparison so that a total that is not a number is refused too.
    if (!(total > 0)) fail('أضف بنداً واحداً على الأقل', 'Add at least one line');
    checkDate(submitted.date);
    if (submitted.via === 'cust') checkCustody(person, total);

    const { id, no, date } = submitted;
    const memo = `${L('مطالبة مصروفات · ', 'Expense claim · ')}${nm(person)} · ${no}`;
    const lines = claimLines(submitted, openBooks);
    const je = postEntry({ date, memo, ref: no, src: { t: 'claim', id }, lines }).id;
    // The claim is marked approved only once the entry exists, since `je` needs its id.
    const approved = Object.assign(keep(submitted), { je, status: 'ok' as const, at: nowISO(), by: CURU?.username ?? '' });
    audit('post', 'expense claim', no);
    return approved;
  });

/** Approves a claim as the approver has corrected it: what is left empty stays as it was submitted. */
export const approveClaim = (id: string, input: ClaimInput): ExpenseClaim =>
  atomic(() => {
    // The status is checked before anything is overwritten. The note is the one field without a
    // fallback: clearing it removes the submitted note.
    const known = keep(submitted(id));
    return postClaim(
      Object.assign(known, {
        emp: input.emp || known.emp,
        date: input.date || known.date,
        via: input.via || known.via,
        note: input.note,
        lines: input.lines.length ? input.lines : known.lines,
      }),
    );
  });

export function rejectClaim(id: string): void {
  const rejected = keep(submitted(id));
  rejected.status = 'rej';
  audit('reject', 'expense claim', rejected.no);
}
