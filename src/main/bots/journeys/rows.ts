import {
  BOT_JOURNEY_MAX_LOST_KEYS,
  BOT_JOURNEY_MAX_SUPPRESSED,
  BOT_JOURNEY_MAX_WON_KEYS,
  BotJourney,
  BotJourneyEntity,
  emptyBotJourney,
} from '@halvek/shared/domain/bot/journey';
import type { BotJourneyRepository } from '../../state/core/repository.ts';
import type { AppState } from '../../state/index.ts';
import { requireSchedule } from '../schedules/find.ts';
import type { RunNumbers } from '../schedules/runNumbers.ts';
import { hashJourneyKey } from './keys.ts';

/** Where the hash of a card that must not be contacted again is kept. No list ever drops one to make room. */
const LISTS = {
  opted_out: { name: 'suppressed', max: BOT_JOURNEY_MAX_SUPPRESSED },
  lost: { name: 'lostKeys', max: BOT_JOURNEY_MAX_LOST_KEYS },
} as const;

/** A journey's rows. Each change is stored at once, parsed first: the repository takes anything, but would not read it back. */
export class JourneyRows {
  readonly runNumbers: RunNumbers;
  /** For reading. */
  readonly stored: BotJourneyRepository;
  readonly #bots: AppState['bots'];

  constructor({ bots, botJourneys }: Pick<AppState, 'botJourneys' | 'bots'>, runNumbers: RunNumbers) {
    this.runNumbers = runNumbers;
    this.#bots = bots;
    this.stored = botJourneys;
  }

  get(scheduleId: string): BotJourney {
    const { botId } = requireSchedule(this.#bots, scheduleId);
    const journey = this.stored.getBotJourney(scheduleId) ?? emptyBotJourney(scheduleId, botId, Date.now());
    return { ...journey, disabledByUser: journey.disabledByUser ?? !journey.enabled };
  }

  /** On the row as it is now, so that no list is written back as it was before. */
  change(scheduleId: string, fields: Partial<BotJourney>): void {
    const journey = { ...this.get(scheduleId), ...fields, updatedAt: Date.now() };
    // A list that a repair has left too long stays so: whoever is left out of it would be contacted again.
    const { suppressed, lostKeys } = journey;
    this.stored.putBotJourney({
      ...BotJourney.parse({ ...journey, suppressed: [], lostKeys: [] }),
      suppressed,
      lostKeys,
    });
    this.#announce(scheduleId);
  }

  saveEntity(changed: BotJourneyEntity): BotJourneyEntity {
    const entity = BotJourneyEntity.parse(changed);
    this.stored.putBotJourneyEntity(entity);
    this.#announce(entity.scheduleId);
    return entity;
  }

  /**
   * For a card whose status may have changed; null when its opt-out finds no room. The hash comes first and goes last:
   * after a kill between the two writes, nobody who has opted out is forgotten.
   */
  saveStatus(before: BotJourneyEntity, after: BotJourneyEntity): BotJourneyEntity | null {
    if (after.status === 'opted_out') return this.#remember(after) ? this.saveEntity(after) : null;
    const entity = this.saveEntity(after);
    if (before.status === 'opted_out') {
      const own = hashJourneyKey(entity.key);
      this.change(entity.scheduleId, {
        suppressed: this.get(entity.scheduleId).suppressed.filter((hash) => hash !== own),
      });
    }
    return entity;
  }

  deleteEntity({ scheduleId, id }: BotJourneyEntity): void {
    this.stored.deleteBotJourneyEntity(scheduleId, id);
    this.#announce(scheduleId);
  }

  /** Takes a closed card off the board to make room. False when somebody who must not be contacted would be forgotten by that. */
  archive(entity: BotJourneyEntity): boolean {
    const isKept = this.#remember(entity);
    if (isKept) this.deleteEntity(entity);
    return isKept;
  }

  #remember({ scheduleId, key, status }: BotJourneyEntity): boolean {
    const hash = hashJourneyKey(key);
    if (status === 'won') {
      // It may be contacted again, so a full list is no reason to keep its card: the oldest goes.
      const others = this.get(scheduleId).wonKeys.filter((one) => one !== hash);
      this.change(scheduleId, { wonKeys: [...others, hash].slice(-BOT_JOURNEY_MAX_WON_KEYS) });
    }
    if (status !== 'opted_out' && status !== 'lost') return true;
    const { name, max } = LISTS[status];
    const list = this.get(scheduleId)[name];
    if (list.includes(hash)) return true;
    if (list.length < max) this.change(scheduleId, { [name]: [...list, hash] });
    return list.length < max;
  }

  #announce(scheduleId: string): void {
    this.#bots.pushBotEvent({ type: 'journey.updated', scheduleId });
  }
}
