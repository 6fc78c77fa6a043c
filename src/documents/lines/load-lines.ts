import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { bill, item, sale, stockDoc } from '../../ledger/lookups.ts';
import { goodsAccounts } from '../../ledger/stock/awaited-goods.ts';
import { CHOICES, lazySel, SHORTEST } from '../../shell/choices.ts';
import { fld, type Option } from '../../shell/fields.ts';
import type { Field } from '../../shell/registries.ts';
import type { GridLine } from './line-columns.ts';
import { lineKind } from './line-kinds.ts';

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

/** The numbers of several documents whose lines the edited one has. It is linked to them when it is posted. */
const severalLoaded = ({ lines }: EditedDocument): string =>
  [...new Set(lines.flatMap(({ from }) => linked(from)?.no ?? []))].join(L('، ', ', '));

function loadControls({ link, id, documents }: Source): Html {
  const offered = (): Option[] => (DOC ? documents(DOC) : []);
  // A document that was loaded and then billed elsewhere is no longer offered, but still shown.
  const label = (value: string): string | undefined =>
    offered().find(([document]) => document === value)?.[1] ?? linked(value)?.no;
  CHOICES[id] = { all: offered, count: () => offered().length, shortest: SHORTEST.others, label };
  const several = DOC?.[link] === '' && severalLoaded(DOC);
  const placeholder = several || (offered().length ? L('— اختياري —', '— optional —') : L('لا يوجد', 'None'));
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

/** Takes back the link to the loaded documents. Their lines stay. */
function unlink(doc: EditedDocument, link: Source['link']): void {
  delete doc[link];
  for (const line of doc.lines) delete line.from;
}

/** Emptying the choice takes back the link to the document whose lines were loaded. */
export function loadedChanged(field: Field, link: string): void {
  if (!field.value && DOC?.[link as Source['link']]) unlink(DOC, link as Source['link']);
}

const isGoods = ({ acc = '', item: id }: GridLine): boolean => goodsAccounts().includes(acc) || item(id)?.type === 'stock';

/**
 * Puts the lines of a delivery or a goods receipt into the edited invoice or bill: first in place of its goods, then beside those
 * of others, which `linesOf` gets. What else it charges stays, unless the loaded lines bring that, too. The link is empty with
 * goods of several.
 */
export function takeLines(link: 'dn' | 'grn', id: string, linesOf: (others: readonly GridLine[]) => GridLine[]): void {
  const doc = DOC as EditedDocument;
  const former = doc[link];
  const isFirst = former === undefined || former === id;
  const present = doc.lines.filter((line) => lineKind(doc.lk ?? '').keeps(line) && line.from !== id);
  const goods = isFirst ? [] : present.filter(isGoods);
  // Lines that were made from an order don't name its receipt.
  if (former && !goods.some(({ from }) => from)) for (const line of goods) line.from = former;
  const lines = linesOf(goods);
  const charges = isFirst && !lines.every(isGoods) ? [] : present.filter((line) => !isGoods(line));
  for (const line of lines) line.from = id;
  Object.assign(doc, { [link]: goods.length ? '' : id, lines: [...goods, ...lines, ...charges] });
}

/** Refuses a document that was chosen without loading its lines: it would look as if the edited one was linked to it. */
export function checkLoadPressed(): void {
  const list = document.querySelector<HTMLSelectElement>('#ov [data-on^="loaded:"]');
  const link = list?.dataset['on']?.split(':')[1] as Source['link'];
  if (!list?.value || list.value === DOC?.[link]) return;
  const { no = '' } = linked(list.value) ?? {};
  fail(`اضغط «تحميل» لأخذ بنود ${ltr(no)}، أو أفرغ الاختيار`, `Press “Load” to take the lines of ${no}, or clear the choice`);
}

/** Takes back the link to a document of another party, or to several, and gives their numbers. */
export function dropLoaded(doc: EditedDocument, link: Source['link']): string | undefined {
  const loaded = linked(doc[link] === '' ? doc.lines.find(({ from }) => from)?.from : doc[link]);
  if (!loaded?.ct || loaded.ct === doc.ct) return undefined;
  const numbers = doc[link] ? loaded.no : severalLoaded(doc);
  unlink(doc, link);
  return numbers;
}
