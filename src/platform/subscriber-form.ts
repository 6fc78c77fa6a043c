/*
 * Opens the form for a new or an existing subscriber and stores what was entered. The same form
 * serves both: without a tenant it also asks for the country, the first term and the
 * administrator, and its save button has no id, which sends tssave to create instead of edit. The
 * functions named "entered" read the open form by its field ids and refuse bad input, so they have
 * to run before the dialog closes. Creating adds the subscriber first and invoices afterwards, so
 * a failed invoice doesn't undo the subscriber.
 */
import { isDate } from '../hr/basics.rules.ts';
import { keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { type Html, html } from '../kernel/html.ts';
import { uid } from '../kernel/random.ts';
import type { TenantRecord } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { addDays, todayISO } from '../ledger/dates.ts';
import { closeButton, closeModal, openModal } from '../shell/dialog.ts';
import {
  area,
  chk,
  type FieldOptions,
  FORM_FIELDS,
  FORM_SAVED,
  fld,
  follow,
  inp,
  raw,
  sel,
  ticked,
  v,
  vn,
} from '../shell/fields.ts';
import { refresh } from '../shell/frame.ts';
import { attempt, finish } from '../shell/guard.ts';
import { ctyOpts } from '../shell/master-data/countries.ts';
import { tell, toast } from '../shell/messages.ts';
import { ACT, idOf, ON } from '../shell/registries.ts';
import { emailRule, usernameRule } from '../tenancy/accounts.ts';
import { newBooks } from '../tenancy/companies.ts';
import { EDITION, type NewAccount } from '../tenancy/edition.ts';
import { EMAIL_RE, pwRule, temporaryPassword } from '../tenancy/passwords.rules.ts';
import { showSignInDetails } from '../tenancy/recovery.ts';
import { hasServer } from '../tenancy/server-calls.ts';
import { pAudit } from '../tenancy/stores.ts';
import { addSubscriber, subscriber } from './subscribers.ts';

const heading = (title: string): Html => html`<div class="sec"><b>${title}</b></div>`;

/**
 * Options for fields whose content runs from left to right even on the Arabic page.
 */
const LATIN = { ltr: true };

/** The end of the first term, unless another one is entered. */
const firstTermEnd = (from: string): string => addDays(from, 30);

/** The form of a subscriber; for a new one also its first company and its administrator. */
export function subForm(tenant?: TenantRecord): void {
  // Wraps an input in its caption. An undefined value, as for a new subscriber, goes to inp
  // unchanged, so the same lines serve both uses of the form.
  const field = (id: string, caption: string, value?: string | number, o: FieldOptions = {}, required = false): Html =>
    fld(caption, inp(id, value, o), '', required);
  openModal({
    cls: 'mid',
    title: tenant
      ? html`${L('تعديل الاشتراك', 'Edit subscription')} · <span class="num">${tenant.code}</span>`
      : L('مشترك جديد', 'New subscriber'),
    body: html`
      <div class="fgrid">
        ${heading(L('بيانات الشركة المشتركة', 'Subscribing company'))}
        ${field('ts_ar', L('اسم الشركة', 'Company name (Arabic)'), tenant?.ar, {}, true)}
        ${field('ts_en', L('الاسم بالإنجليزية', 'Name (English)'), tenant?.en, LATIN)}
        ${field('ts_cn', L('اسم المسؤول', 'Contact person'), tenant?.contact.name)}
        ${field('ts_ce', L('بريد المسؤول', 'Contact email'), tenant?.contact.email, { ltr: true, type: 'email' })}
        ${field('ts_cp', L('الجوال', 'Mobile'), tenant?.contact.phone, { ltr: true, type: 'tel' })}
        ${!tenant && html`${fld(L('الدولة', 'Country'), sel('ts_cty', ctyOpts(), 'SA'), '', true)}${FORM_FIELDS('subnew', null)}`}
        ${heading(L('الاشتراك', 'Subscription'))}
        ${FORM_FIELDS('subscription', tenant)}
        ${field('ts_price', L('الاشتراك الشهري', 'Monthly fee'), tenant?.price, { type: 'number' })}
        ${chk(
          'ts_mod',
          !!tenant?.allowModules,
          L('السماح للعميل بتعديل النشاط والوحدات', 'Let the client change the activity and modules'),
        )}
        ${
          !tenant &&
          html`
            ${chk('ts_inv', true, L('إصدار أول فاتورة اشتراك', 'Issue the first subscription invoice'))}
            ${field('ts_from', L('تاريخ البداية', 'Start date'), todayISO(), { type: 'date', on: 'tsfrom' }, true)}
            ${field('ts_to', L('تاريخ النهاية', 'End date'), firstTermEnd(todayISO()), { type: 'date', follows: true }, true)}
            ${heading(L('حساب مدير النظام لدى المشترك', 'Subscriber administrator account'))}
            ${field('ts_an', L('الاسم', 'Full name'), '', {}, true)}
            ${field('ts_au', L('اسم المستخدم', 'Username'), '', LATIN, true)}
            ${field('ts_ae', L('البريد الإلكتروني', 'Email'), '', { ltr: true, type: 'email' }, true)}
            ${field('ts_pw', L('كلمة مرور مؤقتة', 'Temporary password'), temporaryPassword(), LATIN, true)}
          `
        }
        ${fld(L('ملاحظات داخلية', 'Internal notes'), area('ts_notes', tenant?.notes), 'full')}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="tssave" data-id="${tenant?.id}">
        ${tenant ? L('حفظ', 'Save') : L('إنشاء المشترك', 'Create subscriber')}
      </button>
      ${closeButton()}
    `,
  });
}

/**
 * What creating and editing have in common. Country, companies and code are missing here, so an
 * edit leaves them as they are.
 */
type SubscriberFields = Pick<TenantRecord, 'ar' | 'en' | 'contact' | 'notes' | 'allowModules' | 'price'>;

/**
 * Both days are ISO dates, which sort correctly as text.
 */
interface Term {
  from: string;
  to: string;
}

/** The first period of service, or nothing when it isn't to be invoiced. */
function enteredTerm(): Term | undefined {
  const [from, to] = [v('ts_from'), v('ts_to')];
  // The dates are checked even when no invoice is wanted. A term of a single day passes, since
  // only an end before the start is refused: 2026-03-01 to 2026-03-01 is accepted, 2026-03-01 to
  // 2026-02-28 is not.
  if (!isDate(from) || !isDate(to) || to < from) fail('حدد تاريخ بداية ونهاية صحيحين', 'Enter a valid start and end date');
  return ticked('ts_inv') ? { from, to } : undefined;
}

/** Issues the first invoice of a subscriber that has just been created. A failure is shown: the subscriber is there. */
async function invoiceTerm(id: string, term: Term): Promise<void> {
  // Catches everything itself, so create carries on and refreshes the page after a failed invoice
  // too.
  try {
    const { issueSubInvoice, taxFields, taxRuleDefault } = await import('./billing/billing.ts');
    // The record is looked up inside the change, by id, because create's own object need not be
    // the one in the store by then. It refuses if the subscriber has gone.
    await EDITION.subscribers.change(() => {
      const tenant = subscriber(id);
      issueSubInvoice(tenant, { ...term, kind: 'new', ...taxFields(taxRuleDefault(tenant)) });
    });
    // Runs once the change with the invoice has completed. An error here is shown as well, but the
    // invoice has already been issued.
    const { autoSync } = await import('./billing/own-books-sync.ts');
    await autoSync();
  } catch (error) {
    tell(error);
  }
}

/**
 * Gives the complete set of shared fields or refuses, and writes nothing itself. An empty price
 * becomes undefined, which differs from 0: on an edit it overwrites the earlier price. A negative
 * one, such as -5, is raised to 0.
 */
function enteredSubscriber(): SubscriberFields {
  const ar = v('ts_ar');
  const email = v('ts_ce').toLowerCase();
  if (!ar) fail('اسم الشركة مطلوب', 'Company name is required');
  // The contact's email is optional, so its form is checked only when something was entered.
  if (email && !EMAIL_RE.test(email)) fail('بريد المسؤول غير صحيح', 'Contact email is invalid');
  return {
    ar,
    en: v('ts_en'),
    contact: { name: v('ts_cn'), email, phone: v('ts_cp') },
    notes: v('ts_notes'),
    allowModules: ticked('ts_mod'),
    price: v('ts_price') ? Math.max(0, vn('ts_price')) : undefined,
  };
}

function enteredAdmin(): NewAccount {
  // Username and email are put in lower case before the checks, so that the checks, the new
  // account and the details shown afterwards all use the same spelling. The password keeps its
  // case.
  const admin = { name: v('ts_an'), username: v('ts_au').toLowerCase(), email: v('ts_ae').toLowerCase(), password: raw('ts_pw') };
  if (!admin.name) fail('اسم مدير النظام مطلوب', 'Administrator name is required');
  // Only the server knows all accounts.
  if (!hasServer()) {
    usernameRule(admin.username);
    emailRule(admin.email);
  }
  // Applies with and without a server, unlike the two rules above.
  pwRule(admin.password);
  return admin;
}

async function create(): Promise<void> {
  // All three parts are read and checked before anything is created, so a mistake in the last one
  // leaves nothing half done.
  const fields = enteredSubscriber();
  const term = enteredTerm();
  const admin = enteredAdmin();
  const { ar, en } = fields;
  const country = v('ts_cty');
  const created = nowISO();
  // The letter T marks subscribers and C companies; up to seven characters of a random id follow.
  const id = `T${uid().slice(0, 7)}`;
  const record: TenantRecord = {
    id,
    code: '',
    ...fields,
    country,
    companies: [{ id: `C${uid().slice(0, 7)}`, ar, en, created }],
    created,
  };
  // Comes before addSubscriber, so that whatever the registered parts of the form write on the
  // record is included in what is added.
  FORM_SAVED('subscription', record);
  const code = await addSubscriber(record, admin, newBooks({ ar, en, country }));
  closeModal();
  refresh();
  // The details come before the invoice: this is the one time the password and the recovery code
  // are shown, and they mustn't depend on the invoice.
  showSignInDetails({
    title: L('بيانات دخول المشترك', 'Subscriber sign-in details'),
    hint: L(
      'سلّم هذه البيانات لمسؤول الشركة. سيُطلب منه تغيير كلمة المرور عند أول دخول. لن تظهر هذه البيانات مرة أخرى.',
      'Hand these details to the company contact. They will be asked to change the password at first sign-in. These details will not be shown again.',
    ),
    username: admin.username,
    password: admin.password,
    code,
  });
  // Without a term or with a price that is missing or 0, there is nothing to invoice.
  if (!term || !fields.price) return;
  await invoiceTerm(id, term);
  refresh();
}

async function edit(id: string): Promise<void> {
  const done = finish(() => {
    // The record is fetched anew by id, which refuses if it was deleted while the form was open.
    const record = keep(subscriber(id));
    // enteredSubscriber finishes before Object.assign copies the first field, so refused input
    // leaves these fields of the record untouched.
    Object.assign(record, enteredSubscriber());
    FORM_SAVED('subscription', record);
    pAudit('edit', record.code);
  });
  // The message waits for two things: that the change was made, and that the storage reports it as
  // stored.
  if (done && (await EDITION.storage.stored())) toast(L('تم حفظ الاشتراك', 'Subscription saved'));
}

export function install(): void {
  // A new start date moves the end 30 days after it, for example from 2026-03-01 to 2026-03-31. A
  // cleared one passes the empty text on instead of calculating with it.
  ON.add({ tsfrom: ({ value }) => follow('ts_to', value && firstTermEnd(value)) });
  ACT.add(null, {
    tssave: (button) => attempt(button, () => (idOf(button) ? edit(idOf(button)) : create())),
  });
}
