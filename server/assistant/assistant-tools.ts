/*
 * Describes to the model server what the model may ask for. The helper turns two lists of
 * described inputs into a JSON schema of texts and marks the first list as required. That schema
 * works twice: the model reads it, and inputOf in assistant-turns.ts drops undeclared inputs and
 * refuses calls that lack a required one. Limits such as "One of vat, cr, phone" are just words in
 * a description, so the page has to check the values. The offer of the support team stands apart
 * from both lists, because nextTurn adds it itself and answers its calls without the page.
 */
import type { Tool } from '../ai/model.ts';

/** The tools that the assistant may ask a page to run. The page decides what they do and asks the user before any change. */

type Inputs = Readonly<Record<string, string>>;

/** A tool whose inputs are texts, each with its description. */
const tool = (name: string, description: string, needed: Inputs = {}, optional: Inputs = {}): Tool => ({
  type: 'function',
  function: {
    name,
    description,
    parameters: {
      type: 'object',
      properties: Object.fromEntries(
        Object.entries({ ...needed, ...optional }).map(([key, meaning]) => [key, { type: 'string', description: meaning }]),
      ),
      required: Object.keys(needed),
      additionalProperties: false,
    },
  },
});

/**
 * Shared by check_access and open_screen, so both expect the same kind of value. The model finds
 * the routes in the list that instructionsFor writes. A text that names no screen still passes
 * inputOf, which tests presence and type, not meaning.
 */
const SCREEN = 'Route of the screen, such as sales, bills, journal or setup';
/**
 * Describes query in contact_info and update_contact. As query is required there,
 * {"field":"phone","value":"1"} doesn't reach the page: inputOf returns undefined, and nextTurn
 * tells the model what was wrong. An empty text would pass, since only null and absence count as
 * missing.
 */
const PARTY = 'Code, VAT number or name of the customer or supplier';

/** Tools of the application while a company is open. */
export const APP_TOOLS: readonly Tool[] = [
  tool('check_access', 'Tells whether the user may open a screen, and which permission is missing.', { screen: SCREEN }),
  tool(
    'find_document',
    'Reads an invoice, bill, receipt, payment or journal entry: state, balance, why it can or cannot be edited.',
    {
      number: 'Number or reference of the document',
    },
  ),
  tool('account_info', 'Reads an account of the chart of accounts with its balance.', { query: 'Code or name of the account' }),
  tool('contact_info', 'Reads a customer or supplier with balance, payments in advance, credit limit and overdue invoices.', {
    query: PARTY,
  }),
  tool('company_status', 'Reads the settings of the company, its draft entries, pending approvals and alerts.'),
  tool(
    'open_screen',
    'Opens a screen for the user, and a document on it.',
    { screen: SCREEN },
    { number: 'Number of the document to open' },
  ),
  tool('post_draft_entry', 'Posts a draft journal entry, or sends it for approval.', { number: 'Id or number of the entry' }),
  tool('update_company_info', 'Changes one detail of the company.', {
    field: 'One of vat, cr, phone, email, address, addressEn, city, ar (Arabic name), en (English name)',
    value: 'The new value',
  }),
  tool('update_contact', 'Changes one detail of a customer or supplier.', {
    query: PARTY,
    field: 'One of vat, cr, phone, email, limit (credit limit), active (yes or no)',
    value: 'The new value',
  }),
  tool('set_lock_date', 'Locks all periods up to a date, or removes the lock.', {
    date: 'The last locked day as YYYY-MM-DD; empty to remove the lock',
  }),
  tool(
    'update_branding',
    'Changes the look of printed forms and exports.',
    {},
    {
      color: 'Main colour as #RRGGBB',
      accent: 'Accent colour as #RRGGBB',
      negative: 'Negative numbers: minus or paren',
      footer: 'Text at the foot of printed forms',
      remove_logo: 'yes to remove the logo',
    },
  ),
  tool('apply_country_settings', 'Applies the tax, social insurance and currency settings of a country again.', {
    country: 'Two-letter code of the country, such as SA, AE or OM',
  }),
];

/** The tool of the public website. */
export const SITE_TOOLS: readonly Tool[] = [
  tool(
    'prepare_trial_request',
    'Shows the visitor a request for a free trial, filled in with what is known. The visitor completes and sends it.',
    {},
    {
      name: 'Name of the visitor',
      company: 'Name of the company',
      phone: 'Mobile number',
      email: 'Email address',
      size: 'Number of employees: 1-10, 11-50, 51-200, 201-500 or 500+',
      interest: 'acc (accounting), hr (human resources), both, or bk (bookkeeping service)',
      notes: 'What else the visitor has said that helps the team',
      city: 'City',
      role: 'Position of the visitor',
      country: 'Country',
    },
  ),
];

/** Answered by the server: the page then offers the support team. */
export const HAND_OFF = tool(
  'hand_off',
  'Offers the user to pass the conversation to the support team. Use it when you cannot help or when the user asks for a person.',
);
