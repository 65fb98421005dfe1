import { isDeepStrictEqual } from 'node:util';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { StateContext } from '../core/context.ts';
import type { CliCache } from './index.ts';

interface ServiceKeys {
  openaiApiKey: string;
  geminiApiKey: string;
}

/**
 * Looks which agent CLIs this machine has. The keys of the settings make some of them ready. `everywhere`: also in folders
 * that only the person's shell can name, which takes a moment.
 */
export type CliDetector = (keys: ServiceKeys, everywhere?: boolean) => Promise<CliInfo[]>;

/** Answers another text whenever a detection would find something new. It takes no time. */
export type CliTracer = (keys: ServiceKeys) => Promise<string>;

/** Finds our own agent CLI, which is detected in another way. */
export type EvuProbe = () => Promise<Omit<CliInfo, 'adapter'>>;

/** Detection starts a program for each CLI. */
const CLIS_FRESH_MS = 30_000;

export const createCliCache = ({
  state,
  store,
  now,
}: StateContext<'cliDetector' | 'cliTracer' | 'models'>): CliCache => {
  let clis: CliInfo[] | null = null;
  let clisAt = 0;
  let trace = '';
  /** How many detections have begun, and which of them was kept: a slow one can end after a later one. */
  let begun = 0;
  let kept = 0;
  let evuProbe: EvuProbe | null = null;

  /** Our own agent CLI. It counts as missing while its probe fails. */
  const detectEvuAdapter = async (): Promise<CliInfo[]> => {
    try {
      return evuProbe ? [{ adapter: 'evu', ...(await evuProbe()) }] : [];
    } catch {
      return [];
    }
  };

  const keys = (): ServiceKeys => {
    const { openaiApiKey, geminiApiKey } = store.snapshot.settings;
    return { openaiApiKey, geminiApiKey };
  };
  const currentTrace = async () => (await state.cliTracer?.(keys())) ?? '';

  const refreshClis = async (everywhere = false) => {
    if (!state.cliDetector) throw new Error('Nothing looks for agent CLIs in this build.');
    const number = ++begun;
    const traceBefore = await currentTrace(); // what changes from here on is new to the next reader
    const detected = await state.cliDetector(keys(), everywhere);
    const found = [...detected, ...(await detectEvuAdapter())];
    if (number < kept) return found;
    kept = number;
    clis = found;
    clisAt = now();
    trace = traceBefore;
    if (!isDeepStrictEqual(found, store.snapshot.clis)) {
      store.snapshot.clis = found;
      store.changed({ show: ['clis'], save: {} });
    }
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
      if (clis && now() - clisAt <= maxAgeMs && (await currentTrace()) === trace) return clis;
      return refreshClis().catch(() => clis);
    },

    keysChanged() {
      if (!clis) return;
      kept = begun + 1; // those that are under way know the old keys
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
