import { type Html, html } from '../../kernel/html.ts';
import { DOC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { stockDoc } from '../../ledger/lookups.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { fld, type Option } from '../../shell/fields.ts';
import type { Field } from '../../shell/registries.ts';

/** A choice of documents to load lines from, with the button that loads them. There may be thousands. */
export function loadField(
  caption: string,
  id: string,
  documents: readonly Option[],
  link: 'dn' | 'grn',
  chosen: string | undefined,
): Html {
  // A document that was loaded and then billed elsewhere is no longer offered, but still shown.
  const label = (value: string): string | undefined =>
    documents.find(([document]) => document === value)?.[1] ?? stockDoc(value)?.no;
  CHOICES[id] = { all: () => [...documents], label };
  const placeholder = documents.length ? L('— اختياري —', '— optional —') : L('لا يوجد', 'None');
  return fld(
    caption,
    html`
      <div class="join">
        ${lazySel({ id, on: `loaded:${link}` }, id, chosen, placeholder)}
        <button class="btn" type="button" data-a="load${link}">${L('تحميل', 'Load')}</button>
      </div>
    `,
    'span2',
  );
}

/** Emptying the choice takes back the link to the document whose lines were loaded. */
export function loadedChanged(field: Field, link: string): void {
  if (DOC && !field.value) Object.assign(DOC, { [link]: '' });
}
