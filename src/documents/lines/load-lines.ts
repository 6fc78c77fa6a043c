import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { bill, sale, stockDoc } from '../../ledger/lookups.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { fld, type Option } from '../../shell/fields.ts';
import type { Field } from '../../shell/registries.ts';

/**
 * Documents from which the edited one can take its lines: delivery notes for an invoice and goods receipts for a bill, or
 * the other way round when the invoice or bill was there first.
 */
interface Source {
  link: 'dn' | 'grn' | 'invoiced' | 'billed';
  /** The id of the field. */
  id: string;
  /** The documents of the present party. There may be thousands. */
  documents: (doc: EditedDocument) => Option[];
}

const linked = (id: string | undefined): Readonly<{ no: string; ct?: string }> | undefined =>
  stockDoc(id) ?? sale(id) ?? bill(id);

function loadControls({ link, id, documents }: Source): Html {
  const offered = (): Option[] => (DOC ? documents(DOC) : []);
  // A document that was loaded and then billed elsewhere is no longer offered, but still shown.
  const label = (value: string): string | undefined =>
    offered().find(([document]) => document === value)?.[1] ?? linked(value)?.no;
  CHOICES[id] = { all: offered, count: () => offered().length, label };
  const placeholder = offered().length ? L('— اختياري —', '— optional —') : L('لا يوجد', 'None');
  return html`
    ${lazySel({ id, on: `loaded:${link}` }, id, DOC?.[link], placeholder)}
    <button class="btn" type="button" data-a="load${link}">${L('تحميل', 'Load')}</button>
  `;
}

/** A choice of documents to load lines from, with the button that loads them. */
export const loadField = (caption: string, source: Source): Html =>
  fld(caption, html`<div class="join" id="from_${source.link}">${loadControls(source)}</div>`, 'span2');

/** Offers the documents of another party. */
export const redrawSource = (source: Source): void => redraw(`from_${source.link}`, loadControls(source), true);

/** Emptying the choice takes back the link to the document whose lines were loaded. */
export function loadedChanged(field: Field, link: string): void {
  if (DOC && !field.value) Object.assign(DOC, { [link]: '' });
}

/** Refuses a document that was chosen without loading its lines: it would look as if the edited one was linked to it. */
export function checkLoaded(): void {
  const list = document.querySelector<HTMLSelectElement>('#ov [data-on^="loaded:"]');
  const link = list?.dataset['on']?.split(':')[1] as Source['link'];
  if (!list?.value || list.value === DOC?.[link]) return;
  const { no = '' } = linked(list.value) ?? {};
  fail(`اضغط «تحميل» لأخذ بنود ${ltr(no)}، أو أفرغ الاختيار`, `Press “Load” to take the lines of ${no}, or clear the choice`);
}

/** Takes back the link to a document of another party and gives its number. */
export function dropLoaded(doc: EditedDocument, link: Source['link']): string | undefined {
  const loaded = linked(doc[link]);
  if (!loaded?.ct || loaded.ct === doc.ct) return undefined;
  doc[link] = '';
  return loaded.no;
}
