import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { isIP } from 'node:net';
import { type Response as Entry, Reader } from 'mmdb-lib';

/** Finds the country of an IP address in a local database, so that no address is sent anywhere. */

const DATABASE = '@ip-location-db/geo-whois-asn-country-mmdb/geo-whois-asn-country.mmdb';

let reader: Reader<Entry> | undefined;

/** The two-letter code of the country, if it is known. An IPv6 network is given as its first half. */
export function countryOf(network: string): string | undefined {
  const address = network.includes(':') && !isIP(network) ? `${network}::` : network.replace(/^::ffff:/, '');
  if (!isIP(address)) return undefined;
  reader ??= new Reader(readFileSync(createRequire(import.meta.url).resolve(DATABASE)));
  return (reader.get(address) as { country_code?: string } | null)?.country_code;
}
