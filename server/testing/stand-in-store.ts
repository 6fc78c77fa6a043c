/*
 * Keeps uploaded files in memory and gives them back under the same path. Each request is read
 * whole and passes through `faultOf`, which recalculates the signature with the shared secret; a
 * fault becomes a 403 with an XML message. Tests look into `files`, and set `state.refusal` to
 * make a running store refuse.
 */
import { createHash, createHmac } from 'node:crypto';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';

/**
 * A simulated off-site store for tests, with the parts of the S3 protocol that backups use. Refuses requests without a
 * valid signature.
 */

const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');
/**
 * Gives raw bytes instead of hex, because each result is the key of the next round.
 */
const hmac = (key: string | Buffer, text: string): Buffer => createHmac('sha256', key).update(text).digest();

/** The signature that a request must have (version 4), calculated from its method, address and signed headers. */
function signatureOf({ method, url = '', headers }: IncomingMessage, secret: string): string {
  // The scope is what follows the access key in the credential: date, region, service and a fixed
  // ending, separated by slashes.
  const [, scope = '', signed = ''] =
    /Credential=[^/]+\/([^,]+), ?SignedHeaders=([^,]+),/.exec(headers.authorization ?? '') ?? [];
  const lines = signed.split(';').map((name) => `${name}:${String(headers[name] ?? '').trim()}\n`);
  // The third line is the place of the query and stays empty. Each header line ends with a line
  // break, so joining adds the blank line that the protocol requires after the headers.
  const request = [method, url, '', lines.join(''), signed, headers['x-amz-content-sha256']].join('\n');
  const text = ['AWS4-HMAC-SHA256', headers['x-amz-date'], scope, sha256(request)].join('\n');
  // Derives the signing key: the secret signs the first part of the scope, and each result signs
  // the next part.
  const key = scope.split('/').reduce<string | Buffer>((key, part) => hmac(key, part), `AWS4${secret}`);
  return hmac(key, text).toString('hex');
}

export async function startStore({ key, secret }: { key: string; secret: string }) {
  const files = new Map<string, Buffer>();
  /** When this is set, all requests are refused with this reason. */
  const state = { refusal: '' };

  function faultOf(request: IncomingMessage, body: Buffer): string {
    const { authorization = '' } = request.headers;
    if (!authorization.includes(`Credential=${key}/`)) return 'The access key is unknown';
    if (!authorization.endsWith(`Signature=${signatureOf(request, secret)}`)) return 'The signature does not match';
    // An empty text means no fault. Only uploads have a body whose length and checksum need
    // checking first.
    if (request.method !== 'PUT') return state.refusal;
    if (Number(request.headers['content-length']) !== body.length) return 'The length is missing';
    const isWhole = request.headers['content-md5'] === createHash('md5').update(body).digest('base64');
    return isWhole ? state.refusal : 'The checksum does not match';
  }

  const server = createServer(async (request, response) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    const body = Buffer.concat(parts);
    const fault = faultOf(request, body);
    const name = request.url ?? '';
    if (fault) response.writeHead(403).end(`<Error><Message>${fault}</Message></Error>`);
    else if (request.method === 'PUT') {
      // A second upload to the same path replaces the first.
      files.set(name, body);
      response.end();
    } else if (files.has(name)) response.end(files.get(name));
    else response.writeHead(404).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/backups`,
    files,
    state,
    close: () => server.close(),
  };
}
