import type { LookupAddress } from 'node:dns';
import { lookup, Resolver } from 'node:dns/promises';
import { request as plainRequest } from 'node:http';
import { request as secureRequest } from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import { ltr } from '../../src/kernel/texts.ts';
import { Refusal } from '../refusals.ts';
import { networksFrom } from './addresses.ts';

/**
 * Requests to addresses that users have entered. Only public addresses are allowed: otherwise, users could reach
 * services inside the server's own network.
 */

const LIMIT_MS = 10_000;

/** Networks that are not private but reserved, or that lead back to private addresses. */
const SPECIAL = networksFrom(
  '0.0.0.0/8, 10.0.0.0/8, 100.64.0.0/10, 127.0.0.0/8, 169.254.0.0/16, 172.16.0.0/12, 192.0.0.0/24, 192.0.2.0/24, ' +
    '192.88.99.0/24, 192.168.0.0/16, 198.18.0.0/15, 198.51.100.0/24, 203.0.113.0/24, 224.0.0.0/3, ' +
    '2001::/23, 2001:db8::/32, 2002::/16, 3fff::/20',
);
const GLOBAL_IPV6 = networksFrom('2000::/3');

export function isPublicAddress(address: string): boolean {
  if (isIP(address) === 4) return !SPECIAL?.check(address, 'ipv4');
  return !!GLOBAL_IPV6?.check(address, 'ipv6') && !SPECIAL?.check(address, 'ipv6');
}

/** Names that only resolve within a local network. */
const LOCAL_NAME = /^[^.:]+\.?$|\.(local|localhost|internal)\.?$/;

/** A request that was not sent. `code` has the reason, as in network errors. */
class NotSent extends Error {
  readonly code: 'PRIVATE' | 'ENOTFOUND';
  constructor(code: NotSent['code'], address: string) {
    super(`${code} ${address}`);
    this.code = code;
  }
}

type Resolve = (name: string) => Promise<LookupAddress[]>;

const nameServers = new Resolver({ timeout: 3000, tries: 2 });

/** Asks the name servers directly: the system's own lookup would block a thread until the slowest one answers. */
const resolvePublic: Resolve = async (name) => {
  const answers = await Promise.allSettled([nameServers.resolve4(name), nameServers.resolve6(name)]);
  return answers.flatMap((answer, index) =>
    answer.status === 'fulfilled' ? answer.value.map((address) => ({ address, family: index ? 6 : 4 })) : [],
  );
};

interface OutsideOptions {
  /** Also takes http:// and private addresses: for tests. */
  anywhere?: boolean | undefined;
  resolve?: Resolve;
}

export function createOutgoing({
  anywhere = false,
  resolve = anywhere ? (name) => lookup(name, { all: true }) : resolvePublic,
}: OutsideOptions = {}) {
  async function addressesOf(name: string): Promise<LookupAddress[]> {
    const addresses = await resolve(name);
    if (!addresses.length) throw new NotSent('ENOTFOUND', name);
    if (!anywhere && !addresses.every(({ address }) => isPublicAddress(address))) throw new NotSent('PRIVATE', name);
    return addresses;
  }

  /** Checks the address that is actually connected to, as a name may resolve to another one after `check`. */
  const publicLookup: LookupFunction = (name, { all }, done) => {
    addressesOf(name).then(
      (addresses) => {
        const [{ address, family }] = addresses as [LookupAddress];
        if (all) done(null, addresses);
        else done(null, address, family);
      },
      (error) => done(error, '', 0),
    );
  };

  /** Refuses anything but the address of a public server. */
  async function check(text: string): Promise<void> {
    const url = URL.canParse(text) ? new URL(text) : undefined;
    if (url?.protocol !== 'https:' && !(anywhere && url?.protocol === 'http:'))
      throw new Refusal(422, `أدخل رابطاً يبدأ بـ ${ltr('https://')}`, 'Enter an address that begins with https://');
    if (anywhere) return;
    const host = hostOf(url);
    // Accept names that don't resolve yet: users may enter the address before the server is set up.
    const addresses = isIP(host) ? [host] : (await resolve(host).catch(() => [])).map(({ address }) => address);
    if (LOCAL_NAME.test(host) || !addresses.every(isPublicAddress))
      throw new Refusal(422, 'هذا العنوان داخل شبكة خاصة', 'This address is in a private network');
  }

  /** Posts the body and returns the status of the answer. Doesn't follow redirects. */
  async function post(address: string, headers: Record<string, string>, body: string): Promise<number> {
    const url = new URL(address);
    // `publicLookup` isn't called for a plain IP address.
    if (!anywhere && isIP(hostOf(url)) && !isPublicAddress(hostOf(url))) throw new NotSent('PRIVATE', address);
    const request = url.protocol === 'https:' ? secureRequest : plainRequest;
    return new Promise((resolve, reject) => {
      const options = {
        method: 'POST',
        headers: { 'User-Agent': 'Tarqel', 'Content-Length': Buffer.byteLength(body), ...headers },
        lookup: publicLookup,
        agent: false,
        signal: AbortSignal.timeout(LIMIT_MS),
      };
      const sent = request(url, options, (response) => {
        resolve(response.statusCode ?? 0);
        response.destroy();
      });
      sent.on('error', reject);
      sent.end(body);
    });
  }

  return { check, post };
}

/** The host without the brackets around an IPv6 address. */
const hostOf = ({ hostname }: URL): string => hostname.replace(/^\[|\]$/g, '');

declare module '../endpoint.ts' {
  interface Server {
    outgoing: ReturnType<typeof createOutgoing>;
  }
}
