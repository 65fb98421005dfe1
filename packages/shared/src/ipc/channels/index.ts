/**
 * Every request that the UI can make. What a channel takes and gives is declared here once: the handlers, the bridge
 * and the UI's calls are typed by it, and the main process checks each request and reply against it.
 */
import type { z } from 'zod';
import { appChannels } from './app.ts';
import { attachmentChannels } from './attachment.ts';
import { boardChannels } from './board.ts';
import { botsChannels } from './bots.ts';
import { browserChannels } from './browser.ts';
import { contextEngineChannels } from './contextEngine.ts';
import { decisionTraceChannels } from './decisionTrace.ts';
import { evolutionChannels } from './evolution.ts';
import { figmaChannels } from './figma.ts';
import { halvekChannels } from './halvek.ts';
import { integrationChannels } from './integration.ts';
import { missionChannels } from './mission.ts';
import { onboardingChannels } from './onboarding.ts';
import { paneChannels } from './pane.ts';
import { pluginsChannels } from './plugins.ts';
import { projectMemoryChannels } from './projectMemory.ts';
import { REMOTE_CHANNELS } from './remote.ts';
import { settingsChannels } from './settings.ts';
import { setupChannels } from './setup.ts';
import { skillChannels } from './skill.ts';
import { squadChannels } from './squad.ts';
import { supabaseChannels } from './supabase.ts';
import { updateChannels } from './update.ts';
import { vercelChannels } from './vercel.ts';
import { voiceChannels } from './voice.ts';
import { webChannels } from './web.ts';
import { workspaceChannels } from './workspace.ts';

export const CHANNELS = {
  ...appChannels,
  ...updateChannels,
  ...setupChannels,
  ...workspaceChannels,
  ...figmaChannels,
  ...supabaseChannels,
  ...vercelChannels,
  ...integrationChannels,
  ...paneChannels,
  ...browserChannels,
  ...attachmentChannels,
  ...boardChannels,
  ...missionChannels,
  ...squadChannels,
  ...settingsChannels,
  ...onboardingChannels,
  ...voiceChannels,
  ...halvekChannels,
  ...skillChannels,
  ...pluginsChannels,
  ...projectMemoryChannels,
  ...botsChannels,
  ...webChannels,
  ...contextEngineChannels,
  ...evolutionChannels,
  ...decisionTraceChannels,
  ...REMOTE_CHANNELS,
};
type Channels = typeof CHANNELS;
export type ChannelName = keyof Channels;

/** What the UI sends. */
export type Arg<C extends ChannelName> = z.input<Channels[C]['input']>;
/** What the handler gets. */
export type Input<C extends ChannelName> = z.output<Channels[C]['input']>;
/** What the handler returns. */
export type Result<C extends ChannelName> = z.input<Channels[C]['output']>;
/** What the UI gets. */
export type Data<C extends ChannelName> = z.output<Channels[C]['output']>;

/** The channels of these namespaces. */
export type ChannelsOf<Space extends string> = Extract<ChannelName, `${Space}:${string}`>;

/** One handler a channel, `Handlers<keyof typeof boardChannels>` for those of one file. `Sender` is the asking window. */
export type Handlers<N extends ChannelName = ChannelName, Sender = unknown> = {
  [C in N]: (input: Input<C>, sender: Sender) => Result<C> | Promise<Result<C>>;
};

/** Asks the main process. A channel without an input takes no second argument. */
export type Call = <C extends ChannelName>(channel: C, ...arg: Arg<C> extends void ? [] : [Arg<C>]) => Promise<Data<C>>;
