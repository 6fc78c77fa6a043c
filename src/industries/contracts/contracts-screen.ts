/*
 * Connects the contract screens to the registries and carries out their actions: billing, saving
 * and changing the status. Billing goes through bill and the other changes through finish; both
 * report whether the work went through, and only then is a follow-up view shown. A refusal during
 * billing comes back as a value beside what was made, so invoices made before it are kept and the
 * refusal is shown afterwards.
 */
import { type BillingOutcome, outcomeText } from '../../documents/sales/billing-outcome.ts';
import { GATE } from '../../kernel/state.ts';
import { errMsg, fail, L } from '../../kernel/texts.ts';
import { sum } from '../../ledger/money.ts';
import { closeModal } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { merr, toast } from '../../shell/messages.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { addContractLines, conRead, editContract, newContract, startChanged } from './contract-form.ts';
import { contractsView } from './contract-list.ts';
import { viewContract } from './contract-view.ts';
import type { ServiceContract } from './contracts.rules.ts';
import { type Billed, conBillDue, conDue, conRec, saveContract, setStatus } from './contracts.ts';
import { asksAboutUnbilled } from './unbilled-question.ts';

/** The screens of service contracts with their actions. */

/** Runs the billing and saves what it has made, also when a refusal has ended it. */
function bill<R>(run: () => R): R | undefined {
  return guard(() => {
    const result = run();
    // The number of invoices is shown instead of the notice of the last approval request.
    GATE.msg = '';
    // Returning normally is what lets guard keep the work. When the run is stopped by an error,
    // the caller gets undefined and does nothing more.
    return result;
  });
}

function billOne(id: string): void {
  const billed = bill((): Billed => {
    const contract = conRec(id);
    const billed = contract && conBillDue(contract);
    // Having made nothing is an error only when there is no refusal either. With a refusal the
    // result is passed on, so that its reason can be shown below.
    if (!billed || !(outcomeText(billed.made) || billed.refusal))
      fail('لا توجد فاتورة مستحقة لهذا العقد الآن', 'No invoice is due for this contract now');
    return billed;
  });
  if (!billed) return;
  closeModal();
  refresh();
  // After a refusal the contract is opened again with the message, since the user has to act on
  // it. Otherwise a short notice of what was made is enough.
  if (billed.refusal) {
    viewContract(id);
    merr(billed.refusal);
  } else toast(outcomeText(billed.made));
}

function billAll(): void {
  // A refusal for one contract does not stop the others, because conBillDue returns it. The number
  // is kept beside each result to name the contract in the message.
  const all = bill(() => conDue().map((contract) => ({ no: contract.no, ...conBillDue(contract) })));
  if (!all) return;
  refresh();
  // Adds up one kind of outcome over all contracts: 2 issued for one and 1 for another give 3.
  const total = (outcome: keyof BillingOutcome): number => sum(all, ({ made }) => made[outcome]);
  const refused = all.flatMap(({ no, refusal }) => (refusal ? [`${no}: ${errMsg(refusal)}`] : []));
  const made = outcomeText({ issued: total('issued'), waiting: total('waiting'), drafts: total('drafts') });
  toast([made, ...refused].filter(Boolean).join(' · '), refused.length > 0);
}

function save(id: string): void {
  let saved = id;
  const done = finish(
    () => {
      saved = saveContract(conRead(), id).id;
    },
    L('تم حفظ العقد', 'Contract saved'),
  );
  // For a new contract the id is known only after saving, hence the variable outside the callback.
  // A failed save leaves the editor open with its entries.
  if (done) viewContract(saved);
}

/** Pauses, resumes or ends a contract. Asks first when something would stay unbilled. */
function changeStatus(button: HTMLElement): void {
  const [contract, status] = [conRec(idOf(button)), button.dataset['v'] as ServiceContract['status']];
  // The question comes before any change. A button that carries data-anyway skips it, so that a
  // confirmed change is not asked about again.
  if (contract && button.dataset['anyway'] === undefined && asksAboutUnbilled(contract, status)) return;
  finish(() => setStatus(idOf(button), status));
}

export function install(): void {
  // The columns have to exist before an editor can be opened, so they are added ahead of the
  // actions.
  addContractLines();
  VIEWS.add({ contracts: contractsView });
  ON.add({ constart: startChanged });
  ACT.add('sales.view', {
    conview: (row) => viewContract(idOf(row)),
  });
  // Opening a contract needs the right to view sales, while editing, billing and changing the
  // status need the right to create them.
  ACT.add('sales.create', {
    connew: newContract,
    conedit: (button) => editContract(idOf(button)),
    consave: (button) => save(idOf(button)),
    conbill: (button) => billOne(idOf(button)),
    conbillall: billAll,
    conpause: changeStatus,
  });
}
