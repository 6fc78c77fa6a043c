/** The topics and levels of articles, in the order in which the index shows them. */

type Name = readonly [ar: string, en: string];

/**
 * Names are looked up by key, and the type accepts a key of any spelling, so the compiler won't
 * catch a misspelt topic. Moving a line moves the topic, since an object keeps its text keys in
 * the order written; a key such as "1" would jump ahead of the rest.
 */
export const TOPICS: Readonly<Record<string, Name>> = {
  basics: ['الأساسيات', 'Basics'],
  closing: ['القيود والإقفال', 'Entries and closing'],
  statements: ['القوائم المالية', 'Financial statements'],
  analysis: ['التحليل والنسب', 'Analysis and ratios'],
  costs: ['التكاليف والموازنات', 'Costs and budgets'],
  ifrs: ['المعايير الدولية', 'IFRS'],
  tax: ['الضرائب والزكاة', 'Tax and zakat'],
  people: ['الرواتب والموظفون', 'Payroll and people'],
};

/**
 * Runs from the easiest level to the hardest, and a new level belongs at its place between them.
 */
export const LEVELS: Readonly<Record<string, Name>> = {
  beginner: ['مستوى مبتدئ', 'Beginner'],
  intermediate: ['مستوى متوسط', 'Intermediate'],
  advanced: ['مستوى متقدم', 'Advanced'],
};

/** The groups of the help centre. */
export const HELP_GROUPS: Readonly<Record<string, Name>> = {
  start: ['البداية', 'Getting started'],
  sales: ['المبيعات والتحصيل', 'Sales and receipts'],
  purchases: ['المشتريات والمخزون', 'Purchases and stock'],
  people: ['الموظفون والرواتب', 'People and payroll'],
  books: ['المحاسبة والإقفال', 'Accounting and closing'],
  projects: ['المشاريع والتكاليف', 'Projects and costs'],
  system: ['النظام والأمان', 'System and security'],
};
