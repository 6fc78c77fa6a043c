/*
 * Puts into effect the edits that the assistant proposes to entries, parties and settings. Each
 * tool pairs a describe, which words the change without making it, with a run, which checks rights
 * and input itself and then acts. Master data and settings go through change(), which stores them
 * and redraws. Posting an entry and applying a country go through the app's own screen actions
 * instead, and run then reads the state to learn whether they worked. Both halves of a tool derive
 * the value in the same way, so that the caption shows what would be stored.
 */
import { atomic } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, isolated, L, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { CC, CTY, ctyP, vatNumber, vatValid } from '../../ledger/countries.ts';
import { isDay, todayISO } from '../../ledger/dates.ts';
import { entry } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import { BRAND, type Branding, brandSet, hexOK } from '../../output/branding.ts';
import { figure } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { storageFull } from '../../shell/guard.ts';
import { countryEffect } from '../../shell/master-data/countries.ts';
import { saveMaster } from '../../shell/master-data/master.ts';
import { act } from '../../shell/registries.ts';
import { changeCompany } from '../../shell/settings/company-settings.ts';
import { lockThrough, unlockPeriods } from '../../tenancy/approvals/period-lock.ts';
import { can } from '../../tenancy/rights.ts';
import { save } from '../../tenancy/stores.ts';
import type { ToolResult } from '../../widget/page.ts';
import { debitOf, findEntry, findParty, isLocked, mayParty } from './support-finders.ts';
import { checkDialog, type Input } from './support-lookups.ts';

/** The assistant's tools that change something. The widget runs them only after the user has approved the call. */

/** A tool, and what a call of it would change in one line. */
interface Change {
  /**
   * Changes nothing. An unknown entry, party, field or country is no error here: the caption falls
   * back to general words or to the input as given, and run refuses the call.
   */
  describe(input: Input): string;
  /**
   * Can't rely on describe having looked at anything: it repeats the lookups and checks the rights
   * before it changes the books.
   */
  run(input: Input): ToolResult;
}

/**
 * Null and undefined become an empty string, so a missing argument and a blank one look the same
 * to the tools. Where the difference matters, as for the footer, the raw input is compared
 * instead.
 */
const text = (value: unknown): string => String(value ?? '').trim();
/** What a call would store, within an Arabic or English sentence. */
const shown = (value: unknown): string => (text(value) ? isolated(text(value)) : L('(فارغ)', '(empty)'));
/**
 * Only these words mean no. Anything else means yes, even an empty string, so callers that need an
 * explicit yes must test for blank first.
 */
const isNo = (value: unknown): boolean => ['0', 'false', 'no', 'لا', 'موقوف'].includes(text(value).toLowerCase());

const FIELDS: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  vat: ['الرقم الضريبي', 'VAT number'],
  cr: ['السجل التجاري', 'CR number'],
  phone: ['الجوال', 'Phone'],
  email: ['البريد', 'Email'],
  address: ['العنوان', 'Address'],
  addressEn: ['العنوان بالإنجليزية', 'Address (English)'],
  city: ['المدينة', 'City'],
  ar: ['اسم الشركة', 'Company name'],
  en: ['الاسم بالإنجليزية', 'English name'],
  limit: ['حد الائتمان', 'Credit limit'],
  active: ['الحالة', 'Status'],
};
/**
 * The own-property test keeps a name such as "constructor" from finding something inherited.
 * Unknown names are shown as they came.
 */
const fieldName = (field: unknown): string => {
  const name = text(field);
  return Object.hasOwn(FIELDS, name) ? L(...(FIELDS[name] as [string, string])) : name;
};

/**
 * The input names the property that is written, so these two lists limit what a call can reach. A
 * field that is added here also needs its caption in FIELDS, and its own conversion if it isn't
 * plain text.
 */
const COMPANY_FIELDS = ['vat', 'cr', 'phone', 'email', 'address', 'addressEn', 'city', 'ar', 'en'] as const;
const PARTY_FIELDS = ['vat', 'phone', 'email', 'limit', 'active', 'cr'] as const;

/**
 * Returns the element of the list, not the input, so the result has the narrow type and can serve
 * as a key. An unlisted field, such as id, ends the call before anything is changed.
 */
function oneOf<T extends string>(fields: readonly T[], field: unknown): T {
  return fields.find((allowed) => allowed === text(field)) ?? fail('حقل غير مسموح', 'Field not allowed');
}

/** Runs a change, all of it or nothing, saves the books and draws the screen again. */
function change(run: () => void): void {
  // The order matters: the change is complete before the books are saved, and the screen is drawn
  // only from books that have been saved.
  atomic(run);
  if (!save()) throw storageFull();
  // By now the change is stored. An error while drawing is only logged, since passing it on would
  // report a change as failed that has in fact been made.
  try {
    refresh();
  } catch (error) {
    console.error(error);
  }
}

const postDraftEntry: Change = {
  describe({ number }) {
    // Without the right to view the ledger, the caption gives neither the memo nor the amount of
    // the entry.
    const draft = can('gl.view') ? findEntry(number) : undefined;
    const caption = L('ترحيل القيد المسودة', 'Post the draft entry');
    return draft ? `${caption} «${isolated(draft.memo || draft.date)}» ${ltr(fmt(debitOf(draft)))}` : caption;
  },
  run({ number }) {
    if (!can('gl.create')) fail('لا تملك صلاحية ترحيل القيود', 'You cannot post entries');
    const draft = findEntry(number) ?? fail('لم أجد القيد', 'Entry not found');
    if (draft.status !== 'draft') fail('القيد ليس مسودة', 'The entry is not a draft');
    if (isLocked(draft.date))
      fail(
        `تاريخ القيد في فترة مقفلة حتى ${ltr(S.settings.lockDate)}`,
        `The entry date is in a period locked until ${S.settings.lockDate}`,
      );
    // The actions below open the entry's view, which would cost the user anything typed in an open
    // dialog.
    checkDialog();

    const { id } = draft;
    // The page may ask about the entry first, within its view.
    act('jeview', { id });
    act('jepost', { a: 'jepost', id });
    // The entry is looked up again by its id, because the outcome is read from the books, not from
    // the action. There are three cases: it is posted, it waits for approval under a pending
    // request, or neither, which counts as a failure.
    const posted = entry(id);
    if (posted?.status === 'posted') return { ok: true, posted: posted.no };
    if (S.requests.some((request) => request.status === 'pending' && request.ref === id))
      return { ok: true, sent_for_approval: true };
    return fail('لم يُرحّل القيد، راجع رسالة الخطأ على الشاشة', 'The entry was not posted; see the message on screen');
  },
};

/**
 * Used by both describe and run, so the VAT number that the user approves has the form that is
 * stored.
 */
const companyValue = ({ field, value }: Input): string => (text(field) === 'vat' ? vatNumber(text(value)) : text(value));

const updateCompany: Change = {
  describe(input) {
    const name = fieldName(input['field']);
    return L(`تعديل ${name} للشركة إلى: `, `Change ${name} of the company to: `) + shown(companyValue(input));
  },
  run(input) {
    if (!can('setup.manage'))
      fail('تعديل بيانات الشركة يحتاج صلاحية الإعدادات', 'Editing company details needs the settings permission');
    const field = oneOf(COMPANY_FIELDS, input['field']);
    const value = companyValue(input);
    // Only the two names are refused when blank. The other fields can be cleared with an empty
    // value.
    if ((field === 'ar' || field === 'en') && !value) fail('اسم الشركة لا يكون فارغاً', 'The company name cannot be empty');

    // Has to be read before the change, as the answer reports the old value beside the new one.
    const before = S.settings.company[field];
    change(() => {
      changeCompany({ [field]: value });
      audit('edit', 'settings', `company ${field} (assistant)`);
    });
    return { ok: true, field, before, after: value };
  },
};

/** The value of a party's field, as its form stores it. */
function partyValue({ field, value }: Input): string | number | boolean {
  // A limit below zero becomes 0: a figure of -500 is stored as 0. The caption shows that 0 too.
  if (text(field) === 'limit') return Math.max(0, figure(text(value)));
  // The flag is stored as a boolean: "no" or "0" gives false, "yes" gives true.
  if (text(field) === 'active') return !isNo(value);
  return text(field) === 'vat' ? vatNumber(text(value)) : text(value);
}

function partyValueText(input: Input): string {
  const value = partyValue(input);
  // Booleans get a word of their own, or the caption would read "true" or "false". A limit of 0 is
  // shown as 0 and not as empty, since it has been turned into text by then.
  return typeof value === 'boolean' ? (value ? L('نشط', 'Active') : L('موقوف', 'Inactive')) : shown(value);
}

const updateParty: Change = {
  describe(input) {
    const party = findParty(input['query']);
    const field = fieldName(input['field']);
    // The name on record appears only to a user who may view this party. Others see their own
    // query again, which doesn't tell them whom it matched.
    const name = shown(party && mayParty('view', party) ? nm(party) : input['query']);
    return L(`تعديل ${field} ${name} إلى: `, `Change ${field} ${name} to: `) + partyValueText(input);
  },
  run(input) {
    const party = findParty(input['query']) ?? fail('لم أجد الطرف', 'Party not found');
    // Comes after the search because the right depends on the kind of party: purchases for a
    // supplier, sales for the rest.
    if (!mayParty('create', party)) fail('لا تملك صلاحية تعديل هذا الطرف', 'You cannot edit this party');
    const field = oneOf(PARTY_FIELDS, input['field']);
    const value = partyValue(input);
    // The party's own country sets the rule for the number. The company's country stands in when
    // the party has none.
    if (field === 'vat' && !vatValid(String(value), party.country || CC()))
      fail('الرقم الضريبي غير صحيح لهذه الدولة', 'Invalid VAT number for this country');

    const { id, kind, code } = party;
    const before = party[field] ?? null;
    change(() => {
      // The whole record is handed over with one field replaced, so the other fields keep their
      // values.
      saveMaster(kind, id, { ...party, [field]: value });
      audit('edit', 'contact', `${code} ${field} (assistant)`);
    });
    return { ok: true, party: nm(party), field, before, after: value };
  },
};

/**
 * An empty date removes the lock, and an earlier date than the present one moves it back. Days are
 * compared as YYYY-MM-DD text, which sorts in calendar order.
 */
const lockPeriods: Change = {
  describe({ date }) {
    const last = text(date);
    const before = S.settings.lockDate;
    if (!last) return L('إلغاء قفل الفترات', 'Remove the period lock');
    const caption = L('قفل الفترات حتى ', 'Lock periods up to ') + shown(last);
    // Moving the lock back opens periods, and the user should approve that knowingly. With a lock
    // at 31 March, a call for 31 January also says that the time up to 31 March opens.
    if (last >= before) return caption;
    return caption + L(`، وفتح ما بعده حتى ${ltr(before)}`, `, and open those after it up to ${before}`);
  },
  run(input) {
    if (!can('setup.manage')) fail('قفل الفترات يحتاج صلاحية الإعدادات', 'Locking periods needs the settings permission');
    const date = text(input['date']);
    // The format is tested first, because the comparison with today below holds only for
    // well-formed days. An empty date passes both tests.
    if (date && !isDay(date)) fail('التاريخ بصيغة YYYY-MM-DD', 'Use YYYY-MM-DD');
    if (date > todayISO()) fail('لا يمكن قفل تاريخ مستقبلي', 'Cannot lock a future date');

    const before = S.settings.lockDate;
    change(() => {
      if (date) lockThrough(date);
      else unlockPeriods();
      audit('edit', 'settings', `lockDate ${before || '—'} → ${date || '—'} (assistant)`);
    });
    return { ok: true, before: before || null, after: date || null };
  },
};

/** The changes of the branding that a call asks for, each with its description. */
function brandChanges({ color, accent, negative, footer, remove_logo }: Input): [fields: Partial<Branding>, caption: string][] {
  // Describe takes the captions from this list and run the fields, so neither can name a change
  // that the other leaves out.
  const changes: [Partial<Branding>, string][] = [];
  if (text(color)) changes.push([{ color: text(color) }, L('اللون ', 'colour ') + shown(color)]);
  if (text(accent)) changes.push([{ accent: text(accent) }, L('التمييز ', 'accent ') + shown(accent)]);
  if (text(negative) === 'minus') changes.push([{ neg: 'minus' }, L('السالب بعلامة ناقص', 'negatives with a minus')]);
  else if (text(negative)) changes.push([{ neg: 'paren' }, L('السالب بين قوسين', 'negatives in brackets')]);
  // An empty footer is a request to clear it, while a missing one leaves it alone. The text is cut
  // before it is captioned: of 200 characters, the first 160 are both shown and stored.
  if (footer !== undefined && footer !== null) {
    const line = text(footer).slice(0, 160);
    changes.push([{ footer: line }, L('نص التذييل: ', 'footer: ') + shown(line)]);
  }
  // Blank is tested separately because isNo('') is false, which would remove the logo without
  // being asked.
  if (text(remove_logo) && !isNo(remove_logo)) changes.push([{ logo: '' }, L('إزالة الشعار', 'remove logo')]);
  return changes;
}

/**
 * Images are answered with a mark instead of their content.
 */
const isSet = (image: string): string => (image ? '(set)' : '');

const updateBranding: Change = {
  describe: (input) =>
    L('تعديل هوية المطبوعات والتصدير: ', 'Change print and export branding: ') +
    brandChanges(input)
      .map(([, caption]) => caption)
      .join(L('، ', ', ')),
  run(input) {
    if (!can('setup.manage'))
      fail('تعديل هوية المطبوعات يحتاج صلاحية الإعدادات', 'Changing print branding needs the settings permission');
    // Each change sets a key of its own, so merging loses none. A call without changes gives an
    // empty object, which is refused below.
    const fields: Partial<Branding> = Object.assign({}, ...brandChanges(input).map(([changed]) => changed));
    for (const colour of [fields.color, fields.accent])
      if (colour !== undefined && !hexOK(colour)) fail('اللون بصيغة #RRGGBB', 'Use a #RRGGBB colour');
    if (!Object.keys(fields).length) fail('لا يوجد تعديل', 'Nothing to change');

    change(() => brandSet(fields, 'assistant'));
    // Read after the change, so the answer shows the branding now in force, including fields that
    // the call didn't touch.
    const { logo, hdrImg, ftrImg, ...branding } = BRAND();
    return {
      ok: true,
      branding: { ...branding, logo: isSet(logo), hdrImg: isSet(hdrImg), ftrImg: isSet(ftrImg) },
      logo_note: 'The logo itself is uploaded from Settings → Print branding',
    };
  },
};

const applyCountry: Change = {
  describe({ country }) {
    const code = text(country);
    const caption = L('إعادة تطبيق إعدادات دولة ', 'Re-apply the settings for ');
    // The effect is worked out only for a supported code. An unknown one is shown as given.
    return caption + (Object.hasOwn(CTY, code) ? `${nm(ctyP(code))}. ${countryEffect(code)}` : shown(code));
  },
  run({ country }) {
    if (!can('setup.manage')) fail('يحتاج صلاحية الإعدادات', 'Needs the settings permission');
    const code = text(country);
    if (!Object.hasOwn(CTY, code)) fail('دولة غير مدعومة', 'Unsupported country');
    checkDialog();

    act('setcountrygo', { c: code });
    // The action's own message goes to the screen, so the country now in force is what tells
    // whether the settings were applied.
    if (CC() !== code)
      fail('لم تُطبق الإعدادات، راجع الرسالة على الشاشة', 'The settings were not applied; see the message on screen');
    return { ok: true, country: code, currency: S.settings.currency };
  },
};

/**
 * The only export of the tools: a change that isn't entered here can't be called from outside.
 */
export const CHANGES: ReadonlyMap<string, Change> = new Map([
  ['post_draft_entry', postDraftEntry],
  ['update_company_info', updateCompany],
  ['update_contact', updateParty],
  ['set_lock_date', lockPeriods],
  ['update_branding', updateBranding],
  ['apply_country_settings', applyCountry],
]);
