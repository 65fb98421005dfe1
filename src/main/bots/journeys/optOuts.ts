/** Who has asked not to be contacted: one answer for all that a bot does, whichever of its boards has heard it. */
import { BOT_JOURNEY_MAX_SUPPRESSED, type BotJourneyEntity, emptyBotJourney } from '@halvek/shared/domain/bot/journey';
import { writeChanges } from '@halvek/shared/domain/bot/journeyChange';
import type { AppState } from '../../state/index.ts';
import { asTheirs } from './corrections.ts';
import { hashJourneyKey, normalizeJourneyKey } from './keys.ts';
import { appendEvent, withStatus } from './timeline.ts';

/** As boards store it. Never twice on the same text: that may cut off more of an address. */
export const asKey = (raw: string): string => normalizeJourneyKey(raw) ?? raw;

/** Also of one that is written "Ana Reis <ana@site.com>", as lists and mail programs do. */
const mailAddressIn = (text: string): string[] =>
  /^(?:[^<>]*<)?(?:mailto:)?([^\s@<>]+@[^\s@<>]+)>?$/i.exec(text.trim())?.slice(1) ?? [];

/** The hashes under which somebody with this key may have been noted. */
const hashesFor = (key: string): string[] => [...new Set([key, ...mailAddressIn(key)])].map(hashJourneyKey);

const mailAddresses = ({ key, fields }: BotJourneyEntity): string[] =>
  [key, ...Object.values(fields)].flatMap(mailAddressIn).map(asKey);

/**
 * A person has one card on a board, perhaps under the address of a profile, but the newsletter goes to their e-mail
 * address. One that other cards have too is not theirs: it is who recommended them, or the colleague who looks after them.
 */
const ownAddresses = (entity: BotJourneyEntity, board: readonly BotJourneyEntity[]): string[] => {
  const others = board.filter(({ id }) => id !== entity.id);
  const taken = new Set(others.flatMap((other) => [other.key, ...mailAddresses(other)]));
  return mailAddresses(entity).filter((address) => !taken.has(address));
};

/** Under which a card's opt-out is noted: without the name before its address, unless another card shares that. */
export const optOutKey = (entity: BotJourneyEntity, board: readonly BotJourneyEntity[]): string => {
  const [address] = mailAddressIn(entity.key);
  return address && address !== entity.key && ownAddresses(entity, board).includes(address) ? address : entity.key;
};

export class OptOuts {
  readonly #state: Pick<AppState, 'botJourneys' | 'bots'>;

  constructor(state: Pick<AppState, 'botJourneys' | 'bots'>) {
    this.#state = state;
  }

  /** A bot that helps others also leaves alone whom they must not contact. */
  of(botIds: readonly string[]): { size: number; has: (key: string) => boolean } {
    const { botJourneys } = this.#state;
    const hashes = new Set(
      botIds.flatMap((botId) => this.#rows(botId).flatMap((id) => botJourneys.getBotJourney(id)?.suppressed ?? [])),
    );
    return { size: hashes.size, has: (key) => hashesFor(key).some((hash) => hashes.has(hash)) };
  }

  /** For what no board keeps. False when the list is full. */
  add(botId: string, keys: readonly string[]): boolean {
    const { bots, botJourneys } = this.#state;
    const row = botJourneys.getBotJourney(botId) ?? emptyBotJourney(botId, botId, Date.now());
    const noted = keys.map((key) => hashJourneyKey(mailAddressIn(key)[0] ?? key));
    const suppressed = [...new Set([...row.suppressed, ...noted])];
    if (suppressed.length === row.suppressed.length) return true;
    if (suppressed.length > BOT_JOURNEY_MAX_SUPPRESSED) return false;
    botJourneys.putBotJourney({ ...row, suppressed, updatedAt: Date.now() });
    for (const { id: scheduleId } of bots.listBotSchedules(botId))
      bots.pushBotEvent({ type: 'journey.updated', scheduleId });
    return true;
  }

  addAddresses(entity: BotJourneyEntity): void {
    const board = this.#state.botJourneys.listBotJourneyEntities(entity.scheduleId);
    const noted = [entity.key, ...mailAddressIn(entity.key)]; // on its board
    const addresses = ownAddresses(entity, board).filter((address) => !noted.includes(address));
    if (addresses.length > 0) this.add(entity.botId, addresses);
  }

  /** The person has said that they may be contacted again. It holds on every board, as the opt-out did. */
  lift(botId: string, hashes: ReadonlySet<string>): void {
    const { bots, botJourneys } = this.#state;
    if (hashes.size === 0) return;
    const lifted = new Set(hashes);
    const optedOut = this.of([botId]);
    for (const scheduleId of this.#rows(botId)) {
      const board = botJourneys.listBotJourneyEntities(scheduleId);
      for (const entity of board) {
        const isMeant = (key: string) => hashes.has(hashJourneyKey(key));
        const isOther = !mailAddressIn(entity.key).some(isMeant) || !isMeant(optOutKey(entity, board)); // that reads the board
        if (!isMeant(entity.key) && isOther) continue;
        for (const address of [entity.key, ...ownAddresses(entity, board)]) lifted.add(hashJourneyKey(address));
        const isOwn = entity.status === 'opted_out';
        if (!isOwn && !optedOut.has(entity.key)) continue;
        const after = isOwn ? withStatus(entity, 'active', 'user') : entity; // else it has only shown as opted out
        const words = writeChanges({ kind: 'status', from: 'opted_out', to: after.status });
        const theirs = asTheirs({ ...entity, status: 'opted_out' }, after); // also where another run reads the old mail
        botJourneys.putBotJourneyEntity(appendEvent(theirs, 0, 'status', words));
        bots.pushBotEvent({ type: 'journey.updated', scheduleId });
      }
    }
    for (const id of this.#rows(botId)) {
      const row = botJourneys.getBotJourney(id);
      const suppressed = row?.suppressed.filter((hash) => !lifted.has(hash)) ?? [];
      if (row && suppressed.length < row.suppressed.length) botJourneys.putBotJourney({ ...row, suppressed });
    }
  }

  liftKeys(botId: string, keys: readonly string[]): void {
    this.lift(botId, new Set(keys.flatMap(hashesFor)));
  }

  /** Its boards, and the bot's own row, which outlives them. */
  #rows(botId: string): string[] {
    return [botId, ...this.#state.bots.listBotSchedules(botId).map(({ id }) => id)];
  }
}
