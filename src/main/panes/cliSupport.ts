/** What the app does for a CLI around its pane. What it draws, `agentScreen.ts` reads; its keys stand in `packages/adapters/src/specs.ts`. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { Pane, PaneMetrics } from '@halvek/shared/domain/pane';
import { codexPaneKeyArgs } from '../cli/codexAccess.ts';
import { geminiTrustEnv } from '../cli/geminiConfig.ts';
import { paneCopiesFolder, withCopies } from '../cli/geminiFiles.ts';
import { realFolder } from '../cli/sessionFiles.ts';
import { ClaudeSessions } from './claudeSessions.ts';
import { CodexUsageWatcher } from './codexWatcher.ts';

import { EvuAgentEventsWatcher } from './evuWatcher.ts';
import { GeminiUsageWatcher } from './geminiWatcher.ts';
import { gitEnv, preTrustCodexFolder, preTrustFolder } from './launch.ts';
import type { PaneWatcher, WatcherSink } from './programObserver.ts';

interface PaneRun {
  pane: Pane;
  sink: WatcherSink;
  pid: number;
  /** What it was started with. */
  env: NodeJS.ProcessEnv;
  screenText: () => string | null;
  /** It goes on with the pane's last session. */
  resumes: boolean;
  onSessionId: (sessionId: string, spent?: PaneMetrics) => void;
  /** The file to which our own agent CLI reports. */
  eventsPath: string | undefined;
}

interface CliSupport {
  /** Marks a folder as trusted, so that the CLI does not begin with a question. */
  trustFolder?: (folder: string) => Promise<void>;
  /** Further arguments. `env` is what it will be started with. */
  extraArgs?: (env: NodeJS.ProcessEnv) => Promise<string[]>;
  extraEnv?: (cwd: string, env: NodeJS.ProcessEnv) => Promise<Record<string, string>>;
  /** Gives it the files that a prompt names, where it could not read them. Answers the prompt with their places. */
  handOver?: (prompt: string, stores: readonly string[], cwd: string, env: NodeJS.ProcessEnv) => Promise<string>;
  /** Follows the files in which it writes down its status, tokens and costs. */
  watch?: (run: PaneRun) => PaneWatcher | undefined;
}

export const CLI_SUPPORT: { readonly [Id in AdapterId]?: CliSupport } = {
  claude: {
    trustFolder: (folder) => preTrustFolder(folder),
    watch: ({ pane, sink, onSessionId }) =>
      pane.sessionId ? new ClaudeSessions(pane, pane.sessionId, sink, onSessionId) : undefined,
  },
  codex: {
    trustFolder: (folder) => preTrustCodexFolder(folder),
    extraArgs: codexPaneKeyArgs,
    watch: ({ pane: { id, cwd, model, sessionId }, sink, pid, resumes, onSessionId }) => {
      const known = resumes && sessionId ? { sessionId } : {};
      return new CodexUsageWatcher(id, cwd, model, sink, { ...known, pid, emitStatus: true, onSessionId });
    },
  },
  gemini: {
    extraEnv: async (cwd, env) => ({ ...(await geminiTrustEnv(cwd, env)), ...(await gitEnv(cwd, env)) }),
    async handOver(prompt, stores, cwd, env) {
      const folder = stores.some((store) => prompt.includes(store)) && (await paneCopiesFolder(cwd, env));
      return folder ? withCopies(prompt, stores, folder) : prompt;
    },
    watch: ({ pane: { id, cwd, model }, sink, env, screenText }) =>
      new GeminiUsageWatcher(id, cwd, model, sink, { env, screenText }),
  },
  evu: {
    watch: ({ pane: { id, model }, sink, eventsPath }) =>
      eventsPath ? new EvuAgentEventsWatcher(id, model, sink, eventsPath) : undefined,
  },
};

/** A CLI asks about the path without links. */
export const preTrust = async (adapter: AdapterId, cwd: string): Promise<void> => {
  for (const folder of new Set([cwd, realFolder(cwd)])) await CLI_SUPPORT[adapter]?.trustFolder?.(folder);
};
