import { z } from 'zod';
import type { Reminder } from '../../src/trading/collecting/messages.rules.ts';
import type { PaymentLink } from '../../src/trading/collecting/payment-links.rules.ts';
import type { ImportCost, LandedCost, LandedLine } from '../../src/trading/landed-costs/landed-costs.rules.ts';
import type { Order, OrderLine } from '../../src/trading/orders/orders.rules.ts';
import type { LeadNote, Opportunity } from '../../src/trading/pipeline/leads.rules.ts';
import type { PriceList, PriceListRow } from '../../src/trading/prices/price-lists.rules.ts';
import type { SalesRep } from '../../src/trading/reps/sales-reps.rules.ts';
import type { PosPayment, PosSettings } from '../../src/trading/till/till.rules.ts';
import { flag, formOf, maybe, number, text } from './form.ts';

export const priceList = formOf<PriceList>()({
  id: text.min(1),
  code: text,
  ar: text,
  en: text,
  adj: number,
  from: text,
  to: text,
  active: flag,
  rows: z.array(formOf<PriceListRow>()({ item: text, min: number, price: number })),
});

export const landedCost = formOf<LandedCost>()({
  id: text.min(1),
  no: text,
  date: text,
  grns: z.array(text),
  nth: z.array(number),
  basis: z.enum(['value', 'qty', 'eq']),
  costs: z.array(formOf<ImportCost>()({ d: text, acc: text, amt: number })),
  total: number,
  lines: z.array(formOf<LandedLine>()({ item: text, wh: text, share: number, stock: number, sold: number })),
  je: text,
  status: z.enum(['posted', 'cancelled']),
});

const orderLine = formOf<OrderLine>()({
  item: text,
  desc: text,
  qty: number,
  price: number,
  disc: number,
  tax: text,
  acc: maybe.text,
  proj: maybe.text,
});

export const order = formOf<Order>()({
  id: text.min(1),
  no: text,
  kind: z.enum(['qt', 'so', 'po']),
  status: z.enum(['draft', 'sent', 'accepted', 'rejected', 'ordered', 'received', 'invoiced', 'billed', 'closed', 'cancelled']),
  at: text,
  by: text,
  ct: text,
  date: text,
  valid: text,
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

export const paymentLink = formOf<PaymentLink>()({
  provider: z.literal('moyasar'),
  id: text,
  url: text,
  status: text,
  amount: number,
  at: text,
  by: text,
  paid: maybe.number,
  fee: maybe.number,
  paidAt: maybe.text,
  payment: maybe.text,
  posted: maybe.text,
});

export const reminder = formOf<Reminder>()({
  id: text.min(1),
  ct: text,
  doc: maybe.text,
  docs: z.array(text).nullish(),
  at: text,
  by: text,
  via: z.literal('wa'),
  kind: z.enum(['inv', 'rem']),
});

export const tillPayment = formOf<PosPayment>()({ cash: number, card: number, recv: number, change: number, by: text });

export const tillSettings = formOf<Partial<PosSettings>>()({
  wh: maybe.text,
  cash: maybe.text,
  card: maybe.text,
  width: maybe.number,
  neg: maybe.flag,
  footer: maybe.text,
});

export const salesRep = formOf<SalesRep>()({
  id: text.min(1),
  code: text,
  ar: text,
  en: text,
  phone: text,
  email: text,
  region: text,
  emp: text,
  comm: number,
  active: flag,
});

export const opportunity = formOf<Opportunity>()({
  id: text.min(1),
  co: text,
  name: text,
  phone: text,
  email: text,
  src: z.enum(['ref', 'web', 'social', 'event', 'call', 'tender', 'other']),
  stage: z.enum(['new', 'contact', 'qual', 'prop', 'nego', 'won', 'lost']),
  value: number,
  prob: z.union([number, z.literal('')]),
  nextAct: text,
  nextDate: text,
  lostWhy: text,
  created: text,
  owner: text,
  notes: z.array(formOf<LeadNote>()({ id: maybe.text, at: text, by: text, t: text })),
  closed: maybe.text,
  ct: maybe.text,
});
