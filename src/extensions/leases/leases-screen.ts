/*
 * Connects the buttons of the lease screens with posting, saving and deleting. A click reaches an
 * action in ACT, which runs the change inside guard or finish and then shows the outcome. Actions
 * that may pay money go through paying, which checks the entries just made while still inside that
 * guard. postUpTo serves both the single lease and the button for all of them, and reports from
 * what each run returned.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, entriesText, L } from '../../kernel/texts.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { askWith } from '../../shell/dialog.ts';
import { go, refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ACT, idOf, VIEWS } from '../../shell/registries.ts';
import { poster } from '../../tenancy/approvals/approvals.ts';
import { checkPayment } from '../../tenancy/approvals/needed-approval.rules.ts';
import { isLockedMonth, lastMonth } from '../month-run.ts';
import { tellRun } from '../run-result.ts';
import { exportSchedule, leaseCard, showLease } from './lease-card.ts';
import { monthNames } from './lease-cells.ts';
import { leaseEditor, typedLease } from './lease-editor.ts';
import { leaseList } from './lease-list.ts';
import { monthsDue } from './lease-schedule.rules.ts';
import { isRunning, type Lease, lease } from './leases.rules.ts';
import { deleteLease, endLease, type LeaseRun, lsActivate, lsPostTo, saveLease } from './leases.ts';

/** The screens of leases with their actions. */

export { showLease } from './lease-card.ts';

type PostedLease = LeaseRun & { code: string };

/** Runs a posting. Entries that pay more than the user may pay without an approval take all of it back. */
function paying<R>(post: () => R): R {
  // The length from before marks where the new entries begin. This relies on postings being
  // appended to the end of S.entries; an entry put in elsewhere would escape the check.
  const { length } = S.entries;
  const result = post();
  for (const { id } of S.entries.slice(length)) checkPayment(id, openBooks, poster());
  return result;
}

/** The months of several leases in a message. */
const listed = (leases: readonly { code: string; months: readonly string[] }[]): string =>
  leases
    .filter(({ months }) => months.length)
    .map(({ code, months }) => `${code} (${monthNames(months)})`)
    .join(L('، ', ', '));

/** Posts leases up to a month, until one is refused, and says what was posted, what was skipped and what is left. */
function postUpTo(leases: readonly Readonly<Lease>[], last: string): void {
  // The loop runs as one guarded step, while paying is called per lease, so that the entries of
  // each are checked before the next one starts.
  const runs = guard(() => {
    const runs: PostedLease[] = [];
    for (const { id, code } of leases) {
      runs.push({ code, ...paying(() => lsPostTo(id, last)) });
      // A refusal that is returned keeps the months posted before it. Leases after this one are
      // not tried; their months appear in the message as left.
      if (runs.at(-1)?.refusal) break;
    }
    return runs;
  });
  // No result means that guard has stopped the step, so there is nothing to count or report.
  if (!runs) return;
  refresh();

  const posted = sum(runs, ({ n }) => n);
  const skipped = runs.map(({ code, skipped }) => ({ code, months: skipped }));
  const count = sum(skipped, ({ months }) => months.length);
  const inLocked = count
    ? `${counted(count, ['، وتُرك شهر في فترة مقفلة', '، وتُرك شهران في فترة مقفلة', '، وتُركت # أشهر في فترة مقفلة', '، وتُرك # شهراً في فترة مقفلة'], [', skipped # in a locked period', ', skipped # in a locked period'])}: ${listed(skipped)}`
    : '';
  // Worked out after the posting, so it names what is still open. Locked months are dropped here
  // because the message already lists them as skipped.
  const left = leases.map((lease) => ({
    code: lease.code,
    months: monthsDue(lease, last).flatMap(({ ym }) => (isLockedMonth(ym) ? [] : ym)),
  }));
  // The loop stops at the first refusal, so if there is one it belongs to the last run.
  tellRun(L('المرحّل: ', 'Posted ') + entriesText(posted) + inLocked, runs.at(-1)?.refusal, listed(left));
}

/**
 * A new lease gets its id from saveLease, so the id from the button is replaced before the card is
 * opened. After a failed save the card is not opened.
 */
function save(id: string): void {
  let saved = id;
  const done = finish(
    () => {
      saved = saveLease(typedLease(), id).id;
    },
    L('تم حفظ العقد', 'Lease saved'),
  );
  if (done) showLease(saved);
}

export function install(): void {
  VIEWS.add({ leases: leaseList, leasecard: leaseCard });
  ACT.add('gl.create', {
    lsedit: (button) => leaseEditor(lease(idOf(button))),
    lssave: (button) => save(idOf(button)),
    lsdel(button) {
      // The card of a deleted lease has nothing left to show, hence the list, and only if the
      // deletion went through.
      if (finish(() => deleteLease(idOf(button)), L('تم حذف العقد', 'Lease deleted'))) go('leases');
    },
  });
  // The entries are posted without an approval, so the right to create them is not enough.
  ACT.add('gl.post', {
    // paying stands inside finish, so a payment over the user's limit fails the action before the
    // success message.
    lsact: (button) =>
      finish(() => paying(() => lsActivate(idOf(button))), L('تم ترحيل قيد بداية العقد', 'Commencement entry posted')),
    lsrun(button) {
      const known = lease(idOf(button));
      if (known) postUpTo([known], button.dataset['m'] ?? lastMonth());
    },
    // Asks first; the button in the question carries the id on to `lsend`, which does the ending.
    lsendask: (button) =>
      askWith(
        html`
          <span>
            ${L(
              'لن تُرحّل أشهر أخرى لهذا العقد، ولا يمكن التراجع عن ذلك. ما رُحّل يبقى بأرصدته. متابعة؟',
              'No more months will be posted for this lease, and this cannot be undone. What was posted stays, with its balances. Continue?',
            )}
          </span>
          <button class="btn sm danger" data-a="lsend" data-id="${idOf(button)}">${L('نعم، أنهِ العقد', 'Yes, end it')}</button>
        `,
        'ls_ask',
      ),
    lsend: (button) => finish(() => endLease(idOf(button)), L('انتهى العقد', 'Lease ended')),
    // lsPostTo throws for a measured lease without its commencement entry, which would end the
    // loop for the leases behind it. The filter keeps such drafts out.
    lsrunall: () => postUpTo(S.leases.filter(isRunning), lastMonth()),
  });
  ACT.add(null, { lsxls: (button) => exportSchedule(idOf(button)) });
}
