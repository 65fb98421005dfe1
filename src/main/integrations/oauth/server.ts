import { product } from '@halvek/shared/product';
import { objectOf, parseObject, textOf } from '../../common/jsonFields.ts';
import { userIn } from '../userIn.ts';
import type { Client, Endpoints, Provider } from './providers.ts';

const HTTP_TIMEOUT_MS = 15_000;

const request = (url: string, init: Omit<RequestInit, 'headers'> & { headers?: Record<string, string> } = {}) =>
  fetch(url, {
    ...init,
    headers: { accept: 'application/json', ...init.headers },
    signal: AbortSignal.timeout(HTTP_TIMEOUT_MS),
  });

/** A provider's authorization server, as we speak to it. */
export class AuthorizationServer {
  readonly #provider: Provider;
  #discovered: Endpoints | undefined;

  constructor(provider: Provider) {
    this.#provider = provider;
  }

  async endpoints(): Promise<Endpoints> {
    const { endpoints } = this.#provider;
    return typeof endpoints === 'string' ? (this.#discovered ??= await this.#discover(endpoints)) : endpoints;
  }

  /** Under our own name, which the provider's page shows to the person. */
  async register(redirectUri: string): Promise<Client> {
    const { name, scope } = this.#provider;
    const { registration } = await this.endpoints();
    if (!registration) throw this.#provider.noClient();
    const response = await request(registration, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({
        client_name: `${product.name} (evu-${name})`,
        redirect_uris: [redirectUri],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: 'none',
        ...(scope && { scope }),
      }),
    });
    if (!response.ok) throw this.#upstream(`refused the client registration (HTTP ${response.status}).`);
    const answer = objectOf(await response.json());
    const clientId = textOf(answer.client_id);
    if (!clientId) throw this.#upstream('client registration returned no client_id.');
    return { clientId, clientSecret: textOf(answer.client_secret) ?? null };
  }

  async tokens({ clientId, clientSecret }: Client, grant: Record<string, string>) {
    const form = { ...grant, client_id: clientId, ...(clientSecret && { client_secret: clientSecret }) };
    const response = await request((await this.endpoints()).token, { method: 'POST', body: new URLSearchParams(form) });
    const answer = parseObject(await response.text()) ?? {};
    const accessToken = textOf(answer.access_token);
    if (!response.ok || !accessToken) {
      const reason =
        textOf(answer.error) && [answer.error, textOf(answer.error_description)].filter(Boolean).join(' — ');
      throw this.#provider.refusal(502, 'REJECTED', reason || `HTTP ${response.status}`);
    }
    const lifetimeMs = Number(answer.expires_in) * 1000 || null;
    return { accessToken, refreshToken: textOf(answer.refresh_token) || null, lifetimeMs, scope: textOf(answer.scope) };
  }

  /** Never fails: an authorisation is as good without a name. */
  async whoAmI(accessToken: string): Promise<string | null> {
    try {
      const response = await request(this.#provider.userUrl, { headers: { authorization: `Bearer ${accessToken}` } });
      return response.ok ? userIn[this.#provider.name](await response.json()) : null;
    } catch {
      return null;
    }
  }

  async #discover(url: string): Promise<Endpoints> {
    const response = await request(url);
    if (!response.ok) throw this.#upstream(`authorization server metadata unavailable (HTTP ${response.status}).`);
    const document = objectOf(await response.json());
    const [authorize, token] = [textOf(document.authorization_endpoint), textOf(document.token_endpoint)];
    if (!authorize || !token) throw this.#upstream('authorization server metadata is incomplete.');
    return { authorize, token, registration: textOf(document.registration_endpoint) };
  }

  #upstream(what: string) {
    return this.#provider.refusal(502, 'UPSTREAM', `${this.#provider.label} ${what}`);
  }
}
