import { type Html, html, type Piece } from '../../kernel/html.ts';
import { type Registry, registry } from '../../kernel/registry.ts';
import { slot } from '../../kernel/slot.ts';
import { CURU, P, S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { natAddr } from '../../ledger/company.ts';
import { MONTHS_AR, MONTHS_EN, todayISO } from '../../ledger/dates.ts';
import type { Contact } from '../../ledger/records.ts';
import { mark } from '../../shell/cells.ts';
import { nameOf } from '../../tenancy/approvals/approvals.ts';
import { draftIds } from '../../tenancy/approvals/requests.rules.ts';
import { type BandMode, BRAND, BRAND_DEF, type Branding, bandHeight, carriesWhite, softOf } from '../branding.ts';
import { nowStamp } from '../workbooks/workbook.ts';
import { amountWords } from './amount-words.ts';

/**
 * The layout shared by all printed forms: company header, title, body, signatures and footer on an A4 page. Labels
 * are bilingual, values are in the viewer's language. Use `M` and `Q` for figures, as on screen.
 */

/** A signature: the role in both languages, and the person's name if known. */
export type Signature = readonly [ar: string, en: string, name?: string];

export interface FormShellOptions {
  /** The title in both languages. */
  t: readonly [ar: string, en: string];
  /** The line below the title, usually the document number. */
  no?: Piece;
  body: Piece;
  /** A watermark such as "DRAFT" or "CANCELLED". */
  stamp?: string | false;
  sig?: readonly Signature[];
}

/** What a form builder returns. */
export interface Form extends FormShellOptions {
  /** The file name, usually the document number. */
  name: string;
  /** Adds what the body leaves out because it takes long. It can be interrupted. */
  complete?: (sheet: HTMLElement) => Generator<void, void>;
}

/**
 * The form builders by kind. A builder throws when the record doesn't exist. `screen` is set when the form is
 * shown in the application instead of being printed.
 */
export const FORMS: Registry<[id: string, screen: boolean], Form> = registry('FORMS');

/** Blocks added by modules, directly before the signatures. */
export const FORM_BLOCKS = slot<[kind: string, id: string], Html>();

export interface PrintedForm extends Pick<Form, 'name' | 'complete'> {
  markup: Html;
}

/** The form of a record; undefined for kinds without a printed form. */
export function buildForm(kind: string, id: string, screen = false): PrintedForm | undefined {
  const form = FORMS.get(kind)?.(id, screen);
  if (!form) return undefined;
  const body = html`${form.body}${!screen && FORM_BLOCKS(kind, id)}`;
  return { ...form, markup: pfShell({ ...form, body }, screen) };
}

/** A label or a record's name in both languages. */
export const bl = (ar: string, en: string): Html => html`${ar}${en && html`<small lang="en">${en}</small>`}`;

/** Numbers, codes and other Latin text within Arabic. */
export const latin = (text: Piece): Html => html`<span class="num">${text}</span>`;

const ARABIC = /[\u0600-\u06FF]/;

/** Typed text in its own direction. Arabic text on an Arabic form needs no isolation. */
export const typed = (text: Piece): Piece =>
  text && typeof text === 'string' && (P.lang === 'en' || !ARABIC.test(text)) ? html`<bdi>${text}</bdi>` : text;

/** A date in words, such as 5 March 2025. Other text is returned unchanged. */
export function pfDate(date: string | undefined, months: readonly string[] = MONTHS_EN): string {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(date ?? '') ?? [];
  const name = (P.lang === 'en' ? months : MONTHS_AR)[Number(month) - 1];
  return name ? `${Number(day)} ${name} ${year}` : date || '—';
}

const isEmpty = (piece: Piece): boolean => html`${piece}`.empty;

/** A labelled value. `wide` spans two of the three columns, `full` all three. */
export const pfBox = (label: Piece, value: Piece, cls = '', sub: Piece = ''): Html => html`
  <div class="${`pf-box ${cls}`.trim()}">
    <dt>${label}</dt>
    <dd>${isEmpty(value) ? '—' : typed(value)}${!isEmpty(sub) && html`<small>${sub}</small>`}</dd>
  </div>
`;

export const boxes = (...list: readonly Piece[]): Html => html`<dl class="pf-boxes">${list}</dl>`;

const vatNo = (no: string): Html => html`${L('الرقم الضريبي', 'VAT No.')} ${latin(no)}`;

/** An address in one line. Its parts are isolated: in different languages, they would change places. */
const addressLine = (address: string): Piece => address && html.join(address.split(L('، ', ', ')).map(typed), L('، ', ', '));

/** The customer or supplier, with VAT number and address. */
export const partyBox = (party: Contact | undefined, ar: string, en: string): Html | false =>
  !!party &&
  pfBox(
    bl(ar, en),
    html`
      <b>${party.ar || party.en}</b>
      ${party.ar && party.en && party.en !== party.ar && html`<small lang="en">${party.en}</small>`}
      ${[party.vat && vatNo(party.vat), addressLine(natAddr(party, P.lang === 'en'))].map(
        (line) => line && html`<small>${line}</small>`,
      )}
    `,
    'wide party',
  );

/** A column header in both languages; the flag marks numeric columns. */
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

/** Who prepared and who approved a document: from its approval request, otherwise the user who posted it. */
export function docPeople(
  doc: { id: string; no?: string; approvedBy?: string },
  no: string | undefined = doc.no,
): { prepared: string; approved: string } {
  // Documents created by an approval are found by the `result` of their request.
  const request = S.requests.find(
    (filed) => filed.status === 'approved' && (filed.result === doc.id || draftIds(filed).includes(doc.id)),
  );
  const login = no && S.audit.findLast((record) => record.ref === no && ['issue', 'approve', 'post'].includes(record.act))?.user;
  const poster = !login || login === 'system' ? '' : nm(S.users.find((member) => member.username === login)) || login;
  return {
    prepared: request ? nameOf(request.by) : poster,
    approved: doc.approvedBy ? nameOf(doc.approvedBy) : request ? nameOf(request.decidedBy) : poster,
  };
}

/** The branding colours as CSS variables; empty for the default branding. */
export function colours(): string {
  const { color, accent, logo, footer } = BRAND();
  if (color === BRAND_DEF.color && accent === BRAND_DEF.accent && !logo && !footer) return '';
  return `--main:${color};--accent:${accent};--soft:${softOf(accent, 0.86)}${carriesWhite(color) ? '' : ';--on-main:#141a24'}`;
}

/** An image of the company. Only data URLs are accepted, so that forms never load anything from outside. */
export const picture = (address: string, cls = ''): Html | false =>
  /^data:image\//.test(address) && html`<img${cls && html` class="${cls}"`} src="${address}" alt="">`;

/** The letterhead image. */
const band = (mode: BandMode, image: string): Html | false => mode === 'image' && picture(image, 'pf-band');

/** The branding as CSS variables: colours, and the blank space for pre-printed paper on every page. */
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
    [addressLine(place.filter(Boolean).join(L('، ', ', '))), company.phone && latin(company.phone)],
  ].map((parts) => parts.filter(Boolean));
  return html`
    <div class="pf-co">
      ${picture(BRAND().logo) || mark(64)}
      <div>
        <b>${company.ar || company.en || L('اسم الشركة', 'Company name')}</b>
        ${company.en && company.en !== company.ar && html`<small lang="en">${company.en}</small>`}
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

/** The page. On screen it has no signatures and no footer. */
function pfShell({ t: [ar, en], no, body, stamp, sig = SIGNATURES }: FormShellOptions, screen = false): Html {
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
