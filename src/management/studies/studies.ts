/*
 * Finds, creates, edits, copies and deletes feasibility studies, and turns one into a project.
 * Lookups return readonly records, and every write to stored data goes through `keep`, so a new
 * function here should do the same. Most changes stop with a message when the study is gone;
 * `editStudy` returns false instead.
 */
import { keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { S, UI } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { todayISO } from '../../ledger/dates.ts';
import { project } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Project } from '../../ledger/records.ts';
import { figure } from '../../shell/fields.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import './studies.rules.ts';
import '../projects/projects.rules.ts';
import { fsCalc, fsN } from './study-figures.ts';
import { BLANK_ROWS, fsBlank, type StudyList } from './study-templates.ts';

/** Changes of feasibility studies. */

const fsStudy = (id: string): Readonly<FeasibilityStudy> | undefined => S.feasibility.find((study) => study.id === id);

/** The study on the screen. */
export const openId = (): string => UI.f['fsid'] ?? '';
export const openStudy = (): Readonly<FeasibilityStudy> | undefined => fsStudy(openId());

const found = (id: string): Readonly<FeasibilityStudy> =>
  fsStudy(id) ?? fail('الدراسة لم تعد موجودة', 'This study no longer exists');

export function createStudy(template?: string): FeasibilityStudy {
  const study = fsBlank(template);
  keep(S.feasibility).push(study);
  audit('create', 'feasibility study', study.name || study.id);
  return study;
}

/**
 * These fields are stored as typed; all others are numbers, or empty.
 */
const TEXTS = ['name', 'sector', 'rmode', 'd'];

/** Sets a field of the study (`loan`) or of a row (`capex.<id>.amt`). Does nothing when it is gone. */
export function editStudy(id: string, path: string, typed: string): boolean {
  const study = fsStudy(id);
  // `loan` has no row, so `field` falls back to the first part; `capex.c0.amt` gives all three.
  // Row ids must not contain a dot.
  const [list = '', rowId, field = list] = path.split('.');
  const target = rowId ? study?.[list as StudyList].find((row) => row.id === rowId) : study;
  // The `in` test keeps an unknown path from adding a new field to the record.
  if (!study || !target || !(field in target)) return false;
  // A cleared field stays empty instead of becoming 0; `1,250` is stored as 1250.
  const value = TEXTS.includes(field) ? typed : typed.trim() === '' ? '' : figure(typed);
  Object.assign(keep<object>(target), { [field]: value });
  keep(study).at = nowISO();
  return true;
}

export function addStudyRow(id: string, list: StudyList): void {
  keep<{ id: string }[]>(found(id)[list]).push(BLANK_ROWS[list]());
}

export function removeStudyRow(id: string, list: StudyList, rowId: string): void {
  const rows: { id: string }[] = found(id)[list];
  const at = rows.findIndex((row) => row.id === rowId);
  if (at >= 0) keep(rows).splice(at, 1);
}

/** Copies a study to compare an alternative. */
export function duplicateStudy(id: string): FeasibilityStudy {
  // A deep clone, so that editing the copy's rows leaves the original alone. Without `proj` the
  // copy can become a project of its own. Row ids repeat, which is harmless because rows are
  // looked up within one study.
  const { proj, ...copy } = structuredClone(found(id));
  const study = { ...copy, id: uid(), name: copy.name + L(' (بديل)', ' (option)'), at: nowISO() };
  keep(S.feasibility).push(study);
  return study;
}

export function deleteStudy(id: string): void {
  const study = found(id);
  keep(S.feasibility).splice(S.feasibility.indexOf(study), 1);
}

/** Creates a project with the investment as its budget and the capital items as its tasks. */
export function projectFromStudy(id: string): Project {
  const study = found(id);
  // Only a project that still exists blocks a second one.
  if (project(study.proj)) fail('أُنشئ مشروع من هذه الدراسة من قبل', 'A project was already created from this study');
  // A start that is empty or not a number yields 0 and falls back to the current year.
  const year = String(fsN(study.start) || todayISO().slice(0, 4));
  // Filtered before the tasks are numbered, so unnamed items count without gaps.
  const items = study.capex.filter(({ amt }) => fsN(amt) !== 0);

  const created: Project = {
    id: uid(),
    code: nextCode(S.projects, 'P-'),
    ar: study.name || L('مشروع من دراسة جدوى', 'Project from a feasibility study'),
    en: '',
    ct: '',
    start: `${year}-01-01`,
    end: '',
    budget: fsCalc(study).capTot,
    value: 0,
    kind: 'internal',
    status: 'active',
    active: true,
    ret: 0,
    bl: [],
    tasks: items.map(({ d, amt }, i) => ({
      id: uid(),
      name: d || L('بند ', 'Item ') + (i + 1),
      start: `${year}-01-01`,
      end: `${year}-06-30`,
      w: fsN(amt),
      prog: 0,
    })),
    fs: id,
  };
  keep(S.projects).push(created);
  // The link runs both ways: `fs` in the project, `proj` in the study.
  keep(study).proj = created.id;
  audit('create', 'project', created.code);
  return created;
}
