/*
 * Lists the companies of the signed-in tenant, moves the user between them and creates new ones.
 * Each company's books are stored under a key made from its id, while the tenant record holds
 * little more than names and creation dates. Switching fetches the chosen books, opens them,
 * renews the session and then shows the dashboard. Creating builds and stores a set of books, then
 * adds the company to the tenant record, without opening it. Nothing is reachable until `install`
 * has registered the view and the actions.
 */
import { keep } from '../kernel/atomic.ts';
import { nowISO } from '../kernel/clock.ts';
import { html } from '../kernel/html.ts';
import { uid } from '../kernel/random.ts';
import { slot } from '../kernel/slot.ts';
import { CO_ID, type CompanyData, CURU, S, SUPPORT, TEN, type TenantRecord, TREC, UI } from '../kernel/state.ts';
import { fail, isolated, L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { emptyCompany } from '../ledger/company.ts';
import { CC, ctyApply, vatCheck, vatNumber } from '../ledger/countries.ts';
import type { CompanyIdentity } from '../ledger/records.ts';
import { pill, stamp } from '../shell/cells.ts';
import { closeButton, closeModal, openModal } from '../shell/dialog.ts';
import { FORM_FIELDS, fld, inp, sel, v } from '../shell/fields.ts';
import { go } from '../shell/frame.ts';
import { attempt, finish, saved } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { ctyOpts } from '../shell/master-data/countries.ts';
import { toast } from '../shell/messages.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../shell/registries.ts';
import { tbl } from '../shell/tables/tables.ts';
import { checkCompanies } from './company-limit.rules.ts';
import { EDITION } from './edition.ts';
import type { TenantCompany } from './records.ts';
import { can } from './rights.ts';
import { CKEY, lsSet } from './storage.ts';
import { ensureSecurity, openCompany, pAudit, setSession, storedForm, userCompanies } from './stores.ts';

/** Prepares the books of a new company; modules read their own fields of its form here. */
export const NEW_COMPANY = slot<[d: CompanyData], void>();

/** The books of a new company, with the defaults of its country. */
export function newBooks(identity: Partial<CompanyIdentity> & { country: string }): CompanyData {
  const d = emptyCompany();
  // The identity goes in before the hook and the country settings run, so both already find the
  // name, VAT number and country in the books. A key passed as undefined would overwrite the
  // default too.
  Object.assign(d.settings.company, identity);
  NEW_COMPANY(d);
  // The country's settings take precedence over those of modules.
  ctyApply(d, identity.country);
  return ensureSecurity(d);
}

/** Switches the signed-in user to another company. */
async function switchTo(id: string, button: HTMLElement): Promise<void> {
  // Changes that could not be written would be lost when the books are closed.
  if (!saved()) return;
  // The fetch comes before anything of the current company is given up, so a failure here leaves
  // the user where they were.
  await EDITION.storage.fetch(id);
  // The user has closed the list and may be typing by now.
  if (!button.isConnected) return;
  openCompany(id);
  // Looked up by id among the tenant's users only after the other company is open. Without a match
  // the session is set with null.
  const user = TEN?.users.find((user) => user.id === CURU?.id) ?? null;
  // `CO_ID` already names the new company here, because `openCompany` has run. In a support
  // session the user's last company stays as it was.
  if (user && !SUPPORT) user.lastCo = CO_ID;
  setSession(user);
  // Writes what the switch itself changed, such as `lastCo`. The result isn't used, as the other
  // company is already open.
  saved();
  // The account or customer of an open report belongs to the former company.
  UI.repOpt = {};
  go('dash');
  toast(L('تم الانتقال إلى ', 'Switched to ') + isolated(nm(TREC?.companies.find((company) => company.id === CO_ID))));
}

/**
 * Offers the companies that `userCompanies` returns for this user, including the current one,
 * which is marked. Each button carries its company's id for the `cogo` action.
 */
function switcher(): void {
  if (!TREC || !CURU) return;
  openModal({
    title: L('اختيار الشركة', 'Switch company'),
    body: html`
      <p class="hint">${nm(TREC)}</p>
      <div class="quick">
        ${userCompanies(CURU).map(
          (company) => html`
            <button data-a="cogo" data-id="${company.id}"${company.id === CO_ID && html` class="on" aria-current="true"`}>
              ${ico('building', 20)}
              <span>${nm(company)}</span>
              <small>${company.id === CO_ID ? L('الشركة الحالية', 'Current company') : L('انتقال', 'Switch')}</small>
            </button>
          `,
        )}
      </div>
    `,
    foot: html`
      ${
        can('users.manage') &&
        html`
          <button class="btn" data-a="go" data-r="companies">
            ${L('إدارة الشركات والاشتراك', 'Manage companies & subscription')}
          </button>
        `
      }
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

function companiesView(): ViewResult {
  const { companies } = TREC as TenantRecord;
  const rows = companies.map((company) => {
    // The open company is read from memory, the others from storage without opening them. The
    // result can be null, which the optional chaining on the next line allows for.
    const d = (company.id === CO_ID ? S : EDITION.storage.look(CKEY(company.id))) as CompanyData | null;
    // Books that can't be read show a dash, but books without entries show 0, since `??` replaces
    // only null and undefined.
    return { ...company, vat: d?.settings?.company?.vat, entries: d?.entries?.length ?? '—' };
  });
  // A user without a list of companies may open all of them, and one without an `active` flag
  // counts as active. With three active users whose lists are empty, [A] and [B], company A shows
  // 2.
  const mayOpen = ({ id }: TenantCompany): number =>
    S.users.filter((user) => user.active !== false && (!user.companies?.length || user.companies.includes(id))).length;
  return {
    body: html`
      <section class="panel">
        <header class="ph">
          <div>
            <h2>${L('شركات المجموعة', 'Group companies')}</h2>
            <p class="hint">
              ${L(
                'لكل شركة دليل حسابات وإعدادات وترقيم ورقم ضريبي مستقل',
                'Each company has its own chart of accounts, settings, numbering and VAT number',
              )}
            </p>
          </div>
        </header>
        ${tbl(
          [
            {
              h: L('الشركة', 'Company'),
              f: (row) => html`<b>${nm(row)}</b> ${row.id === CO_ID && pill('ok', L('الحالية', 'current'))}`,
            },
            { h: L('الرقم الضريبي', 'VAT no.'), f: (row) => html`<span class="num">${row.vat || '—'}</span>` },
            { h: L('القيود', 'Entries'), c: true, f: (row) => html`<span class="num">${row.entries}</span>` },
            {
              h: L('المستخدمون المسموح لهم', 'Users with access'),
              c: true,
              f: (row) => html`<span class="num">${mayOpen(row)}</span>`,
            },
            { h: L('تاريخ الإضافة', 'Added'), f: (row) => stamp(row.created, 10) },
          ],
          rows,
          { click: 'cogo' },
        )}
      </section>
    `,
    acts: html`
      <button class="btn primary" data-a="conew">
        ${ico('plus', 16)}
        <span class="lbl">${L('شركة جديدة', 'New company')}</span>
      </button>
    `,
  };
}

/**
 * The `nc_` ids of these fields are the ones `createCompany` reads, so both must change together.
 * The country starts as that of the current company.
 */
function newCompanyForm(): void {
  openModal({
    title: L('إضافة شركة للمجموعة', 'Add a group company'),
    cls: 'mid',
    body: html`
      <div class="fgrid">
        ${fld(L('اسم الشركة بالعربية', 'Company name (Arabic)'), inp('nc_ar'), '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), inp('nc_en', '', { ltr: true }))}
        ${fld(L('الرقم الضريبي', 'VAT number'), inp('nc_vat', '', { ltr: true }))}
        ${fld(L('السجل التجاري', 'CR number'), inp('nc_cr', '', { ltr: true }))}
        ${fld(L('الدولة', 'Country'), sel('nc_cty', ctyOpts(), CC()))}
        ${FORM_FIELDS('conew', null)}
      </div>
      <p class="hint">
        ${L(
          'تُنشأ الشركة بدليل حسابات وإعدادات افتراضية مستقلة، ويمكن تعديلها من الإعدادات بعد الانتقال إليها.',
          'The company starts with its own default chart of accounts and settings, editable from Settings after switching to it.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="conewsave">${L('إنشاء الشركة', 'Create company')}</button>
      ${closeButton()}
    `,
  });
}

/** Creates a company from the form. The user stays in the current one. */
function createCompany(): void {
  const tenant = TREC as TenantRecord;
  const names = { ar: v('nc_ar'), en: v('nc_en') };
  if (!names.ar) fail('اسم الشركة مطلوب', 'Company name is required');
  // The limit is checked against the number of companies before this one is added: a tenant with
  // three passes 3.
  if (!SUPPORT) checkCompanies(tenant, tenant.companies.length);
  // The VAT number goes through `vatNumber` first, so that the check below sees the same form that
  // is stored.
  const identity = { ...names, vat: vatNumber(v('nc_vat')), cr: v('nc_cr'), country: v('nc_cty') };
  vatCheck(identity.vat, identity.country);
  const d = newBooks(identity);
  // Refuse before this line.
  const id = `C${uid().slice(0, 7)}`;
  // The books are stored before the company is listed, so a listed company already has books
  // behind its key.
  lsSet(CKEY(id), storedForm(d));
  // VAT number and country stay in the books alone, which is why the list of companies has to look
  // into them.
  keep(tenant.companies).push({ id, ...names, created: nowISO() });
  audit('create', 'company', names.ar);
  pAudit('create company', `${tenant.code} · ${names.ar}`);
}

export function install(): void {
  VIEWS.add({ companies: companiesView });
  ACT.add(null, {
    cosw: switcher,
    cogo(element) {
      const id = idOf(element);
      // Serves both the buttons of the dialog and the rows of the table. Choosing the current
      // company only closes the dialog, without saving or fetching.
      return id === CO_ID ? closeModal() : attempt(element, () => switchTo(id, element));
    },
  });
  // Creating a company takes this right, whereas the switching actions above are registered
  // without one.
  ACT.add('users.manage', {
    conew: newCompanyForm,
    conewsave: () => finish(createCompany, L('تم إنشاء الشركة', 'Company created')),
  });
}
