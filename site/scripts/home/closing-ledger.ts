import { all, byId } from '../shared/elements.ts';
import { climb } from '../shared/motion.ts';

/** The totals of the closed month climb, then the double rule is drawn under them. */
const money = (amount: number): string => amount.toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 });

function closeLedger(ledger: HTMLElement): void {
  const totals = all('[data-count]', ledger);
  climb(1300, (share) => {
    totals.forEach((total, at) => {
      const target = Number(total.dataset['count']);
      // The second total arrives a little sooner than the first.
      const shown = at ? Math.min(1, 1.02 * share) : share;
      total.textContent = money(share === 1 ? target : Math.round(target * shown));
    });
    if (share === 1) ledger.classList.add('done');
  });
}

const ledger = byId('ledger');
if (ledger) setTimeout(() => closeLedger(ledger), 650);
