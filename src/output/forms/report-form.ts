/*
 * Turns a report of the catalogue into a printable form by building its screen content, stripping
 * what only works on a screen and wrapping the rest as markup. The tables are collected before
 * that, so that complete can later add their remaining rows to the finished sheet, batch by batch.
 * Each batch goes through the same strip as the first content.
 */
import { html } from '../../kernel/html.ts';
import { elementOf, markupOf } from '../../kernel/morph.ts';
import { CURU, UI } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { REP, REPORTS, repDates } from '../../reports/catalogue.ts';
import { cur } from '../../shell/cells.ts';
import { drawRest, tablesIn } from '../../shell/tables/more-rows.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { bl, boxes, FORMS, type Form, latin, pfBox } from './form.ts';

/** The printed form of a report: its screen without charts, controls and hints. */

const ON_SCREEN_ONLY = '.toolbar,.seg,.tabs,button,input,select,textarea,script,.charts,.hint';

/**
 * Clears the root's own attributes too, because querySelectorAll finds only descendants and
 * complete passes single rows as roots.
 */
function strip(drawn: Element): void {
  for (const part of drawn.querySelectorAll(ON_SCREEN_ONLY)) part.remove();
  for (const part of [drawn, ...drawn.querySelectorAll('[data-a]')])
    for (const name of ['data-a', 'tabindex']) part.removeAttribute(name);
}

function reportForm(id: string): Form {
  const report = REPORTS.find((entry) => entry.id === id);
  // The own-property test keeps an id such as "constructor" from finding something inherited from
  // Object.
  const build = Object.hasOwn(REP, id) ? REP[id] : undefined;
  if (!report || !build) fail('التقرير غير موجود', 'Report not found');
  const { title, printed = [report.ar, report.en], period, figures, body } = build(repDates(UI.repOpt));
  // The title of ledgers and party statements also names the account or party.
  const subject = plainText(title).split(' · ').slice(1).join(' · ');
  const content = elementOf(html`<div>${figures}${body}</div>`);
  strip(content);
  // Must run while content is still elements: the body below holds only its markup, and complete
  // needs these tables to know what is left to draw.
  const tables = tablesIn(content);
  for (const table of content.querySelectorAll('table')) table.className = 'pf-t';
  return {
    t: printed,
    no: subject,
    name: [L(...printed), subject, plainText(period)].filter(Boolean).join(' '),
    body: html`
      ${period && boxes(pfBox(bl('الفترة', 'Period'), period, 'full', html`${L('العملة', 'Currency')} ${latin(cur())}`))}
      <div class="pf-rep">${markupOf(content)}</div>
    `,
    *complete(sheet) {
      for (const rows of drawRest(sheet, tables)) {
        // These rows were not in content when it was stripped.
        rows.forEach(strip);
        yield;
      }
    },
    sig: [
      ['أعدّه', 'Prepared by', nm(CURU)],
      ['راجعه', 'Reviewed by'],
      ['اعتمده', 'Approved by'],
      ['المدير المالي', 'Finance manager'],
    ],
  };
}

export function install(): void {
  FORMS.add({ report: reportForm });
}
