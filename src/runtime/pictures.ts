/** Gets pictures from the web for a page. Their addresses come from agents and strangers' texts. */
import { lookup } from 'node:dns';
import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { promisify } from 'node:util';
import { brotliDecompress, unzip } from 'node:zlib';

const MAX_BYTES = 20 * 1024 * 1024;
const MAX_MS = 30_000;
const MAX_REDIRECTS = 5;
/** Together they must not fill the memory either. */
const MAX_AT_ONCE = 6;

/** This machine, the networks around it, and what is no single machine. */
const PRIVATE = new BlockList();
for (const network of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '224.0.0.0/3',
  '::/127',
  'fc00::/7',
  'fe80::/10',
  'ff00::/8',
]) {
  const [address, bits] = network.split('/');
  PRIVATE.addSubnet(address!, Number(bits), address!.includes(':') ? 'ipv6' : 'ipv4');
}

export const isPrivateAddress = (address: string): boolean =>
  PRIVATE.check(address, address.includes(':') ? 'ipv6' : 'ipv4');

/** Asked for each connection: a name can lead elsewhere a moment after it was looked up. */
const lookupPublic: LookupFunction = (host, options, done) =>
  lookup(host, options, (error, found, family) => {
    const addresses = typeof found === 'string' ? [found] : (found ?? []).map(({ address }) => address);
    done(error ?? (addresses.some(isPrivateAddress) ? refusal(host) : null), found, family);
  });

const refusal = (host: string) => new Error(`${host} lies in a private network`);

/** The whole body, unpacked. A small one can unpack without end. */
export const readPicture = async (response: IncomingMessage): Promise<Buffer> => {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of response) {
    size += piece.length;
    if (size > MAX_BYTES) throw new Error('the picture is too large');
    pieces.push(piece);
  }
  const encoding = response.headers['content-encoding'] ?? 'identity';
  const body = Buffer.concat(pieces);
  if (encoding === 'identity') return body;
  const unpack = encoding === 'br' ? promisify(brotliDecompress) : promisify(unzip);
  return unpack(body, { maxOutputLength: MAX_BYTES });
};

const request = async (address: URL, signal: AbortSignal, redirects = 0): Promise<IncomingMessage> => {
  const host = address.hostname.replace(/^\[|\]$/g, '');
  if (isIP(host) && isPrivateAddress(host)) throw refusal(host); // it is not looked up
  const headers = { 'User-Agent': 'node', Accept: 'image/*,*/*', 'Accept-Encoding': 'identity' };
  const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  get(address, { agent: false, lookup: lookupPublic, headers, signal }, resolve).on('error', reject);
  const response = await promise;
  const { location } = response.headers;
  if (!location || response.statusCode! < 300 || response.statusCode! > 399) return response;
  response.destroy();
  if (redirects === MAX_REDIRECTS) throw new Error('the picture leads in circles');
  return request(new URL(location, address), signal, redirects + 1);
};

let free = MAX_AT_ONCE;
const waiting: (() => void)[] = [];

/** Only by https, and never from a private network, wherever its server sends us. */
export const fetchPicture = async (url: string): Promise<{ status: number; type: string; body: Buffer }> => {
  if (free > 0) free--;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    const response = await request(new URL(url), AbortSignal.timeout(MAX_MS));
    const body = await readPicture(response);
    return { status: response.statusCode!, type: response.headers['content-type'] ?? '', body };
  } finally {
    const next = waiting.shift();
    if (next) next();
    else free++;
  }
};
