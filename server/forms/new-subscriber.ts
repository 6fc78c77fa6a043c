/*
 * Checks what is stored for a subscriber: its roles, its approval rules and the record of the
 * subscriber with its companies. The list of permissions is read from `allPerms` once, when the
 * module loads, and a role with any other permission is refused.
 */
import { z } from 'zod';
import type { TenantRecord } from '../../src/kernel/state.ts';
import { allPerms } from '../../src/ledger/rights.ts';
import type { ApprovalRule, Role } from '../../src/tenancy/roles.rules.ts';
import { flag, formOf, maybe, moment, notNegative, text } from './form.ts';
import { approvalType } from './workflow.ts';

/** The forms of a new subscriber, with its roles and approval rules. */

export const role = formOf<Role>()({
  id: text,
  ar: maybe.text,
  en: maybe.text,
  perms: z.array(z.enum(allPerms())),
  system: maybe.flag,
});

/**
 * `type` uses the list of the approval requests in workflow.ts, so rules and requests know the
 * same kinds of document.
 */
export const approvalRule = formOf<ApprovalRule>()({
  type: approvalType,
  enabled: flag,
  min: notNegative,
  roles: z.array(text),
});

/**
 * `users` and `trial` are left out of the type, so this form does not describe them.
 */
export const tenantRecord = formOf<Omit<TenantRecord, 'users' | 'trial'>>()({
  id: text,
  code: text,
  ar: text,
  en: text,
  contact: z.object({ name: text, email: text, phone: text }),
  companies: z.array(formOf<TenantRecord['companies'][number]>()({ id: text, ar: text, en: text, created: moment })),
  created: moment,
  notes: text,
  internal: maybe.flag,
  country: maybe.text,
  vat: maybe.text,
  activity: maybe.text,
  price: maybe.notNegative,
  allowModules: maybe.flag,
  bkPlan: maybe.text,
  bkAcct: maybe.text,
  bkAcctName: maybe.text,
  bkSince: maybe.day,
});
