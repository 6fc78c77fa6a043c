import { keep } from '../../kernel/atomic.ts';
import { nowMs } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CO_ID, type CompanyData, CURU, S, TREC, UI } from '../../kernel/state.ts';
import { errMsg, fail } from '../../kernel/texts.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { r2 } from '../../ledger/money.ts';
import { ensureCollections } from '../../ledger/posting/collections.ts';
import { refresh } from '../../shell/frame.ts';
import { EDITION } from '../../tenancy/edition.ts';
import type { TenantCompany } from '../../tenancy/records.ts';
import { CKEY } from '../../tenancy/storage.ts';
import { userCompanies } from '../../tenancy/stores.ts';
import type { ConsolidationAdjustment, ConsolidationConfig, GroupCompany } from './consolidation.rules.ts';

/** The companies that are consolidated: their books on this page, and their settings in the books of the parent. */

/** The companies of the subscriber that the user may open. */
export const cnCos = (): TenantCompany[] => (CURU ? userCompanies(CURU) : (TREC?.companies ?? []));

/** The books of the other companies, as they were loaded last. */
export const CONSOL = {
  docs: new Map<string, CompanyData>(),
  loading: false,
  /** Why the last load failed. */
  err: '',
  /** When loading may be tried again after a failure. */
  retryAt: 0,
};

const RETRY_MS = 15_000;

/** The books of a group company. The open one's are always current. */
export const groupBooks = (id: string): CompanyData | undefined => (id === CO_ID ? S : CONSOL.docs.get(id));

/** Whether the books of a company are still to be loaded. */
export const isIncomplete = (): boolean => cnCos().some(({ id }) => !groupBooks(id));

function loadedBooks(id: string): CompanyData {
  const stored = EDITION.storage.look(CKEY(id)) as CompanyData | null;
  if (Array.isArray(stored?.accounts)) return ensureCollections({ ...stored });
  // A company without books has no figures.
  const empty = emptyCompany();
  return { ...empty, accounts: [], settings: { ...empty.settings, currency: '' } };
}

/** Loads the missing books, or all of them anew, one company after another. */
async function cnLoad(force = false): Promise<void> {
  if (CONSOL.loading) return;
  CONSOL.loading = true;
  CONSOL.err = '';
  try {
    for (const { id } of cnCos()) {
      if (id === CO_ID || (!force && CONSOL.docs.has(id))) continue;
      await EDITION.storage.fetch(id);
      CONSOL.docs.set(id, loadedBooks(id));
    }
  } catch (error) {
    CONSOL.err = errMsg(error);
    CONSOL.retryAt = nowMs() + RETRY_MS;
    setTimeout(redraw, RETRY_MS);
  } finally {
    CONSOL.loading = false;
    redraw();
  }
}

function redraw(): void {
  if (UI.route === 'consol') refresh();
}

/** Loads missing books for the screen, which asks at every drawing. After a failure it waits before it tries again. */
export function loadMissing(): void {
  // What is changed in the open company must be loaded once another one is the parent.
  CONSOL.docs.delete(CO_ID);
  if (isIncomplete() && nowMs() >= CONSOL.retryAt) cnLoad();
}

/** Forgets the loaded books and loads them again. */
export function reloadGroup(): void {
  CONSOL.docs.clear();
  CONSOL.retryAt = 0;
  cnLoad(true);
}

const isRecord = (value: unknown): value is object => !!value && typeof value === 'object' && !Array.isArray(value);

/** The parent's settings for the consolidation. */
export function cnCfg(): Readonly<ConsolidationConfig> {
  const stored = isRecord(S.consol) ? S.consol : undefined;
  return { ...stored, cos: stored?.cos ?? {}, adj: stored?.adj ?? [] };
}

const change = (values: Partial<ConsolidationConfig>): void => {
  keep(S).consol = { ...cnCfg(), ...values };
};

export function setGroupCompany(id: string, values: GroupCompany): void {
  const { own, cr, ar } = values;
  if (typeof own === 'number' && !(own >= 0 && own <= 100))
    fail('نسبة الملكية بين 0 و100', 'Ownership must be between 0 and 100 %');
  for (const rate of [cr, ar])
    if (typeof rate === 'number' && !(rate > 0))
      fail('سعر الصرف يجب أن يكون أكبر من صفر', 'The exchange rate must be above zero');

  const { cos } = cnCfg();
  change({ cos: { ...cos, [id]: { ...cos[id], ...values } } });
}

export type AdjustmentInput = Omit<ConsolidationAdjustment, 'id'>;

/** Stores a new adjustment, or changes the one with the id. */
export function saveAdjustment(input: AdjustmentInput, id = ''): void {
  const entered = { ...input, dr: r2(input.dr), cr: r2(input.cr) };
  if (!entered.code || !entered.dr === !entered.cr)
    fail('اختر الحساب وأدخل مديناً أو دائناً', 'Choose an account and enter a debit or a credit');

  const { adj } = cnCfg();
  const known = adj.some((adjustment) => adjustment.id === id);
  change({
    adj: known
      ? adj.map((adjustment) => (adjustment.id === id ? { id, ...entered } : adjustment))
      : [...adj, { id: uid(), ...entered }],
  });
}

export const deleteAdjustment = (id: string): void => change({ adj: cnCfg().adj.filter((adjustment) => adjustment.id !== id) });
