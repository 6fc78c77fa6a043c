/*
 * Gathers the `install` functions of the program's modules and runs them in a fixed order. The
 * arrays below set that order; the imports are merely sorted by path. `installAll` runs the common
 * list first and then that of the edition, so the additions find the common modules in place. Each
 * function is renamed here because the modules export it under the same name. The module of
 * waiting sales gives two: one for both editions, and `installAgain` for the server edition only.
 * A new module needs an import and a place in a list, below those whose definitions it wraps.
 */
import { install as demo } from '../assistant/demo-company/demo.ts';
import { install as guidance } from '../assistant/explanations/guidance.ts';
import { install as gettingStarted } from '../assistant/first-steps/getting-started.ts';
import { install as assistant } from '../assistant/widget.ts';
import { install as platformPeople } from '../bookkeeping/desk/desk-menu.ts';
import { install as bookkeeping } from '../bookkeeping/service/service-menu.ts';
import { install as start } from '../cloud/boot.ts';
import { install as connection } from '../cloud/connection.ts';
import { install as indicator } from '../cloud/indicator.ts';
import { install as installable } from '../cloud/installable.ts';
import { install as notices } from '../cloud/notices.ts';
import { install as resetLinks } from '../cloud/session/password-reset.ts';
import { install as session } from '../cloud/session/session.ts';
import { install as signInGate } from '../cloud/session/sign-in-gate.ts';
import { install as liveUpdates } from '../cloud/sync/live-updates.ts';
import { install as assets } from '../documents/assets/assets-screen.ts';
import { install as depreciation } from '../documents/assets/depreciation-screen.ts';
import { install as bills } from '../documents/bills/bills-screen.ts';
import { install as currencies } from '../documents/currencies/currencies.ts';
import { install as currencySettings } from '../documents/currencies/currency-settings.ts';
import { install as settlement } from '../documents/currencies/exchange-dialogs.ts';
import { install as firstParty } from '../documents/first-party.ts';
import { install as journal } from '../documents/journal/journal-screen.ts';
import { install as lines } from '../documents/lines/lines.ts';
import { install as onAccount } from '../documents/on-account.ts';
import { install as payroll } from '../documents/payroll/payroll-screen.ts';
import { install as sales } from '../documents/sales/sales-screen.ts';
import { install as stock } from '../documents/stock/stock-screen.ts';
import { install as vat } from '../documents/vat-screen.ts';
import { install as vouchers } from '../documents/vouchers/vouchers-screen.ts';
import { install as accruals } from '../extensions/accruals.ts';
import { install as cashForecast } from '../extensions/cash-forecast/cash-forecast-screen.ts';
import { install as consolidation } from '../extensions/consolidation/consolidation-menu.ts';
import { install as costing } from '../extensions/costing-settings.ts';
import { install as leases } from '../extensions/leases/leases-menu.ts';
import { install as prepaid } from '../extensions/prepaid/prepaid-menu.ts';
import { install as recurring } from '../extensions/recurring/recurring-screen.ts';
import { install as withholding } from '../extensions/withholding/withholding.ts';
import { install as zakat } from '../extensions/zakat/zakat-screen.ts';
import { install as complianceAlert } from '../hr/compliance/compliance-alert.ts';
import { install as countryLabels } from '../hr/country-labels.ts';
import { install as departments } from '../hr/employees/department-form.ts';
import { install as employeeAccounts } from '../hr/employees/employee-accounts.ts';
import { install as employeeChecks } from '../hr/employees/employee-checks.ts';
import { install as hrMenu } from '../hr/menu.ts';
import { install as advances } from '../hr/pay/advances.ts';
import { install as payrollButtons } from '../hr/pay/payroll-buttons.ts';
import { install as payrollLink } from '../hr/pay/payroll-link.ts';
import { install as portal } from '../hr/portal/portal-start.ts';
import { install as payrollForms } from '../hr/print/payroll-forms.ts';
import { install as activityChoice } from '../industries/activity-choice.ts';
import { install as addOnSettings } from '../industries/add-on-settings.ts';
import { install as clubInvoices } from '../industries/club/club-invoices.ts';
import { install as club } from '../industries/club/club-menu.ts';
import { install as contracts } from '../industries/contracts/contracts-menu.ts';
import { install as storageMenu } from '../industries/storage/storage-menu.ts';
import { install as intake } from '../intake/menu.ts';
import { install as startOver } from '../local/start-over.ts';
import { install as managementAlerts } from '../management/alerts.ts';
import { install as allocatedCosts } from '../management/cost-centres/allocated-costs.ts';
import { install as costCentreEditor } from '../management/cost-centres/cost-centre-editor.ts';
import { install as managementDashboards } from '../management/dashboards.ts';
import { install as managementMenu } from '../management/menu.ts';
import { install as productionDocuments } from '../management/production/order-documents.ts';
import { install as projectMaster } from '../management/projects/project-master.ts';
import { install as studies } from '../management/studies/studies-menu.ts';
import { install as payrollSpread } from '../management/timesheets/payroll-spread.ts';
import { install as attachmentPanel } from '../output/attachments/attachment-panel.ts';
import { install as attachmentViewer } from '../output/attachments/attachment-viewer.ts';
import { install as attachments } from '../output/attachments/attachments.ts';
import { install as attachmentRegister } from '../output/attachments/attachments-screen.ts';
import { install as branding } from '../output/forms/branding-settings.ts';
import { install as documentForms } from '../output/forms/document-forms.ts';
import { install as qr } from '../output/forms/qr.ts';
import { install as reportForm } from '../output/forms/report-form.ts';
import { install as dataImport } from '../output/import/import-menu.ts';
import { install as print } from '../output/print/print.ts';
import { install as statementsPack } from '../output/print/statements-pack.ts';
import { install as exports } from '../output/workbooks/exports.ts';
import { install as subscriptionButton } from '../platform/billing/subscription-button.ts';
import { install as operatorConsole } from '../platform/console-screen.ts';
import { install as developers } from '../platform/developers/developers-menu.ts';
import { install as keysOfUser } from '../platform/developers/keys-of-user.ts';
import { install as operations } from '../platform/operations/operations-menu.ts';
import { install as signUp } from '../platform/sign-up/sign-up-menu.ts';
import { install as subscriberCard } from '../platform/subscriber-card.ts';
import { install as subscriberForm } from '../platform/subscriber-form.ts';
import { install as reports } from '../reports/catalogue.ts';
import { install as alerts } from '../reports/dashboards/alerts.ts';
import { install as dashboard } from '../reports/dashboards/dashboard-screen.ts';
import { install as ratios } from '../reports/ratios/ratio-report.ts';
import { install as reportCharts } from '../reports/report-charts.ts';
import { install as agingReport } from '../reports/reports/aging.ts';
import { install as assetRegister } from '../reports/reports/asset-register.ts';
import { install as cashFlow } from '../reports/reports/cash-flow.ts';
import { install as generalLedger } from '../reports/reports/general-ledger.ts';
import { install as partyStatement } from '../reports/reports/party-statement.ts';
import { install as payrollSummary } from '../reports/reports/payroll-summary.ts';
import { install as position } from '../reports/reports/position.ts';
import { install as profit } from '../reports/reports/profit.ts';
import { install as profitCategory } from '../reports/reports/profit-category.ts';
import { install as projectProfit } from '../reports/reports/project-profit.ts';
import { install as stockReports } from '../reports/reports/stock-reports.ts';
import { install as trialBalance } from '../reports/reports/trial-balance.ts';
import { install as accounts } from '../shell/accounts/accounts-screen.ts';
import { install as dispatch } from '../shell/dispatch.ts';
import { install as assetCategories } from '../shell/master-data/asset-categories-screen.ts';
import { install as contacts } from '../shell/master-data/contacts-screen.ts';
import { install as countries } from '../shell/master-data/countries.ts';
import { install as itemCategories } from '../shell/master-data/item-categories-screen.ts';
import { install as items } from '../shell/master-data/items-screen.ts';
import { install as master } from '../shell/master-data/master.ts';
import { install as warehouses } from '../shell/master-data/warehouses-screen.ts';
import { install as moduleKit } from '../shell/module-kit.ts';
import { install as navigation } from '../shell/navigation.ts';
import { install as prompts } from '../shell/prompt.ts';
import { install as auditTrail } from '../shell/settings/audit-screen.ts';
import { install as backup } from '../shell/settings/backup.ts';
import { install as companySettings } from '../shell/settings/company-settings.ts';
import { install as settings } from '../shell/settings/settings.ts';
import { install as approvals } from '../tenancy/approvals/approvals-screen.ts';
import { install as companies } from '../tenancy/companies.ts';
import { install as damagedRecords } from '../tenancy/damaged-banner.ts';
import { install as passwordReset } from '../tenancy/password-reset.ts';
import { install as recovery } from '../tenancy/recovery.ts';
import { install as signIn } from '../tenancy/sign-in.ts';
import { install as support } from '../tenancy/support.ts';
import { install as twoStep } from '../tenancy/two-step.ts';
import { install as userBox } from '../tenancy/user-box.ts';
import { install as users } from '../tenancy/users-screen.ts';
import { install as customerPortal } from '../trading/collecting/customer-portal-button.ts';
import { install as invoiceMessage } from '../trading/collecting/invoice-message.ts';
import { install as paymentAlert } from '../trading/collecting/payment-alert.ts';
import { install as paymentLinkButtons } from '../trading/collecting/payment-link-buttons.ts';
import { install as paymentLinks } from '../trading/collecting/payment-links.ts';
import { install as billedPrices } from '../trading/landed-costs/billed-prices.ts';
import { install as tradingMenu } from '../trading/menu.ts';
import { install as orderLinks } from '../trading/orders/order-links.ts';
import { install as pipelineAlert } from '../trading/pipeline/pipeline-alert.ts';
import { install as customerPrices } from '../trading/prices/customer-prices.ts';
import { install as repReport } from '../trading/reps/rep-report.ts';
import { install as salesRepMaster } from '../trading/reps/sales-rep-master.ts';
import { installAgain as deliverAgain, install as waitingSales } from '../trading/till/waiting-sales.ts';
import { install as assetTags } from '../warehouse/assets/asset-tag-buttons.ts';
import { install as stockCounts } from '../warehouse/counts/counts.ts';
import { install as handoverButtons } from '../warehouse/handover/handover-buttons.ts';
import { install as itemBarcodes } from '../warehouse/item-barcodes/item-barcode-fields.ts';
import { install as warehouseMenu } from '../warehouse/menu.ts';
import { install as scanButtons } from '../warehouse/scan/scan-buttons.ts';
import { install as scanner } from '../warehouse/scan/scanner.ts';
import { install as pickAgain } from '../warehouse/tracking/pick-again.ts';
import { install as stockAlerts } from '../warehouse/tracking/stock-alerts.ts';
import { install as tracking } from '../warehouse/tracking/tracking.ts';
import { install as trackingColumns } from '../warehouse/tracking/tracking-columns.ts';

/**
 * What the page starts with, in order. A module wraps what the modules above it define. Screens that are loaded when they
 * are opened are named by `onDemand` in one of these.
 */
const MODULES: readonly (() => void)[] = [
  dispatch,
  prompts,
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
  onAccount,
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
  productionDocuments,
  projectMaster,
  costCentreEditor,
  allocatedCosts,
  managementDashboards,
  studies,
  payrollSpread,
  tradingMenu,
  waitingSales,
  orderLinks,
  billedPrices,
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
  pickAgain,
  deliverAgain,
  portal,
  platformPeople,
  signInGate,
  installable,
  signUp,
  assistant,
  developers,
  keysOfUser,
  operations,
  start,
];

/** Added in the local edition. */
const LOCAL_MODULES: readonly (() => void)[] = [startOver];

/**
 * Chooses which modules are installed, not which are loaded: the imports above run the top-level
 * code of all of them in either edition. modules.test.ts builds on this. It imports the lists
 * without calling this function, and expects the collections, rules and references of the ledger
 * to equal those that the server's own import registers. What a module tells the ledger must
 * therefore happen while it is loaded; if it were moved into `install`, the page would lack it in
 * that comparison.
 */
export function installAll({ server }: { server: boolean }): void {
  // Calls run one after another and none is awaited, so what later modules build on must be in
  // place when an `install` returns. An error in one ends the loop and leaves the rest
  // uninstalled. If two modules wrap the same function, the lower one becomes the outer layer and
  // is entered first. With `server` true, `connection` follows directly on `gettingStarted`, and
  // `start` from cloud/boot.ts comes last, after all that it may need. With `server` false, only
  // `startOver` is added.
  for (const install of [...MODULES, ...(server ? SERVER_MODULES : LOCAL_MODULES)]) install();
}
