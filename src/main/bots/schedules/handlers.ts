import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { BotSchedules } from '../../state/bots/index.ts';
import type { OptOuts } from '../journeys/optOuts.ts';
import type { Learning } from './learning.ts';
import type { BotScheduler } from './scheduler.ts';

type Names = Extract<ChannelName, `bots:${'schedule' | 'harness' | 'journey' | 'optOuts'}${string}`>;

export const scheduleHandlers = (
  records: BotSchedules,
  scheduler: BotScheduler,
  learning: () => Promise<Learning>,
  optOuts: OptOuts,
): Handlers<Names> => {
  const harness = async () => (await learning()).harness;
  const journeys = async () => (await learning()).forPerson;
  return {
    'bots:schedules': ({ botId }) => ({ schedules: records.listBotSchedules(botId) }),
    'bots:scheduleCreate': (input) => ({ schedule: scheduler.create(input) }),
    'bots:scheduleUpdate': ({ scheduleId, patch }) => ({ schedule: scheduler.update(scheduleId, patch) }),
    'bots:scheduleDelete': ({ scheduleId }) => {
      scheduler.delete(scheduleId);
      return { deleted: true };
    },
    'bots:scheduleRunNow': ({ scheduleId }) => scheduler.runNow(scheduleId),

    'bots:harness': async ({ scheduleId }) => (await harness()).get(scheduleId),
    'bots:harnessFactCreate': async (input) => (await harness()).createFact(input),
    'bots:harnessFactUpdate': async ({ scheduleId, factId, patch }) =>
      (await harness()).updateFact(scheduleId, factId, patch),
    'bots:harnessFactDelete': async ({ scheduleId, factId }) => (await harness()).deleteFact(scheduleId, factId),
    'bots:harnessClear': async ({ scheduleId }) => (await harness()).clear(scheduleId),
    'bots:harnessSetEnabled': async ({ scheduleId, enabled }) => (await harness()).setEnabled(scheduleId, enabled),

    'bots:journey': async ({ scheduleId }) => (await journeys()).view(scheduleId),
    'bots:journeySetEnabled': async ({ scheduleId, enabled }) => (await journeys()).setEnabled(scheduleId, enabled),
    'bots:journeyPlaybookSet': async ({ scheduleId, playbook }) => (await journeys()).setPlaybook(scheduleId, playbook),
    'bots:journeyEntities': async (query) => (await journeys()).listEntities(query),
    'bots:journeyEntity': async ({ scheduleId, entityId }) => (await journeys()).getEntity(scheduleId, entityId),
    'bots:journeyEntityUpdate': async ({ scheduleId, entityId, patch }) =>
      (await journeys()).updateEntity(scheduleId, entityId, patch),
    'bots:journeyEntityDelete': async ({ scheduleId, entityId }) =>
      (await journeys()).deleteEntity(scheduleId, entityId),
    'bots:journeyClear': async ({ scheduleId, keepOptOuts = true }) =>
      (await journeys()).clear(scheduleId, keepOptOuts),
    'bots:optOuts': ({ keys, lift }) => {
      if (lift) optOuts.liftKeys(keys);
      return { optedOut: keys.filter(optOuts.all().has) };
    },
  };
};
