/*
 * Checks what was entered for a member and stores it together with the customer record that
 * invoices and balances use. The two records point at each other, the member through ct and the
 * customer through memberId. Name, mobile and email are held in both, so saveMember() writes them
 * to both in a single atomic step.
 */
import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Contact } from '../../ledger/records.ts';
import { cMem, type Member, registeredMembers } from './club.ts';
import type { ClubMember } from './club-records.rules.ts';

/** Registers and changes members. Each is a customer as well. */

export type EnteredMember = Omit<ClubMember, 'id' | 'ct' | 'joined' | 'active'>;

/**
 * Only a proposal for the form, where it can be overtyped; saveMember() refuses a number that is
 * already used.
 */
export const nextMemberNo = (): string => nextCode(S.clubMembers, 'M-', 5);

/** The fields that a member has in common with the customer. */
const asCustomer = ({ ar, en, phone, email }: EnteredMember): Pick<Contact, 'ar' | 'en' | 'phone' | 'email'> => ({
  ar,
  en,
  phone,
  email,
});

function newCustomer(member: EnteredMember, memberId: string): Contact {
  // The next 'C-' code is worked out from customers alone, so other kinds of contact don't
  // influence it.
  const customers = S.contacts.filter(({ kind }) => kind === 'customer');
  return {
    id: uid(),
    kind: 'customer',
    code: nextCode(customers, 'C-'),
    ...asCustomer(member),
    terms: 0,
    active: true,
    member: true,
    memberId,
    city: S.settings.company.city ?? '',
  };
}

/** Changes the member with the id, or registers one without an id. */
export function saveMember(entered: EnteredMember, id = ''): Member {
  // Spaces and hyphens go before the checks, so '0500 000-000' is tested, compared and stored as
  // '0500000000'. Otherwise one mobile in two spellings would pass as two.
  const fields = { ...entered, phone: entered.phone.replace(/[\s-]/g, '') };
  const { code, ar, phone } = fields;
  if (!ar) fail('اسم العضو مطلوب', 'Member name is required');
  if (!/^\+?\d{8,15}$/.test(phone)) fail('اكتب رقم جوال صحيحاً', 'Enter a valid mobile number');
  if (!code) fail('رقم العضوية مطلوب', 'Member number is required');
  // Looks through all stored members, whereas the mobile below is compared only with those from
  // registeredMembers(). The member's own record is skipped, or an edit would collide with itself.
  if (S.clubMembers.some((other) => other.id !== id && other.code === code))
    fail('رقم العضوية مستخدم', 'Member number already used');
  if (registeredMembers().some((other) => other.id !== id && other.phone === phone))
    fail('هذا الجوال مسجل لعضو آخر', 'This mobile belongs to another member');

  // The checks above have passed by now, so a refused entry changes neither record.
  return atomic(() => {
    if (id) {
      const member = cMem(id) ?? fail('العضو غير موجود', 'Member not found');
      const customer = contact(member.ct);
      // Copies only the shared fields; the customer's own code, terms and city stay. If the
      // customer isn't found, the member is still changed.
      if (customer) Object.assign(keep(customer), asCustomer(fields));
      audit('edit', 'member', code);
      return Object.assign(keep(member), fields);
    }
    // The id is made before either record, since the customer must name the member and the member
    // the customer.
    const memberId = `MB${uid()}`;
    const customer = newCustomer(fields, memberId);
    const member: ClubMember = { ...fields, id: memberId, ct: customer.id, joined: todayISO(), active: true };
    keep(S.contacts).push(customer);
    keep(S.clubMembers).push(member);
    audit('create', 'member', code);
    return member;
  });
}
