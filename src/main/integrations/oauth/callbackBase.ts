/** Where the provider sends the browser with the code. A stranger's address there would get the authorisation. */
import { parseOrigins } from '../../companion/access.ts';
import { authPath, type Provider } from './providers.ts';

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]'];

/** The headers of the request that asks. */
export interface Caller {
  host?: string | undefined;
  origin?: string | undefined;
}

const namesThisBridge = (base: URL, { host, origin }: Caller, env: NodeJS.ProcessEnv): boolean =>
  LOOPBACK.includes(base.hostname) ||
  host?.trim().toLowerCase() === base.host ||
  [
    origin?.trim().replace(/\/+$/, ''),
    URL.parse(env.EVU_BRIDGE_PUBLIC_URL ?? '')?.origin,
    ...parseOrigins(env.EVU_BRIDGE_ORIGINS),
  ].some((trusted) => trusted?.toLowerCase() === base.origin);

export const redirectUriFor = (
  provider: Provider,
  given: string | undefined,
  caller: Caller,
  { env, port }: { env: NodeJS.ProcessEnv; port: number },
): string => {
  const rejected = (reason: string) => provider.refusal(400, 'BAD_CALLBACK', `"callbackBaseUrl" rejected: ${reason}`);
  const supplied = given?.trim();
  const text = supplied || env.EVU_BRIDGE_PUBLIC_URL || `http://127.0.0.1:${port}`;
  const base = URL.parse(text);
  if (!base) throw rejected('not an absolute URL.');
  if (!/^https?:$/.test(base.protocol)) throw rejected(`scheme "${base.protocol}" is not http(s).`);
  if (base.username || base.password) throw rejected('credentials (user:pass@) are not allowed.');
  if (/[?#]/.test(text)) throw rejected('query strings and fragments are not allowed.');
  if (supplied && !namesThisBridge(base, caller, env)) {
    throw rejected(
      `host "${base.host}" is not this bridge — use the URL you reach the bridge on (its Host), an EVU_BRIDGE_ORIGINS entry, EVU_BRIDGE_PUBLIC_URL or loopback.`,
    );
  }
  return `${base.origin}${base.pathname.replace(/\/+$/, '')}${authPath(provider)}/callback`;
};
