/*
 * Adds the settings section from which a company's books are exported, restored from a file, or
 * replaced by an empty or demonstration company. The buttons carry action names that `install`
 * ties to the functions here. Restoring and resetting both end in `attach`, which puts the new
 * books in place, and both run inside `finish`. A reset asks first, and so does a restore that
 * would overwrite the entries of a differently named company; the confirming button then starts a
 * second action that does the work.
 */
import { nowISO } from '../kernel/clock.ts';
import { type Html, html } from '../kernel/html.ts';
import { optional } from '../kernel/operation.ts';
import { CO_ID, type CompanyData, S, setS, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { checkBooks } from '../ledger/check-books.ts';
import { emptyCompany } from '../ledger/company.ts';
import { todayISO } from '../ledger/dates.ts';
import { attach, ensureSecurity } from '../tenancy/stores.ts';
import { askWith } from './dialog.ts';
import { exportText } from './export-text.ts';
import { finish } from './guard.ts';
import { ico } from './icons.ts';
import { toast } from './messages.ts';
import { ACT } from './registries.ts';
import { addSection, button, hint, row } from './settings.ts';

/** A company's books as a whole: into a file, out of one, and begun anew. */

/** Makes the demonstration company's books, open in place of the others, and gives them. */
export const buildDemo = optional<[], CompanyData>('buildDemo');

const panel = (ar: string, en: string, about: Html, controls: Html): Html => html`
  <section class="panel">
    <header class="ph"><h2>${L(ar, en)}</h2></header>
    ${about}
    ${controls}
  </section>
`;

/**
 * The ids `cfback`, `cfnew` and `cfdemo` are the places that `restore` and `askreset` name for
 * their questions, so they must change together. The demonstration panel appears only when some
 * module has supplied `buildDemo`.
 */
function dataSection(): Html {
  const documents = [S.sales, S.bills, S.vouchers, S.stockDocs].reduce((n, list) => n + list.length, 0);
  // The size is the length of the books as JSON text, counted in characters with 1,024 to the
  // unit: 204,800 characters show as 200 KB. The whole company is serialised each time the section
  // is drawn.
  const figures: [string, string][] = [
    [L('القيود', 'Entries'), String(S.entries.length)],
    [L('المستندات', 'Documents'), String(documents)],
    [L('حجم البيانات', 'Data size'), `${Math.round(JSON.stringify(S).length / 1024)} KB`],
  ];
  return html`
    <div class="cols">
      ${panel(
        'نسخة احتياطية',
        'Backup',
        hint(
          'تصدير كل بيانات الشركة في ملف JSON يمكن استعادته لاحقاً.',
          'Export all company data as a JSON file you can restore later.',
        ),
        row(button('backup', html`${ico('dl', 16)}${L('تصدير نسخة احتياطية', 'Export backup')}`)),
      )}
      ${panel(
        'استعادة',
        'Restore',
        hint(
          'اختر ملف نسخة احتياطية من ترقل. سيحل محل البيانات الحالية.',
          'Choose a Tarqel backup file. It replaces the current data.',
        ),
        html`
          ${row(
            html`
              <input
                class="in"
                type="file"
                id="restorefile"
                accept="application/json"
                aria-label="${L('ملف النسخة الاحتياطية', 'Backup file')}"
              >
            `,
            button('restore', L('استعادة', 'Restore')),
          )}
          <div id="cfback"></div>
        `,
      )}
      ${panel(
        'شركة جديدة فارغة',
        'Start a new empty company',
        hint(
          'يبدأ بدليل حسابات سعودي جاهز وبدون أي حركات. صدّر نسخة احتياطية أولاً.',
          'Starts with the Saudi chart of accounts and no transactions. Export a backup first.',
        ),
        html`
          <div id="cfnew">
            <button class="btn danger" data-a="askreset" data-k="empty">${L('بدء شركة جديدة', 'Start new company')}</button>
          </div>
        `,
      )}
      ${
        buildDemo.layers.size > 0 &&
        panel(
          'البيانات التجريبية',
          'Demo data',
          hint(
            'إعادة تحميل شركة تجريبية كاملة (يناير - أكتوبر 2026) لاختبار النظام.',
            'Reload the full demo company (Jan–Oct 2026) to test the system.',
          ),
          html`
            <div id="cfdemo">
              <button class="btn" data-a="askreset" data-k="demo">
                ${L('إعادة تحميل البيانات التجريبية', 'Reload demo data')}
              </button>
            </div>
          `,
        )
      }
    </div>
    <div class="kpis">
      ${figures.map(
        ([caption, value]) => html`
          <div class="kpi">
            ${caption}
            <b><span class="num">${value}</span></b>
          </div>
        `,
      )}
    </div>
  `;
}

/**
 * Compared with the field names of each user record. A new field that holds sign-in data must be
 * added here, or `backupText` writes it into the file.
 */
const SECRET = ['salt', 'hash', 'recSalt', 'recHash', 'recAt'];

/** The open company as its backup file holds it: whole, without what signs people in. */
export const backupText = (): string =>
  JSON.stringify({
    ...S,
    users: S.users.map((user) => Object.fromEntries(Object.entries(user).filter(([name]) => !SECRET.includes(name)))),
  });

/** The company in a backup file, complete and up to date; nothing when the file holds none. */
export function companyIn(text: string): CompanyData | undefined {
  try {
    // `JSON.parse` raises on a leading byte order mark, so it is cut off first. The text `null` is
    // valid JSON, which is why the result may be null and is read with `?.` below.
    const d = JSON.parse(text.replace(/^\uFEFF/, '')) as CompanyData | null;
    // Only version 2 with both lists is accepted. The other parts may be absent, as they are
    // filled in from an empty company.
    if (d?.v !== 2 || !Array.isArray(d.accounts) || !Array.isArray(d.entries)) return undefined;
    const empty = emptyCompany();
    // Merged apart because a spread replaces nested objects whole: a file that holds just one
    // setting would otherwise lose the defaults of all the others. The company details lie one
    // level deeper and need the same again.
    const settings = { ...empty.settings, ...d.settings };
    settings.company = { ...empty.settings.company, ...d.settings?.company };
    // `settings` comes last so that the merged settings win over the ones in `d`.
    const whole = ensureSecurity({ ...empty, ...d, settings });
    // Reads every record: one that is no record at all raises here and not on the screens.
    checkBooks(whole);
    return whole;
  } catch {
    // Text that is not JSON and records that `checkBooks` or `ensureSecurity` cannot read end
    // alike, so the caller has one case to handle.
    return undefined;
  }
}

/**
 * Runs twice when a question is needed: first with `sure` false, then from the confirming button
 * with true. Nothing is kept in between; the second run reads and checks the chosen file again.
 */
async function restore(sure: boolean): Promise<void> {
  const file = (document.getElementById('restorefile') as HTMLInputElement | null)?.files?.[0];
  if (!file) {
    toast(L('اختر ملفاً أولاً', 'Choose a file first'), true);
    return;
  }
  // Another company may be opened while the file is being read. The id is noted before the wait,
  // and the restore is dropped without a message if it has changed, so that the file does not
  // replace books the user did not mean.
  const company = CO_ID;
  const d = companyIn(await file.text().catch(() => ''));
  if (company !== CO_ID) return;
  if (!d) {
    toast(L('الملف غير صالح أو ليس نسخة من ترقل', 'Not a valid Tarqel backup file'), true);
    return;
  }
  // With several companies at hand it is easily the file of another one.
  const [theirs, ours] = [d, S].map((company) => nm(company.settings.company));
  // Asks only when there are entries to lose and the names differ. A backup of the same company,
  // or one restored into books without entries, goes straight on.
  if (!sure && S.entries.length && theirs !== ours) {
    askWith(
      html`
        <span>
          ${L(
            `هذه نسخة من «${theirs}»، وستحل محل كل بيانات «${ours}». متابعة؟`,
            `This is a backup of “${theirs}”. It will replace all data of “${ours}”. Continue?`,
          )}
        </span>
        <button class="btn sm danger" data-a="dorestore">${L('نعم، تابع', 'Yes, continue')}</button>
      `,
      'cfback',
    );
    return;
  }
  finish(
    () => {
      // Another origin tells everybody else's pages that these are no longer the books they work on.
      attach({ ...d, created: nowISO() });
      // Comes after `attach`, so that the entry is made with the restored books in place and not
      // in those being replaced.
      audit('restore', 'backup', file.name);
    },
    L('تمت الاستعادة إلى الشركة الحالية', 'Restored into the current company'),
  );
}

/** Replaces the company by an empty one or the demonstration; who may work in it stays as it is. */
function reset(kind: string): void {
  const demo = kind === 'demo';
  // Without this check a request for demonstration data would fall through to `emptyCompany` below
  // and clear the books.
  if (demo && !buildDemo.layers.size) return;
  // `buildDemo` opens its books in place of the current ones while it works, so the way back has
  // to be held from before.
  const before = S;
  // Read now because `S` is a different company once the new books are attached; the value is then
  // written into its settings.
  const { allowAdminSelf } = S.settings;
  finish(
    () => {
      try {
        const d = (demo && buildDemo()) || emptyCompany();
        // Brought up to date with roles of its own: rights once taken from the kept ones do not come back.
        attach(ensureSecurity(Object.assign(d, { requests: [] })));
        S.settings.allowAdminSelf = allowAdminSelf;
        // Selects the company section of the settings, where the closing message tells the user to
        // begin.
        if (!demo) UI.set = 'company';
      } catch (error) {
        // Puts the former company back when building or attaching fails halfway, then passes the
        // error on so that `finish` does not take the reset for done.
        setS(before);
        throw error;
      }
    },
    demo
      ? L('تم تحميل البيانات التجريبية', 'Demo data loaded')
      : L('تم إنشاء شركة جديدة. ابدأ ببيانات الشركة', 'New company created. Start with company details'),
  );
}

export function install(): void {
  // All of these actions are registered under the right `setup.manage`, including the two
  // confirming ones, `dorestore` and `doreset`.
  ACT.add('setup.manage', {
    backup: () => exportText(`tarqel-backup-${todayISO()}.json`, backupText(), 'application/json'),
    restore: () => restore(false),
    dorestore: () => restore(true),
    askreset(element) {
      // The kind travels in `data-k` from the first button to the confirming one and from there to
      // `reset`. Any kind other than `demo` means an empty company.
      const kind = element.dataset['k'] ?? '';
      askWith(
        html`
          <span>${L('سيتم استبدال كل البيانات الحالية. متابعة؟', 'All current data will be replaced. Continue?')}</span>
          <button class="btn sm danger" data-a="doreset" data-k="${kind}">${L('نعم، تابع', 'Yes, continue')}</button>
        `,
        kind === 'demo' ? 'cfdemo' : 'cfnew',
      );
    },
    doreset: (element) => reset(element.dataset['k'] ?? ''),
  });
  addSection({ key: 'data', ar: 'البيانات والنسخ الاحتياطي', en: 'Data & backup', body: dataSection }, 'about');
}
