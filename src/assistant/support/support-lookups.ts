/*
 * Answers the assistant's questions about screens, documents, accounts, parties and the company,
 * and opens a screen or document for it. Lookups find their record through the support finders,
 * check the user's right, and only then give figures as a plain object. A record that isn't found
 * or may not be seen ends the call through fail, whereas checkAccess returns its refusal as a
 * result. openScreen builds on that result and on checkDialog, which the changing tools use as
 * well.
 */
import { readingOnce } from '../../kernel/read-once.ts';
import { S, UI } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { accountOf, dueOf } from '../../ledger/balances/party-accounts.ts';
import { CC, ctyP, vatValid } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import { vatPeriodOn, vatReturnDue } from '../../ledger/vat/vat-periods.ts';
import { alertsList } from '../../reports/dashboards/alerts.ts';
import { cat18 } from '../../reports/reports/profit-category.ts';
import { dayFiguresOn } from '../../reports/snapshot.ts';
import { go } from '../../shell/frame.ts';
import { act } from '../../shell/registries.ts';
import { ROUTES } from '../../shell/routes.ts';
import { myQueue } from '../../tenancy/approvals/approvals.ts';
import { draftIds } from '../../tenancy/approvals/requests.rules.ts';
import { can, ROUTE_PERM } from '../../tenancy/rights.ts';
import type { ToolResult } from '../../widget/page.ts';
import { debitOf, findAccount, findDocument, findParty, isLocked, mayParty } from './support-finders.ts';

/** The assistant's tools that only read. They show nothing that the user could not open. */

export type Input = Readonly<Record<string, unknown>>;

/**
 * These limits keep the answers short. For drafts, the full count is given beside the shortened
 * list.
 */
const SCREENS_NAMED = 80;
const DRAFTS_NAMED = 10;
const ALERTS_NAMED = 12;
/** The route has changed by then, and its screen is drawn. */
const OPEN_AFTER = 250;

/**
 * A refusal is returned, not thrown, so the answer can carry the known screens or the missing
 * permission. openScreen passes it on unchanged.
 */
export function checkAccess({ screen }: Input): ToolResult {
  const route = ROUTES.get(String(screen));
  if (!route)
    return {
      ok: false,
      reason: L('شاشة غير موجودة', 'No such screen'),
      screens: [...ROUTES.keys()].slice(0, SCREENS_NAMED),
    };
  // A route without an entry of its own in ROUTE_PERM needs no permission and is open to every
  // user.
  const permission = Object.hasOwn(ROUTE_PERM, String(screen)) ? ROUTE_PERM[String(screen)] : null;
  if (!permission || can(permission)) return { ok: true, screen: nm(route) };
  return {
    ok: false,
    screen: nm(route),
    reason: 'no_permission',
    permission,
    detail: L(
      'دور المستخدم لا يتضمن هذه الصلاحية؛ يمنحها مدير النظام من المستخدمين والصلاحيات',
      'The user role lacks this permission; a system admin can grant it under Users & permissions',
    ),
  };
}

export function documentInfo({ number }: Input): ToolResult {
  const found = findDocument(number) ?? fail('لم أجد مستنداً بهذا الرقم', 'No document with that number');
  const { type, record, view, edit } = found;
  // The right depends on the type of document, so it can be checked only once the document is
  // found. Nothing about the document is returned before this.
  if (!can(view)) fail('لا تملك صلاحية عرض هذا النوع من المستندات', 'You cannot view this type of document');
  const locked = isLocked(record.date);
  // A request can cover several drafts, so the document is looked for among all the ids of each
  // pending one.
  const pending = S.requests.find((request) => request.status === 'pending' && draftIds(request).includes(record.id));
  const isDraft = record.status === 'draft';
  return {
    ok: true,
    type,
    kind: record.kind ?? null,
    number: record.no || `(draft ${record.id})`,
    id: record.id,
    status: record.status,
    date: record.date,
    due: record.due ?? null,
    party: nm(contact(record.ct)) || null,
    total: found.total(),
    balance_due: found.balance?.() ?? null,
    currency: S.settings.currency,
    memo: record.memo || record.notes || '',
    in_locked_period: locked,
    lock_date: S.settings.lockDate || null,
    waiting_approval: pending ? { request: pending.no, amount: pending.amount } : null,
    can_edit: isDraft && !locked && (!edit || can(edit)),
    rule:
      record.status && !isDraft
        ? L(
            'مستند صادر أو مرحّل: يُصحح بإشعار دائن/مدين أو قيد عكسي، لا بالتعديل',
            'Issued or posted: correct it with a credit/debit note or a reversing entry, not by editing',
          )
        : '',
  };
}

export function accountInfo({ query }: Input): ToolResult {
  // One right covers every account, so it is checked before the search, and a user without it
  // doesn't learn whether the account exists.
  if (!can('gl.view')) fail('لا تملك صلاحية عرض الحسابات', 'You cannot view accounts');
  const account = findAccount(query) ?? fail('لم أجد حساباً بهذا الرقم أو الاسم', 'No matching account');
  const { code, type, postable, role, active, parent } = account;
  return {
    ok: true,
    code,
    name: nm(account),
    type,
    level: postable ? 'posting' : 'header',
    system_role: role || null,
    active: active !== false,
    balance: bal(code),
    ...((role === 'ar' || role === 'ap') && { without_payments_in_advance: dayFiguresOn([todayISO()])[0][role] }),
    parent: parent || null,
    ...((type === 'revenue' || type === 'expense') && { ifrs18: cat18(account) }),
  };
}

export function partyInfo({ query }: Input): ToolResult {
  const party = findParty(query) ?? fail('لم أجد عميلاً أو مورداً بهذا الاسم', 'No matching customer or supplier');
  const { id, code, kind, limit = 0, vat = '', country, active } = party;
  if (!mayParty('view', party)) fail('لا تملك صلاحية عرض هذا الطرف', 'You cannot view this party');
  const { balance, onAccount, documents } = accountOf(id);
  // An invoice that is due today isn't late yet, and a remainder of up to half a unit counts as
  // paid.
  const late = documents.filter(({ document, owed }) => owed > halfUnit() && dueOf(document) < todayISO());
  return {
    ok: true,
    code,
    name: nm(party),
    kind,
    balance,
    paid_in_advance: Math.max(0, onAccount),
    credit_limit: limit,
    overdue_invoices: kind === 'customer' ? late.map(({ document }) => document.no) : [],
    vat,
    vat_valid: vatValid(vat, country || CC()),
    active: active !== false,
  };
}

export function companyStatus(): ToolResult {
  const { company, currency, fyStart, lockDate } = S.settings;
  const period = vatPeriodOn(todayISO());
  // Without the right to view, the lists below are empty and no error is raised. A drafts_total of
  // 0 can therefore also mean that the user may not see drafts.
  const drafts = can('gl.view') ? S.entries.filter((entry) => entry.status === 'draft') : [];
  const alerts = can('dash.view') ? readingOnce(() => alertsList(todayISO())).slice(0, ALERTS_NAMED) : [];
  return {
    ok: true,
    name: nm(company),
    country: CC(),
    currency,
    vat: company.vat || '(empty)',
    cr: company.cr || '(empty)',
    vat_valid: vatValid(company.vat),
    fiscal_year_start: fyStart,
    lock_date: lockDate || null,
    vat_return: ctyP().vatDue ? { ...period, due: vatReturnDue(period.to) } : null,
    draft_entries: drafts.slice(0, DRAFTS_NAMED).map((entry) => ({
      id: entry.id,
      date: entry.date,
      memo: entry.memo,
      amount: debitOf(entry),
      in_locked_period: isLocked(entry.date),
    })),
    drafts_total: drafts.length,
    my_pending_approvals: myQueue().length,
    alerts: alerts.map(({ t, d }) => (d ? `${t} — ${d}` : t)),
  };
}

/** Refuses while a dialog holds what the user has typed: it would be closed and lost. */
export function checkDialog(): void {
  // Relies on the data-typed attribute that marks a dialog with input. It must be called before
  // anything navigates or opens a view.
  if (document.querySelector('.ov[data-typed]'))
    fail('في نافذة مفتوحة بيانات لم تُحفظ. احفظها أو أغلقها أولاً', 'An open dialog has unsaved changes. Save or close it first');
}

export function openScreen(input: Input): ToolResult {
  const access = checkAccess(input);
  if (!access.ok) return access;
  checkDialog();
  // Without a number nothing is found, and the screen itself opens. The same happens for a
  // document that the user may not view, and the answer then names just the screen.
  const found = findDocument(input['number']);
  if (!found || !can(found.view)) {
    go(String(input['screen']));
    return { ok: true, opened: access['screen'] };
  }
  const { record, screen, action } = found;
  // The document's own screen wins over the one asked for: "sales" with the number of a bill opens
  // the bills.
  go(screen);
  setTimeout(() => {
    // The user may have gone on to another screen.
    if (UI.route === screen) void act(action, { id: record.id });
  }, OPEN_AFTER);
  // Returned before the timer fires, so the answer doesn't wait for the document to appear.
  return { ok: true, opened: record.no || record.id };
}
