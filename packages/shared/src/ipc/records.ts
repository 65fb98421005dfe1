/** Inputs and results that several requests share, or that carry a limit. */
import { z } from 'zod';
import { AdapterId, Effort } from '../domain/adapter.ts';
import { Attachment, MAX_ATTACHMENT_BASE64_LENGTH } from '../domain/attachment.ts';
import { MaestroBackend } from '../domain/maestroBackend.ts';
import { MemoryEntry } from '../domain/memory.ts';
import { Mission, MissionMode } from '../domain/mission.ts';
import { Pane, PaneEngine } from '../domain/pane.ts';
import { ProjectStack } from '../domain/projectStack.ts';
import { Squad } from '../domain/squad.ts';
import { Task } from '../domain/task.ts';
import { Workspace } from '../domain/workspace.ts';
import { text } from '../schema.ts';

export const WorkspaceOpenInput = z.object({ path: z.string() });
export type WorkspaceOpenInput = z.infer<typeof WorkspaceOpenInput>;

export const WorkspaceActivateResult = z.object({ activeWorkspaceId: z.string().nullable() });
export type WorkspaceActivateResult = z.infer<typeof WorkspaceActivateResult>;

/** The lists after closing. A refused close returns them unchanged. */
export const WorkspaceCloseResult = z.object({
  workspaces: z.array(Workspace),
  activeWorkspaceId: z.string().nullable(),
  panes: z.array(Pane),
  tasks: z.array(Task),
});
export type WorkspaceCloseResult = z.infer<typeof WorkspaceCloseResult>;

export const SubProject = z.object({ path: z.string(), name: z.string(), markers: z.array(z.string()) });
export type SubProject = z.infer<typeof SubProject>;

/** What a folder is, before it is opened. */
export const WorkspaceInspection = z.object({
  path: z.string(),
  isProject: z.boolean(),
  isGitRepo: z.boolean(),
  subprojects: z.array(SubProject), // only when the folder itself is no project
});
export type WorkspaceInspection = z.infer<typeof WorkspaceInspection>;

export const PaneCreateInput = z.object({
  workspaceId: z.string(),
  adapter: AdapterId,
  agentId: z.string().nullable().default(null),
  model: z.string().optional(),
  effort: Effort.optional(),
  cwd: z.string().optional(), // absent: the workspace's root
  engine: PaneEngine.optional(),
  missionId: z.string().nullable().default(null),
  webAccountId: z.string().nullable().optional(), // for a browser pane on that account's profile
});
export type PaneCreateInput = z.infer<typeof PaneCreateInput>;

export const PaneSendInput = z.object({
  paneId: z.string(),
  prompt: z.string(),
  attachments: z.array(Attachment).default([]),
});
export type PaneSendInput = z.infer<typeof PaneSendInput>;

export const PaneWriteInput = z.object({ paneId: z.string(), data: z.string() });
export type PaneWriteInput = z.infer<typeof PaneWriteInput>;

/** A password for a pane's password prompt. It is never logged and never part of an error. */
export const PaneSecretInput = z.object({ paneId: z.string(), secret: z.string() });
export type PaneSecretInput = z.infer<typeof PaneSecretInput>;

export const PaneIdInput = z.object({ paneId: z.string() });
export type PaneIdInput = z.infer<typeof PaneIdInput>;

export const MissionCreateInput = z.object({
  workspaceId: z.string(),
  mode: MissionMode,
  squadId: z.string().nullable(),
  brief: z.string(),
  name: z.string().optional(), // absent: made from the brief
  maxUsd: z.number().positive().nullable().default(null),
  attachments: z.array(Attachment).default([]),
  e2e: z.boolean().default(false),
  scheduled: z.boolean().optional(),
  figmaSourceIds: z.array(z.string()).optional(),
  modelPool: z.array(z.string()).optional(),
  agentModels: z.record(z.string(), z.string()).optional(),
  stack: ProjectStack.optional(),
  effort: Effort.nullable().optional(),
});
export type MissionCreateInput = z.infer<typeof MissionCreateInput>;

/** Who would lead a mission with these choices. */
export const MissionLeaderInput = MissionCreateInput.pick({ squadId: true, modelPool: true, agentModels: true });
export type MissionLeaderInput = z.infer<typeof MissionLeaderInput>;

export const MissionLeader = z.object({
  backend: MaestroBackend,
  model: z.string().nullable(), // null: the program's own default
  /** The model that the squad names for its maestro, when it is left out: its program does not lead, or the pool lacks it. */
  leftOut: z.object({ model: z.string(), why: z.enum(['program', 'pool']) }).nullable(),
});
export type MissionLeader = z.infer<typeof MissionLeader>;

export const MissionIdInput = z.object({ missionId: z.string() });
export type MissionIdInput = z.infer<typeof MissionIdInput>;

export const MissionDeleteResult = z.object({
  workspaces: z.array(Workspace),
  missions: z.array(Mission),
  tasks: z.array(Task),
  panes: z.array(Pane),
  memory: z.array(MemoryEntry),
});
export type MissionDeleteResult = z.infer<typeof MissionDeleteResult>;

export const SquadCreateInput = Squad.omit({ id: true, source: true });
export type SquadCreateInput = z.infer<typeof SquadCreateInput>;

export const SquadDeleteInput = z.object({ squadId: z.string() });
export type SquadDeleteInput = z.infer<typeof SquadDeleteInput>;

export const AttachmentPickInput = z.object({ missionId: z.string().optional() });
export type AttachmentPickInput = z.infer<typeof AttachmentPickInput>;

/** Pasted or dropped content. */
export const AttachmentSaveDataInput = z.object({
  missionId: z.string().optional(),
  name: z.string(),
  data: z.string().max(MAX_ATTACHMENT_BASE64_LENGTH, 'attachmentTooLarge'), // base64
});
export type AttachmentSaveDataInput = z.infer<typeof AttachmentSaveDataInput>;

export const MAX_VOICE_BASE64_LENGTH = 15 * 1024 * 1024;

export const VoiceTranscribeInput = z.object({
  data: z.string().max(MAX_VOICE_BASE64_LENGTH, 'audioTooLarge'), // base64
  mimeType: z.string(),
  purpose: z.enum(['dictation', 'wake']).optional(),
});
export type VoiceTranscribeInput = z.infer<typeof VoiceTranscribeInput>;

export const MAX_VOICE_SYNTHESIZE_CHARS = 1200;

export const VoiceSynthesizeInput = z.object({
  text: text(1, MAX_VOICE_SYNTHESIZE_CHARS),
  missionId: z.string().optional(),
});
export type VoiceSynthesizeInput = z.infer<typeof VoiceSynthesizeInput>;

/** Words that the UI speaks. Mission and workspace are named because the UI may not have them in view. */
export const VoiceAnnouncement = z.object({
  missionId: z.string().nullable(),
  text: z.string(),
  level: z.enum(['info', 'warn', 'error', 'final']),
  missionName: z.string().nullable(),
  workspaceName: z.string().nullable(),
});
export type VoiceAnnouncement = z.infer<typeof VoiceAnnouncement>;

export const ContextEngineQualityCounters = z.object({
  total: z.int(),
  empty: z.int(),
  underfilled: z.int(),
  staleDropped: z.int(),
  scoreP50: z.number().nullable(),
  scoreP90: z.number().nullable(),
  missRate: z.number().nullable(),
});
export type ContextEngineQualityCounters = z.infer<typeof ContextEngineQualityCounters>;

export const ContextEngineQualitySource = z.enum(['briefing', 'digest', 'plan_check', 'search']);
export type ContextEngineQualitySource = z.infer<typeof ContextEngineQualitySource>;

export const ContextEngineQualityBySource = ContextEngineQualityCounters.extend({ source: ContextEngineQualitySource });
export type ContextEngineQualityBySource = z.infer<typeof ContextEngineQualityBySource>;

export const ContextEngineQualityOverall = ContextEngineQualityCounters.extend({
  missions: z.int(),
  corpusFacts: z.int(),
  corpusEpisodes: z.int(),
});
export type ContextEngineQualityOverall = z.infer<typeof ContextEngineQualityOverall>;

export const ContextEngineGateId = z.enum(['G1', 'G2', 'G3', 'G4', 'G5']);
export type ContextEngineGateId = z.infer<typeof ContextEngineGateId>;

export const ContextEngineGateState = z.enum(['open', 'shut', 'unknown']);
export type ContextEngineGateState = z.infer<typeof ContextEngineGateState>;

export const ContextEngineGate = z.object({
  id: ContextEngineGateId,
  state: ContextEngineGateState,
  reading: z.string(), // what was measured
  threshold: z.string(), // what opens the gate
});
export type ContextEngineGate = z.infer<typeof ContextEngineGate>;

export const ContextEngineQuality = z.object({
  overall: ContextEngineQualityOverall,
  bySource: z.array(ContextEngineQualityBySource),
  gates: z.array(ContextEngineGate),
});
export type ContextEngineQuality = z.infer<typeof ContextEngineQuality>;
