import type { AdapterId } from '@halvek/shared/domain/adapter';
import { defaultModelForAdapter, modelsForAdapter } from '@halvek/shared/domain/modelCatalog';

/** How a change of reasoning effort reaches an open pane. */
export type EffortSupport =
  | 'live' // the running session takes "/effort <level>" as a prompt
  | 'onRestart' // read when the program starts again
  | 'none';

interface AgentSpec {
  displayName: string;
  /** A CSS colour. */
  accent: string;
  bin: string;
  /** The first one is the default. */
  models: readonly [string, ...string[]];
  effortSupport: EffortSupport;
}

export const SPECS: Readonly<Record<AdapterId, AgentSpec>> = {
  claude: {
    displayName: 'Claude Code',
    accent: 'var(--color-agent-claude)',
    bin: 'claude',
    models: ['opus', 'sonnet', 'fable', 'haiku'],
    effortSupport: 'live',
  },
  codex: {
    displayName: 'Codex',
    accent: 'var(--color-agent-codex)',
    bin: 'codex',
    models: ['gpt-6-astra', 'gpt-6-sol', 'gpt-6-luna'],
    effortSupport: 'onRestart',
  },
  gemini: {
    displayName: 'Gemini CLI',
    accent: 'var(--color-agent-gemini)',
    bin: 'gemini',
    models: ['pro', 'flash', 'flash-lite'],
    effortSupport: 'none',
  },
  grok: {
    displayName: 'Grok CLI',
    accent: 'var(--color-agent-grok)',
    bin: 'grok',
    models: ['grok-4.7', 'grok-4.6'],
    effortSupport: 'onRestart',
  },
  cursor: {
    displayName: 'Cursor CLI',
    accent: 'var(--color-agent-cursor)',
    bin: 'cursor-agent',
    models: ['auto', 'composer-2.5', 'composer-2.5-fast'],
    effortSupport: 'none',
  },
  shell: {
    displayName: 'Shell',
    accent: 'var(--color-agent-shell)',
    bin: 'bash',
    models: ['shell'],
    effortSupport: 'none',
  },
  browser: {
    displayName: 'Browser',
    accent: '#4a9eff',
    bin: 'browser',
    models: ['browser'],
    effortSupport: 'none',
  },
  evu: {
    displayName: 'Evu Agent',
    accent: 'var(--color-agent-evu)',
    bin: 'evu-agent',
    models: ['evu-max', 'evu-core'],
    effortSupport: 'none',
  },
};

/** The second name that the Cursor CLI installs, "agent", is too generic to look for. */
export const CURSOR_BIN = SPECS.cursor.bin;

export const displayNameFor = (id: AdapterId): string => SPECS[id].displayName;
export const accentFor = (id: AdapterId): string => SPECS[id].accent;
export const defaultModelFor = (id: AdapterId): string => SPECS[id].models[0];
export const effortSupportFor = (id: AdapterId): EffortSupport => SPECS[id].effortSupport;

/** The model of a new pane when nothing else chooses one: our default, as long as the installed CLI still offers it. */
export const paneDefaultModelFor = (id: AdapterId): string => {
  const preferred = defaultModelFor(id);
  const offered = modelsForAdapter(id).some((model) => model.id === preferred);
  return offered ? preferred : (defaultModelForAdapter(id) ?? preferred);
};
