import { PLAT, type PlatformOwner, STAFF, SUPPORT, type User } from '../kernel/state.ts';
import { serviceNames } from './approvals/requests.rules.ts';
import type {} from './records.ts';

/** In support mode, changes carry the name of the operator's person, not that of the subscriber's user. */

/** The operator or accountant who works inside a subscriber's companies. */
export const svcWho = (): PlatformOwner | undefined =>
  SUPPORT ? [...(PLAT?.owners ?? []), ...(STAFF ? [STAFF] : [])].find(({ id }) => id === SUPPORT) : undefined;

/** The user of a session. In support mode that is a copy, so that the subscriber's list of users stays as it is. */
export function svcWrap(user: User): User {
  const person = svcWho();
  if (!person || user._svc) return user;
  const { id, username } = person;
  return { ...user, username, ...serviceNames(person), email: '', _svc: id };
}
