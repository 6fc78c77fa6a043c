import { EDITION } from '../tenancy/edition.ts';
import { install as attendance } from './attendance-screen.ts';
import { install as compliance } from './compliance.ts';
import { install as hrDashboard } from './dashboard.ts';
import { install as employeeAdvances } from './employee-advances.ts';
import { install as employeeAttendance } from './employee-attendance.ts';
import { install as employeeDocuments } from './employee-documents.ts';
import { install as employeeFile } from './employee-file.ts';
import { install as employees } from './employee-list.ts';
import { install as payslips } from './employee-payslips.ts';
import { install as employeeProfile } from './employee-profile.ts';
import { install as endOfService } from './end-of-service-screen.ts';
import { install as leaveAgain } from './leave-again.ts';
import { install as leaveForm } from './leave-form.ts';
import { install as leaves } from './leave-register.ts';
import { install as organisation } from './organisation.ts';
import { install as payItems } from './pay-items-screen.ts';
import { install as portalAccounts } from './portal-accounts.ts';
import { install as printedForms } from './printed-forms.ts';
import { install as employeeRequests } from './requests.ts';
import { install as hrSettings } from './settings.ts';
import { install as shifts } from './shifts.ts';
import { install as wageFileCheck } from './wage-file-check.ts';
import { install as wageFile } from './wage-file-export.ts';
import { install as workSites } from './work-sites.ts';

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
  for (const add of SCREENS) add();
  if (EDITION.server) portalAccounts();
}
