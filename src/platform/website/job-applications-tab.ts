/*
 * Lists the job applications, filters them and opens one in a dialog where its CV can be
 * downloaded and its state changed. The list is drawn from rowsOf, while the actions find an
 * application by id in CLOUD.jobs. Saving is left to saveFollowUp, which changes the row found
 * there and refreshes the page, so the tab needs no saving code of its own. The row and the
 * buttons carry just the id.
 */
import type { JobApplication } from '../../cloud/contract.ts';
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { fact } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { tell } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { fv, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { api } from '../../tenancy/server-calls.ts';
import { loading, refreshButton, reload, rowsOf } from '../loaded-lists.ts';
import { webAddress } from './contact-links.rules.ts';
import {
  contactColumn,
  contactFacts,
  dateColumn,
  followUp,
  followUpButtons,
  saveFollowUp,
  stateColumn,
  under,
} from './request-parts.ts';
import { choiceOf, JOB_AR, JOB_ST } from './request-states.rules.ts';

/** The console's tab of job applications. */

const FILTER = 'applicants';

/**
 * The one filter holds two kinds of values: "open" goes by the status, the others by the area. A
 * rejected application is therefore hidden under "open" but appears under "all" and under its own
 * area.
 */
function isShown({ status, area }: JobApplication): boolean {
  const filter = fv(FILTER, 'open');
  if (filter === 'open') return !['hired', 'rejected'].includes(status);
  return filter === 'all' || area === filter;
}

/**
 * The area "other" gets no button; such applications are found under "open", as long as they are
 * neither hired nor rejected, and under "all". The default at the end must be the same as the one
 * in isShown, or the marked button wouldn't match the rows.
 */
const filterButtons = (): Html =>
  segF(
    FILTER,
    [
      ['open', L('المفتوحة', 'Open')],
      ['all', L('الكل', 'All')],
      ...Object.entries(JOB_AR)
        .filter(([key]) => key !== 'other')
        .map(([key, area]) => [key, nm(area)] as const),
    ],
    'open',
  );

export function jobsTab(): Html {
  const applications = rowsOf('jobs');
  // No rows yet is not the same as an empty list: an empty array goes on to the table, which then
  // shows its own text for no applications.
  if (!applications) return loading();
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('طلبات التوظيف من الموقع', 'Job applications from the website')}</h2>
        <small>${L('تصلك أيضاً على البريد ومعها السيرة الذاتية', 'Each one is also emailed to you with the CV')}</small>
        <span class="sp"></span>
        ${refreshButton('jobsreload')}
      </header>
      <div class="toolbar">${filterButtons()}</div>
      ${tbl(
        [
          dateColumn(10),
          {
            h: L('المتقدم', 'Applicant'),
            f: ({ name, city }) => html`
              <b>${name}</b>
              ${under(city)}
            `,
          },
          {
            h: L('المجال', 'Area'),
            f: ({ area, exp }) => html`
              ${nm(choiceOf(JOB_AR, area, 'other'))}
              ${under(exp && L('سنوات الخبرة ', 'Years of experience ') + ltr(exp))}
            `,
          },
          contactColumn(),
          stateColumn(JOB_ST),
        ],
        applications.filter(isShown),
        {
          click: 'jobview',
          emptyT: L('لا توجد طلبات', 'No applications'),
          empty: html`
            <p>
              ${L(
                'تظهر هنا طلبات التوظيف من قسم «انضم إلى فريق ترقل» في الموقع',
                'Applications from the “Join the Tarqel team” section appear here',
              )}
            </p>
          `,
        },
      )}
    </section>
  `;
}

/**
 * Gives the row itself, not a copy, because saveFollowUp writes the new status and notes into what
 * it gets. It is undefined before the list has loaded or when the id isn't in it.
 */
const application = (id: string): JobApplication | undefined => CLOUD.jobs?.find((row) => row.id === id);

/**
 * Only an http or https address becomes a link. Other text, such as "me.example", is shown as it
 * was entered, so the operator still sees it; a missing link stays undefined.
 */
function linkOf(text: string | undefined): Html | string | undefined {
  const address = text && webAddress(text);
  return address ? html`<a href="${address}" target="_blank" rel="noopener noreferrer">${address}</a>` : text;
}

function openApplication(request: JobApplication | undefined): void {
  // The row may have left the list between drawing and clicking, for example after a reload; the
  // click then does nothing.
  if (!request) return;
  openModal({
    cls: 'mid',
    title: request.name,
    body: html`
      <dl class="facts">
        ${fact(L('المجال', 'Area'), nm(choiceOf(JOB_AR, request.area, 'other')))}
        ${contactFacts(request)}
        ${fact(L('الرابط', 'Link'), linkOf(request.link), 'span2')}
      </dl>
      ${request.message && html`<p class="said" dir="auto">${request.message}</p>`}
      <div class="row">
        <button class="btn" data-a="jobcv" data-id="${request.id}">
          ${ico('dl', 16)}${L('تنزيل السيرة الذاتية', 'Download CV')}
        </button>
        <bdi>${request.cvName}</bdi>
      </div>
      ${followUp(JOB_ST, L('ملاحظات', 'Notes'), request)}
    `,
    foot: followUpButtons('jobsave', request.id),
  });
}

async function downloadCv(id: string): Promise<void> {
  try {
    // The id is encoded, so that it stays a single segment of the path. The blob option asks for
    // the file itself, which the cast below relies on.
    const file = await api('GET', `/api/owner/jobs/${encodeURIComponent(id)}/cv`, undefined, { blob: true });
    // The file's name is looked up after the download. If the application is no longer in the list
    // or has no name for its file, "cv" is used and the download still goes through.
    await deliverFile(application(id)?.cvName || 'cv', file as Blob);
  } catch (error) {
    // The error is shown here and goes no further, so attempt sees a finished action.
    tell(error);
  }
}

export function install(): void {
  ACT.add(null, {
    jobsreload: reload('jobs'),
    // An id without an application is passed on as undefined, which openApplication accepts.
    jobview: (row) => openApplication(application(idOf(row))),
    jobcv: (button) => attempt(button, () => downloadCv(idOf(button))),
    jobsave: saveFollowUp('PUT /api/owner/jobs/:id', application),
  });
}
