/** The proof that a relay speaks for whom it says: agents see their command line and could make up another. */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import type { RelayIdentity } from '@halvek/shared/relayProtocol';

export class RelayTokens {
  readonly #key = randomBytes(32);

  for(identity: RelayIdentity): string {
    const { missionId = null, paneId = null, halvek = false, botId = null, server = null } = identity;
    const signed = JSON.stringify([missionId, paneId, halvek, botId, server]);
    return createHmac('sha256', this.#key).update(signed).digest('hex').slice(0, 48);
  }

  matches(candidate: string, identity: RelayIdentity): boolean {
    const given = Buffer.from(candidate);
    const expected = Buffer.from(this.for(identity));
    return given.length === expected.length && timingSafeEqual(given, expected);
  }
}
