/*
 * Checks the build from end to end and then its separate guards. One test builds the real pages
 * with the development sources; the others draw short texts through a one-page site, or hand small
 * pages to the link check. Failures are matched by part of their message, so rewording an error
 * means changing it here too.
 */
import { expect, test } from 'vitest';
import { buildSite } from './build.ts';
import { SOURCES } from './development.ts';
import { checkLinks } from './links.ts';
import { parse } from './page.ts';
import { Site } from './site.ts';

// A dead link makes buildSite throw and so fails this test. Pages that are not written yet are
// only printed.
test('every link and anchor of the website leads somewhere', () => {
  const { files, missing } = buildSite(SOURCES);
  expect(files.has('home.html')).toBe(true);
  if (missing.length) console.log(`Pages not written yet: ${missing.join(' ')}`);
});

test.each([
  ['/b', 'a page that is not there'],
  ['#c', 'an anchor that is not there'],
  ['/a#c', 'an anchor of another page'],
])('a link to %s, %s, is found', (target) => {
  // The page on its own must pass: its links reach its own anchor b, with and without the address,
  // and an icon. Then one bad link is appended, so the error can come from nothing else.
  const page = `<h2 id="b"></h2><a class="x" href="/a#b"></a><a href="#b"></a><a href="/icons/icon.svg"></a>`;
  expect(() => checkLinks(new Map([['/a', page]]))).not.toThrow();
  expect(() => checkLinks(new Map([['/a', `${page}<a href="${target}">`]]))).toThrow(`/a links to ${target}`);
});

/**
 * A complete set of front matter that the other cases build on.
 */
const FIELDS = 'title: T\nsummary: S\ndate: 2026-10-04\ntopic: tax\nlevel: beginner\nrelated: /blog/roi';

/**
 * Runs a text through parsing and markdown as an article, in a site that holds just this page. Any
 * other page it links to is therefore absent.
 */
function draw(body: string, fields = FIELDS): string {
  const page = parse('/blog/vat-saudi', `---\n${fields}\n---\n${body}`);
  return new Site(new Map([[page.address, page]]), SOURCES).markdown(page).content.text;
}

// With a rate of 15%, the tax on 1,000 is 150.00. The address /blog/roi is accepted but has no
// page in this site, so its words stay without a link.
test('texts name figures of the application, and links to missing pages are left out', () => {
  expect(draw('بنسبة {{vat.SA}} أي {{vat.SA of 1,000}}، [العائد](/blog/roi) و[الإقرار](app:vat)')).toBe(
    '<p>بنسبة 15% أي 150.00، العائد و<a href="{{app}}#vat">الإقرار</a></p>\n',
  );
});

test('whole tables of rates come from the application', () => {
  expect(draw('{{salary-tax.EG}}')).toContain('<td>من 40,000 إلى 55,000</td><td class="n"><span class="num">10%</span></td>');
  expect(draw('{{withholding.SA}}')).toContain('<td>أتعاب الإدارة</td><td class="n"><span class="num">20%</span></td>');
});

/**
 * One debit and one credit row with a total row; the debit side is fixed at 1,200.50 and the cases
 * vary the credit side.
 */
const entry = (credit: string, total: string): string => `
| Account | Debit | Credit |
| --- | ---: | ---: |
| Rent | 1,200.50 | |
| Cash | | ${credit} |
| **Total** | **1,200.50** | **${total}** |
`;

// With {{sum}} the credit total is worked out from its column, so the same cell must appear twice
// in a row.
test('a table is drawn as a ledger when it adds up', () => {
  const total = '<td class="n"><span class="num sum">1,200.50</span></td>';
  expect(draw(entry('1,200.50', '1,200.50'))).toContain(total);
  expect(draw(entry('1,200.50', '{{sum}}'))).toContain(total + total);
});

// In the last case each column agrees with its own total, 1,200.50 and 1,200.00, so only the
// comparison of debits with credits can catch it.
test.each([
  ['an unknown figure', '{{vat.XX}}', 'no figure {{vat.XX}}'],
  ['an unknown page', '[x](/blog/nothing)', 'no page /blog/nothing'],
  ['markup', 'a <b>c</b>', 'Markup is not allowed'],
  ['a wrong sum', entry('1,200.50', '1,200.00'), 'adds up to 1,200.50, not to 1,200.00'],
  ['an entry that does not balance', entry('1,200.00', '1,200.00'), 'Debits of 1200.5'],
])('%s stops the build', (_, body, reason) => {
  expect(() => draw(body)).toThrow(reason);
});

test('a misspelt field stops the build', () => {
  expect(() => draw('', `${FIELDS}\nlevle: x`)).toThrow('levle');
});
