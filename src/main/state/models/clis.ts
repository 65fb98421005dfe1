import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { StateContext } from '../core/context.ts';
import type { CliCache } from './index.ts';

/** Looks which agent CLIs this machine has. The keys of the settings make some of them ready. */
export type CliDetector = (keys: { openaiApiKey: string; geminiApiKey: string }) => Promise<CliInfo[]>;

/** Finds our own agent CLI, which is detected in another way. */
export type EvuProbe = () => Promise<Omit<CliInfo, 'adapter'>>;

/** Detection starts a program for each CLI. */
const CLIS_FRESH_MS = 30_000;

export const createCliCache = ({ state, store, now }: StateContext<'cliDetector' | 'models'>): CliCache => {
  let clis: CliInfo[] | null = null;
  let clisAt = 0;
  /** Raised with each new key, so that a slow detection with the old ones is not kept. */
  let keyChanges = 0;
  let evuProbe: EvuProbe | null = null;

  /** Our own agent CLI. It counts as missing while its probe fails. */
  const detectEvuAdapter = async (): Promise<CliInfo[]> => {
    try {
      return evuProbe ? [{ adapter: 'evu', ...(await evuProbe()) }] : [];
    } catch {
      return [];
    }
  };

  const refreshClis = async () => {
    if (!state.cliDetector) throw new Error('Nothing looks for agent CLIs in this build.');
    const { openaiApiKey, geminiApiKey } = store.snapshot.settings;
    const changesBefore = keyChanges;
    const detected = await state.cliDetector({ openaiApiKey, geminiApiKey });
    const found = [...detected, ...(await detectEvuAdapter())];
    if (keyChanges !== changesBefore) return found;
    clis = found;
    clisAt = now();
    void state.models.refreshDiscoveredModels(found);
    return found;
  };

  return {
    get clis() {
      return clis;
    },
    refreshClis,

    async clisFresh(detectIfNever, maxAgeMs = CLIS_FRESH_MS) {
      if (!clis && !detectIfNever) return null;
      if (clis && now() - clisAt <= maxAgeMs) return clis;
      return refreshClis().catch(() => clis);
    },

    keysChanged() {
      if (!clis) return;
      keyChanges += 1;
      clisAt = 0;
      void refreshClis().catch(() => {}); // the next reader tries again
    },

    attachEvuProbe(probe) {
      evuProbe = probe;
      clis = null;
      clisAt = 0;
    },

    maestroEnv() {
      const { openaiApiKey, geminiApiKey } = store.snapshot.settings;
      return {
        ...(openaiApiKey && { OPENAI_API_KEY: openaiApiKey }),
        ...(geminiApiKey && { GEMINI_API_KEY: geminiApiKey }),
      };
    },
  };
};
