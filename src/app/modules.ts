import { install as demo } from '../assistant/demo.ts';
import { install as gettingStarted } from '../assistant/getting-started.ts';
import { install as guidance } from '../assistant/guidance.ts';
import { install as assistant } from '../assistant/widget.ts';
import { install as platformPeople } from '../bookkeeping/platform-people.ts';
import { install as bookkeeping } from '../bookkeeping/service.ts';
import { install as start } from '../cloud/boot.ts';
import { install as connection } from '../cloud/connection.ts';
import { install as indicator } from '../cloud/indicator.ts';
import { install as installable } from '../cloud/installable.ts';
import { install as liveUpdates } from '../cloud/live-updates.ts';
import { install as notices } from '../cloud/notices.ts';
import { install as resetLinks } from '../cloud/password-reset.ts';
import { install as requiredTwoStep } from '../cloud/required-two-step.ts';
import { install as session } from '../cloud/session.ts';
import { install as assets } from '../documents/assets.ts';
import { install as bills } from '../documents/bills.ts';
import { install as currencies } from '../documents/currencies.ts';
import { install as currencySettings } from '../documents/currency-settings.ts';
import { install as depreciation } from '../documents/depreciation.ts';
import { install as firstParty } from '../documents/first-party.ts';
import { install as journal } from '../documents/journal.ts';
import { install as lines } from '../documents/lines.ts';
import { install as payroll } from '../documents/payroll.ts';
import { install as sales } from '../documents/sales.ts';
import { install as settlement } from '../documents/settlement.ts';
import { install as stock } from '../documents/stock.ts';
import { install as vat } from '../documents/vat.ts';
import { install as vouchers } from '../documents/vouchers.ts';
import { install as accruals } from '../extensions/accruals.ts';
import { install as cashForecast } from '../extensions/cash-forecast-view.ts';
import { install as consolidation } from '../extensions/consolidation-menu.ts';
import { install as costing } from '../extensions/costing.ts';
import { install as leases } from '../extensions/leases.ts';
import { install as prepaid } from '../extensions/prepaid.ts';
import { install as recurring } from '../extensions/recurring.ts';
import { install as withholding } from '../extensions/withholding.ts';
import { install as zakat } from '../extensions/zakat.ts';
import { install as advances } from '../hr/advances.ts';
import { install as complianceAlert } from '../hr/compliance-alert.ts';
import { install as countryLabels } from '../hr/country-labels.ts';
import { install as departments } from '../hr/departments.ts';
import { install as employeeAccounts } from '../hr/employee-accounts.ts';
import { install as employeeChecks } from '../hr/employee-checks.ts';
import { install as hrMenu } from '../hr/menu.ts';
import { install as payrollButtons } from '../hr/payroll-buttons.ts';
import { install as payrollForms } from '../hr/payroll-forms.ts';
import { install as payrollLink } from '../hr/payroll-link.ts';
import { install as portal } from '../hr/portal-start.ts';
import { install as activityChoice } from '../industries/activity-choice.ts';
import { install as addOnSettings } from '../industries/add-on-settings.ts';
import { install as clubInvoices } from '../industries/club-invoices.ts';
import { install as club } from '../industries/club-menu.ts';
import { install as contracts } from '../industries/contract-menu.ts';
import { install as storageMenu } from '../industries/storage-menu.ts';
import { install as intake } from '../intake/menu.ts';
import { install as startOver } from '../local/start-over.ts';
import { install as managementAlerts } from '../management/alerts.ts';
import { install as costCentreEditor } from '../management/cost-centre-editor.ts';
import { install as managementDashboards } from '../management/dashboards.ts';
import { install as managementMenu } from '../management/menu.ts';
import { install as payrollSpread } from '../management/payroll-spread.ts';
import { install as projectMaster } from '../management/project-master.ts';
import { install as studies } from '../management/studies-menu.ts';
import { install as attachmentPanel } from '../output/attachment-panel.ts';
import { install as attachmentRegister } from '../output/attachment-register.ts';
import { install as attachmentViewer } from '../output/attachment-viewer.ts';
import { install as attachments } from '../output/attachments.ts';
import { install as branding } from '../output/branding-settings.ts';
import { install as documentForms } from '../output/document-forms.ts';
import { install as exports } from '../output/exports.ts';
import { install as dataImport } from '../output/import.ts';
import { install as print } from '../output/print.ts';
import { install as qr } from '../output/qr.ts';
import { install as reportForm } from '../output/report-form.ts';
import { install as statementsPack } from '../output/statements-pack.ts';
import { install as operatorConsole } from '../platform/console.ts';
import { install as developers } from '../platform/developers.ts';
import { install as operations } from '../platform/operations.ts';
import { install as signUp } from '../platform/sign-up.ts';
import { install as subscriberCard } from '../platform/subscriber-card.ts';
import { install as subscriberForm } from '../platform/subscriber-form.ts';
import { install as subscriptionButton } from '../platform/subscription-button.ts';
import { install as agingReport } from '../reports/aging.ts';
import { install as alerts } from '../reports/alerts.ts';
import { install as assetRegister } from '../reports/asset-register.ts';
import { install as cashFlow } from '../reports/cash-flow.ts';
import { install as reports } from '../reports/catalogue.ts';
import { install as dashboard } from '../reports/dashboard.ts';
import { install as generalLedger } from '../reports/general-ledger.ts';
import { install as partyStatement } from '../reports/party-statement.ts';
import { install as payrollSummary } from '../reports/payroll-summary.ts';
import { install as position } from '../reports/position.ts';
import { install as profit } from '../reports/profit.ts';
import { install as profitCategory } from '../reports/profit-category.ts';
import { install as projectProfit } from '../reports/project-profit.ts';
import { install as ratios } from '../reports/ratio-report.ts';
import { install as reportCharts } from '../reports/report-charts.ts';
import { install as stockReports } from '../reports/stock-reports.ts';
import { install as trialBalance } from '../reports/trial-balance.ts';
import { install as accounts } from '../shell/accounts.ts';
import { install as assetCategories } from '../shell/asset-categories.ts';
import { install as auditTrail } from '../shell/audit-view.ts';
import { install as backup } from '../shell/backup.ts';
import { install as companySettings } from '../shell/company-settings.ts';
import { install as contacts } from '../shell/contacts.ts';
import { install as countries } from '../shell/countries.ts';
import { install as dispatch } from '../shell/dispatch.ts';
import { install as itemCategories } from '../shell/item-categories.ts';
import { install as items } from '../shell/items.ts';
import { install as master } from '../shell/master.ts';
import { install as moduleKit } from '../shell/module-kit.ts';
import { install as navigation } from '../shell/navigation.ts';
import { install as settings } from '../shell/settings.ts';
import { install as warehouses } from '../shell/warehouses.ts';
import { install as approvals } from '../tenancy/approvals-inbox.ts';
import { install as companies } from '../tenancy/companies.ts';
import { install as damagedRecords } from '../tenancy/damaged-banner.ts';
import { install as passwordReset } from '../tenancy/password-reset.ts';
import { install as recovery } from '../tenancy/recovery.ts';
import { install as signIn } from '../tenancy/sign-in.ts';
import { install as support } from '../tenancy/support.ts';
import { install as twoStep } from '../tenancy/two-step.ts';
import { install as userBox } from '../tenancy/user-box.ts';
import { install as users } from '../tenancy/users.ts';
import { install as customerPortal } from '../trading/customer-portal.ts';
import { install as customerPrices } from '../trading/customer-prices.ts';
import { install as invoiceMessage } from '../trading/invoice-message.ts';
import { install as tradingMenu } from '../trading/menu.ts';
import { install as orderLinks } from '../trading/order-links.ts';
import { install as paymentAlert } from '../trading/payment-alert.ts';
import { install as paymentLinkButtons } from '../trading/payment-link-buttons.ts';
import { install as paymentLinks } from '../trading/payment-links.ts';
import { install as pipelineAlert } from '../trading/pipeline-alert.ts';
import { install as repReport } from '../trading/rep-report.ts';
import { install as salesRepMaster } from '../trading/sales-rep-master.ts';
import { install as assetTags } from '../warehouse/asset-tag-buttons.ts';
import { install as stockCounts } from '../warehouse/counts.ts';
import { install as handoverButtons } from '../warehouse/handover-buttons.ts';
import { install as itemBarcodes } from '../warehouse/item-barcodes.ts';
import { install as warehouseMenu } from '../warehouse/menu.ts';
import { install as scanButtons } from '../warehouse/scan-buttons.ts';
import { install as scanner } from '../warehouse/scanner.ts';
import { install as stockAlerts } from '../warehouse/stock-alerts.ts';
import { install as tracking } from '../warehouse/tracking.ts';
import { install as trackingColumns } from '../warehouse/tracking-columns.ts';

/**
 * What the page starts with, in order. A module wraps what the modules above it define. Screens that are loaded when they
 * are opened are named by `onDemand` in one of these.
 */
export const MODULES: readonly (() => void)[] = [
  dispatch,
  moduleKit,
  // Other modules add their records to its company.
  demo,
  navigation,
  master,
  contacts,
  items,
  warehouses,
  itemCategories,
  assetCategories,
  accounts,
  settings,
  companySettings,
  countries,
  backup,
  auditTrail,
  recovery,
  userBox,
  signIn,
  passwordReset,
  support,
  damagedRecords,
  companies,
  approvals,
  users,
  twoStep,
  lines,
  firstParty,
  sales,
  bills,
  currencySettings,
  currencies,
  settlement,
  vouchers,
  stock,
  journal,
  payroll,
  assets,
  depreciation,
  vat,
  reports,
  ratios,
  profitCategory,
  profit,
  position,
  cashFlow,
  trialBalance,
  generalLedger,
  partyStatement,
  agingReport,
  stockReports,
  assetRegister,
  projectProfit,
  payrollSummary,
  reportCharts,
  alerts,
  dashboard,
  qr,
  documentForms,
  reportForm,
  print,
  branding,
  attachments,
  attachmentPanel,
  attachmentViewer,
  attachmentRegister,
  statementsPack,
  exports,
  dataImport,
  activityChoice,
  addOnSettings,
  club,
  clubInvoices,
  contracts,
  storageMenu,
  scanner,
  scanButtons,
  itemBarcodes,
  tracking,
  trackingColumns,
  stockCounts,
  stockAlerts,
  handoverButtons,
  assetTags,
  warehouseMenu,
  hrMenu,
  employeeAccounts,
  departments,
  bookkeeping,
  intake,
  payrollLink,
  payrollButtons,
  advances,
  payrollForms,
  employeeChecks,
  complianceAlert,
  countryLabels,
  managementMenu,
  managementAlerts,
  projectMaster,
  costCentreEditor,
  managementDashboards,
  studies,
  payrollSpread,
  tradingMenu,
  orderLinks,
  salesRepMaster,
  repReport,
  customerPrices,
  pipelineAlert,
  paymentAlert,
  recurring,
  accruals,
  leases,
  prepaid,
  zakat,
  cashForecast,
  consolidation,
  withholding,
  costing,
  paymentLinks,
  customerPortal,
  paymentLinkButtons,
  invoiceMessage,
  operatorConsole,
  subscriberForm,
  subscriberCard,
  subscriptionButton,
  guidance,
  gettingStarted,
];

/** Added in the server edition. */
const SERVER_MODULES: readonly (() => void)[] = [
  connection,
  indicator,
  notices,
  session,
  resetLinks,
  liveUpdates,
  portal,
  platformPeople,
  requiredTwoStep,
  installable,
  signUp,
  assistant,
  developers,
  operations,
  start,
];

/** Added in the local edition. */
const LOCAL_MODULES: readonly (() => void)[] = [startOver];

export function installAll({ server }: { server: boolean }): void {
  for (const install of [...MODULES, ...(server ? SERVER_MODULES : LOCAL_MODULES)]) install();
}
