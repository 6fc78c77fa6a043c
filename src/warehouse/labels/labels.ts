import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { assetCat, employee, wh } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import { consumerPrice } from '../../ledger/posting/lines.ts';
import type { FixedAsset, Item } from '../../ledger/records.ts';
import { cur } from '../../shell/cells.ts';
import type { Bin } from '../bins.rules.ts';
import { barcode } from '../codes/barcode.ts';
import { bcBinCode, bcLotCode } from '../codes/printed-codes.ts';
import './sticker.css';

/** Labels: their sizes, what stands on them, and how one is drawn. */

export interface LabelTemplate {
  ar: string;
  en: string;
  /** Width and height in millimetres. */
  w: number;
  h: number;
  /** On A4 sheets: the columns and rows of a sheet. */
  sheet?: { cols: number; rows: number };
}

const DEFAULT_SIZE = 'a4-24';

/** The label sizes in the order in which they are offered. */
export const LBL: Record<string, LabelTemplate> = {
  'a4-24': {
    ar: 'ورق A4 · 24 ملصقاً (70×37 مم)',
    en: 'A4 sheet · 24 labels (70×37 mm)',
    w: 70,
    h: 37,
    sheet: { cols: 3, rows: 8 },
  },
  'a4-40': {
    ar: 'ورق A4 · 40 ملصقاً (52.5×29.7 مم)',
    en: 'A4 sheet · 40 labels (52.5×29.7 mm)',
    w: 52.5,
    h: 29.7,
    sheet: { cols: 4, rows: 10 },
  },
  'th-5025': { ar: 'طابعة حرارية 50×25 مم', en: 'Thermal 50×25 mm', w: 50, h: 25 },
  'th-5830': { ar: 'طابعة حرارية 58×30 مم', en: 'Thermal 58×30 mm', w: 58, h: 30 },
  'th-10050': { ar: 'طابعة حرارية 100×50 مم (أصول ومواقع)', en: 'Thermal 100×50 mm (assets, bins)', w: 100, h: 50 },
  'th-100150': { ar: 'طابعة حرارية 100×150 مم (منصات)', en: 'Thermal 100×150 mm (pallets)', w: 100, h: 150 },
};

/** The key of a label size; the default one in place of an unknown key. */
export const sizeKey = (tpl = ''): string => (Object.hasOwn(LBL, tpl) ? tpl : DEFAULT_SIZE);
export const labelSize = (tpl?: string): LabelTemplate => LBL[sizeKey(tpl)] as LabelTemplate;

/** One kind of label. */
export interface LabelRow {
  title: string;
  sub?: string;
  /** The value of the barcode. */
  code: string;
  /** The text under the bars in place of the code. */
  human?: string;
  price?: number;
  /** Stands in the corner when no price is printed. */
  right?: string;
  /** Copies; 1 when missing. */
  n?: number;
  /** Pallets have a label of their own, with the fields below. */
  kind?: 'pallet';
  qr?: string;
  client?: string;
  temp?: string;
  sku?: string;
  qty?: string;
  inDate?: string;
  lot?: string;
  exp?: string;
  zone?: string;
  doc?: string;
}

/** What else is printed on labels. */
export interface LabelContent {
  price: boolean;
  company: boolean;
}

export const labelContent = (): LabelContent => ({
  price: S.settings.bc?.price !== false,
  company: S.settings.bc?.company !== false,
});

/** The label of an item, or of one of its lots. */
export function lblItem(item: Readonly<Item>, n = 1, lot = '', exp = ''): LabelRow {
  const code = item.barcode || item.code;
  const price = consumerPrice(item);
  if (!lot) return { title: nm(item), ...(code !== item.code && { sub: item.code }), code, price, n };
  const sub = [`${L('تشغيلة ', 'Lot ')}${lot}`, exp && `${L('ينتهي ', 'exp ')}${exp}`].filter(Boolean).join(' · ');
  return { title: nm(item), sub, code: bcLotCode(item, lot, exp), human: `${code} · ${lot}`, price, n };
}

/** The tag of a fixed asset. */
export const lblAsset = (asset: Readonly<FixedAsset>): LabelRow => ({
  title: nm(asset),
  sub: [asset.location, nm(employee(asset.custodian))].filter(Boolean).join(' · '),
  code: asset.code,
  right: asset.serial ? `S/N ${asset.serial}` : nm(assetCat(asset.cat)),
  n: 1,
});

/** The label of a storage bin. */
export const lblBin = (bin: Readonly<Bin>): LabelRow => ({
  title: L('موقع ', 'Bin ') + bin.code,
  sub: nm(wh(bin.wh)),
  code: bcBinCode(bin),
  right: bin.note ?? '',
  n: 1,
});

/** From this height on, a label has wider margins and larger letters. */
const LARGE = 45;

const box = (classes: string, { w, h }: LabelTemplate, content: Piece): Html => html`
  <article class="sticker ${classes}" style="inline-size:${w}mm;block-size:${h}mm">${content}</article>
`;

/** A caption over its value. */
const captioned = (caption: string, value: Piece): Html => html`
  <div>
    <small>${caption}</small>
    <b><bdi>${value || '—'}</bdi></b>
  </div>
`;

const palletLabel = (row: LabelRow, size: LabelTemplate, qr: string): Html =>
  box(
    'pallet',
    size,
    html`
      <header>
        ${captioned(L('العميل', 'Client'), row.client)}
        ${row.temp && html`<i>${row.temp}</i>`}
      </header>
      <aside>
        ${captioned(L('الصنف', 'Item'), row.title)}
        <small><bdi>${row.sku}</bdi></small>
      </aside>
      <section>
        ${captioned(L('الكمية', 'Quantity'), row.qty)}
        ${captioned(L('تاريخ الدخول', 'Received'), row.inDate)}
        ${captioned(L('التشغيلة', 'Lot'), row.lot)}
        ${captioned(L('الانتهاء', 'Expiry'), row.exp)}
        ${captioned(L('المنطقة', 'Zone'), row.zone)}
        ${captioned(L('الإذن', 'Receipt'), row.doc)}
      </section>
      ${barcode(row.code, { h: 60 })}
      <code>${row.code}</code>
      ${qr && html`<img src="${qr}" alt="">`}
    `,
  );

/** One label. `qr` is the picture of the row's QR code. */
export function lblOne(row: LabelRow, tpl: string, qr = '', content: LabelContent = labelContent()): Html {
  const size = labelSize(tpl);
  if (row.kind === 'pallet') return palletLabel(row, size, qr);
  const { company } = S.settings;
  const price = content.price && row.price !== undefined;
  return box(
    size.h >= LARGE ? 'large' : '',
    size,
    html`
      <b dir="auto">${row.title}</b>
      ${row.sub && html`<small dir="auto">${row.sub}</small>`}
      ${barcode(row.code)}
      <code>${row.human ?? row.code}</code>
      <p>
        <span dir="auto">${content.company && (company.ar || company.en)}</span>
        ${price ? html`<b dir="ltr">${fmt(row.price)} ${cur()}</b>` : html`<span><bdi>${row.right}</bdi></span>`}
      </p>
    `,
  );
}
