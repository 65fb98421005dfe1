import {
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
import { OptOuts, optOutKey } from './optOuts.ts';
import { withStatus } from './timeline.ts';

/** A journey's rows. Each change is stored at once, parsed first: the repository takes anything, but would not read it back. */
export class JourneyRows {
  readonly runNumbers: RunNumbers;
  readonly optOuts: OptOuts;
  readonly #stored: BotJourneyRepository;
  readonly #bots: AppState['bots'];

  constructor(state: Pick<AppState, 'botJourneys' | 'bots'>, runNumbers: RunNumbers) {
    this.runNumbers = runNumbers;
    this.optOuts = new OptOuts(state);
    this.#bots = state.bots;
    this.#stored = state.botJourneys;
  }

  get(scheduleId: string): BotJourney {
    const { botId } = requireSchedule(this.#bots, scheduleId);
    const journey = this.#stored.getBotJourney(scheduleId) ?? emptyBotJourney(scheduleId, botId, Date.now());
    return { ...journey, disabledByUser: journey.disabledByUser ?? !journey.enabled };
  }

  entities(scheduleId: string): BotJourneyEntity[] {
    const board = this.#stored.listBotJourneyEntities(scheduleId);
    return this.#asOptedOut(board, () => board);
  }

  entity(scheduleId: string, entityId: string): BotJourneyEntity | undefined {
    return this.#oneAsOptedOut(this.#stored.getBotJourneyEntity(scheduleId, entityId));
  }

  entityByKey(scheduleId: string, key: string): BotJourneyEntity | undefined {
    return this.#oneAsOptedOut(this.#stored.findBotJourneyEntityByKey(scheduleId, key));
  }

  /** On the row as it is now, so that no list is written back as it was before. */
  change(scheduleId: string, fields: Partial<BotJourney>): void {
    this.#stored.putBotJourney(BotJourney.parse({ ...this.get(scheduleId), ...fields, updatedAt: Date.now() }));
    this.#announce(scheduleId);
  }

  /** For a card that keeps its status: one that another board shows as opted out is stored with its own. */
  saveEntity(changed: BotJourneyEntity): BotJourneyEntity {
    const { scheduleId, id, status } = changed;
    const own = status === 'opted_out' ? this.#stored.getBotJourneyEntity(scheduleId, id) : null;
    this.#put(own ? { ...changed, status: own.status, pausedBy: own.pausedBy } : changed);
    return changed;
  }

  /**
   * For a card whose status may have changed. The hash comes first and goes last: after a kill between the two writes,
   * nobody who has opted out is forgotten.
   */
  saveStatus(before: BotJourneyEntity, after: BotJourneyEntity): BotJourneyEntity {
    if (after.status === 'opted_out') {
      this.#remember(after, before);
      return before.status === 'opted_out' ? this.saveEntity(after) : this.#put(after);
    }
    if (before.status === 'opted_out') this.optOuts.liftKeys([after.key]);
    return this.#put(after);
  }

  deleteEntity({ scheduleId, id }: BotJourneyEntity): void {
    this.#stored.deleteBotJourneyEntity(scheduleId, id);
    this.#announce(scheduleId);
  }

  /** What this board has heard, and the person does not keep, ends on all boards. */
  deleteEntities(scheduleId: string, keepOptOuts: boolean): void {
    if (!keepOptOuts) this.optOuts.lift(new Set(this.get(scheduleId).suppressed));
    this.#stored.deleteBotJourneyEntities(scheduleId);
  }

  /** Takes a closed card off the board to make room. */
  archive(entity: BotJourneyEntity): void {
    this.#remember(entity);
    this.deleteEntity(entity);
  }

  #put(changed: BotJourneyEntity): BotJourneyEntity {
    const entity = BotJourneyEntity.parse(changed);
    this.#stored.putBotJourneyEntity(entity);
    this.#announce(entity.scheduleId);
    return entity;
  }

  /**
   * Keeps the hash of a card that must not be contacted again, or was won. Of the former however many there are: whoever is
   * left out would be contacted again.
   */
  #remember(entity: BotJourneyEntity, before = entity): void {
    const { scheduleId, key, status } = entity;
    const { suppressed, lostKeys, wonKeys } = this.get(scheduleId);
    const hash = hashJourneyKey(key);
    if (status === 'won') {
      const others = wonKeys.filter((one) => one !== hash);
      this.change(scheduleId, { wonKeys: [...others, hash].slice(-BOT_JOURNEY_MAX_WON_KEYS) });
    } else if (status === 'lost' && !lostKeys.includes(hash)) {
      this.change(scheduleId, { lostKeys: [...lostKeys, hash] });
    } else if (status === 'opted_out') {
      this.optOuts.addAddresses(entity, before);
      const noted = hashJourneyKey(optOutKey(entity, this.#stored.listBotJourneyEntities(scheduleId)));
      if (!suppressed.includes(noted)) this.change(scheduleId, { suppressed: [...suppressed, noted] });
    }
  }

  #oneAsOptedOut(entity: BotJourneyEntity | null): BotJourneyEntity | undefined {
    return entity
      ? this.#asOptedOut([entity], () => this.#stored.listBotJourneyEntities(entity.scheduleId))[0]
      : undefined;
  }

  /** Another board or a chat may have heard it. What is stored stays: once they may be contacted, the card goes on. */
  #asOptedOut(entities: BotJourneyEntity[], board: () => readonly BotJourneyEntity[]): BotJourneyEntity[] {
    const optOuts = this.optOuts.all();
    if (optOuts.size === 0) return entities;
    const isOptedOut = optOuts.holdsOn(board);
    return entities.map((entity) =>
      entity.status !== 'opted_out' && isOptedOut(entity) ? withStatus(entity, 'opted_out', 'bot') : entity,
    );
  }

  #announce(scheduleId: string): void {
    this.#bots.pushBotEvent({ type: 'journey.updated', scheduleId });
  }
}
