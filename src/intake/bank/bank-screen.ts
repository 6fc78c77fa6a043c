/*
 * Connects the bank reconciliation screen to the shell: install registers the view, its printed
 * form and the button actions, after the dialogs and the AI part have installed themselves. An
 * action takes the id of its line, rule or account from the button or works on the account that is
 * shown, and the screen is drawn again after a change. Matching, routing and posting are done by
 * the modules it calls.
 */
import './bank.rules.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { FORMS } from '../../output/forms/form.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt, finish, guard } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf, VIEWS } from '../../shell/registries.ts';
import { inSlices } from '../../shell/slices.ts';
import { save } from '../../tenancy/stores.ts';
import { install as ai } from './bank-ai.ts';
import { bankForm } from './bank-form.ts';
import { install as importDialog } from './bank-import-dialog.ts';
import { approveConfident, bLine, bPost, linesOf, setIgnored } from './bank-posting.ts';
import { install as routeDialog } from './bank-route-dialog.ts';
import { bRunSuggest } from './bank-run-suggest.ts';
import { deleteRule } from './bank-saved-rules.ts';
import { bAccCur, bankView } from './bank-view.ts';
import { separateCards } from './card-account.ts';
import { install as importAgain } from './import-again.ts';

/** Bank reconciliation: statements are imported, their lines are matched and posted. */

/** Runs an operation on the line behind a button and draws the screen again. */
function withLine(button: HTMLElement, run: (line: NonNullable<ReturnType<typeof bLine>>) => void, done?: string): void {
  // The lookup runs inside the guard, so a line that is gone ends in the same way as a refusal of
  // the operation itself.
  guard(() => run(bLine(idOf(button)) ?? fail('الحركة غير موجودة', 'The line does not exist')), done);
  refresh();
}

async function postConfident(): Promise<void> {
  const approved = await inSlices(approveConfident(bAccCur() ?? ''), save);
  if (!guard(() => approved)) return;
  refresh();
  const { posted, waiting, refused } = approved;
  const filed = waiting ? L(` · أُرسل ${waiting} للاعتماد`, ` · sent ${waiting} for approval`) : '';
  // The toast gives the number of refused lines but the text of the first one only: "Posted 2 ·
  // failed 1: " and its reason.
  const failures = refused.length
    ? L(` · تعذر ${refused.length}: ${refused[0]}`, ` · failed ${refused.length}: ${refused[0]}`)
    : '';
  toast(L(`رُحّلت ${posted}`, `Posted ${posted}`) + filed + failures, refused.length > 0);
}

/**
 * Matching runs again over a copy of all lines, not only those of this account, and only once the
 * account was opened.
 */
async function cardsApart(button: HTMLElement): Promise<void> {
  const done = L('لمبيعات البطاقات حساب مستقل الآن', 'Card sales have an account of their own now');
  // Another bank may pay for card sales, too.
  if (finish(() => separateCards(idOf(button)), done)) await bRunSuggest([...S.bankLines]);
}

export function install(): void {
  importDialog();
  importAgain();
  routeDialog();
  ai();
  VIEWS.add({ bankrec: bankView });
  FORMS.add({ bankrec: bankForm });
  ACT.add('gl.create', {
    bkok: (button) => withLine(button, bPost, L('تم الترحيل', 'Posted')),
    bkpostready: (button) => attempt(button, postConfident),
    bkign: (button) => withLine(button, (line) => setIgnored(line, true)),
    bkunign: (button) => withLine(button, (line) => setIgnored(line, false)),
    bkrerun: (button) => attempt(button, () => bRunSuggest(linesOf(bAccCur() ?? ''), L('أُعيدت المطابقة', 'Matching refreshed'))),
    bkruledel(button) {
      guard(() => deleteRule(idOf(button)));
      refresh();
    },
  });
  // Opening an account is registered under another right than the work on lines.
  ACT.add('setup.manage', { cardsapart: (button) => attempt(button, () => cardsApart(button)) });
}
