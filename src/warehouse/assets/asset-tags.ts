/*
 * Turns assets and location names into label rows and hands them to the shared label dialog. Asset
 * tags come from one asset or from the list that the register shows. Location labels take two
 * steps: a dialog offers the known names for editing, then its Continue button reads the text,
 * keeps new names and prints.
 */
import { shownAssets } from '../../documents/assets/asset-register.ts';
import { html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { asset } from '../../ledger/lookups.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, fld, raw } from '../../shell/fields.ts';
import { succeeded } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { mayChange } from '../../tenancy/rights.ts';
import { bcLocations, bcLocCode } from '../codes/printed-codes.ts';
import { labelsDialog } from '../labels/label-dialog.ts';
import { type LabelRow, lblAsset } from '../labels/labels.ts';
import { addLocations } from './asset-audits.ts';

/** Tags for fixed assets, and labels for the rooms in which they stand. */

const print = (labels: readonly LabelRow[], title: string): void =>
  labelsDialog(labels, { title, noPrice: true, tpl: 'th-10050' });

function printTags(assets: readonly Readonly<FixedAsset>[], title: string): void {
  if (assets.length) print(assets.map(lblAsset), title);
  else toast(L('لا توجد أصول', 'No assets'), true);
}

/**
 * The field ll_names is filled with the known locations, one per line, and printLocations reads it
 * back under the same name.
 */
const locationsDialog = (): void =>
  openModal({
    title: L('ملصقات المواقع', 'Location labels'),
    body: html`
      ${fld(L('المواقع (سطر لكل موقع)', 'Locations (one per line)'), area('ll_names', bcLocations().join('\n')))}
      <p class="hint">
        ${L(
          'ألصق ملصق الموقع على باب الغرفة. عند جرد الأصول امسحه أولاً ليُسجَّل كل ما بعده في هذا الموقع.',
          'Stick the label on the room door. During an audit scan it first so the assets after it are recorded in that location.',
        )}
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="loclblgo">${L('متابعة', 'Continue')}</button>
      ${closeButton()}
    `,
  });

/**
 * The code is also the human-readable text, and one copy is preset.
 */
const lblLocation = (name: string): LabelRow => {
  const code = bcLocCode(name);
  return { title: name, sub: L('موقع', 'Location'), code, human: code, n: 1 };
};

/**
 * Lines are trimmed, and blank or repeated ones dropped: "Roof", " Roof " and an empty line give
 * one label. For people who may change data, names are stored before printing, so that a new label
 * can be resolved when scanned; if storing fails, nothing is printed.
 */
function printLocations(): void {
  const lines = raw('ll_names').split('\n');
  const names = [...new Set(lines.map((line) => line.trim()).filter(Boolean))];
  if (!names.length) return;
  // Who may only read prints labels without keeping new names.
  if (!mayChange() || succeeded(() => addLocations(names))) print(names.map(lblLocation), L('ملصقات المواقع', 'Location labels'));
}

export function install(): void {
  // These actions need only the right to view assets, which is why printLocations checks the right
  // to change by itself.
  ACT.add('assets.view', {
    assetlbl(button) {
      const record = asset(idOf(button));
      if (record) printTags([record], L('ملصق أصل', 'Asset tag'));
    },
    // The list is fetched on the click, so the tags match what the register shows at that moment.
    assetlbls: () => printTags(shownAssets(), L('ملصقات الأصول', 'Asset tags')),
    loclbl: locationsDialog,
    loclblgo: printLocations,
  });
}
