import { z } from 'zod';
import { Bot, BotCreateInput, BotUpdateInput, MAX_BOT_MESSAGE } from '../../domain/bot/bot.ts';
import {
  BotConversation,
  BotMessage,
  BotMessageAttachment,
  MAX_BOT_ATTACHMENTS,
  MAX_BOT_ATTACHMENT_BASE64_LENGTH,
} from '../../domain/bot/conversation.ts';
import { BotDelegation, BotDelegationStatus } from '../../domain/bot/delegation.ts';
import { BotApprovalDecision, BotDelegationGrant, BotEdgeMode } from '../../domain/bot/grant.ts';
import { BotGuards } from '../../domain/bot/guards.ts';
import { BotHarness, BotHarnessFactCreateInput, BotHarnessFactPatch } from '../../domain/bot/harness.ts';
import {
  BotJourneyEntitiesQuery,
  BotJourneyEntity,
  BotJourneyEntityPatch,
  BotJourneyEntitySummary,
  BotJourneyPlaybookInput,
  BotJourneyView,
} from '../../domain/bot/journey.ts';
import { BotActiveRun, BotSchedule, BotScheduleInput, BotSchedulePatch } from '../../domain/bot/schedule.ts';
import { TeachRecording, TeachStartInput } from '../../domain/teach/recording.ts';
import { BOT_TEACH_MAX_BOTS, TaughtSkill, TaughtSkillSummary, TeachSkillDraftInput } from '../../domain/teach/skill.ts';
import { count, text } from '../../schema.ts';
import { channel } from '../channel.ts';

const BotIdInput = z.object({ botId: z.string() });
const ConversationIdInput = z.object({ conversationId: z.string() });
const ImageInput = ConversationIdInput.extend({ imageId: z.string() });
const DelegationIdInput = z.object({ delegationId: z.string() });
const EdgeInput = z.object({ fromBotId: z.string(), toBotId: z.string() });
const Hop = z.object({ delegationId: z.string(), status: BotDelegationStatus });

/** Replies are lean: messages, answers and cards arrive as events, and the rows in the snapshot as patches. */
export const conversationChannels = {
  'bots:list': channel(z.void(), z.object({ bots: z.array(Bot), guards: BotGuards })),
  'bots:create': channel(BotCreateInput, z.object({ bot: Bot })),
  'bots:update': channel(BotIdInput.extend({ patch: BotUpdateInput }), z.object({ bot: Bot })),
  'bots:delete': channel(
    BotIdInput,
    z.object({ botId: z.string(), conversations: count(), messages: count(), grants: count() }),
  ),
  'bots:conversations': channel(BotIdInput.partial(), z.object({ conversations: z.array(BotConversation) })),
  'bots:conversationCreate': channel(
    BotIdInput.extend({ title: text(160).optional() }),
    z.object({ conversation: BotConversation }),
  ),
  'bots:conversationDelete': channel(ConversationIdInput, z.object({ conversationId: z.string(), messages: count() })),
  'bots:conversationClear': channel(
    ConversationIdInput,
    z.object({ conversation: BotConversation, messages: count() }),
  ),
  'bots:messages': channel(
    ConversationIdInput.extend({
      before: z.string().optional(), // a message's id; absent: the newest page
      limit: z.int().min(1).max(200).default(50),
    }),
    z.object({ messages: z.array(BotMessage), hasMore: z.boolean() }), // oldest first
  ),
  'bots:imageRead': channel(ImageInput, z.object({ mimeType: z.string(), dataUrl: z.string() }).nullable()),
  'bots:imageSave': channel(ImageInput, z.object({ saved: z.boolean() })),
  'bots:attachmentUpload': channel(
    ConversationIdInput.extend({
      name: text(1000),
      data: z.string().max(MAX_BOT_ATTACHMENT_BASE64_LENGTH, 'attachment over the size limit'), // base64
    }),
    z.object({ attachment: BotMessageAttachment }),
  ),
  'bots:attachmentDiscard': channel(
    ConversationIdInput.extend({ attachmentId: z.string() }),
    z.object({ discarded: z.boolean() }),
  ),
  'bots:send': channel(
    ConversationIdInput.extend({
      text: text(MAX_BOT_MESSAGE),
      attachmentIds: z.array(z.string()).max(MAX_BOT_ATTACHMENTS).default([]),
    }).refine(
      (message) => message.text.trim() || message.attachmentIds.length,
      'an empty message has nothing to answer',
    ),
    z.object({ runId: z.string(), messageId: z.string() }),
  ),
  'bots:cancel': channel(z.object({ runId: z.string() }), z.object({ runId: z.string(), canceled: z.boolean() })),
  'bots:activeRuns': channel(z.void(), z.object({ runs: z.array(BotActiveRun).max(256) })),
  'bots:approve': channel(
    DelegationIdInput.extend({ decision: BotApprovalDecision }),
    z.object({ delegation: BotDelegation }),
  ),
  'bots:delegationRetry': channel(DelegationIdInput, Hop), // answers the new request's id
  'bots:delegationSkip': channel(DelegationIdInput, Hop),
  'bots:delegationCancel': channel(DelegationIdInput, Hop),
  'bots:grantSet': channel(
    EdgeInput.extend({ mode: BotEdgeMode }),
    z.object({ grant: BotDelegationGrant.nullable() }), // null for "ask", which the caller's own list holds
  ),
  'bots:grantRevoke': channel(EdgeInput, z.object({ revoked: z.boolean() })),
};

const ScheduleIdInput = z.object({ scheduleId: z.string() });
const FactInput = ScheduleIdInput.extend({ factId: z.string() });
const EntityInput = ScheduleIdInput.extend({ entityId: z.string() });
const Enabled = ScheduleIdInput.extend({ enabled: z.boolean() });
const OneSchedule = z.object({ schedule: BotSchedule });

const scheduleChannels = {
  'bots:schedules': channel(BotIdInput.partial(), z.object({ schedules: z.array(BotSchedule) })),
  'bots:scheduleCreate': channel(BotScheduleInput, OneSchedule),
  'bots:scheduleUpdate': channel(ScheduleIdInput.extend({ patch: BotSchedulePatch }), OneSchedule),
  'bots:scheduleDelete': channel(ScheduleIdInput, z.object({ deleted: z.literal(true) })),
  'bots:scheduleRunNow': channel(
    ScheduleIdInput,
    OneSchedule.extend({ runId: z.string().nullable() }), // null: its thread was busy
  ),
  'bots:harness': channel(ScheduleIdInput, BotHarness),
  'bots:harnessFactCreate': channel(BotHarnessFactCreateInput, BotHarness),
  'bots:harnessFactUpdate': channel(FactInput.extend({ patch: BotHarnessFactPatch }), BotHarness),
  'bots:harnessFactDelete': channel(FactInput, BotHarness),
  'bots:harnessClear': channel(ScheduleIdInput, BotHarness),
  'bots:harnessSetEnabled': channel(Enabled, BotHarness),
  'bots:journey': channel(ScheduleIdInput, BotJourneyView),
  'bots:journeySetEnabled': channel(Enabled, BotJourneyView),
  'bots:journeyPlaybookSet': channel(ScheduleIdInput.extend({ playbook: BotJourneyPlaybookInput }), BotJourneyView),
  'bots:journeyEntities': channel(
    BotJourneyEntitiesQuery,
    z.object({ entities: z.array(BotJourneyEntitySummary), total: count() }), // of all pages
  ),
  'bots:journeyEntity': channel(EntityInput, BotJourneyEntity),
  'bots:journeyEntityUpdate': channel(EntityInput.extend({ patch: BotJourneyEntityPatch }), BotJourneyEntity),
  'bots:journeyEntityDelete': channel(EntityInput, BotJourneyView),
  'bots:journeyClear': channel(
    ScheduleIdInput.extend({ keepOptOuts: z.boolean().optional() }), // kept unless false
    BotJourneyView,
  ),
  /** Which of them have opted out. `lift`: they may be contacted again. */
  'bots:optOuts': channel(
    z.object({ keys: z.array(z.string()), lift: z.boolean().optional() }),
    z.object({ optedOut: z.array(z.string()) }),
  ),
};

const RecordingIdInput = z.object({ recordingId: z.string() });
const SkillIdInput = z.object({ skillId: text(200) });
const botIds = z.array(z.string()).max(BOT_TEACH_MAX_BOTS);

const teachChannels = {
  'bots:teachStart': channel(TeachStartInput, TeachRecording),
  'bots:teachStop': channel(RecordingIdInput, TeachRecording),
  'bots:teachCancel': channel(RecordingIdInput, z.object({ canceled: z.boolean() })),
  'bots:teachRecording': channel(RecordingIdInput.partial(), TeachRecording.nullable()),
  'bots:teachSave': channel(
    RecordingIdInput.extend({ draft: TeachSkillDraftInput, botIds: botIds.optional() }),
    TaughtSkill,
  ),
  'bots:teachDiscard': channel(RecordingIdInput, z.object({ discarded: z.boolean() })),
  'bots:taughtSkills': channel(z.object({}), z.array(TaughtSkillSummary)),
  'bots:taughtSkill': channel(SkillIdInput, TaughtSkill),
  'bots:taughtSkillUpdate': channel(SkillIdInput.extend({ patch: TeachSkillDraftInput }), TaughtSkill),
  'bots:taughtSkillSetBots': channel(SkillIdInput.extend({ botIds }), TaughtSkill),
  'bots:taughtSkillDelete': channel(SkillIdInput, z.object({ deleted: z.boolean() })),
};

export const botsChannels = { ...conversationChannels, ...scheduleChannels, ...teachChannels };
