/*
 * Fills a new installation through the server's own API, the way its users would, and returns the
 * sign-ins. After the demo company and its people exist, users sign in one by one, load the books,
 * do some work and send it back. Then the operator adds the other subscribers, bills them all and
 * gets a company for its own books. The order matters: every stage signs in accounts or reads data
 * that an earlier one has stored. A refused page of work ends the run with an error, and the app
 * is closed in either case.
 */
import { createApp } from '../server/app.ts';
import { openDatabase } from '../server/database/open-database.ts';
import { type AppOptions, refuse } from '../server/settings.ts';
import { Page } from '../server/testing/page.ts';
import { COMPANY, fill, newTenant, type SignIn, TENANT, type Visitor, visitor } from '../server/testing/seed.ts';
import { BANK } from '../src/assistant/demo-company/demo-documents.rules.ts';
import { defaultPlans } from '../src/bookkeeping/packages.rules.ts';
import { indPrep } from '../src/industries/activities.rules.ts';
import type { AiReadResult } from '../src/intake/ai/ai-calls.rules.ts';
import { bPost } from '../src/intake/bank/bank-posting.ts';
import { aiDraft } from '../src/intake/reader/reader-draft.ts';
import { newDocument } from '../src/intake/reader/reader-reading.ts';
import { keep } from '../src/kernel/atomic.ts';
import { nowISO } from '../src/kernel/clock.ts';
import { type CompanyData, S, type TenantRecord, type User } from '../src/kernel/state.ts';
import { L } from '../src/kernel/texts.ts';
import { emptyCompany } from '../src/ledger/company.ts';
import { addDays, todayISO } from '../src/ledger/dates.ts';
import { billBalance } from '../src/ledger/documents/bills.ts';
import { issueSale } from '../src/ledger/documents/sales.ts';
import { postVoucher, type VoucherInput } from '../src/ledger/documents/vouchers.ts';
import { postPayroll } from '../src/ledger/payroll/payroll.ts';
import type { Attachment } from '../src/output/attachments/attachments.rules.ts';
import { gate } from '../src/tenancy/approvals/approvals.ts';
import { defaultRoles, rulesOff } from '../src/tenancy/roles.rules.ts';
import { billSubscribers, OPERATOR } from './billing.ts';
import { keepBooks } from './bookkeeping.ts';
import { demoClub } from './fitness-club.ts';
import { type Paper, printed, totalsOf } from './papers.ts';
import { demoGroup } from './subsidiary.ts';
import { enterVisits, sendForms } from './website.ts';

/**
 * The whole demonstration: an operator with subscribers, an accountant who keeps books for one of them, and people who
 * are at work in the demo company.
 */

const PASSWORD = 'tarqel2026';
/** The first password of an account, which somebody else has set. */
const FIRST = `${PASSWORD}-first`;
const SUBSIDIARY = 'Cdemo02';
/**
 * These ids are used for the months of bookkeeping, for the account, for the price and for the
 * billing, and have to agree in all of them.
 */
const CLUB = { tenant: 'Tclub01', company: 'Cclub01' };

const SUBSCRIBERS = [
  { id: 'Tshop01', ar: 'متاجر هدايا الفنار', en: 'Alfanar Gift Stores', price: 349, activity: 'retail', contact: 'ريم الصاعدي' },
  {
    id: 'Tfood01',
    ar: 'مطاعم موقد الجمر',
    en: 'Mawqid Aljamr Restaurants',
    price: 499,
    activity: 'restaurant',
    contact: 'فواز المقبل',
  },
  {
    id: 'Tbuild1',
    ar: 'شركة ساعد البناء للمقاولات',
    en: 'Saed Albinaa Contracting',
    price: 899,
    activity: 'contracting',
    contact: 'م. بندر الحميدي',
  },
] as const;

/**
 * Opens an account with finished books. The administrator gets the contact person's name and the
 * first password, which is exchanged for the final one only where firstSignIn follows.
 */
async function addSubscriber(operator: Visitor, id: string, cid: string, username: string, company: CompanyData, person: string) {
  const { ar, en = '' } = company.settings.company;
  const { tenant, admin, ...rest } = newTenant(id, cid, { ar, en }, username, company);
  const contact = { name: person, email: admin.email, phone: '0500003001' };
  await operator.call('POST /api/owner/tenants', {
    ...rest,
    tenant: { ...tenant, contact },
    admin: { ...admin, name: person, password: FIRST },
  });
}

/** The other subscribers, their fees and the operator's own books. */
async function subscribers(operator: Visitor, visit: () => Visitor): Promise<void> {
  const { account: accountant } = await operator.call('POST /api/owner/staff', {
    name: 'منى الغانم',
    username: 'muna',
    email: 'muna@tarqel.example',
    password: FIRST,
  });
  await visit().firstSignIn({ username: 'muna', password: FIRST }, PASSWORD);
  // One object serves both the bookkeeping history and, further down, the tenant on the platform,
  // so both name the same accountant and plan.
  const service = { bkPlan: 'bk-m', bkAcct: accountant.id, bkAcctName: accountant.ar, bkSince: addDays(todayISO(), -120) };
  const club = demoClub();
  const manager = 'غادة الوابل';
  // The history is written into the club's books in memory, so it must be complete before
  // addSubscriber sends them to the server.
  keepBooks(club, { id: CLUB.tenant, companies: [], ...service } as unknown as TenantRecord, accountant, manager);
  await addSubscriber(operator, CLUB.tenant, CLUB.company, 'club', club, manager);
  await visit().firstSignIn({ username: 'club', password: FIRST }, PASSWORD);
  for (const { id, ar, en, activity, contact } of SUBSCRIBERS) {
    const company = indPrep(emptyCompany(), activity);
    Object.assign(company.settings.company, { ar, en });
    // The ids derive from each other: Tshop01 gets the company Cshop01 and the username shop01.
    await addSubscriber(operator, id, `C${id.slice(1)}`, id.slice(1), company, contact);
  }

  const prices: Readonly<Record<string, number>> = { [TENANT]: 899, [CLUB.tenant]: 1450 };
  // The version goes back together with the data in the PUT below, so both must come from this one
  // request.
  const { data: platform, version } = await operator.call('GET /api/platform');
  const [owner] = platform.owners;
  if (!owner) throw new Error('There is no operator');
  // Prices and service fields are set before the billing, because issueSubInvoice is handed these
  // same tenant objects.
  for (const tenant of platform.tenants) {
    tenant.price = prices[tenant.id] ?? SUBSCRIBERS.find(({ id }) => id === tenant.id)?.price;
    if (tenant.id === TENANT) tenant.contact = { name: 'فيصل الخنيني', email: 'faisal@manaseeb.example', phone: '0500001001' };
    if (tenant.id === CLUB.tenant) Object.assign(tenant, service);
  }
  // On the 24th of a month, the club's line gives five monthly invoices, from four months ago up
  // to today. The one of today is unpaid, since its payment would fall five days ahead.
  const books = billSubscribers(platform, owner, [
    { id: TENANT, months: 12, since: 10 },
    { id: CLUB.tenant, months: 1, since: 4 },
    { id: 'Tshop01', months: 1, since: 7 },
    { id: 'Tfood01', months: 6, since: 8, owes: true },
    { id: 'Tbuild1', months: 12, since: 1 },
  ]);
  Object.assign(platform, { plans: defaultPlans(), bkSeeded: true });
  await operator.call('PUT /api/platform', { data: platform, version });

  const { ar, en } = OPERATOR;
  const link = { tid: 'Tbooks1', cid: 'Cbooks1' };
  // Only the tenant is taken from newTenant. The operator's books get no administrator of their
  // own but are linked to the owner, and the billing link must carry the same two ids as the
  // tenant and company made here.
  const { tenant } = newTenant(link.tid, link.cid, { ar, en }, 'x', books);
  await operator.call('POST /api/owner/tenants', {
    tenant: { ...tenant, code: 'TQ-BOOKS', internal: true },
    company: books,
    roles: defaultRoles(),
    approvalRules: rulesOff(),
    admin: { linkOwner: true },
    billing: { books: link },
  });
}

const PAPERS: readonly Paper[] = [
  {
    file: 'invoice-4471.pdf',
    seller: 'Rukn Aliddad Trading',
    vat: '311904562800003',
    no: '4471',
    date: '2026-10-24',
    lines: [
      ['Gas detector', 6, 385],
      ['Flexible steel hose 1.5 m', 10, 96],
    ],
  },
  {
    file: 'invoice-INV-0932.pdf',
    seller: 'Khait Albayanat Information Technology',
    vat: '310529092000003',
    no: 'INV-0932',
    date: '2026-10-27',
    lines: [['Data line, October', 1, 1250]],
  },
  {
    file: 'receipt-fuel.pdf',
    seller: 'Wahat Altareeq Fuel Station',
    vat: '311820036400003',
    no: '88214',
    date: '2026-10-29',
    lines: [['Petrol 91', 62, 2.18]],
  },
];

/** The accounts that were proposed for the first two papers. The third has not been read yet. */
const PROPOSED_ACCOUNTS = ['5103', '5203'];

/** What the reader has found on a paper. */
function reading(paper: Paper, account: string): AiReadResult {
  // The first paper has 6 detectors at 385 and 10 hoses at 96, so its lines total 2310 and 960.
  // The rate of 15 is fixed here, so a paper with another rate would not fit.
  const { net, vat, total } = totalsOf(paper);
  return {
    direction: 'purchase',
    doc_type: 'tax_invoice',
    seller_name: paper.seller,
    seller_vat: paper.vat,
    invoice_no: paper.no,
    date: paper.date,
    currency: 'SAR',
    subtotal: net,
    vat_amount: vat,
    vat_rate: 15,
    total,
    lines: paper.lines.map(([desc, qty, price]) => ({ desc, qty, unit_price: price, total: qty * price })),
    account_code: account,
    confidence: 0.93,
  };
}

/** The documents of the accountant: two were read, one has just come in. */
async function readDocuments(page: Page): Promise<void> {
  // The index gives the ids Apaper01 to Apaper03. The file is uploaded under the same id that its
  // attachment record receives afterwards, which is how the two belong together.
  for (const [index, paper] of PAPERS.entries()) {
    const id = `Apaper0${index + 1}`;
    const bytes = printed(paper);
    // The name is encoded because a header cannot carry arbitrary characters.
    await page.somebody.ask('PUT', `/api/files/${id}?company=${page.company}`, bytes, {
      'Content-Type': 'application/pdf',
      'X-File-Name': encodeURIComponent(paper.file),
    });
    page.work(() => {
      const { username: by, ar: byName } = page.user;
      const attachment: Attachment = {
        id,
        k: 'aidoc',
        ref: null,
        name: paper.file,
        type: 'application/pdf',
        size: bytes.length,
        orig: bytes.length,
        at: nowISO(),
        by,
        byName,
        note: '',
        thumb: '',
      };
      const document = newDocument(attachment, paper.file);
      // The attachment needs the id of its document, which exists only now, so a copy with the
      // reference filled in is stored.
      keep(S.attachments).push({ ...attachment, ref: document.id });
      keep(S.aiDocs).push(document);
      const account = PROPOSED_ACCOUNTS[index];
      // There are two proposed accounts for three papers. The third paper ends here and stays as
      // newDocument made it.
      if (!account) return;
      document.res = reading(paper, account);
      // The draft is made from the document alone, so the reading must already be in res.
      Object.assign(document, { status: 'ready', readAt: nowISO(), readBy: by, dr: aiDraft(document) });
    });
  }
}

/** What each of these users sends to the finance manager for approval. */
const REQUESTS: Readonly<Record<string, () => void>> = {
  // Each key is a username, as which the function is run. It picks its record by content, and if
  // none fits it does nothing and raises no error.
  sales() {
    const invoice = S.sales.find(({ kind, status }) => kind === 'inv' && status === 'draft');
    if (!invoice) return;
    const description = L('فاتورة الرصد البيئي عن أكتوبر', 'Environmental monitoring, October');
    // The issuing is handed over as a function and is not called here, so gate controls whether
    // and when it runs.
    gate('sales', invoice, description, () => issueSale(invoice.id));
  },
  'hr.officer'() {
    const run = S.payrolls.find(({ status }) => status === 'draft');
    if (!run) return;
    const description = L('مسير رواتب أكتوبر 2026', 'Payroll for October 2026');
    gate('payrolls', run, description, () => postPayroll(run.id));
  },
  accountant() {
    const bill = S.bills.find((approved) => approved.ct === 'S-006' && billBalance(approved) > 0);
    if (!bill) return;
    // The whole open balance is both the amount of the voucher and its allocation, so the payment
    // would settle this bill completely.
    const amount = billBalance(bill);
    const payment: VoucherInput = {
      kind: 'pay',
      date: '2026-10-30',
      method: BANK,
      amount,
      ct: bill.ct,
      memo: L('سداد مستخلص مقاول الباطن', "Subcontractor's claim"),
      alloc: [{ doc: bill.id, amt: amount }],
    };
    gate('vouchers', payment, payment.memo ?? '', () => postVoucher(payment));
  },
};

/** Links the lines of the bank statement with what the books have already. */
function reconcile(): void {
  // Lines with another kind of suggestion, or with none, are left for somebody to deal with.
  for (const line of S.bankLines) if (line.sug?.kind === 'match') bPost(line);
}

/** Employees who sign in to the portal. */
async function portalAccounts(admin: Visitor, company: CompanyData, visit: () => Visitor): Promise<void> {
  // The second to the fourth employee get accounts.
  for (const { id, ar, en = '' } of company.employees.slice(1, 4)) {
    // The username is the first word of the English name in lower case. These first names must
    // therefore differ, and one of them must give karim, which the list of sign-ins at the end
    // promises.
    const username = en.split(' ')[0]?.toLowerCase() ?? '';
    await admin.call('POST /api/ess/accounts', {
      emp: id,
      company: COMPANY,
      username,
      email: `${username}@manaseeb.example`,
      password: FIRST,
      name: ar,
      nameEn: en,
    });
    await visit().firstSignIn({ username, password: FIRST }, PASSWORD);
  }
}

/** Refuses a database in which there is anything: it may hold real books. A helper opens it without updating its tables. */
async function checkEmpty(data: string, database: string): Promise<void> {
  const db = await openDatabase(data, database, 'helper');
  const table = await db.get`SELECT 1 FROM pg_tables WHERE schemaname NOT IN ('pg_catalog', 'information_schema')`;
  // Closed before the refusal, so that no connection is left open by it.
  await db.close();
  if (table) refuse('The demonstration needs a new, empty database. The one in DATABASE_URL already has tables.');
}

/** Fills an empty data folder, or an empty database, with the whole demonstration and tells who can sign in. */
export async function demonstrate(data: string, options: Partial<AppOptions> = {}): Promise<SignIn[]> {
  if (options.database) await checkEmpty(data, options.database);
  // The caller's options come last and so override the defaults, such as the hash cost of 12.
  const app = await createApp({ data, twoStepOptional: true, hashCost: 12, ...options });
  const visit = (): Visitor => visitor(app);
  try {
    const { parent: company, subsidiary } = demoGroup(SUBSIDIARY);
    // Creates the accounts that signedIn relies on, so nobody can sign in before this.
    const people = await fill(app, company);
    const signedIn = async (username: string): Promise<Visitor> => {
      const somebody = visit();
      await somebody.signIn({ username, password: PASSWORD });
      return somebody;
    };
    const admin = await signedIn('admin');
    await admin.call('PUT /api/companies/:id', { data: subsidiary, version: 0, tenant: TENANT }, SUBSIDIARY);
    await portalAccounts(admin, company, visit);
    // Read after the portal accounts were made, because the PUT below sends the store back whole
    // and an older copy would not know of changes made by that step.
    const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
    for (const user of store.users) if (user.username === 'admin') user.en = 'System administrator';
    await admin.call('PUT /api/tenants/:id/store', store, TENANT);
    // Does one user's work on a page loaded afresh, so it starts from what earlier calls have
    // stored. Nothing reaches the server until send, and the username must be among the users of
    // the store.
    const at = async (username: string, work: (page: Page) => unknown): Promise<void> => {
      const user = store.users.find((known) => known.username === username) as User;
      const page = await new Page(await signedIn(username), user).load();
      const { users, roles, approvalRules } = store;
      // The page gets the users, roles and approval rules before the work starts, since the
      // requests go through gate.
      page.shared = { users, roles, approvalRules };
      await work(page);
      const [status, refusal] = await page.send();
      if (refusal) throw new Error(`${username}: ${status} ${refusal}`);
    };
    await at('accountant', readDocuments);
    await at('admin', (page) => page.work(reconcile));
    // The requests are sent one after another, each by its own user and on its own page.
    for (const [username, request] of Object.entries(REQUESTS)) await at(username, (page) => page.work(request));
    await subscribers(await signedIn('operator'), visit);
    await sendForms(visit(), printed(PAPERS[0] as Paper));
    return [
      ...people,
      { role: 'bookkeeping', username: 'muna', password: PASSWORD },
      { role: 'fitness club', username: 'club', password: PASSWORD },
      { role: 'employee', username: 'karim', password: PASSWORD },
    ];
  } finally {
    await app.close();
    // Works on the data folder or the database directly, not through the app, and therefore waits
    // until the app has closed. Standing in finally, it also runs when a step above has failed.
    await enterVisits(data, options.database);
  }
}
