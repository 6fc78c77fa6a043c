import { append, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, nm } from '../../kernel/texts.ts';
import { audit as log } from '../../ledger/audit.ts';
import { todayISO } from '../../ledger/dates.ts';
import { nextNo } from '../../ledger/numbers.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { bcLocations } from '../codes/printed-codes.ts';
import type { AssetAudit, AssetScan } from './asset-audits.rules.ts';
import './asset-audits.rules.ts';

/** Compares what was scanned in an audit with the register of fixed assets. */

export const aaOf = (id: string | undefined): Readonly<AssetAudit> | undefined => S.assetAudits.find((audit) => audit.id === id);

const aaScans = (id: string): AssetScan[] => S.assetScans.filter(({ aud }) => aud === id);

export interface FoundAsset extends Pick<AssetScan, 'loc' | 'byName' | 'at'> {
  asset: FixedAsset;
}

export interface AuditResult {
  expected: FixedAsset[];
  found: FoundAsset[];
  /** Found elsewhere than the register says. */
  moved: FoundAsset[];
  missing: FixedAsset[];
}

/** The result by the scans and the register as they are now. */
export function aaResult({ id, loc: scope }: Readonly<AssetAudit>): AuditResult {
  const scans = new Map<string, AssetScan>();
  // Two people may have scanned one asset at the same moment.
  for (const scan of aaScans(id)) if (!scans.has(scan.asset)) scans.set(scan.asset, scan);
  const expected = S.assets.filter(({ status, location }) => status === 'active' && (!scope || location === scope));
  const assets = new Map(S.assets.map((asset) => [asset.id, asset]));
  const found = [...scans.values()].flatMap(({ asset: assetId, loc, byName, at }) => {
    const asset = assets.get(assetId);
    // It may have been deleted since.
    return asset && asset.status !== 'cancelled' ? [{ asset, loc, byName, at }] : [];
  });
  return {
    expected,
    found,
    moved: found.filter(({ asset, loc }) => loc !== (asset.location || '')),
    missing: expected.filter((asset) => !scans.has(asset.id)),
  };
}

const user = (): Pick<AssetAudit, 'at' | 'by' | 'byName'> => ({ at: nowISO(), by: CURU?.username ?? '', byName: nm(CURU) });

export function startAudit(loc: string, note: string): AssetAudit {
  const audit: AssetAudit = { id: `AA${uid()}`, no: nextNo('aa'), date: todayISO(), loc, note, status: 'open', ...user() };
  keep(S.assetAudits).push(audit);
  log('create', 'asset audit', audit.no);
  return audit;
}

/** Records that an asset was found at a location. */
export function recordAsset(id: string, asset: Readonly<FixedAsset>, loc: string): void {
  const name = nm(asset);
  if (aaOf(id)?.status !== 'open') fail('الجلسة مغلقة', 'The audit is closed');
  if (asset.status !== 'active') fail(`الأصل مستبعد من السجل: ${name}`, `The asset is disposed: ${name}`);
  if (aaScans(id).some((scan) => scan.asset === asset.id)) fail(`مُسح من قبل: ${name}`, `Already scanned: ${name}`);

  append(S.assetScans, { id: uid(), aud: id, asset: asset.id, loc, ...user() });
}

/** Closes an audit; on request, moved assets are registered where they were found. */
export function closeAudit(id: string, updatesRegister: boolean): void {
  const audit = aaOf(id);
  if (audit?.status !== 'open') fail('الجلسة مغلقة', 'The audit is closed');

  const { expected, found, moved, missing } = aaResult(audit);
  for (const { asset, loc } of updatesRegister ? moved : []) {
    if (!loc) continue;
    keep(asset).location = loc;
    log('edit', 'asset location (audit)', asset.code);
  }
  Object.assign(keep(audit as AssetAudit), {
    status: 'closed',
    closedAt: nowISO(),
    scans: aaScans(id).length,
    result: {
      expected: expected.length,
      found: found.length,
      missing: missing.map((asset) => asset.id),
      moved: moved.map(({ asset }) => asset.id),
    },
  });
  log('edit', 'asset audit closed', audit.no);
}

/** Keeps names for location labels that no asset carries yet, so that their codes are found. */
export function addLocations(names: readonly string[]): void {
  const known = new Set(bcLocations());
  const added = names.filter((name) => !known.has(name));
  if (!added.length) return;

  const settings = keep(S.settings);
  settings.bc = { ...settings.bc, locs: [...(settings.bc?.locs ?? []), ...added] };
}
