import { type Html, html } from '../../kernel/html.ts';
import { operation } from '../../kernel/operation.ts';
import { DOC, type EditedDocument, S, setDOC } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact, role } from '../../ledger/lookups.ts';
import type { StockDoc, StockDocLine, StockKind } from '../../ledger/records.ts';
import { postStockDoc, type StockInput } from '../../ledger/stock/stock.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, sel, v } from '../../shell/fields.ts';
import { OPT } from '../../shell/options.ts';
import { gate } from '../../tenancy/approvals.ts';
import { partyChoice } from '../first-party.ts';
import { blankLine } from '../lines/line-kinds.ts';
import { cleanLines, linesBox } from '../lines/lines.ts';
import { EDITOR_FIELDS, finishEditor } from '../places.ts';
import { partyName, stockName, withParty } from './stock-names.ts';

/** The editor of stock documents. They have no draft: what is saved is posted. */

const issueCost = (): string =>
  S.settings.costing === 'fifo' ? L('بتكلفة الوارد أولاً', 'first-in, first-out cost') : L('بمتوسط التكلفة', 'average cost');

const HINTS: Record<StockKind, () => string> = {
  grn: () =>
    L(
      'القيد: من المخزون إلى بضاعة مستلمة لم تُفوتر، ويُقفل عند تسجيل فاتورة المورد من هذا السند.',
      'Posts Dr Inventory / Cr Goods received not invoiced. It clears when the supplier bill is created from this receipt.',
    ),
  dn: () =>
    L(
      `يُخرج المخزون ${issueCost()} ويُحمّل تكلفة البضاعة المباعة. أصدر الفاتورة لاحقاً من خيار "من سند تسليم"`,
      `Issues stock at ${issueCost()} and posts cost of goods sold. Invoice it later with "From delivery note"`,
    ),
  trn: () =>
    L(
      'التحويل بين المستودعات لا يُنشئ قيداً محاسبياً ويحافظ على التكلفة.',
      'Transfers between warehouses keep cost and create no journal entry.',
    ),
  adj: () =>
    L(
      `أدخل الكمية بالموجب للزيادة وبالسالب للعجز. الزيادة تُقيّم بالتكلفة المدخلة والعجز ${issueCost()}.`,
      `Enter positive quantities for surplus and negative for shortage. Surplus uses the cost you enter; shortage uses ${issueCost()}.`,
    ),
};

/** What an order, a count or a refused request fills in when it opens the editor. */
export type StockSeed = Partial<
  Pick<EditedDocument, 'ct' | 'wh' | 'lines' | 'memo' | 'date' | 'proj' | 'again'> & Pick<StockDoc, 'wh2' | 'adjAcc'>
>;

function partyField(kind: StockKind, seed: StockSeed): Html {
  const parties = kind === 'grn' ? OPT.suppliers() : OPT.customers();
  const choice = sel('s_ct', parties, seed.ct, { ph: '—', on: 'sdct' });
  const party = partyChoice(kind === 'grn' ? 'supplier' : 'customer', choice, leaveEditor);
  return fld(partyName(kind), party, 'span2', true);
}

function warehouseFields({ kind, wh, wh2 }: EditedDocument): Html {
  const warehouses = OPT.whs();
  const source = sel('s_wh', warehouses, wh, { on: 'sdwh' });
  if (kind !== 'trn') return fld(L('المستودع', 'Warehouse'), source, '', true);
  return html`
    ${fld(L('من مستودع', 'From warehouse'), source, '', true)}
    ${fld(L('إلى مستودع', 'To warehouse'), sel('s_wh2', warehouses, wh2, { on: 'sdwh2', ph: '—' }), '', true)}
  `;
}

function offsetField(seed: StockSeed): Html {
  const accounts = OPT.accs((account) => ['expense', 'equity', 'revenue'].includes(account.type));
  return fld(L('الحساب المقابل', 'Offset account'), sel('s_acc', accounts, seed.adjAcc ?? role('inv_adj')));
}

/** Opens the editor of a new document. */
export const stockEditor = operation('stockEditor', (kind: StockKind, seed: StockSeed = {}): void => {
  const warehouses = OPT.whs().map(([id]) => String(id));
  const wh = seed.wh ?? warehouses[0] ?? '';
  const wh2 = kind === 'trn' && warehouses.find((id) => id !== wh);
  const lines = seed.lines?.length ? seed.lines : [blankLine(kind)];
  const doc: EditedDocument = { kind, lk: kind, date: todayISO(), wh, ...(wh2 && { wh2 }), ...seed, lines };
  setDOC(doc);
  openModal({
    cls: 'wide',
    att: seed.again ? ['request', seed.again] : ['stock', null],
    title: stockName(kind),
    body: html`
      <div class="fgrid">
        ${withParty(kind) && partyField(kind, seed)}
        ${fld(L('التاريخ', 'Date'), inp('s_date', doc.date, { type: 'date' }), '', true)}
        ${warehouseFields(doc)}
        ${kind === 'dn' && fld(L('المشروع', 'Project'), sel('s_proj', OPT.projects(), seed.proj, { ph: '—' }))}
        ${kind === 'adj' && offsetField(seed)}
        ${fld(L('البيان', 'Memo'), inp('s_memo', seed.memo), 'span2')}
        ${EDITOR_FIELDS('stock', doc)}
      </div>
      ${linesBox()}
      <p class="hint">${HINTS[kind]()}</p>
    `,
    foot: html`
      <button class="btn primary" data-a="sdsave">${L('ترحيل', 'Post')}</button>
      ${closeButton()}
    `,
  });
});

const editedLines = (kind: StockKind): StockDocLine[] =>
  cleanLines(kind).map(({ item, qty, cost, ...tracking }) => ({
    ...structuredClone(tracking),
    item: item ?? '',
    qty: Number(qty) || 0,
    cost: Number(cost) || 0,
  }));

/** The document that the editor describes. Each kind has fields of its own. */
function editedDocument(): StockInput {
  const kind = (DOC as EditedDocument).kind as StockKind;
  const given = (field: string, id: string): Record<string, string> => (document.getElementById(id) ? { [field]: v(id) } : {});
  return {
    kind,
    date: v('s_date'),
    wh: v('s_wh'),
    memo: v('s_memo'),
    ...given('ct', 's_ct'),
    ...given('wh2', 's_wh2'),
    ...given('proj', 's_proj'),
    ...given('adjAcc', 's_acc'),
    lines: editedLines(kind),
  };
}

/** Opens the editor again as it is, for a party that was added meanwhile. */
function leaveEditor(): (party: string) => void {
  const { lines, again } = DOC as EditedDocument;
  const { kind, ...fields } = editedDocument();
  return (ct) => stockEditor(kind, { ...fields, ct, lines, again });
}

export function saveEdited(): void {
  const save = () => {
    const input = editedDocument();
    const party = nm(contact(input.ct));
    const description = stockName(input.kind) + (party ? ` · ${party}` : '');
    return gate('stockDocs', input, description, () => postStockDoc(input), 'sdagain');
  };
  finishEditor('stock', save, L('تم الترحيل', 'Posted'));
}
