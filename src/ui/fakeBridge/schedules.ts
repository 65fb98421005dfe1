/** Atlas's schedules: one with each result, a full set of notes, and a board with a card in every status. */
import { BOT_HARNESS_FACT_KINDS, type BotHarness, emptyBotHarness } from '@halvek/shared/domain/bot/harness';
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import {
  BOT_JOURNEY_STATUSES,
  type BotJourneyEntity,
  type BotJourneyEntitySummary,
  type BotJourneyPlaybook,
  type BotJourneyView,
  emptyBotJourney,
} from '@halvek/shared/domain/bot/journey';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import type { Replies } from './fakeBridge.ts';

const HOUR = 3_600_000;
const now = Date.now();
const today = new Date(now).toISOString();
const owner = { scheduleId: 'leads', botId: 'atlas' };

export const aSchedule = (id: string, fields: Partial<BotSchedule> = {}): BotSchedule => ({
  id,
  botId: 'atlas',
  name: id,
  briefing: 'Look through the new sign-ups, and take each of them one step further.',
  every: { value: 120, unit: 'minutes' },
  enabled: true,
  conversationId: `runs-of-${id}`,
  createdAt: 0,
  updatedAt: 0,
  lastRunAt: now - HOUR,
  nextRunAt: now + HOUR,
  lastStatus: 'ok',
  lastError: null,
  runCount: 12,
  ...fields,
});

const sampleSchedules = [
  aSchedule('leads', { name: 'New leads' }),
  aSchedule('Prices', { lastStatus: 'failed', lastError: { code: 'bots/failed', message: 'Claude is signed out.' } }),
  aSchedule('Inbox', { lastStatus: 'no_progress' }),
  aSchedule('Weather', { lastStatus: 'skipped_busy', enabled: false, nextRunAt: null }),
  aSchedule('Weekly report', { lastStatus: null, lastRunAt: null, conversationId: null, runCount: 0 }),
];

export const sampleHarness: BotHarness = {
  ...emptyBotHarness('leads', 'atlas', today),
  facts: Array.from({ length: 80 }, (_, n) => ({
    ...owner,
    id: `f${n}`,
    kind: BOT_HARNESS_FACT_KINDS[n % 5]!,
    text: `Note ${n}: people answer sooner on weekday mornings`,
    origin: n % 11 === 0 ? 'user' : 'bot',
    pinned: n % 13 === 0,
    sourceRun: n % 11,
    confirmations: n % 7,
    createdAt: today,
    updatedAt: today,
  })),
  runs: (['ok', 'failed', 'skipped_busy', 'ok'] as const).map((status, n) => ({
    runNumber: n + 1,
    at: today,
    status,
    trigger: n === 0 ? 'manual' : 'schedule',
    injectedFacts: n * 3,
    added: status === 'ok' ? 4 : 0,
    updated: 0,
    confirmed: n,
    removed: n % 2,
    rejected: n === 3 ? 1 : 0,
  })),
  lastInjected: '[f0] (insight) Note 0: people answer sooner on weekday mornings',
};

export const samplePlaybook: BotJourneyPlaybook = {
  stages: ['Visit', 'Engage', 'Invite'].map((name, n) => ({
    id: name.toLowerCase(),
    name,
    goal: '',
    minWaitMinutes: n * 2880,
  })),
  maxNewPerRun: 10,
  fields: [
    { key: 'company', label: 'Company' },
    { key: 'role', label: 'Role' },
  ],
  origin: 'bot',
  updatedAt: 0,
};

export const aCard = (label: string, fields: Partial<BotJourneyEntity> = {}): BotJourneyEntity => ({
  ...owner,
  id: label,
  key: `example.com/people/${label.toLowerCase()}`,
  label,
  notes: '',
  stageId: 'visit',
  stageEnteredAt: now,
  status: 'active',
  nextActionAt: null,
  lastStepRun: 0,
  timeline: [
    { at: now, runNumber: 3, by: 'bot', type: 'action', stageId: 'visit', text: 'Said hello', outcome: 'sent' },
  ],
  compacted: null,
  corrections: {},
  fields: { company: 'Acme' },
  origin: 'bot',
  createdAt: now,
  updatedAt: now,
  ...fields,
});

export const summaryOf = ({ timeline, ...card }: BotJourneyEntity): BotJourneyEntitySummary => ({
  ...card,
  lastEvent: timeline.at(-1) ?? null,
  due: card.status === 'active' && card.nextActionAt === null,
  readyAt: card.nextActionAt,
});

export const scheduleReplies = (push: (event: BotEvent) => void): Replies => {
  let cards = [
    ...BOT_JOURNEY_STATUSES.map((status, n) => aCard(['Ana', 'Bruno', 'Carla', 'Davi', 'Eva'][n]!, { status })),
    aCard('Fabio', { stageId: 'engage', nextActionAt: now + 30 * HOUR }),
  ];
  const find = (entityId: string) => cards.find(({ id }) => id === entityId)!;
  const view = (): BotJourneyView => {
    const { suppressed: _, lostKeys: __, wonKeys: ___, ...journey } = emptyBotJourney('leads', 'atlas', now);
    const byStatus = { active: 2, paused: 1, won: 1, lost: 1, opted_out: 1 };
    const counts = { byStage: { visit: 5, engage: 1, invite: 0 }, byStatus, due: 1 };
    return { ...journey, enabled: true, playbook: samplePlaybook, suppressedCount: 1, entityCount: 6, counts };
  };
  return {
    'bots:schedules': { schedules: sampleSchedules },
    'bots:harness': ({ scheduleId }) =>
      scheduleId === 'leads' ? sampleHarness : emptyBotHarness(scheduleId, 'atlas', today),
    'bots:journey': view,
    'bots:journeyEntities': ({ query = '' }) => {
      const entities = cards.filter(({ key }) => key.includes(query.toLowerCase())).map(summaryOf);
      return { entities, total: entities.length };
    },
    'bots:journeyEntity': ({ entityId }) => find(entityId),
    'bots:journeyEntityUpdate': ({ entityId, patch: { fields, ...patch } }) => {
      const old = find(entityId);
      const card = { ...old, ...patch, fields: { ...old.fields, ...fields } } as BotJourneyEntity;
      cards = cards.map((one) => (one === old ? card : one));
      push({ type: 'journey.updated', scheduleId: 'leads' });
      return card;
    },
  };
};
