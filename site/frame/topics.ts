/** The topics and levels of articles, in the order in which the index shows them. */

type Name = readonly [ar: string, en: string];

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

export const LEVELS: Readonly<Record<string, Name>> = {
  beginner: ['مستوى مبتدئ', 'Beginner'],
  intermediate: ['مستوى متوسط', 'Intermediate'],
  advanced: ['مستوى متقدم', 'Advanced'],
};
