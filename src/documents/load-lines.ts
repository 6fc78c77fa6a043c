/*
 * Draws a field for choosing a document, with a button whose action the caller names.
 */
import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { CHOICES, lazySel } from '../shell/choices.ts';
import { fld, type Option } from '../shell/fields.ts';

/** A choice of documents to load lines from, with the button that loads them. There may be thousands. */
export function loadField(
  caption: string,
  id: string,
  documents: readonly Option[],
  chosen: string | undefined,
  action: string,
): Html {
  const label = (value: string): string | undefined => documents.find(([document]) => document === value)?.[1];
  // `all` gives a new array with each call, so sorting it can't reorder `documents`.
  CHOICES[id] = { all: () => [...documents], label };
  const placeholder = documents.length ? L('— اختياري —', '— optional —') : L('لا يوجد', 'None');
  // A chosen id that `documents` lacks has no label and is passed on as an empty choice.
  return fld(
    caption,
    html`
      <div class="join">
        ${lazySel({ id }, id, chosen && label(chosen) ? chosen : '', placeholder)}
        <button class="btn" type="button" data-a="${action}">${L('تحميل', 'Load')}</button>
      </div>
    `,
    'span2',
  );
}
