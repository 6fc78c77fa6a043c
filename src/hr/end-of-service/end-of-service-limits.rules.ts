import { addSum } from '../../ledger/books.ts';
import { halfUnit, r2 } from '../../ledger/money.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';
import '../collections.rules.ts';

/** Provision runs follow one another, and an employee has one final settlement. */

// A run brings the provision from where the previous run left it, so each has one successor at most.
addSum('provision runs after', {
  *eosRuns({ status, after = '' }) {
    if (status === 'posted') yield [after, 1];
  },
});

addBookRule('provision', {
  touches: { eosRuns: ({ id, after = '' }) => [id, after] },
  check(id, books) {
    const stands = !id || books.find('eosRuns', id)?.status === 'posted';
    const by = books.sum('provision runs after', id) - (stands ? 1 : 0);
    if (by <= 0) return undefined;
    return {
      ar: 'رُحّل مخصص نهاية الخدمة أو أُلغي في الوقت نفسه. أعد احتسابه',
      en: 'Another end-of-service provision was posted or cancelled meanwhile. Calculate it again',
      by,
    };
  },
});

/** A settlement takes what is left of the provision. Two at the same moment would take the same part of it. */
addBookRule('provision used', {
  changesOnly: true,
  touches: { settlements: ({ covered }) => (covered ? [''] : []) },
  check(_, books) {
    const by = r2(-books.sum('credit balance', books.role('eosb') ?? ''));
    if (by <= halfUnit()) return undefined;
    return {
      ar: 'استُخدم مخصص نهاية الخدمة أو أُلغي في الوقت نفسه. رحّل المخالصة من جديد',
      en: 'The end-of-service provision was used or cancelled at the same time. Post the final settlement again',
      by,
    };
  },
});

export const checkUnsettled = addUnique(
  'settlement',
  { settlements: ({ status, emp }) => (status === 'cancelled' ? [] : [emp]) },
  () => ({
    ar: 'توجد مخالصة لهذا الموظف',
    en: 'This employee already has a settlement',
  }),
);

addSum('leaves recorded', { leaves: ({ emp }) => [[emp, 1]] });

// Settlements from before this was recorded say nothing about leaves.
addSum('leaves settled', {
  *settlements({ status, emp, leaves }) {
    if (status === 'posted' && typeof leaves === 'number') yield [emp, leaves];
  },
});
addSum('settlements with leaves', {
  *settlements({ status, emp, leaves }) {
    if (status === 'posted' && typeof leaves === 'number') yield [emp, 1];
  },
});

/** A settlement pays the leave that is left. Leave that is taken at the same moment would be paid, too. */
addBookRule('settled leave', {
  touches: { leaves: ({ emp }) => [emp], settlements: ({ emp }) => [emp] },
  check(id, books) {
    const by = books.sum('settlements with leaves', id) && books.sum('leaves recorded', id) - books.sum('leaves settled', id);
    if (by <= 0) return undefined;
    const { ar = '', en = ar } = books.find('employees', id) ?? {};
    return {
      ar: `سُجلت إجازة لـ${ar} ورُحّلت مخالصته النهائية في الوقت نفسه. راجعهما ثم أعد المحاولة`,
      en: `Leave of ${en || ar} was recorded and the final settlement posted at the same time. Check both and try again`,
      by,
    };
  },
});

NAMED.employees.push(['eosRuns', 'lines.emp']);
