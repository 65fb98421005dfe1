import {
  BOT_JOURNEY_TEXT_MAX,
  BOT_JOURNEY_TIMELINE_MAX,
  type BotJourneyEntity,
  type BotJourneyEvent,
  type BotJourneyStatus,
} from '@halvek/shared/domain/bot/journey';
import { cutText } from '@halvek/shared/values';

/** In the stage that the card is in now. `runNumber` is 0 for the person. The oldest events are only counted. */
export const appendEvent = (
  entity: BotJourneyEntity,
  runNumber: number,
  type: BotJourneyEvent['type'],
  text = '',
  outcome: string | null = null,
): BotJourneyEntity => {
  const at = Date.now();
  const by = runNumber === 0 ? 'user' : 'bot';
  const event: BotJourneyEvent = {
    at,
    runNumber,
    by,
    type,
    stageId: entity.stageId,
    text: cutText(text, BOT_JOURNEY_TEXT_MAX),
    outcome,
  };
  const timeline = [...entity.timeline, event];
  const dropped = timeline.length > BOT_JOURNEY_TIMELINE_MAX && timeline.shift();
  const { count, from } = entity.compacted ?? { count: 0, from: Infinity };
  const compacted = dropped ? { count: count + 1, from: Math.min(from, dropped.at), to: dropped.at } : entity.compacted;
  return { ...entity, timeline, compacted, updatedAt: at };
};

export const withStatus = (
  entity: BotJourneyEntity,
  status: BotJourneyStatus,
  by: 'bot' | 'user',
): BotJourneyEntity => ({
  ...entity,
  status,
  pausedBy: status === 'paused' ? by : undefined,
});
