/*
 * Connects the voucher list, view and editor to the registries of the shell. Lists are registered
 * as views, reactions to typing under the names of the editor's fields, and buttons as actions
 * grouped by the right that each group needs. A name registered here has to match the one that a
 * button carries in its markup, or the button does nothing. Copying, editing and asking again all
 * pass a stored voucher through vSeed into the one editor.
 */
import { DOC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { cancelVoucher, voucherEditBlock } from '../../ledger/documents/vouchers.ts';
import { voucher } from '../../ledger/lookups.ts';
import { linksOf } from '../../ledger/posting/dues.ts';
import { cancelDate } from '../../ledger/posting/posting.ts';
import type { Voucher } from '../../ledger/records.ts';
import { closeModal } from '../../shell/dialog.ts';
import { finish } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { correctionBlock, request } from '../../tenancy/approvals/approvals.ts';
import { moduleOfVoucher, ofVoucher } from '../../tenancy/rights.ts';
import { askCancelDate, chosenCancelDate } from '../cancel-date.ts';
import { amountTyped, autoApply, creditChosen, partTyped, partyChosen, settleInFull } from './voucher-allocation.ts';
import { saveEdited, seedOf, switchMode, voucherEditor, vSeed } from './voucher-editor.ts';
import { addVoucherLine, amountChanged, removeVoucherLine } from './voucher-lines.ts';
import { voucherList } from './voucher-list.ts';
import { voucherView } from './voucher-view.ts';

/** What can be done with receipts and payments. */

/** The voucher that a refused or withdrawn request was to post. */
const askedVoucher = (requestId: string): Voucher | undefined => request(requestId)?.payload as Voucher | undefined;

/**
 * The view is closed before the editor opens in its place. The second argument of vSeed is what
 * sets a copy apart from an edit, which passes true.
 */
function copyVoucher(id: string): void {
  const source = voucher(id);
  if (!source) return;
  closeModal();
  voucherEditor(vSeed(source, false));
}

function openEdit(id: string): void {
  const source = voucher(id);
  if (!source) return;
  // The first reason found wins, and correctionBlock is asked only when the ledger has no
  // objection. The view hides its edit button for the ledger's reason alone, so a reason from
  // correctionBlock first shows up here, as a message.
  const block = voucherEditBlock(source) || correctionBlock(id);
  if (block) {
    toast(block, true);
    return;
  }
  // Closing comes after the checks, so a refused edit leaves the view open behind the message.
  closeModal();
  voucherEditor(vSeed(source, true));
}

export function install(): void {
  VIEWS.add({ receipts: () => voucherList('rcpt'), payments: () => voucherList('pay') });
  // A new date runs the same handler as a new amount.
  ON.add({
    vct: partyChosen,
    valloc: partTyped,
    vamt: amountTyped,
    vdate: amountTyped,
    vcredit: (field) => creditChosen(field as HTMLInputElement),
    vlamt: amountChanged,
  });
  ACT.add(ofVoucher('view'), {
    vview: (element) => voucherView(idOf(element)),
  });
  // The right is worked out from the kind on the pressed button, so one action serves receipts and
  // payments, each under the create right of its own module.
  ACT.add(({ dataset }) => `${moduleOfVoucher(dataset['k'])}.create`, {
    newvoucher: (element) => voucherEditor(seedOf(element)),
  });
  // They change nothing but the voucher in the open editor.
  ACT.add(null, {
    // Everything but 'acc' counts as the party mode, a missing value included.
    vmode: (element) => switchMode(element.dataset['v'] === 'acc' ? 'acc' : 'party'),
    vladd: addVoucherLine,
    vldel: removeVoucherLine,
    vauto: autoApply,
    vfull: settleInFull,
  });
  // Saving is one action for two cases: with an editId in the open document it needs the edit
  // right, otherwise the create right. As a function, this looks at DOC as it is when the right is
  // asked for, not at install time.
  ACT.add(() => `${moduleOfVoucher(DOC?.kind)}.${DOC?.editId ? 'edit' : 'create'}`, {
    vsave: saveEdited,
  });
  // The id on this button is that of a request, not of a voucher, so the kind has to come from the
  // request's payload.
  ACT.add((element) => `${moduleOfVoucher(askedVoucher(idOf(element))?.kind)}.create`, {
    vagain(element) {
      const asked = askedVoucher(idOf(element));
      // The order of the spreads matters: the links of the asked voucher replace those of the
      // seed, and the request's id is set last so that neither can overwrite it.
      if (asked) voucherEditor({ ...vSeed(asked, true), ...linksOf(asked), again: idOf(element) });
    },
  });
  ACT.add(ofVoucher('create'), { vdup: (element) => copyVoucher(idOf(element)) });
  ACT.add(ofVoucher('edit'), { vedit: (element) => openEdit(idOf(element)) });
  ACT.add(ofVoucher('cancel'), {
    // The first of two steps: it explains the effect and asks for the day, naming vcancel as the
    // action that follows.
    vcancelask(element) {
      const cancelled = voucher(idOf(element));
      if (!cancelled) return;
      const effect = L(
        'سيُرحّل قيد عكسي وتعود الفواتير مفتوحة. إذا كان المبلغ يرجع في يوم لاحق، كمبلغ يُرد لعميل أو شيك مرتجع، فاختر ذلك اليوم.',
        'A reversing entry will be posted and the documents reopen. If the money goes back on a later day, as with a refund or a returned cheque, choose that day.',
      );
      // The bank balance was wrong from the voucher's own day on. The till, though, gives money back on the day of the refund.
      askCancelDate(cancelled, effect, 'vcancel', cancelled.pos ? undefined : cancelDate(cancelled, cancelled.date));
    },
    // Reads the day from the dialog that vcancelask opened, so it can't be used without that step.
    vcancel: (element) =>
      finish(() => cancelVoucher(idOf(element), chosenCancelDate()), L('تم إلغاء السند', 'Voucher cancelled')),
  });
}
