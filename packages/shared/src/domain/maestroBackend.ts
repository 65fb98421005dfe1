import { z } from 'zod';
import type { AdapterId } from './adapter.ts';
import { type CliInfo, isCliUsable } from './cliInfo.ts';
import { findModelOption } from './modelCatalog.ts';

/** What runs a mission's maestro; "mock" is a scripted one without a CLI. */
export const MaestroBackend = z.enum(['claude-code', 'codex', 'gemini', 'grok', 'cursor', 'mock', 'evu-agent']);
export type MaestroBackend = z.infer<typeof MaestroBackend>;

export const MaestroSetting = z.enum(['auto', ...MaestroBackend.options]);
export type MaestroSetting = z.infer<typeof MaestroSetting>;

/** The order in which an automatic choice or a fallback tries them. */
export const MAESTRO_PREFERENCE: readonly MaestroBackend[] = [
  'claude-code',
  'evu-agent',
  'codex',
  'gemini',
  'cursor',
  'grok',
];

const ADAPTERS: Record<MaestroBackend, AdapterId | null> = {
  'claude-code': 'claude',
  codex: 'codex',
  gemini: 'gemini',
  grok: 'grok',
  cursor: 'cursor',
  'evu-agent': 'evu',
  mock: null,
};

export const backendAdapter = (backend: MaestroBackend): AdapterId | null => ADAPTERS[backend];

export const adapterBackend = (adapter: AdapterId): MaestroBackend | null =>
  MaestroBackend.options.find((backend) => ADAPTERS[backend] === adapter) ?? null;

/** The agent CLI that a model belongs to; null for an unknown model and for one that no maestro can run. */
export const modelAdapter = (model: string | null): AdapterId | null => {
  const adapter = findModelOption(model)?.adapter;
  return adapter && adapterBackend(adapter) ? adapter : null;
};

export const backendForModel = (model: string | null): MaestroBackend | null => {
  const adapter = modelAdapter(model);
  return adapter && adapterBackend(adapter);
};

export interface MaestroResolution {
  backend: MaestroBackend | null;
  reason: 'explicit' | 'model' | 'fallback' | 'auto' | 'unavailable';
  /** What the setting asked for, when something else or nothing took its place. */
  requested?: MaestroBackend;
}

/**
 * Chooses the backend from the user's setting, the detected CLIs and the maestro's model, which moves the maestro to its
 * own CLI. An empty list means that detection has not answered yet; then the request is trusted.
 */
export const resolveMaestroBackend = (
  setting: MaestroSetting,
  clis: readonly Pick<CliInfo, 'adapter' | 'installed' | 'needsSetup'>[],
  model: string | null = null,
): MaestroResolution => {
  if (setting === 'mock') return { backend: 'mock', reason: 'explicit' };

  const isUsable = (backend: MaestroBackend) =>
    clis.some((cli) => cli.adapter === ADAPTERS[backend] && isCliUsable(cli));
  const mayRun = (backend: MaestroBackend) => clis.length === 0 || isUsable(backend);

  const ofModel = backendForModel(model);
  if (ofModel && ofModel !== setting && mayRun(ofModel)) return { backend: ofModel, reason: 'model' };

  const preferred = MAESTRO_PREFERENCE.find(isUsable);
  if (setting === 'auto') {
    return preferred ? { backend: preferred, reason: 'auto' } : { backend: null, reason: 'unavailable' };
  }
  if (mayRun(setting)) return { backend: setting, reason: 'explicit' };
  return preferred
    ? { backend: preferred, reason: 'fallback', requested: setting }
    : { backend: null, reason: 'unavailable', requested: setting };
};
