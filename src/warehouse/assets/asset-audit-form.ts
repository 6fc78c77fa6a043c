/*
 * Builds the printed report of an asset audit from the same result that the screen shows. The
 * audit is looked up by its id, its figures go into boxes, and the assets follow in up to three
 * tables: missing, in the wrong location, and the other found ones. A table without rows is left
 * out together with its heading.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { bl, boxes, FORMS, type Form, linesTable, pfBox, pfDate } from '../../output/forms/form.ts';
import { code, found, numbered } from '../../output/forms/form-parts.ts';
import { Q } from '../../shell/cells.ts';
import { aaOf, aaResult } from './asset-audits.ts';

/** The printed report of an asset audit. */

const section = (title: string, rows: readonly { asset: Readonly<FixedAsset>; loc?: string }[]): Html | false =>
  rows.length > 0 &&
  html`
    <h2>${title} (${Q(rows.length)})</h2>
    ${linesTable(
      [
        ['الرمز', 'Code'],
        ['الأصل', 'Asset'],
        ['الموقع المسجل', 'Registered location'],
        ['وُجد في', 'Found at'],
      ],
      rows.map(({ asset, loc }) => [code(asset.code), nm(asset), asset.location || '—', loc || '—']),
    )}
  `;

function auditForm(id: string): Form {
  const audit = found(aaOf(id));
  const result = aaResult(audit);
  // Compared by identity, so this relies on aaResult putting the same objects in both lists. An
  // asset in the wrong location then appears in one table only, though the box above counts it as
  // found: with 4 found and 1 of them moved, the last table has 3 rows.
  const moved = new Set(result.moved);
  return {
    t: ['محضر جرد الأصول الثابتة', 'Fixed Asset Audit'],
    ...numbered(audit),
    body: html`
      ${boxes(
        pfBox(bl('النطاق', 'Scope'), audit.loc || L('كل المواقع', 'All locations')),
        pfBox(bl('التاريخ', 'Date'), pfDate(audit.date)),
        pfBox(bl('المتوقع', 'Expected'), Q(result.expected.length)),
        pfBox(bl('وُجد', 'Found'), Q(result.found.length)),
        pfBox(bl('مفقود', 'Missing'), Q(result.missing.length)),
      )}
      ${section(
        L('أصول مفقودة', 'Missing assets'),
        result.missing.map((asset) => ({ asset })),
      )}
      ${section(L('أصول في غير موقعها', 'Assets in the wrong location'), result.moved)}
      ${section(
        L('أصول وُجدت', 'Assets found'),
        result.found.filter((entry) => !moved.has(entry)),
      )}
    `,
    sig: [
      ['المراجع', 'Auditor'],
      ['مسؤول الأصول', 'Asset officer'],
      ['المدير المالي', 'Finance manager'],
      ['اعتمده', 'Approved by'],
    ],
  };
}

/**
 * The key is the one that the print buttons of the audit screen pass.
 */
export const install = (): void => FORMS.add({ aaudit: auditForm });
