import { addDays, todayISO } from '../dates.ts';
import type { Contact } from '../records.ts';

/** The due date that follows from the payment terms of a party. */
export const dueFor = (party: Readonly<Contact> | undefined, date: string): string =>
  addDays(date || todayISO(), party?.terms ?? 0);
