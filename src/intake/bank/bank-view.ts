/*
 * Builds the reconciliation screen for one cash account. bAccCur settles which account that is,
 * linesOf gives its lines, and the same lines feed the figures, the count on the first tab and the
 * table. The warnings about card sales and revenue that is counted twice depend on the account
 * alone, while saved rules are those of the whole company. Nothing is changed here: buttons carry
 * an action name and an id, and the handlers registered elsewhere do the work.
 */
import { printBtns } from '../../documents/places.ts';
import { type Html, html, NONE } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { todayISO } from '../../ledger/dates.ts';
import { accLabel, cashAccounts, contact, openBooks } from '../../ledger/lookups.ts';
import { cur, M } from '../../shell/cells.ts';
import { ico, iconButton } from '../../shell/icons.ts';
import { codeAndName } from '../../shell/options.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { seg, tabs } from '../../shell/tables/filters.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import { withFigures } from '../figures-in-text.ts';
import type { BankLine, BankRule } from './bank.rules.ts';
import { lineTable } from './bank-line-table.ts';
import { linesOf } from './bank-posting.ts';
import { lastBalance } from './bank-reconciliation.ts';
import { bRecHTML } from './bank-reconciliation-view.ts';
import { usesOfRules } from './bank-saved-rules.ts';
import { isConfident, kindName } from './bank-suggestion.ts';
import { hasCardsTwice, revenueTwice, revenueTwiceAdvice } from './card-account.ts';

/** The screen "Bank & reconciliation": one bank account at a time. */

/** The account that is shown: the chosen one, else the bank, else the first cash account. */
export function bAccCur(): string | undefined {
  const accounts = cashAccounts();
  // The stored choice only counts while it is the code of a cash account, so a code that has gone
  // falls back to the account with the bank role, and then to the first one. Without any cash
  // account the result is undefined, which bankView has to handle.
  const chosen = [UI.f['bkacc'], openBooks.role('bank')].find((code) => accounts.some((account) => account.code === code));
  return chosen ?? accounts[0]?.code;
}

/**
 * Lines that are ready are a part of the open ones, since isConfident is false for any other
 * status. Pending lines count in the total of the last figure but not as done: 6 done, 1 pending,
 * 2 open and 3 ignored lines read 6 / 9. The book balance runs to today, while the statement
 * balance stands beside its own date, so the two may differ.
 */
function figures(account: string, lines: readonly Readonly<BankLine>[]): Html {
  const count = (test: (line: Readonly<BankLine>) => boolean): Html =>
    html`<span class="num">${lines.filter(test).length}</span>`;
  const last = lastBalance(lines);
  return html`
    <dl class="figs">
      <div class="lead">
        <dt>${L('حركات للمراجعة', 'Lines to review')}</dt>
        <dd>${count(({ status }) => status === 'open')}</dd>
        <dd class="s">${L('جاهزة للاعتماد ', 'Ready to approve ')}${count(isConfident)}</dd>
      </div>
      <div>
        <dt>${L('رصيد الدفاتر', 'Book balance')}</dt>
        <dd>${M(bal(account, { to: todayISO() }))} <small>${cur()}</small></dd>
      </div>
      <div>
        <dt>${L('رصيد آخر كشف', 'Last statement balance')}</dt>
        <dd>${last ? M(last.bal) : '—'}</dd>
        ${last && html`<dd class="s"><span class="num">${last.date}</span></dd>`}
      </div>
      <div>
        <dt>${L('تمت المطابقة', 'Reconciled')}</dt>
        <dd>${count(({ status }) => status === 'done')} <small>/ ${count(({ status }) => status !== 'ignored')}</small></dd>
      </div>
    </dl>
  `;
}

/**
 * The default is evaluated at each call, so the lines are walked once for a table and not once for
 * each rule.
 */
const ruleTable = (uses = usesOfRules()): Html =>
  tbl<Readonly<BankRule>>(
    [
      { h: L('إذا احتوى البيان على', 'When the narrative contains'), f: ({ kw }) => html`<b dir="auto">${kw}</b>` },
      {
        h: L('الاتجاه', 'Direction'),
        // A rule without a direction applies to money in and out, although saveRule always sets
        // one.
        f: ({ dir }) => (dir === 'in' ? L('وارد', 'In') : dir === 'out' ? L('صادر', 'Out') : L('الكل', 'Any')),
      },
      {
        h: L('يُرحّل إلى', 'Post to'),
        // A party goes before an account. Transfers are saved without a party, so they show the
        // account.
        f: ({ kind, ct, acc }) => `${kindName(kind)} · ${ct ? nm(contact(ct)) : accLabel(acc)}`,
      },
      { h: L('مرات الاستخدام', 'Used'), n: true, f: ({ id }) => html`<span class="num">${uses.get(id) ?? 0}</span>` },
      {
        h: '',
        f: ({ id }) => iconButton('bkruledel', ico('trash', 15), L('حذف', 'Delete'), html` data-id="${id}"`),
      },
    ],
    S.bankRules,
    {
      emptyT: L('لا توجد قواعد بعد', 'No rules yet'),
      empty: L(
        'عند اعتماد حركة يمكنك حفظ قاعدة، فتُوجَّه الحركات المشابهة تلقائياً في الكشوف القادمة.',
        'When you approve a line you can save a rule, and similar lines are routed automatically in future statements.',
      ),
    },
  );

/** Says that payments of the bank for card sales would count twice. */
function cardsBand(account: string): Html {
  // Decides both the advice and the button: users who lack one of the two rights are told whom to
  // ask instead.
  const mayOpen = can('setup.manage') && can('gl.post');
  const entered = L('سبق أن سجّلت نقطة البيع مبيعات البطاقات.', 'The till has entered its card sales already.');
  const why = mayOpen
    ? L(
        'إذا سُجّل ما يدفعه البنك عنها إيراداً، حُسبت مرتين.',
        'If what the bank pays for them is entered as revenue, they count twice.',
      )
    : L(
        'لا تسجّل ما يدفعه البنك عنها إيراداً، بل اطلب من مدير النظام أن يفتح لها حساباً مستقلاً.',
        "Don't enter what the bank pays for them as revenue: ask your administrator to open an account for them.",
      );
  return html`
    <div class="warn row">
      <span><b>${entered}</b> ${why}</span>
      ${
        mayOpen &&
        html`
          <button class="btn sm" data-a="cardsapart" data-id="${account}">
            ${L('فتح حساب مستقل لها', 'Open an account for them')}
          </button>
        `
      }
    </div>
  `;
}

/**
 * Gives false when no receipts count twice, like the other optional pieces of the template.
 */
function revenueBand(account: string): Html | false {
  const receipts = revenueTwice(account);
  return receipts.length > 0 && html`<p class="warn">${withFigures(revenueTwiceAdvice(receipts))}</p>`;
}

export function bankView(): ViewResult {
  const account = bAccCur();
  // Everything below needs an account code, so the screen ends here without one.
  if (!account) return { body: emptyList(L('لا يوجد حساب بنكي', 'No bank account')) };
  const lines = linesOf(account);
  // The keys open, done and ignored are line statuses as well and go to the line table as they
  // are; rec and rules are picked out before that. The status pending has no tab key of its own.
  const tab = UI.tab['bank'] ?? 'open';
  const open = lines.filter(({ status }) => status === 'open').length;
  return {
    body: html`
      ${seg(
        'filt',
        cashAccounts().map((choice) => [choice.code, codeAndName(choice)]),
        account,
        { key: 'bkacc', label: L('الحساب البنكي', 'Bank account') },
      )}
      ${figures(account, lines)}
      ${hasCardsTwice(account) && cardsBand(account)}
      ${revenueBand(account)}
      ${tabs(
        'bank',
        [
          ['open', `${L('للمراجعة', 'To review')} (${open})`],
          ['done', L('مرحّلة', 'Posted')],
          ['ignored', L('متجاهلة', 'Ignored')],
          ['rec', L('تقرير التسوية', 'Reconciliation')],
          ['rules', `${L('القواعد', 'Rules')} (${S.bankRules.length})`],
        ],
        'open',
      )}
      ${tab === 'rec' ? bRecHTML(account) : tab === 'rules' ? ruleTable() : lineTable(lines, tab as BankLine['status'])}
    `,
    acts: html`
      ${tab === 'rec' && (printBtns('bankrec', account) ?? NONE)}
      <button class="btn primary" data-a="bkimp" data-id="${account}">
        ${ico('upload', 16)}
        <span class="lbl">${L('استيراد كشف', 'Import statement')}</span>
      </button>
    `,
  };
}
