import { type Html, html } from '../../kernel/html.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { accountsFor } from '../../ledger/lookups.ts';
import type { Account } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { fld, type Option, sel } from '../../shell/fields.ts';
import { everydayKinds } from './accounts/account-choices.ts';
import { written } from './accounts/account-rows.ts';
import { IN_ADVANCE, plainName } from './accounts/account-words.ts';
import type { ImportRowResult } from './import.ts';
import type { PendingImport } from './kinds/import-kind.ts';

/** The questions that the preview asks about accounts that were not recognised. */

/** The accounts that documents post to by themselves, by role. Kept under another name as well, their balances would be split. */
const SYSTEM = ['ar', 'ap', 'inventory', 'cash', 'bank', 'vat_in', 'vat_out'];

/** The choice for what the file doesn't have. */
export const ABSENT = '-';
export const absent = (): Option => [ABSENT, L('ليس في الملف', 'Not in the file')];

/** The system's accounts that no row is, or is proposed to be, and for which nobody has said that the file lacks them. */
export function unknownAccounts({ absent = [] }: PendingImport, results: readonly ImportRowResult[]): Account[] {
  const hasVat = tax('S').rate > 0;
  // Payments in advance are on the account of customers or suppliers here, but they aren't what the file calls it.
  const named = results.filter(({ row }) => !IN_ADVANCE.test(plainName(written(row).name)));
  const found = new Set([...absent, ...named.flatMap(({ x }) => [x?.choice?.value, x?.choice?.proposal])]);
  return SYSTEM.filter((role) => hasVat || !role.startsWith('vat'))
    .flatMap((role) => accountsFor(role)[0] ?? [])
    .filter(({ code }) => !found.has(code));
}

const labelOf = ({ row }: ImportRowResult): string => [row.text('code'), row.text('ar')].filter(Boolean).join(' · ');

type Question = readonly [account: string, on: string, answers: readonly Option[]];

/** Asks the same about each account. */
const ask = (ar: string, en: string, accounts: readonly Question[]): Html | false =>
  accounts.length > 0 &&
  html`
    <p>${L(ar, en)}</p>
    <div class="fgrid">
      ${accounts.map(([name, on, answers]) => fld(name, sel(on, answers, '', { ph: L('اختر', 'Choose'), on })))}
    </div>
  `;

/** Asks first which rows are the accounts that the system posts to by itself, then what the others are. */
export function questionsAbout(pending: PendingImport, results: readonly ImportRowResult[]): Html | false {
  const open = results.filter(({ x }) => x?.choice?.isOpen && x.choice.list === 'fileAccounts');
  if (!open.length) return false;
  const unknown = unknownAccounts(pending, results);
  const others = unknown.length ? [] : open;
  const unclear = others.filter(({ x }) => x?.choice?.isUnclear);
  const rows = [...open.map((result): Option => [result.i, labelOf(result)]), absent()];
  return html`
    <section class="panel">
      <header class="ph">
        <h2>
          ${counted(
            open.length,
            [
              'حساب في ملفك لم يُعرف باسمه',
              'حسابان في ملفك لم يُعرفا باسميهما',
              '# حسابات في ملفك لم تُعرف بأسمائها',
              '# حساباً في ملفك لم تُعرف بأسمائها',
            ],
            [
              '1 account of your file was not recognised by its name',
              '# accounts of your file were not recognised by their names',
            ],
          )}
        </h2>
      </header>
      ${ask(
        'يحتاج النظام إلى الحسابات التالية. أي حساب في ملفك يقابل كلاً منها؟',
        'The system needs the accounts below. Which account of your file is each?',
        unknown.map((account) => [nm(account), `imsystem:${account.code}`, rows]),
      )}
      ${ask(
        'ما نوع كل من هذه الحسابات؟',
        'What is each of these accounts?',
        unclear.map((result) => [labelOf(result), `imchoice:${result.i}`, everydayKinds()]),
      )}
      ${
        unclear.length < others.length &&
        html`
          <p>
            ${L(
              'في الجدول مقترح لكل حساب آخر: عدّله حيث يلزم، ثم خذ البقية كما هي. لن تُسأل ثانية، فالأرصدة الافتتاحية تستعمل الإجابات نفسها.',
              'The table has a proposal for each of the others: change it where needed, and take the rest as they are. You are not asked again: the opening balances use the same answers.',
            )}
          </p>
          <div class="row">
            <button class="btn primary" data-a="improposed">${L('خذ المقترح للبقية', 'Take the other proposals')}</button>
          </div>
        `
      }
    </section>
  `;
}
