/*
 * Puts tag buttons into the view of an asset and at the head of the asset register. They only name
 * an action, assetlbl with an asset id or assetlbls without one, and the handlers are registered
 * separately under these names.
 */
import { VIEW_BUTTONS } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { ico } from '../../shell/icons.ts';
import { VIEWS } from '../../shell/registries.ts';

/** The buttons that print tags for fixed assets. */

/** The button in the view of an asset. */
const bcAssetBtn = ({ id }: Readonly<FixedAsset>): Html => html`
  <button class="btn" data-a="assetlbl" data-id="${id}">${ico('label', 16)}${L('ملصق', 'Tag')}</button>
`;

const registerButton = (): Html => html`
  <button class="btn" data-a="assetlbls">${ico('label', 16)}<span class="lbl">${L('ملصقات', 'Tags')}</span></button>
`;

export function install(): void {
  VIEW_BUTTONS.add('asset tags', (kind, record) => (kind === 'asset' ? bcAssetBtn(record) : undefined));
  VIEWS.wrap('assets', 'asset tags', (earlier) => () => {
    const register = earlier();
    // The existing actions stay behind the new button. A register without a body passes through
    // unchanged.
    return 'body' in register ? { ...register, acts: html`${registerButton()}${register.acts}` } : register;
  });
}
