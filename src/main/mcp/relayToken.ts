/** The proof that a relay speaks for whom it says: agents see their command line and could make up another. */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { RelayIdentity } from '@halvek/shared/relayProtocol';

export class RelayTokens {
  readonly #tokens = new Map<string, string>();

  /** Always the same for the same identity. */
  for(identity: RelayIdentity): string {
    const name = nameOf(identity);
    const token = this.#tokens.get(name) ?? randomBytes(24).toString('hex');
    this.#tokens.set(name, token);
    return token;
  }

  matches(candidate: string, identity: RelayIdentity): boolean {
    const given = Buffer.from(candidate);
    const expected = Buffer.from(this.#tokens.get(nameOf(identity)) ?? '');
    return expected.length > 0 && given.length === expected.length && timingSafeEqual(given, expected);
  }
}

const nameOf = (identity: RelayIdentity): string => {
  const { missionId = null, paneId = null, halvek = false, botId = null, server = null } = identity;
  return JSON.stringify([missionId, paneId, halvek, botId, server]);
};
