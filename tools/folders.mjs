import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path/posix';

/**
 * The folders of `src` from the bottom up: a file imports only from its own line and those above it. The same holds for
 * the sub-folders within a folder; files beside them are free.
 */
const ORDER = [
  // The assistant's widget, which also runs on pages without the application.
  { widget: [] },
  { kernel: [] },
  { ledger: ['posting', 'balances', 'rules', 'assets', 'stock', 'payroll', 'vat', 'documents', 'testing'] },
  { shell: ['look', 'downloads', 'tables', 'accounts', 'master-data', 'settings'], tenancy: ['approvals'] },
  { documents: ['lines', 'currencies', 'sales', 'bills', 'vouchers', 'stock', 'journal', 'assets', 'payroll'] },
  { reports: ['reports', 'ratios', 'dashboards'] },
  { output: ['workbooks', 'forms', 'statements', 'pdf', 'print', 'attachments', 'import'] },
  { local: [], cloud: ['merging', 'sync', 'session'] },
  { hr: ['compliance', 'leave', 'attendance', 'pay', 'end-of-service', 'employees', 'requests', 'portal', 'print', 'testing'] },
  { industries: ['club', 'contracts', 'storage'] },
  {
    warehouse: [
      'tracking',
      'codes',
      'labels',
      'scan',
      'bins',
      'counts',
      'assets',
      'pallets',
      'handover',
      'item-barcodes',
      'lookup',
    ],
  },
  { trading: ['pipeline', 'prices', 'orders', 'landed-costs', 'reps', 'collecting', 'till'] },
  { bookkeeping: ['records', 'service', 'desk'] },
  { intake: ['ai', 'statements', 'bank', 'reader'] },
  { management: ['cost-centres', 'budgets', 'projects', 'studies', 'production', 'claims', 'timesheets'] },
  { extensions: ['leases', 'prepaid', 'recurring', 'consolidation', 'cash-forecast', 'zakat', 'withholding'] },
  { platform: ['sign-up', 'billing', 'website', 'operations', 'developers'] },
  { assistant: ['support', 'explanations', 'review', 'first-steps', 'demo-company'] },
  { app: ['testing'] },
];

const SERVER = [
  'database',
  'base',
  'rules',
  'forms',
  'sign-in',
  'books',
  'portals',
  'website',
  'subscribers',
  'backup',
  'ai',
  'assistant',
  'connections',
  'testing',
];

/** The rules of a folder under one name, for other folders. Its own files import the real ones, or the order wouldn't hold. */
const FOR_OTHERS = /\/(hc|ind|bk)\.rules\.ts$/;

const levelOf = (folder) => ORDER.findIndex((line) => folder in line);

/** The folder of a file, such as `hr`, with the sub-folder in which it lies. */
function placeOf(file) {
  const [top, ...folders] = dirname(file).split('/');
  const [folder, sub] = top === 'server' ? ['server', ...folders] : folders;
  const subs = top === 'server' ? SERVER : ORDER[levelOf(folder)]?.[folder];
  return { folder, sub, subs };
}

/** What is wrong with an import, if anything. Files of the server take only pure code of the page. */
function fault(file, imported) {
  const [from, to] = [placeOf(file), placeOf(imported)];
  if (from.folder === to.folder) {
    if (FOR_OTHERS.test(imported)) return 'only other folders, by FOR_OTHERS';
    return from.sub && to.sub && from.subs.indexOf(to.sub) > from.subs.indexOf(from.sub) && 'only sub-folders further up';
  }
  if (from.folder === 'server') {
    const pure = /^src\/(kernel|ledger)\/|\.rules\.ts$|^src\/cloud\/contract\.ts$/.test(imported);
    return imported.startsWith('src/') && !pure && 'the server takes only kernel, ledger and *.rules.ts from the page';
  }
  if (to.folder === 'server') return 'the page reaches the server through its API';
  return imported.startsWith('src/') && levelOf(to.folder) > levelOf(from.folder) && 'only folders further up';
}

let faults = 0;
for (const top of ['src', 'server']) {
  for (const name of readdirSync(top, { recursive: true })) {
    const file = join(top, name.replaceAll('\\', '/'));
    if (!/\.ts$/.test(file) || /\.(test|bench)\.ts$/.test(file)) continue;
    const { sub, subs } = placeOf(file);
    if (!subs || (sub && !subs.includes(sub))) throw `${file}: its folder is missing in tools/folders.mjs`;
    for (const [, path] of readFileSync(file, 'utf8').matchAll(/(?:from|import)\s*\(?\s*'(\.[^']+)'/g)) {
      const reason = fault(file, join(dirname(file), path));
      if (!reason) continue;
      console.log(`${file} imports ${path}: ${reason} in tools/folders.mjs`);
      faults++;
    }
  }
}
process.exit(faults ? 1 : 0);
