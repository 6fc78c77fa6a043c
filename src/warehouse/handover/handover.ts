/*
 * Stores a signed handover on a document and renders it, together with any scan verification, as
 * badges for the screen and a block for print. `saveHandover` is the one writer here, and the
 * rendering functions only read `handover` and `verify` from the document. Both renderers give
 * `undefined` when neither exists, and either one alone is enough for output. Who signs follows
 * from the document's kind through `isGiver`, so captions are worked out at display time and not
 * stored.
 */
import type { StorageDoc } from '../../industries/storage/storage-records.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { CURU } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import type { StockDoc } from '../../ledger/records.ts';
import { picture, type Signature } from '../../output/forms/form.ts';
import { pill, stamp } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { Handover } from './handover.rules.ts';

/** The record of a handover on stock and storage documents, on the screen and in print. */

export type HandedOver = Readonly<StockDoc | StorageDoc>;

/** Whether the person who brings the goods signs, as on receipts. Other documents are signed by the receiver. */
export const isGiver = ({ kind }: HandedOver): boolean => kind === 'grn' || kind === 'in';

/**
 * Refuses before anything is written, so a rejected entry leaves the document as it was. A
 * document is signed once: an existing handover is never replaced here. Only the name and the
 * signature are required.
 */
export function saveHandover(document: HandedOver, entered: Pick<Handover, 'name' | 'idno' | 'mobile' | 'sig'>): void {
  if (document.handover) fail('وُقّع هذا المستند من قبل', 'This document is already signed');
  if (!entered.name) fail('أدخل الاسم', 'Enter the name');
  if (!entered.sig) fail('التوقيع مطلوب', 'The signature is required');

  // `HandedOver` is read-only, so the write goes through `keep`. The cast is only for the type, as
  // storage documents declare the same `handover` field. The entry is copied and gets its time and
  // the current user; without a user, `by` is empty.
  keep(document as StockDoc).handover = { ...entered, at: nowISO(), by: CURU?.username ?? '', byName: nm(CURU) };
  audit('edit', 'handover signed', document.no);
}

/**
 * Storage documents do not declare `verify`, so the `in` test is what lets the type checker read
 * it. A stock document that was not verified gives `undefined` as well.
 */
const verificationOf = (document: HandedOver): StockDoc['verify'] => ('verify' in document ? document.verify : undefined);

const badge = (style: 'paid' | 'overdue', icon: string, parts: readonly Piece[]): Html =>
  pill(style, html`${ico(icon, 14)} ${html.join(parts, ' · ')}`);

/** Badges for the verification and the signature of a document. */
export function hvBadges(document: HandedOver): Html | undefined {
  const verify = verificationOf(document);
  const { handover } = document;
  if (!verify && !handover) return undefined;
  // The two badges are independent. The one for the scan turns to `overdue` with an `alert` icon
  // when quantities differ, and shows the user name if the display name is empty.
  return html`
    <p class="row proofs">
      ${
        verify &&
        badge(verify.ok ? 'paid' : 'overdue', verify.ok ? 'check' : 'alert', [
          verify.ok ? L('مطابق بالمسح', 'Verified by scan') : L('مطابقة ناقصة', 'Verified with differences'),
          html`<bdi>${verify.byName || verify.by}</bdi>`,
          stamp(verify.at),
        ])
      }
      ${handover && badge('paid', 'sign', [html`${L('موقّع من ', 'Signed by ')}<bdi>${handover.name}</bdi>`, stamp(handover.at)])}
    </p>
  `;
}

/**
 * The pair is used twice: spread into `L` for the caption of the block, and as the first two
 * entries of a printed signature.
 */
const signer = (document: HandedOver): readonly [ar: string, en: string] =>
  isGiver(document) ? ['المسلِّم', 'Delivered by'] : ['المستلم', 'Received by'];

/**
 * An empty ID number or mobile leaves out its whole paragraph. The drawn signature appears here as
 * a picture, whereas the signature rows of the form carry only text.
 */
const signerColumns = (document: HandedOver, { name, idno, mobile, at, sig }: Handover): Html => html`
  <div>
    <small>${L(...signer(document))}</small>
    <b><bdi>${name}</bdi></b>
    ${idno && html`<p>${L('الهوية', 'ID')} <span class="num">${idno}</span></p>`}
    ${mobile && html`<p>${L('الجوال', 'Mobile')} <span class="num">${mobile}</span></p>`}
    <p>${L('وقّع في', 'Signed on')} ${stamp(at)}</p>
  </div>
  <div>${picture(sig)}</div>
`;

/** The printed handover, and the two signatures that stand for it. */
export function handoverPF(document: HandedOver): { block: Html; sig: readonly Signature[] } | undefined {
  const verify = verificationOf(document);
  const { handover } = document;
  // A verification alone is enough to go on, so `handover` can still be missing in all that
  // follows.
  if (!verify && !handover) return undefined;
  const block = html`
    <section class="pf-hand">
      ${handover && signerColumns(document, handover)}
      ${
        verify &&
        html`
          <div class="checked">
            <small>${L('مطابقة الكميات بالمسح', 'Quantities verified by scan')}</small>
            <b class="${verify.ok ? 'same' : 'off'}">${verify.ok ? L('مطابق', 'Matched') : L('بفروقات', 'With differences')}</b>
            <p><bdi>${verify.byName}</bdi> · ${stamp(verify.at)}</p>
          </div>
        `
      }
    </section>
  `;
  // Without a handover the third entries are empty strings, so the form keeps its captions over
  // blank boxes. After signing they hold the signer's name and a note that the signature is
  // electronic.
  return {
    block,
    sig: [
      [...signer(document), handover?.name ?? ''],
      ['التوقيع', 'Signature', handover ? L('موقّع إلكترونياً', 'Signed electronically') : ''],
    ],
  };
}
