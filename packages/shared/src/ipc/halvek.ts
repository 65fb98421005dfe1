/** What the voice and command assistant exchanges with the UI: the app commands it may give, and its live session. */
import { z } from 'zod';
import { AdapterId } from '../domain/adapter.ts';
import {
  HALVEK_COCKPIT_TABS,
  HALVEK_GRID_LAYOUTS,
  HALVEK_SCREENS,
  HALVEK_SETTINGS_FIELDS,
} from '../domain/assistantVocabulary.ts';
import { MissionMode } from '../domain/mission.ts';
import { text } from '../schema.ts';

/** The most commands that one transcript or one request gives. */
export const MAX_HALVEK_COMMANDS = 8;

const plain = <T extends string>(type: T) => z.object({ type: z.literal(type) });
const onWorkspace = <T extends string>(type: T) => z.object({ type: z.literal(type), workspaceId: z.string() });
const onMission = <T extends string>(type: T) => z.object({ type: z.literal(type), missionId: z.string() });

/** One thing that the assistant asks the UI to do. */
export const HalvekCommand = z.discriminatedUnion('type', [
  z.object({ type: z.literal('navigate'), screen: z.enum(HALVEK_SCREENS) }),
  z.object({ type: z.literal('cockpitTab'), tab: z.enum(HALVEK_COCKPIT_TABS) }),
  onWorkspace('workspaceActivate'),
  z.object({ type: z.literal('workspaceOpen'), path: z.string().optional() }), // without: the person picks a folder
  onWorkspace('workspaceClose'),
  z.object({
    type: z.literal('missionCreate'),
    brief: z.string().min(1),
    squadId: z.string().nullable().default(null),
    mode: MissionMode.default('squad'),
    e2e: z.boolean().default(false),
    start: z.boolean().default(true),
    workspaceId: z.string().optional(), // as below: else the active one
  }),
  onMission('missionSwitch'),
  onMission('missionPause'),
  onMission('missionResume'),
  onMission('missionAbort'),
  onMission('missionArchive'),
  onMission('missionDelete'),
  z.object({
    type: z.literal('missionTell'),
    missionId: z.string().nullable().default(null), // null: the active one
    text: z.string().min(1),
  }),
  z.object({
    type: z.literal('settingsSet'),
    patch: z.partialRecord(z.enum(HALVEK_SETTINGS_FIELDS), z.union([z.string(), z.boolean(), z.null()])),
  }),
  z.object({ type: z.literal('gridLayout'), layout: z.enum(HALVEK_GRID_LAYOUTS) }),
  plain('sidebarToggle'),
  z.object({
    type: z.literal('paneCreate'),
    adapter: AdapterId.exclude(['browser']).nullable().default(null), // null: the settings' default
    workspaceId: z.string().optional(),
  }),
  z.object({ type: z.literal('paneClose'), paneId: z.string().nullable().default(null) }), // null: the focused one
  plain('stopNarration'),
  plain('help'),
]);
export type HalvekCommand = z.infer<typeof HalvekCommand>;

/** What the assistant is told about the app with every transcript. */
export const HalvekContext = z.object({
  locale: z.string(), // the language of the reply
  screen: z.string(),
  cockpitTab: z.string(),
  activeWorkspaceId: z.string().nullable(),
  activeMissionId: z.string().nullable(),
  workspaces: z.array(z.object({ id: z.string(), name: z.string(), path: z.string() })), // open ones
  missions: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      status: z.string(),
      workspaceId: z.string(),
      startedAt: z.number().optional(),
    }),
  ),
  squads: z.array(z.object({ id: z.string(), name: z.string() })),
  settings: z.record(z.string(), z.unknown()).default({}), // only HALVEK_SETTINGS_FIELDS, never a key
});
export type HalvekContext = z.infer<typeof HalvekContext>;

export const HalvekInterpretInput = z.object({ transcript: text(1, 4000), context: HalvekContext });
export type HalvekInterpretInput = z.infer<typeof HalvekInterpretInput>;

export const HalvekInterpretResult = z.object({
  commands: z.array(HalvekCommand),
  say: z.string(),
  source: z.enum(['llm', 'rules']),
  confidence: z.number().min(0).max(1),
  /** To be said last: what the app asks before it does the rest, or what became of an earlier question. */
  lastWord: z.string().optional(),
});
export type HalvekInterpretResult = z.infer<typeof HalvekInterpretResult>;

export const HalvekAskInput = z.object({ transcript: text(1, 4000), context: HalvekContext });
export type HalvekAskInput = z.infer<typeof HalvekAskInput>;

export const HalvekAskErrorCode = z.enum([
  'halvek/unavailable',
  'halvek/timeout',
  'halvek/failed',
  'halvek/no-workspace',
  'halvek/busy',
]);
export type HalvekAskErrorCode = z.infer<typeof HalvekAskErrorCode>;

/** The answer to a free question. A failure is a result too: the UI speaks a text of its own for its code. */
export const HalvekAskResult = z.discriminatedUnion('ok', [
  z.object({
    ok: z.literal(true),
    reply: z.string(),
    question: z.string().optional(), // of the app, with which the reply ends
    paneId: z.string(),
    source: z.enum(['agent', 'mock']),
  }),
  z.object({
    ok: z.literal(false),
    code: HalvekAskErrorCode,
    message: z.string(),
    paneId: z.string().nullable().default(null),
  }),
]);
export type HalvekAskResult = z.infer<typeof HalvekAskResult>;

/** Commands that the assistant's agent wants carried out. The UI answers with the same `requestId`. */
export const HalvekCommandRequest = z.object({
  requestId: z.string(),
  commands: z.array(HalvekCommand).max(MAX_HALVEK_COMMANDS),
});
export type HalvekCommandRequest = z.infer<typeof HalvekCommandRequest>;

export const HalvekCommandResult = z.object({
  requestId: z.string(),
  results: z.array(z.object({ ok: z.boolean(), message: z.string().optional() })), // in the order of the commands
});
export type HalvekCommandResult = z.infer<typeof HalvekCommandResult>;

/** The person's answer to the app's question, by a button. */
export const HalvekAnswerInput = z.object({ isYes: z.boolean() });

/** `ok`: it was done as the person wants it. */
export const HalvekAnswerResult = z.object({ ok: z.boolean(), say: z.string() });
export type HalvekAnswerResult = z.infer<typeof HalvekAnswerResult>;

export interface HalvekAgentState {
  status: 'idle' | 'starting' | 'thinking' | 'stopped' | 'error';
  paneId: string | null;
  workspaceId: string | null;
}

export const HalvekRealtimeStartInput = z.object({ context: HalvekContext });
export type HalvekRealtimeStartInput = z.infer<typeof HalvekRealtimeStartInput>;

export const HalvekRealtimeStartResult = z.object({ ok: z.literal(true), model: z.string() });
export type HalvekRealtimeStartResult = z.infer<typeof HalvekRealtimeStartResult>;

export const MAX_HALVEK_REALTIME_AUDIO_BASE64_LENGTH = 1024 * 1024;

/** One chunk of the microphone: about 100 ms of 16-bit PCM, mono, 24 kHz. */
export const HalvekRealtimeAudioInput = z.object({
  data: z.string().max(MAX_HALVEK_REALTIME_AUDIO_BASE64_LENGTH, 'audio chunk above the size limit'), // base64
});
export type HalvekRealtimeAudioInput = z.infer<typeof HalvekRealtimeAudioInput>;

export type HalvekRealtimeSessionState = 'connecting' | 'listening' | 'thinking' | 'speaking' | 'stopped' | 'error';

export type HalvekRealtimeEvent =
  | { type: 'state'; state: HalvekRealtimeSessionState; message?: string }
  | { type: 'userTranscript'; text: string }
  | { type: 'assistantTranscript'; text: string; final: boolean }
  | { type: 'audio'; data: string } // base64
  | { type: 'interrupted' };
