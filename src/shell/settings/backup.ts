import { nowISO } from '../../kernel/clock.ts';
import { type Html, html } from '../../kernel/html.ts';
import { operation, optional } from '../../kernel/operation.ts';
import { CO_ID, type CompanyData, S, setS, UI } from '../../kernel/state.ts';
import { documentsText, entriesText, fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { todayISO } from '../../ledger/dates.ts';
import { findFaults } from '../../ledger/rules/check-books.ts';
import { attach, ensureSecurity } from '../../tenancy/stores.ts';
import { kpis, stamp } from '../cells.ts';
import { askWith } from '../dialog.ts';
import { refresh } from '../frame.ts';
import { attempt, finish } from '../guard.ts';
import { ico } from '../icons.ts';
import { readLong } from '../long-json.ts';
import { showWaiting, toast } from '../messages.ts';
import { ACT } from '../registries.ts';
import { inSlices, readInSlices } from '../slices.ts';
import { exportText } from './export-text.ts';
import { addSection, button, hint, row } from './settings.ts';

/** Backup, restore and reset of a company's books. */

/** Builds the demo company, opens it and returns it. */
export const buildDemo = optional<[], Promise<CompanyData>>('buildDemo');

/** Opens other books in the place of the present ones. */
export const replaceBooks = operation('replaceBooks', (books: CompanyData): void => attach(books));

const panel = (ar: string, en: string, about: Html, controls: Html): Html => html`
  <section class="panel">
    <header class="ph"><h2>${L(ar, en)}</h2></header>
    ${about}
    ${controls}
  </section>
`;

const exportPanel = (): Html =>
  panel(
    'نسخة احتياطية',
    'Backup',
    hint(
      'تصدير كل بيانات الشركة في ملف JSON يمكن استعادته لاحقاً.',
      'Export all company data as a JSON file you can restore later.',
    ),
    row(button('backup', html`${ico('dl', 16)}${L('تصدير نسخة احتياطية', 'Export backup')}`)),
  );

const restorePanel = (): Html =>
  panel(
    'استعادة',
    'Restore',
    hint(
      'اختر ملف نسخة احتياطية من ترقل. سيحل محل البيانات الحالية.',
      'Choose a Tarqel backup file. It replaces the current data.',
    ),
    html`
      <div class="row">
        <input
          class="in"
          type="file"
          id="restorefile"
          accept=".json,.gz"
          aria-label="${L('ملف النسخة الاحتياطية', 'Backup file')}"
        >
        ${button('restore', L('استعادة', 'Restore'))}
      </div>
      <div id="cfback"></div>
    `,
  );

const emptyCompanyPanel = (): Html =>
  panel(
    'شركة جديدة فارغة',
    'Start a new empty company',
    hint(
      'يبدأ بدليل حسابات جاهز وبدون أي حركات. صدّر نسخة احتياطية أولاً.',
      'Starts with a ready chart of accounts and no transactions. Export a backup first.',
    ),
    html`
      <div id="cfnew">
        <button class="btn danger" data-a="askreset" data-k="empty">${L('بدء شركة جديدة', 'Start new company')}</button>
      </div>
    `,
  );

const demoPanel = (): Html =>
  panel(
    'البيانات التجريبية',
    'Demo data',
    hint(
      'إعادة تحميل شركة تجريبية كاملة (يناير - أكتوبر 2026) لاختبار النظام.',
      'Reload the full demo company (Jan–Oct 2026) to test the system.',
    ),
    html`
      <div id="cfdemo">
        <button class="btn" data-a="askreset" data-k="demo">${L('إعادة تحميل البيانات التجريبية', 'Reload demo data')}</button>
      </div>
    `,
  );

/** Gives the JSON text of a company in parts. It can be interrupted after each record. */
function* writeBooks(books: object, take: (text: string) => void): Generator<void, void> {
  let before = '{';
  for (const [name, value] of Object.entries(books)) {
    if (value === undefined) continue;
    take(`${before}${JSON.stringify(name)}:`);
    before = ',';
    if (!Array.isArray(value)) {
      take(JSON.stringify(value));
      continue;
    }
    take('[');
    for (const [n, record] of value.entries()) {
      yield;
      take(`${n ? ',' : ''}${JSON.stringify(record)}`);
    }
    take(']');
  }
  take('}');
}

/** The size that was measured last, and the state of the books at that time. */
let measured = { state: '', size: '' };

/** The size of the books. After a change it is measured again in the background. */
function dataSize(): string {
  const state = [S.created, S.audit.length, S.audit.at(-1)?.at].join();
  if (measured.state !== state) {
    const latest = { state, size: '…' };
    measured = latest;
    let length = 0;
    const count = (text: string): void => {
      length += text.length;
    };
    void inSlices(writeBooks(S, count)).then(() => {
      latest.size = `${Math.round(length / 1024)} KB`;
      if (UI.set === 'data') refresh();
    });
  }
  return measured.size;
}

const documentsIn = ({ sales, bills, vouchers, stockDocs }: CompanyData) => [sales, bills, vouchers, stockDocs].flat();

function dataSection(): Html {
  const figure = (value: string | number): Html => html`<span class="num">${value}</span>`;
  return html`
    <div class="cols">
      ${exportPanel()}
      ${restorePanel()}
      ${emptyCompanyPanel()}
      ${buildDemo.layers.size > 0 && demoPanel()}
    </div>
    ${kpis([
      [L('القيود', 'Entries'), figure(S.entries.length)],
      [L('المستندات', 'Documents'), figure(documentsIn(S).length)],
      [L('حجم البيانات', 'Data size'), figure(dataSize())],
    ])}
  `;
}

const SECRET = ['salt', 'hash', 'recSalt', 'recHash', 'recAt'];

/** Length of the texts that are encoded at once. */
const PART = 1e6;

/** The backup of the open company, without passwords and recovery codes. */
export const backupFile = (): Promise<Blob> => readInSlices(writeBackup);

function* writeBackup(): Generator<void, Blob> {
  const users = S.users.map((user) => Object.fromEntries(Object.entries(user).filter(([name]) => !SECRET.includes(name))));
  const parts: Blob[] = [];
  let text = '\uFEFF';
  const take = (next: string): void => {
    text += next;
    if (text.length < PART) return;
    parts.push(new Blob([text]));
    text = '';
  };
  yield* writeBooks({ ...S, users }, take);
  return new Blob([...parts, text], { type: 'application/json' });
}

/** The largest backup in bytes. The server takes no larger books. */
const LARGEST = 500e6;

/** The file, or what a compressed one holds: nothing if it is damaged. */
async function unpacked(file: Blob): Promise<Blob> {
  const start = await file
    .slice(0, 2)
    .arrayBuffer()
    .catch(() => new ArrayBuffer());
  if (new Uint8Array(start).join() !== '31,139') return file;
  // Safari can unpack since 16.4.
  if (!('DecompressionStream' in globalThis))
    fail('هذا المتصفح لا يفك ضغط الملف. فك ضغطه أولاً', 'This browser cannot unpack the file. Unpack it first');
  return new Response(file.stream().pipeThrough(new DecompressionStream('gzip'))).blob().catch(() => new Blob());
}

/** The company in a backup file, upgraded to the current format; undefined when the file isn't a backup. */
export async function companyIn(file: Blob): Promise<CompanyData | undefined> {
  try {
    const stored = (await readLong(file)) as CompanyData;
    if (stored.v !== 2 || !Array.isArray(stored.accounts) || !Array.isArray(stored.entries)) return undefined;
    const empty = emptyCompany();
    const settings = { ...empty.settings, ...stored.settings };
    settings.company = { ...empty.settings.company, ...stored.settings?.company };
    const books = ensureSecurity({ ...empty, ...stored, settings });
    // Throws here, not on some screen later, when a record is malformed.
    await inSlices(findFaults(books));
    return books;
  } catch {
    return undefined;
  }
}

/**
 * Whether the user has left the settings while the new books were being prepared. To replace the books now would close what
 * the user is working on.
 */
function hasLeft(company: string): boolean {
  if (company === CO_ID && document.getElementById('restorefile')) return false;
  toast(
    L(
      'غادرت الإعدادات قبل انتهاء العمل، فبقيت البيانات كما هي',
      'You left the settings before the end, so the data stays as it is',
    ),
    true,
  );
  return true;
}

/** What the books would lose by a backup. */
function restoreQuestion(backup: CompanyData): Html {
  const [theirs, ours] = [backup, S].map((company) => nm(company.settings.company));
  if (theirs !== ours)
    return html`
      ${L(
        `هذه نسخة من «${theirs}»، وستحل محل كل بيانات «${ours}». متابعة؟`,
        `This is a backup of “${theirs}”. It will replace all data of “${ours}”. Continue?`,
      )}
    `;
  const later = <T extends { id: string }>(now: readonly T[], then: readonly T[]): number => {
    const kept = new Set(then.map(({ id }) => id));
    return now.filter(({ id }) => !kept.has(id)).length;
  };
  const documents = documentsText(later(documentsIn(S), documentsIn(backup)));
  const entries = entriesText(later(S.entries, backup.entries));
  return html`
    ${L('آخر تغيير في هذه النسخة: ', 'Latest change in this backup: ')}${stamp(backup.audit.at(-1)?.at ?? backup.created)}${L(
      `. ما أُدخل بعده سيُحذف: ${documents} و${entries}. متابعة؟`,
      `. What was entered since will be discarded: ${documents} and ${entries}. Continue?`,
    )}
  `;
}

async function restore(sure: boolean): Promise<void> {
  const file = (document.getElementById('restorefile') as HTMLInputElement | null)?.files?.[0];
  if (!file) {
    toast(L('اختر ملفاً أولاً', 'Choose a file first'), true);
    return;
  }
  const company = CO_ID;
  const content = await unpacked(file);
  if (content.size > LARGEST) {
    toast(L('الملف أكبر من 500 ميجا', 'The file is larger than 500 MB'), true);
    return;
  }
  const backup = await companyIn(content);
  if (hasLeft(company)) return;
  if (!backup) {
    toast(L('الملف غير صالح أو ليس نسخة من ترقل', 'Not a valid Tarqel backup file'), true);
    return;
  }
  if (!sure && (S.entries.length || documentsIn(S).length)) {
    askWith(
      html`
        <span>${restoreQuestion(backup)}</span>
        <button class="btn sm danger" data-a="dorestore">${L('نعم، تابع', 'Yes, continue')}</button>
      `,
      'cfback',
    );
    return;
  }
  finish(
    () => {
      // Another origin tells everybody else's pages that these are no longer the books they work on.
      replaceBooks({ ...backup, created: nowISO(), audit: [...S.audit] });
      audit('restore', 'backup', file.name);
    },
    L('تمت الاستعادة إلى الشركة الحالية', 'Restored into the current company'),
  );
}

const restoreBy = (element: HTMLElement, sure: boolean): Promise<void> =>
  attempt(element, () => {
    const restoring = restore(sure);
    showWaiting(element, restoring);
    return restoring;
  });

/** Replaces the books by an empty or a demo company; users and roles stay. */
async function reset(kind: string): Promise<void> {
  const demo = kind === 'demo';
  const company = CO_ID;
  const sample = demo ? await buildDemo() : undefined;
  if ((demo && !sample) || hasLeft(company)) return;
  const before = S;
  const { allowAdminSelf } = S.settings;
  finish(
    () => {
      try {
        const books = { ...(sample ?? emptyCompany()), requests: [], audit: [...before.audit] };
        // Upgrade with default roles: rights that were taken from the real roles must not come back.
        replaceBooks(ensureSecurity(books));
        S.settings.allowAdminSelf = allowAdminSelf;
        audit('reset', 'books', kind);
        if (!demo) UI.set = 'company';
      } catch (error) {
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
  ACT.add('setup.manage', {
    backup: (button) => attempt(button, async () => exportText(`tarqel-backup-${todayISO()}.json`, await backupFile())),
    restore: (element) => restoreBy(element, false),
    dorestore: (element) => restoreBy(element, true),
    askreset(element) {
      const kind = element.dataset['k'] ?? '';
      askWith(
        html`
          <span>${L('سيتم استبدال كل البيانات الحالية. متابعة؟', 'All current data will be replaced. Continue?')}</span>
          <button class="btn sm danger" data-a="doreset" data-k="${kind}">${L('نعم، تابع', 'Yes, continue')}</button>
        `,
        kind === 'demo' ? 'cfdemo' : 'cfnew',
      );
    },
    doreset: (element) => attempt(element, () => reset(element.dataset['k'] ?? '')),
  });
  addSection({ key: 'data', ar: 'البيانات والنسخ الاحتياطي', en: 'Data & backup', body: dataSection }, 'about');
}
