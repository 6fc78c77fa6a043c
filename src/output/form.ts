import { type Html, html, type Piece } from '../kernel/html.ts';
import { type Registry, registry } from '../kernel/registry.ts';
import { slot } from '../kernel/slot.ts';
import { CURU, P, S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { natAddr } from '../ledger/company.ts';
import { MONTHS_AR, MONTHS_EN, todayISO } from '../ledger/dates.ts';
import type { Contact } from '../ledger/records.ts';
import { mark } from '../shell/cells.ts';
import { userName } from '../tenancy/approvals.ts';
import { amountWords } from './amount-words.ts';
import { type BandMode, BRAND, BRAND_DEF, type Branding, bandHeight, carriesWhite, softOf } from './branding.ts';
import { nowStamp } from './workbook.ts';

/**
 * The frame of all printed forms: one sheet of A4 with the company's head, the title, what the form
 * says, who signs, and the foot. Labels are in both languages, values in the viewer's. Figures are
 * drawn with `M` and `Q` as on the screens.
 */

/** A place to sign: whose it is, in both languages, and the name when it is known. */
export type Signature = readonly [ar: string, en: string, name?: string];

export interface FormShellOptions {
  /** The title in both languages. */
  t: readonly [ar: string, en: string];
  /** What stands under the title, as a rule the number. */
  no?: Piece;
  body: Piece;
  /** A word across the sheet: draft, cancelled. */
  stamp?: string | false;
  sig?: readonly Signature[];
}

/** A form as its builder gives it. */
export interface Form extends FormShellOptions {
  /** Names the file; as a rule the number of the document. */
  name: string;
}

/**
 * The builders by kind of form. A builder raises an error when there is no such record. `screen` asks
 * for the form as the company's own people see it in the application.
 */
export const FORMS: Registry<[id: string, screen: boolean], Form> = registry('FORMS');

/** Blocks that modules put directly before the signatures. */
export const FORM_BLOCKS = slot<[kind: string, id: string], Html>();

export interface PrintedForm {
  markup: Html;
  name: string;
}

/** The form of a record, ready for paper; nothing for a kind that nobody prints. */
export function buildForm(kind: string, id: string, screen = false): PrintedForm | undefined {
  const form = FORMS.get(kind)?.(id, screen);
  return (
    form && { markup: pfShell({ ...form, body: html`${form.body}${!screen && FORM_BLOCKS(kind, id)}` }, screen), name: form.name }
  );
}

/** A label in both languages. */
export const bl = (ar: string, en: string): Html => html`${ar}${en && html`<small lang="en">${en}</small>`}`;

/** Numbers, codes and other Latin text within Arabic. */
export const latin = (text: Piece): Html => html`<span class="num">${text}</span>`;

/** A text that somebody typed, in its own direction. With Arabic in it, it runs as the Arabic sheet does. */
export const typed = (text: Piece): Piece =>
  text && typeof text === 'string' && (P.lang === 'en' || !/[\u0600-\u06FF]/.test(text)) ? html`<bdi>${text}</bdi>` : text;

/** The day of a date as people write it; any other text as it is. */
export function pfDate(date: string | undefined, months: readonly string[] = MONTHS_EN): string {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(date ?? '') ?? [];
  const name = (P.lang === 'en' ? months : MONTHS_AR)[Number(month) - 1];
  return name ? `${Number(day)} ${name} ${year}` : date || '—';
}

const isEmpty = (piece: Piece): boolean => html`${piece}`.empty;

/** A labelled value; `wide` takes two of the three columns, `full` all. */
export const pfBox = (label: Piece, value: Piece, cls = '', sub: Piece = ''): Html => html`
  <div class="${`pf-box ${cls}`.trim()}">
    <dt>${label}</dt>
    <dd>${isEmpty(value) ? '—' : typed(value)}${!isEmpty(sub) && html`<small>${sub}</small>`}</dd>
  </div>
`;

export const boxes = (...list: readonly Piece[]): Html => html`<dl class="pf-boxes">${list}</dl>`;

const vatNo = (no: string): Html => html`${L('الرقم الضريبي', 'VAT No.')} ${latin(no)}`;

/** An address in one line; within an English one, each Arabic part stands in its place. */
const addressLine = (address: string): Piece =>
  address && P.lang === 'en' ? html.join(address.split(', ').map(typed), ', ') : typed(address);

/** Who the document is for, with tax number and address; nothing without a party. */
export const partyBox = (party: Contact | undefined, ar: string, en: string): Html | false =>
  !!party &&
  pfBox(
    bl(ar, en),
    html`
      <b>${party.ar || party.en}</b>
      ${party.ar && party.en && html`<small lang="en">${party.en}</small>`}
      ${[party.vat && vatNo(party.vat), addressLine(natAddr(party, P.lang === 'en'))].map(
        (line) => line && html`<small>${line}</small>`,
      )}
    `,
    'wide party',
  );

/** The head of a column in both languages, and whether it holds figures. */
export type FormColumn = readonly [ar: string, en: string, figures?: boolean];

export function linesTable(heads: readonly FormColumn[], rows: readonly (readonly Piece[])[], foot?: readonly Piece[]): Html {
  const row = (cells: readonly Piece[]): Html =>
    html`<tr>${cells.map((cell, i) => html`<td${heads[i]?.[2] && html` class="n"`}>${typed(cell)}</td>`)}</tr>`;
  return html`
    <table class="pf-t">
      <thead><tr>${heads.map(([ar, en, figures]) => html`<th${figures && html` class="n"`}>${bl(ar, en)}</th>`)}</tr></thead>
      <tbody>${rows.map(row)}</tbody>
      ${foot && html`<tfoot>${row(foot)}</tfoot>`}
    </table>
  `;
}

export function wordsBox(amount: number): Html {
  const { ar, en } = amountWords(amount);
  return html`
    <p class="pf-words">
      <b>${ar}</b>
      <small lang="en">${en}</small>
    </p>
  `;
}

/** Who prepared and who approved a document: by its request, else by whoever posted it. */
export function docPeople(
  doc: { id: string; no?: string; approvedBy?: string },
  no: string | undefined = doc.no,
): { prepared: string; approved: string } {
  const user = (id: string | undefined): string => nm(S.users.find((one) => one.id === id));
  // A receipt that waited for approval has no record before it is posted: its request names it as the result.
  const request = S.requests.find((one) => one.status === 'approved' && (one.ref === doc.id || one.result === doc.id));
  const login = no && S.audit.findLast((one) => one.ref === no && ['issue', 'approve', 'post'].includes(one.act))?.user;
  const poster = !login || login === 'system' ? '' : nm(S.users.find((one) => one.username === login)) || login;
  return {
    prepared: request ? user(request.by) : poster,
    approved: doc.approvedBy ? userName(doc.approvedBy) : request ? user(request.decidedBy) : poster,
  };
}

/** The branding as the sheet's own values; a sheet in our colours needs none. */
export function colours(): string {
  const { color, accent, logo, footer } = BRAND();
  if (color === BRAND_DEF.color && accent === BRAND_DEF.accent && !logo && !footer) return '';
  return `--main:${color};--accent:${accent};--soft:${softOf(accent, 0.86)}${carriesWhite(color) ? '' : ';--on-main:#141a24'}`;
}

/** A picture of the company's own; only a data address, so that no form calls for anything from outside. */
export const picture = (address: string, cls = ''): Html | false =>
  /^data:image\//.test(address) && html`<img${cls && html` class="${cls}"`} src="${address}" alt="">`;

/** The company's letterhead. */
const band = (mode: BandMode, image: string): Html | false => mode === 'image' && picture(image, 'pf-band');

/** What the sheet takes from the branding: colours, and the room that a printed letterhead needs on every page. */
function look({ hdrMode, hdrH, ftrMode, ftrH }: Branding): string {
  const top = hdrMode === 'blank' && `--top:${bandHeight(hdrH, 'hdrH')}px`;
  const bottom = ftrMode === 'blank' && `--bottom:${bandHeight(ftrH, 'ftrH')}px`;
  return [colours(), top, bottom].filter(Boolean).join(';');
}

function companyBlock(): Html {
  const { company } = S.settings;
  const en = P.lang === 'en';
  const place = [en ? company.addressEn || company.address : company.address, en ? company.cityEn || company.city : company.city];
  const lines = [
    [company.vat && vatNo(company.vat), company.cr && html`${L('السجل التجاري', 'CR')} ${latin(company.cr)}`],
    [typed(place.filter(Boolean).join(L('، ', ', '))), company.phone && latin(company.phone)],
  ].map((parts) => parts.filter(Boolean));
  return html`
    <div class="pf-co">
      ${picture(BRAND().logo) || mark(64)}
      <div>
        <b>${company.ar || company.en || L('اسم الشركة', 'Company name')}</b>
        ${company.en && html`<small lang="en">${company.en}</small>`}
        ${lines.map((parts) => parts.length > 0 && html`<p>${html.join(parts, ' · ')}</p>`)}
      </div>
    </div>
  `;
}

const SIGNATURES: readonly Signature[] = [
  ['أعدّه', 'Prepared by'],
  ['راجعه', 'Reviewed by'],
  ['اعتمده', 'Approved by'],
  ['المستلم', 'Received by'],
];

/** One sheet. On the screen it ends before the signatures. */
export function pfShell({ t: [ar, en], no, body, stamp, sig = SIGNATURES }: FormShellOptions, screen = false): Html {
  const brand = BRAND();
  const style = look(brand);
  const head = band(brand.hdrMode, brand.hdrImg) || (brand.hdrMode !== 'blank' && companyBlock());
  return html`
    <article class="pf" lang="${P.lang}" dir="${L('rtl', 'ltr')}"${style && html` style="${style}"`}>
      ${stamp && html`<b class="pf-stamp">${stamp}</b>`}
      <header class="pf-head">
        ${head}
        <div class="pf-ttl">
          <h1>${ar}</h1>
          <small lang="en">${en}</small>
          ${no && html`<b>${no}</b>`}
        </div>
      </header>
      <hr class="pf-rule">
      ${body}
      ${
        !screen &&
        html`
          <div class="pf-sign">
            ${sig.map(
              ([arabic, english, name]) => html`
                <div>
                  <span>${arabic} / <bdi>${english}</bdi></span>
                  <b>${name}</b>
                </div>
              `,
            )}
          </div>
          <footer class="pf-foot">
            <span>
              ${L('طُبع في', 'Printed on')}: ${html.join(
                [pfDate(todayISO()), latin(nowStamp().time), ...(CURU ? [nm(CURU)] : [])],
                ' · ',
              )}
            </span>
            ${!brand.hideTq && html`<span>${L('ترقل · المحاسبة السحابية', 'Tarqel · Cloud Accounting')}</span>`}
          </footer>
          ${brand.footer && html`<p class="pf-line">${typed(brand.footer)}</p>`}
          ${band(brand.ftrMode, brand.ftrImg)}
        `
      }
    </article>
  `;
}
