/** `useHalvek`: what the floating assistant, its runner and the panes' microphones share. */
import type { HalvekAgentState } from '@halvek/shared/ipc/halvek';
import { create } from 'zustand';
import type { DictationView } from '../voice/dictation.ts';

const PREFS_KEY = 'evu.halvekOverlay';

export interface Point {
  x: number;
  y: number;
}

interface HalvekPrefs {
  collapsed: boolean;
  /** null: its default corner. */
  position: Point | null;
}

interface HalvekState extends HalvekPrefs {
  /** The dictation that the orb shows: the latest that began. */
  dictation: (Pick<DictationView, 'state' | 'analyser'> & { owner: string }) | null;
  stopNarration: (() => void) | null;
  executing: boolean;
  lastRun: { transcript: string; reply: string } | null;
  /** What the app asks before it does what an agent wants. */
  question: string | null;
  agentState: HalvekAgentState | null;
}

const loadHalvekPrefs = (): HalvekPrefs => {
  try {
    const { collapsed, position } = JSON.parse(localStorage.getItem(PREFS_KEY) ?? '{}');
    const isPoint = Number.isFinite(position?.x) && Number.isFinite(position?.y);
    return { collapsed: collapsed !== false, position: isPoint ? { x: position.x, y: position.y } : null };
  } catch {
    return { collapsed: true, position: null };
  }
};

export const useHalvek = create<HalvekState>()(() => ({
  ...loadHalvekPrefs(),
  dictation: null,
  stopNarration: null,
  executing: false,
  lastRun: null,
  question: null,
  agentState: null,
}));

export const saveHalvekPrefs = (change: Partial<HalvekPrefs>): void => {
  useHalvek.setState(change);
  const { collapsed, position } = useHalvek.getState();
  try {
    localStorage.setItem(PREFS_KEY, JSON.stringify({ collapsed, position }));
  } catch {
    // Not stored, the preferences count until the window closes.
  }
};

export const publishDictation = (owner: string, state: DictationView['state'], analyser: AnalyserNode | null): void => {
  if (state !== 'idle') useHalvek.setState({ dictation: { owner, state, analyser } });
  else if (useHalvek.getState().dictation?.owner === owner) useHalvek.setState({ dictation: null });
};

export const stopHalvekNarration = (): void => useHalvek.getState().stopNarration?.();
