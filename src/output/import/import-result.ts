import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, TErr } from '../../kernel/texts.ts';
import { addDays, fyStartFor, todayISO } from '../../ledger/dates.ts';
import { isTrialBalance } from '../../ledger/posting/imported-balances.ts';
import { kpis, M } from '../../shell/cells.ts';
import { inSlices, tryInSlices } from '../../shell/slices.ts';
import { postRequested } from '../../tenancy/approvals/approvals.ts';
import { BALANCE_COLUMNS } from './accounts/account-rows.ts';
import { isClear } from './file/written-style.ts';
import { type ImportRowResult, impRun, isValid, pendingImport, styleOf } from './import.ts';
import { type PendingImport, warning, willWait } from './kinds/import-kind.ts';
import { takeoverFigures } from './takeover-figures.ts';

/** What the books will say after an import, before anything is posted. */

/** The imports after which the books have the balances of the file. That of a chart may be a trial balance. */
async function importsOf(pending: PendingImport): Promise<PendingImport[]> {
  const { k, name, sheets, sheet, choices, confirmed, written } = pending;
  if (k !== 'coa') return ['ob', 'openinv'].includes(k) ? [pending] : [];
  // In a chart without balances, other figures could be taken for them, such as the codes of headers.
  if (!BALANCE_COLUMNS.some(({ key }) => pending.map[key] !== undefined)) return [];
  const balances = { ...pendingImport('ob', name, sheets, sheet), choices, confirmed, written };
  return balances.miss.length || !isClear(await inSlices(styleOf(balances))) ? [] : [pending, balances];
}

function* figuresAfter(imports: readonly PendingImport[]) {
  const [known, asked] = [S.entries.length, S.requests.length];
  // Until somebody enters the date of the balances, the figures are those of today.
  const date = imports.at(-1)?.date || todayISO();
  for (const pending of imports) yield* impRun({ ...pending, date });
  // What has to wait is shown as it will be after its approval.
  const waiting = S.requests.slice(asked);
  for (const request of waiting) {
    yield;
    postRequested(request);
  }
  const posted = S.entries.slice(known);
  // Before the trial balance has come, the figures include all that is imported, whatever its date.
  const last = posted.reduce((latest, entry) => (entry.date > latest ? entry.date : latest), date);
  return { ...takeoverFigures(S.entries.some(isTrialBalance) ? date : last), isWaiting: waiting.length > 0 };
}

/** Whether a day is the last or the first of a financial year, when accounts of profit or loss have no balances. */
const isBetweenYears = (day: string): boolean => !!day && [day, addDays(day, 1)].some((date) => fyStartFor(date) === date);

/** Imports the file, reads the balance sheet and takes the import back. `isWanted` says whether somebody still waits for it. */
export async function resultPanel(
  pending: PendingImport,
  results: readonly ImportRowResult[],
  isWanted: () => boolean,
): Promise<Html | false> {
  const imports = results.some(isValid) ? await importsOf(pending) : [];
  if (!imports.length) return false;
  try {
    const books = await tryInSlices(isWanted, () => figuresAfter(imports));
    if (!books) return false;
    const isOpen = results.some(({ x }) => x?.choice?.isOpen);
    return html`
      <section class="panel">
        <header class="ph">
          <h2>
            ${
              pending.k === 'coa'
                ? L('ما ستظهره دفاترك مع أرصدة هذا الملف', 'What your books will say with the balances of this file')
                : L('ما ستظهره دفاترك بعد الاستيراد', 'What your books will say after the import')
            }
          </h2>
          <small>${isOpen ? L('دون ما ينتظر اختيارك', 'Without what waits for your choice') : books.advice}</small>
        </header>
        ${books.isWaiting && pending.k !== 'coa' && willWait()}
        ${kpis(books.figures.map(([name, amount]) => [name, M(amount)]))}
        ${
          !isOpen &&
          books.profit === 0 &&
          !isBetweenYears(pending.date) &&
          warning(
            'الربح صفر: لا إيرادات ولا مصروفات بين هذه الأرصدة. هذا صحيح بعد إقفال السنة مباشرة فقط.',
            'The profit is zero: these balances have neither income nor expenses. That is right only just after the end of a year.',
          )
        }
      </section>
    `;
  } catch (error) {
    if (!(error instanceof TErr)) throw error;
    return warning(error.ar, error.en);
  }
}
