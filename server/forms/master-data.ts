/*
 * Forms of the master data that other records refer to by id or code: accounts, contacts,
 * employees, projects, items, warehouses and categories. All but the account spread the same
 * `names` first and add fields of their own. References, such as the accounts of a category, are
 * checked as text and not looked up. Where a choice is `nullish`, a missing value and null both
 * pass, so readers need a default for it.
 */
import { z } from 'zod';
import type {
  Account,
  AssetCategory,
  Contact,
  Employee,
  Item,
  ItemCategory,
  Project,
  Warehouse,
} from '../../src/ledger/records.ts';
import { flag, formOf, maybe, text } from './form.ts';
import { employeeDocument } from './hr.ts';

/**
 * Shared by the forms below that have an id. `min(1)` refuses an empty id, while `code` has no
 * such minimum. A form that lists one of these names after the spread would replace the check.
 */
const names = { id: text.min(1), code: text, ar: text, en: text, active: maybe.flag };

/**
 * Accounts have no id: the code identifies them and so must not be empty. `parent` and `role` can
 * be null but are not optional. `hr` is a literal: 1, null and a missing value pass, while true
 * and 0 fail. The kinds in `empKind` are the same three names as the members of `accs` in the
 * employee form.
 */
export const account = formOf<Account>()({
  code: text.min(1),
  parent: text.nullable(),
  type: z.enum(['asset', 'liability', 'equity', 'revenue', 'expense']),
  ar: text,
  en: text,
  postable: flag,
  active: flag,
  role: text.nullable(),
  cash: maybe.flag,
  direct: maybe.flag,
  emp: maybe.text,
  empKind: z.enum(['cur', 'adv', 'cust']).nullish(),
  hr: z.literal(1).nullish(),
  fa: maybe.text,
  faCat: maybe.text,
  converted: maybe.flag,
  cat18: z.enum(['op', 'inv', 'fin', 'tax', 'disc']).nullish(),
});

/**
 * Customers and suppliers share this form, and `kind` tells them apart.
 */
export const contact = formOf<Contact>()({
  ...names,
  aiNew: maybe.flag,
  kind: z.enum(['customer', 'supplier']),
  country: maybe.text,
  vat: maybe.text,
  cr: maybe.text,
  phone: maybe.text,
  email: maybe.text,
  address: maybe.text,
  city: maybe.text,
  naBuilding: maybe.text,
  naStreet: maybe.text,
  naDistrict: maybe.text,
  naPostal: maybe.text,
  naAdditional: maybe.text,
  naUnit: maybe.text,
  naShort: maybe.text,
  terms: maybe.number,
  limit: maybe.number,
  iban: maybe.text,
  rep: maybe.text,
  pl: maybe.text,
  storeDefault: maybe.flag,
  src: maybe.text,
  member: maybe.flag,
  memberId: maybe.text,
  walkin: maybe.flag,
});

/**
 * Days such as `hire` and `birth` go through the text check here, not through a day check.
 * `gender` can also be '', so code must treat '', null and a missing value alike as not given.
 * `NonNullable` is needed as `accs` is optional in the type, and the form describes the object
 * itself.
 */
export const employee = formOf<Employee>()({
  ...names,
  nat: maybe.text,
  title: maybe.text,
  titleEn: maybe.text,
  dept: maybe.text,
  proj: maybe.text,
  cc: maybe.text,
  basic: maybe.number,
  housing: maybe.number,
  transport: maybe.number,
  other: maybe.number,
  hire: maybe.text,
  end: maybe.text,
  iban: maybe.text,
  gosi: maybe.flag,
  gosiNew: maybe.flag,
  itaxOff: maybe.flag,
  dependants: maybe.flag,
  accs: formOf<NonNullable<Employee['accs']>>()({ cur: maybe.text, adv: maybe.text, cust: maybe.text }).nullish(),
  gender: z.enum(['M', 'F', '']).nullish(),
  birth: maybe.text,
  idNo: maybe.text,
  idExpiry: maybe.text,
  passportNo: maybe.text,
  passportExpiry: maybe.text,
  phone: maybe.text,
  email: maybe.text,
  deptId: maybe.text,
  mgr: maybe.text,
  shift: maybe.text,
  site: maybe.text,
  remote: maybe.flag,
  contractType: z.enum(['unlimited', 'limited']).nullish(),
  contractEnd: maybe.text,
  probationEnd: maybe.text,
  docs: z.array(employeeDocument).nullish(),
  annualDays: maybe.number,
  leaveOpen: maybe.number,
  leaveOpenDate: maybe.text,
  settled: maybe.text,
});

export const project = formOf<Project>()({
  ...names,
  ct: maybe.text,
  cc: maybe.text,
  start: maybe.text,
  end: maybe.text,
  budget: maybe.number,
  status: z.enum(['active', 'closed']).nullish(),
});

/**
 * In `packs`, the type of one pack is taken from the list in `Item`. A pack needs a code and a
 * numeric quantity: { code: 'B12', qty: 12 } passes, and a quantity of '12' fails.
 */
export const item = formOf<Item>()({
  ...names,
  type: z.enum(['stock', 'service']),
  cat: maybe.text,
  tax: maybe.text,
  unit: maybe.text,
  unitAr: maybe.text,
  price: maybe.number,
  cost: maybe.number,
  revAcc: maybe.text,
  expAcc: maybe.text,
  reorder: maybe.number,
  barcode: maybe.text,
  packs: z.array(formOf<NonNullable<Item['packs']>[number]>()({ code: text, qty: z.number(), name: maybe.text })).nullish(),
  track: maybe.text,
  shelf: maybe.number,
});

export const warehouse = formOf<Warehouse>()({ ...names, city: maybe.text });

/**
 * `life` must be a number, so a category cannot leave it out; `perAsset` can be missing.
 */
export const assetCategory = formOf<AssetCategory>()({
  ...names,
  assetAcc: text,
  accAcc: text,
  expAcc: text,
  life: z.number(),
  perAsset: maybe.flag,
});

export const itemCategory = formOf<ItemCategory>()({ ...names, invAcc: text, cogsAcc: text, revAcc: text, adjAcc: text });
