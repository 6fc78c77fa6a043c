/*
 * Starts the human resources part of the program by running the install function of each of its
 * screens. Every module exports that function under the same name, so each import gives it a name
 * of its own for the list. A new screen needs both its import and a place in SCREENS, or its views
 * and actions are not registered from here. The letter dialog is absent because the requests
 * screen installs it itself.
 */
import { EDITION } from '../tenancy/edition.ts';
import { install as attendance } from './attendance/attendance-screen.ts';
import { install as employeeAttendance } from './attendance/employee-attendance.ts';
import { install as shifts } from './attendance/shifts.ts';
import { install as workSites } from './attendance/work-sites.ts';
import { install as compliance } from './compliance/compliance-screen.ts';
import { install as wageFileCheck } from './compliance/wage-file-check.ts';
import { install as wageFile } from './compliance/wage-file-export.ts';
import { install as hrDashboard } from './dashboard-screen.ts';
import { install as employeeFile } from './employee-file.ts';
import { install as employeeDocuments } from './employees/employee-documents.ts';
import { install as employees } from './employees/employee-list.ts';
import { install as employeeProfile } from './employees/employee-profile.ts';
import { install as organisation } from './employees/organisation-screen.ts';
import { install as endOfService } from './end-of-service/end-of-service-screen.ts';
import { install as leaveAgain } from './leave/leave-again.ts';
import { install as leaveForm } from './leave/leave-form.ts';
import { install as leaves } from './leave/leaves-screen.ts';
import { install as employeeAdvances } from './pay/employee-advances.ts';
import { install as payslips } from './pay/employee-payslips.ts';
import { install as payItems } from './pay/pay-items-screen.ts';
import { install as portalAccounts } from './portal/portal-accounts-tab.ts';
import { install as printedForms } from './print/printed-forms.ts';
import { install as employeeRequests } from './requests/requests-screen.ts';
import { install as hrSettings } from './settings-screen.ts';

/** The screens of human resources, in the order in which their tabs and buttons follow each other. */
const SCREENS: readonly (() => void)[] = [
  hrDashboard,
  employees,
  employeeFile,
  employeeProfile,
  payslips,
  employeeDocuments,
  organisation,
  leaveForm,
  leaveAgain,
  leaves,
  shifts,
  workSites,
  hrSettings,
  attendance,
  payItems,
  endOfService,
  employeeRequests,
  compliance,
  printedForms,
  wageFile,
  wageFileCheck,
  employeeAttendance,
  employeeAdvances,
];

export function install(): void {
  // Runs one after another in list order; an install that throws would stop those behind it.
  for (const add of SCREENS) add();
  // Portal accounts are added only when EDITION.server is set, and after all the others.
  if (EDITION.server) portalAccounts();
}
