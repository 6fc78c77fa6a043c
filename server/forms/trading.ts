/*
 * Forms of the trading records: price lists, landed costs, orders, payment links, reminders, till
 * payments, sales reps and leads. Related records are named by text fields, which are not looked
 * up here. Totals are checked as amounts and not worked out again from their lines. `tillSettings`
 * is also a part of the company settings, so a change to it affects what settings.ts accepts.
 */
import { z } from 'zod';
import type { Reminder } from '../../src/trading/collecting/messages.rules.ts';
import type { PaymentLink } from '../../src/trading/collecting/payment-links.rules.ts';
import type { ImportCost, LandedCost, LandedLine } from '../../src/trading/landed-costs/landed-costs.rules.ts';
import type { Order, OrderLine } from '../../src/trading/orders/orders.rules.ts';
import type { LeadNote, Opportunity } from '../../src/trading/pipeline/leads.rules.ts';
import type { PriceList, PriceListRow } from '../../src/trading/prices/price-lists.rules.ts';
import type { SalesRep } from '../../src/trading/reps/sales-reps.rules.ts';
import type { PosPayment, PosSettings } from '../../src/trading/till/till.rules.ts';
import { amount, blank, code, count, flag, formOf, id, maybe, moment, notNegative, percentage, text } from './form.ts';

/**
 * `from` and `to` have different checks, `blank.day` and `blank.lastDay`, so the two are not
 * interchangeable. Their order is not compared.
 */
export const priceList = formOf<PriceList>()({
  id,
  code,
  ar: text,
  en: text,
  adj: amount,
  from: blank.day,
  to: blank.lastDay,
  active: flag,
  rows: z.array(formOf<PriceListRow>()({ item: text, min: notNegative, price: notNegative })),
});

/**
 * The refinement of `grns` refuses a receipt named twice: ['a', 'b', 'a'] makes a set of 2 from a
 * list of 3. An empty list passes it.
 */
export const landedCost = formOf<LandedCost>()({
  id,
  no: code,
  date: blank.day,
  grns: z.array(text).refine((receipts) => new Set(receipts).size === receipts.length),
  nth: z.array(count),
  basis: z.enum(['value', 'qty', 'eq']),
  costs: z.array(formOf<ImportCost>()({ d: text, acc: text, amt: amount })),
  total: amount,
  lines: z.array(formOf<LandedLine>()({ item: text, wh: text, share: amount, stock: amount, sold: amount })),
  bill: maybe.text,
  je: text,
  status: z.enum(['posted', 'cancelled']),
});

const orderLine = formOf<OrderLine>()({
  item: text,
  desc: text,
  qty: amount,
  price: amount,
  disc: percentage,
  tax: text,
  acc: maybe.text,
  proj: maybe.text,
});

/**
 * One form serves all three kinds, with one list of statuses. It does not tie a status to a kind,
 * so code that changes the status must know which ones suit the order.
 */
export const order = formOf<Order>()({
  id,
  no: code,
  kind: z.enum(['qt', 'so', 'po']),
  status: z.enum(['draft', 'sent', 'accepted', 'rejected', 'ordered', 'received', 'invoiced', 'billed', 'closed', 'cancelled']),
  at: moment,
  by: text,
  ct: text,
  date: blank.day,
  valid: blank.day,
  proj: text,
  ref: text,
  notes: text,
  wh: maybe.text,
  lines: z.array(orderLine),
  from: maybe.text,
  so: maybe.text,
  inv: maybe.text,
  grn: maybe.text,
  bill: maybe.text,
});

/**
 * `provider` has a single value, so another provider needs a change here. `status` is open text
 * rather than a list, so code must expect values that it does not know.
 */
export const paymentLink = formOf<PaymentLink>()({
  provider: z.literal('moyasar'),
  id: text,
  url: text,
  status: text,
  amount,
  at: moment,
  by: text,
  paid: maybe.amount,
  fee: maybe.amount,
  paidAt: maybe.moment,
  payment: maybe.text,
  posted: maybe.text,
});

/**
 * `doc` names one document and `docs` can name several; the form accepts either, both or neither.
 */
export const reminder = formOf<Reminder>()({
  id,
  ct: text,
  doc: maybe.text,
  docs: z.array(text).nullish(),
  at: moment,
  by: text,
  via: z.literal('wa'),
  kind: z.enum(['inv', 'rem']),
});

/**
 * The four amounts are checked one by one; whether they add up is not worked out here.
 */
export const tillPayment = formOf<PosPayment>()({ cash: amount, card: amount, recv: amount, change: amount, by: text });

/**
 * The type is `Partial`, so a company can have set some of these and not others.
 */
export const tillSettings = formOf<Partial<PosSettings>>()({
  wh: maybe.text,
  cash: maybe.text,
  card: maybe.text,
  width: maybe.amount,
  neg: maybe.flag,
  footer: maybe.text,
});

export const salesRep = formOf<SalesRep>()({
  id,
  code,
  ar: text,
  en: text,
  phone: text,
  email: text,
  region: text,
  emp: text,
  comm: percentage,
  active: flag,
});

/**
 * `prob` can be '' as well as a percentage, so it must be tested before it is used in a
 * calculation. 0 is a real value and not the same as ''. The form does not ask for `lostWhy` or
 * `closed` according to `stage`. Notes may come without an id, so code cannot rely on one to find
 * a note.
 */
export const opportunity = formOf<Opportunity>()({
  id,
  co: text,
  name: text,
  phone: text,
  email: text,
  src: z.enum(['ref', 'web', 'social', 'event', 'call', 'tender', 'other']),
  stage: z.enum(['new', 'contact', 'qual', 'prop', 'nego', 'won', 'lost']),
  value: notNegative,
  prob: z.union([percentage, z.literal('')]),
  nextAct: text,
  nextDate: blank.day,
  lostWhy: text,
  created: moment,
  owner: text,
  notes: z.array(formOf<LeadNote>()({ id: maybe.text, at: moment, by: text, t: text })),
  closed: maybe.day,
  ct: maybe.text,
});
