import { type Html, html } from '../kernel/html.ts';
import { fail, L } from '../kernel/texts.ts';
import { accountOf } from '../ledger/balances/party-accounts.ts';
import { type OpenDocument, wholeBalances } from '../ledger/documents/allocation.ts';
import { creditsOf, openPartOf, setAgainst, spread, takeBack } from '../ledger/documents/offsets.ts';
import { bill, contact, openBooks, sale } from '../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../ledger/money.ts';
import type { Bill, Sale, VoucherAlloc } from '../ledger/records.ts';
import { M } from '../shell/cells.ts';
import { refresh } from '../shell/frame.ts';
import { guard } from '../shell/guard.ts';
import { ACT, type ActionRight, act, idOf } from '../shell/registries.ts';
import { poster } from '../tenancy/approvals/approvals.ts';
import { mayDiffer, UNEXPLAINED } from '../tenancy/approvals/needed-approval.rules.ts';

/** What a customer or supplier has on account, on the view of an invoice or a bill that it can pay. */

const isSupplier = (ct: string | undefined): boolean => contact(ct)?.kind === 'supplier';

/** What is left to pay after the amount on account, with the button that sets this amount against the document. */
export function onAccountNote(document: Readonly<Sale | Bill>): Html | false {
  const { id, ct } = document;
  const open = openPartOf(document);
  const credits = open ? creditsOf(ct) : [];
  if (!open || !credits.length) return false;
  const numbers = credits.map(({ no }) => html`<span class="num">${no}</span>`);
  const available = sum(credits, ({ amount }) => amount);
  const own = sum(spread(credits, [open]), ({ amt }) => amt);
  const isShared = open.owed > r2(open.balance - own) + halfUnit();
  return html`
    <div class="note row">
      <span>
        ${isSupplier(ct) ? L('لنا عند المورد على الحساب ', 'On account with the supplier: ') : L('للعميل على الحساب ', "On the customer's account: ")}
        ${M(available)} (${html.join(numbers, L('، ', ', '))})
        ${open.owed < open.balance - halfUnit() && html`${L('، والمتبقي بعده ', ', left to pay: ')}<b>${M(open.owed)}</b>`}
        ${isShared && L('، لأن فواتير أقدم تُغطى منه أولاً', ', as it covers older documents first')}
      </span>
      <button class="btn sm" data-a="useaccount" data-id="${id}" data-ct="${ct}">
        ${L('اخصمه من هذه الفاتورة', 'Set it against this document')}
      </button>
      ${
        canPayInFull(available, open) &&
        html`
          <button class="btn sm" data-a="useaccount" data-id="${id}" data-ct="${ct}" data-v="full">
            ${L('سدّدها كاملة مع فرق عملة', 'Settle it in full with an exchange difference')}
          </button>
        `
      }
    </div>
  `;
}

/** Sets amounts on account against documents, if the user may post the exchange differences. */
export function useCredits(ct: string, parts: readonly VoucherAlloc[], inFull = false): void {
  const offsets = setAgainst(ct, parts, inFull);
  if (!offsets.every((offset) => mayDiffer(offset, openBooks, poster()))) fail(...UNEXPLAINED);
}

function useAccount({ id, ct }: Readonly<Sale | Bill>, inFull: boolean): void {
  const open = accountOf(ct).documents.filter(({ document }) => document.id === id);
  const whole = open.map(({ balance }) => ({ doc: id, amt: balance }));
  useCredits(ct, inFull ? whole : spread(creditsOf(ct), open), inFull);
}

/**
 * Whether exchange rates can be why the amounts on account are more or less than the balance of a document: then the accountant
 * may know that they have paid it in full.
 */
function canPayInFull(available: number, open: OpenDocument): boolean {
  const parts = spread(creditsOf(open.document.ct), [open]);
  const isEven = parts.some(({ amt, fxAdj }) => amt === open.balance && r2(amt - fxAdj) === available);
  return !isEven && !!wholeBalances(available, parts, [open]);
}

/** Makes the change, and shows the changed document. */
function changed(button: HTMLElement, document: string, change: () => void, done: string): void {
  const succeeded = guard(() => {
    change();
    return true;
  }, done);
  if (!succeeded) return;
  refresh();
  void act(isSupplier(button.dataset['ct']) ? 'billview' : 'saleview', { id: document });
}

const toCreate: ActionRight = ({ dataset }) => (isSupplier(dataset['ct']) ? 'purch.create' : 'sales.create');

export function install(): void {
  ACT.add(toCreate, {
    useaccount: (button) =>
      changed(
        button,
        idOf(button),
        () => {
          const document = sale(idOf(button)) ?? bill(idOf(button));
          if (document) useAccount(document, button.dataset['v'] === 'full');
        },
        L('خُصم من الحساب', 'Paid from the account'),
      ),
    takeback: (button) =>
      changed(
        button,
        button.dataset['doc'] ?? '',
        () => takeBack(idOf(button)),
        L('عاد المبلغ إلى الحساب', 'The amount is back on account'),
      ),
  });
}
