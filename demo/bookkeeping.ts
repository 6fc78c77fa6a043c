/*
 * Builds a history of four months of bookkeeping for one client: three closed months, then one
 * that is still being worked on, and the tax filings that have fallen due. The helper functions
 * only collect dated steps, each wrapped so that it runs as the client's manager or as the
 * accountant. Nothing happens in the books until runDated carries out the whole list, inside
 * inBooks, because the steps read and change the current company S. The platform and tenant
 * globals are set for this time and put back afterwards.
 */
import { type DatedStep, inBooks, runDated } from '../src/assistant/demo-company/demo-books.rules.ts';
import { monthAr, monthEn } from '../src/assistant/demo-company/demo-documents.rules.ts';
import type { PlatformAccountant } from '../src/bookkeeping/clients.rules.ts';
import { defaultPlans } from '../src/bookkeeping/packages.rules.ts';
import { stepsFor } from '../src/bookkeeping/records/close.rules.ts';
import { schedule } from '../src/bookkeeping/records/filings.rules.ts';
import { bkSvcs } from '../src/bookkeeping/service/client.ts';
import { confirmSent, lockMonth, toggleStep } from '../src/bookkeeping/service/close.ts';
import { decideDocument, sendDocument } from '../src/bookkeeping/service/documents.ts';
import { recordFiling } from '../src/bookkeeping/service/filings.ts';
import { markSeen, postMessage } from '../src/bookkeeping/service/messages.ts';
import { acknowledgeReport, issueReport } from '../src/bookkeeping/service/reports.ts';
import {
  type CompanyData,
  CURU,
  PLAT,
  type PlatformStore,
  S,
  setCURU,
  setPLAT,
  setSUPPORT,
  setTREC,
  type TenantRecord,
  TREC,
  type User,
} from '../src/kernel/state.ts';
import { L } from '../src/kernel/texts.ts';
import { addDays, monthEnd, monthsBetween, todayISO, ymAdd, ymOf } from '../src/ledger/dates.ts';

/** Months of work of the bookkeeping service in a client's books, by the client's manager and the accountant in turn. */
export function keepBooks(company: CompanyData, client: TenantRecord, accountant: PlatformAccountant, manager: string): void {
  const today = todayISO();
  const last = ymAdd(ymOf(today), -1);
  // On 2026-12-24, last is 2026-11 and first is 2026-08, so August to October get closed and
  // November stays open.
  const first = ymAdd(last, -3);
  const before = { PLAT, TREC };
  const steps: DatedStep[] = [];
  const theClient = (date: string, run: () => void): void => {
    steps.push([
      date,
      () => {
        // The username is the one under which the demonstration later opens the manager's account,
        // so the history belongs to somebody who can sign in.
        setCURU({ ...(CURU as User), username: 'club', ar: manager, en: manager });
        run();
      },
    ]);
  };
  const theAccountant = (date: string, run: () => void): void => {
    steps.push([
      date,
      () => {
        // The user is read when the step runs, not when it is collected, and is put back even if
        // the work throws. Otherwise the steps that follow would still act as the accountant.
        const user = CURU as User;
        setSUPPORT(accountant.id);
        setCURU({ ...user, username: accountant.username, ar: accountant.ar, en: accountant.en });
        try {
          run();
        } finally {
          setSUPPORT('');
          setCURU(user);
        }
      },
    ]);
  };

  function closedMonth(ym: string): void {
    // For 2026-10 these are 2, 6 and 9 November: the client sends, the accountant decides and
    // locks, then the accountant reports.
    const [begun, done, end] = [2, 6, 9].map((days) => addDays(monthEnd(ym), days)) as [string, string, string];
    theClient(begun, () => {
      sendDocument(
        {
          kind: 'purchase',
          ym,
          note: L(`فواتير الصيانة والنظافة عن ${monthAr(ym)}`, `Maintenance and cleaning bills, ${monthEn(ym)}`),
        },
        0,
      );
      sendDocument({ kind: 'bank', ym, note: L(`كشف الحساب البنكي ${monthAr(ym)}`, `Bank statement, ${monthEn(ym)}`) }, 0);
      confirmSent(ym);
    });
    theAccountant(done, () => {
      markSeen();
      // Every document of the month is decided before the month is locked.
      for (const { id, ym: month } of S.bkDocs) if (month === ym) decideDocument(id, 'done', { staffNote: '', ref: '' });
      lockMonth(ym);
    });
    theAccountant(end, () => {
      issueReport({
        ym,
        title: L(`تقرير ${monthAr(ym)}`, `Report for ${monthEn(ym)}`),
        note: '',
        reps: ['is', 'bs', 'cf', 'tb'],
      });
      for (const { k } of stepsFor(bkSvcs())) toggleStep(ym, k);
    });
    theClient(addDays(end, 1), () => {
      markSeen();
      // Takes the newest report, so this step has to run before the report of the next month is
      // issued. For October that is 10 November, about a month ahead of it.
      acknowledgeReport(S.bkReports.at(-1)?.id ?? '');
    });
  }

  function openMonth(): void {
    // Sorting two ISO dates puts the earlier one first, so no step lies in the future. If today is
    // 2 December, days 2, 3 and 4 after the end of November all become 2 December.
    const day = (number: number): string => [addDays(monthEnd(last), number), today].sort()[0] as string;
    theClient(day(2), () => {
      sendDocument({ kind: 'bank', ym: last, note: L('كشف الحساب البنكي', 'Bank statement') }, 0);
      sendDocument({ kind: 'expense', ym: last, note: L('إيصالات مواد النظافة', 'Receipts for cleaning supplies') }, 0);
      sendDocument(
        { kind: 'contract', ym: last, note: L('عقد صيانة أجهزة الجري', 'Maintenance contract for the treadmills') },
        0,
      );
    });
    theAccountant(day(3), () => {
      // Picks by position: the bank statement was sent first and the receipts second, so the order
      // of sending above must stay. The contract is not picked and keeps its status.
      const [statement, receipts] = S.bkDocs.filter(({ ym, status }) => ym === last && status === 'new');
      if (statement) decideDocument(statement.id, 'done', { staffNote: '', ref: '' });
      const staffNote = L(
        'أحد الإيصالات بلا رقم ضريبي. هل لديكم الفاتورة الضريبية؟',
        'One receipt has no VAT number. Do you have the tax invoice?',
      );
      if (receipts) decideDocument(receipts.id, 'query', { staffNote, ref: '' });
      toggleStep(last, 'bank');
    });
    theClient(day(4), () => {
      markSeen();
      postMessage(L('سنرسل الفاتورة الضريبية غداً إن شاء الله.', 'We will send the tax invoice tomorrow.'));
    });
  }

  setPLAT({ plans: defaultPlans() } as PlatformStore);
  setTREC(client);
  try {
    company.bkSet = { fyEnd: '12-31', wht: false, since: `${first}-01` };
    inBooks(company, () => {
      for (const ym of monthsBetween(first, ymAdd(last, -1))) closedMonth(ym);
      openMonth();
      // The schedule is worked out before any of the collected steps has run.
      for (const filing of schedule(S, bkSvcs(), today)) {
        // Filings due today or later stay open. The others count as submitted four days early, so
        // one due on 2026-10-31 is dated 2026-10-27.
        if (filing.due >= today) continue;
        const date = addDays(filing.due, -4);
        const entry = {
          status: 'submitted',
          date,
          ref: `${filing.kind.toUpperCase()}-${filing.to.slice(0, 7)}`,
          note: '',
          amount: 0,
        } as const;
        theAccountant(date, () => recordFiling(filing, entry));
      }
      runDated(steps);
    });
  } finally {
    setPLAT(before.PLAT);
    setTREC(before.TREC);
  }
}
