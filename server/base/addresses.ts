import { BlockList, isIP } from 'node:net';
import type { Context } from 'hono';

const ipVersion = (address: string): 'ipv4' | 'ipv6' => (isIP(address) === 6 ? 'ipv6' : 'ipv4');

/** Reads addresses and networks, separated by commas: `127.0.0.1, 10.0.0.0/8`. */
export function networksFrom(text: string): BlockList | undefined {
  const networks = new BlockList();
  for (const part of text.split(',').map((part) => part.trim())) {
    const [address = '', prefix] = part.split('/');
    if (!isIP(address)) return undefined;
    try {
      networks.addSubnet(address, prefix === undefined ? (isIP(address) === 6 ? 128 : 32) : Number(prefix), ipVersion(address));
    } catch {
      return undefined;
    }
  }
  return networks;
}

/** The network that belongs to one customer of a provider: for IPv6, the first 64 bits of the address. */
function networkOf(address: string): string {
  if (isIP(address) !== 6 || address.includes('.')) return address;
  const [start = '', end] = address.split('::');
  const groups = start.split(':').filter(Boolean);
  const last = end?.split(':').filter(Boolean) ?? [];
  return [...groups, ...Array(8 - groups.length - last.length).fill('0'), ...last].slice(0, 4).join(':');
}

/** The client's address: that of the connection, or the one that a trusted proxy reports. */
export function addressOf(c: Context, proxies: BlockList): string {
  const connection: string = c.env?.incoming?.socket.remoteAddress ?? '';
  const named = (c.req.header('X-Forwarded-For') ?? '').split(',').map((address) => address.trim());
  // Each proxy appends the address that called it. The addresses before the trusted ones may be forged.
  const isProxy = (address: string): boolean => isIP(address) > 0 && proxies.check(address, ipVersion(address));
  return networkOf([...named, connection].findLast((address) => address && !isProxy(address)) ?? connection);
}
