/*
 * Turns the list of damaged records into a warning on the page and a way to delete them. The
 * banner's button opens a dialog with one row for each record; a row's button asks for
 * confirmation, and the confirmed action deletes the record and writes an audit entry. Between
 * these steps a record is known only by its index in damagedRecords(), carried as the button's id.
 */
import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { ask, askPlace, closeButton, openModal } from '../shell/dialog.ts';
import { finish } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { subBanner } from '../shell/navigation.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { ROUTES } from '../shell/routes.ts';
import { type Damaged, damagedRecords, deleteDamaged } from './damaged.ts';
import { can } from './rights.ts';

/** Names the damaged records at the top of every screen and lets an administrator delete them. */

/** Texts in the record by which people may know it. */
function nameOf({ list, record }: Damaged): string {
  const route = ROUTES.get(list);
  // A record that is itself null yields no texts, so only the title of its list is left.
  const fields = (record ?? {}) as Record<string, unknown>;
  const names = ['no', 'code', L('ar', 'en'), 'id'].map((field) => fields[field]);
  // Only non-empty strings count, since a damaged field can hold anything. With code "E-003", an
  // object as `ar` and id "e3", the Arabic name ends in "E-003 · e3".
  const known = names.filter((name) => typeof name === 'string' && name).slice(0, 2);
  return [route ? L(route.ar, route.en) : list, ...known].join(' · ');
}

function banner(): Html | false {
  const [first, ...others] = damagedRecords();
  if (!first) return false;
  // With three damaged records, this shows the name of the first and "+2".
  const text = L('سجل تالف: ', 'Damaged record: ') + nameOf(first) + (others.length ? ` +${others.length}` : '');
  return html`
    <button class="btn sm danger" data-a="damaged" title="${text}">
      ${ico('alert', 16)}
      <span class="lbl">${text}</span>
    </button>
  `;
}

/**
 * `at` is the index in damagedRecords(), not the place in the record's own list, which is
 * `Damaged.at`.
 */
const row = (damaged: Damaged, at: number): Html => html`
  <li class="row">
    <b>${nameOf(damaged)}</b>
    <span class="sp"></span>
    ${can('setup.manage') && html`<button class="btn sm danger" data-a="damagedask" data-id="${at}">${L('حذف', 'Delete')}</button>`}
  </li>
`;

function showDamaged(): void {
  openModal({
    title: L('سجلات تالفة', 'Damaged records'),
    body: html`
      <p>
        ${L(
          'تعذرت قراءة هذه السجلات، فلا تظهر في بعض الشاشات ليعمل كل ما عداها. يمكن لمدير النظام حذفها.',
          'These records could not be read. They are missing on some screens, so that everything else works. An administrator can delete them.',
        )}
      </p>
      <ul>${damagedRecords().map(row)}</ul>
      ${askPlace}
    `,
    foot: closeButton(L('إغلاق', 'Close')),
  });
}

export function install(): void {
  subBanner.wrap('damaged records', (earlier) => () => html`${earlier()}${banner()}`);
  ACT.add(null, { damaged: showDamaged });
  ACT.add('setup.manage', {
    damagedask: (button) =>
      ask(
        L('سيُحذف السجل نهائياً. متابعة؟', 'The record will be permanently deleted. Continue?'),
        'damageddel',
        idOf(button),
        L('نعم، حذف', 'Yes, delete'),
      ),
    damageddel(button) {
      const damaged = damagedRecords()[Number(idOf(button))];
      // The index is looked up afresh; when no record stands there, nothing is deleted or logged.
      if (!damaged) return;
      finish(
        () => {
          deleteDamaged(damaged);
          audit('delete', 'damaged record', nameOf(damaged));
        },
        L('حُذف السجل التالف', 'Damaged record deleted'),
      );
    },
  });
}
