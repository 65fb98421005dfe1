/** What the person has chosen on the screen. It outlives a visit; the data itself is read anew each time. */
import { create } from 'zustand';
import type { TimelineFilter } from '../timeline/events.ts';
import type { AgentFilter, AgentSort } from '../vocabulary/agents.ts';

export type EvolutionAction = 'requestAnalysis' | 'approve' | 'promote' | 'reject' | 'rollback' | 'feedback';
type Block = 'not_implemented' | 'disabled';

type OpenDialog =
  | { kind: 'settings' }
  | { kind: 'reject'; candidateId: string; label: string }
  | { kind: 'rollback'; agentId: string; toVersionId: string };

interface EvolutionState {
  /** null: the table of all agents. */
  agentId: string | null;
  /** null: the active one. */
  versionId: string | null;
  view: 'agent' | 'compare' | 'detail';
  tab: 'lineage' | 'timeline';
  compare: [from: string, to: string] | null;
  candidateId: string | null;
  dialog: OpenDialog | null;
  /** The actions that the service refuses altogether. */
  engineBlock: Partial<Record<EvolutionAction, Block>>;
  notice: string | null;
  /** For screen readers. */
  announcement: string;
  sort: AgentSort;
  filter: AgentFilter;
  timelineFilter: TimelineFilter;
  /** When one rises, all that depends on it is read again. */
  overviewRev: number;
  agentRev: number;
  /** The screen has made its one choice of an agent. */
  defaulted: boolean;
}

export const useEvolution = create<EvolutionState>()(() => ({
  agentId: null,
  versionId: null,
  view: 'agent',
  tab: 'lineage',
  compare: null,
  candidateId: null,
  dialog: null,
  engineBlock: {},
  notice: null,
  announcement: '',
  sort: 'recent',
  filter: 'all',
  timelineFilter: 'all',
  overviewRev: 0,
  agentRev: 0,
  defaulted: false,
}));

const { setState: set, getState: get } = useEvolution;

export const selectAgent = (agentId: string | null) =>
  set({ agentId, versionId: null, view: 'agent', compare: null, candidateId: null, notice: null, defaulted: true });
export const selectVersion = (versionId: string | null) => set({ versionId });
export const setTab = (tab: EvolutionState['tab']) => set({ tab, view: 'agent' });
export const openCompare = (from: string, to: string) => set({ view: 'compare', compare: [from, to] });
export const openDetail = (candidateId: string) => set({ view: 'detail', candidateId });
export const back = () => set({ view: 'agent', candidateId: null });
export const openDialog = (dialog: OpenDialog) => set({ dialog });
export const openSettings = () => openDialog({ kind: 'settings' });
export const closeDialog = () => set({ dialog: null });
export const setNotice = (notice: string | null) => set({ notice });
export const announce = (announcement: string) => set({ announcement });
export const setSort = (sort: AgentSort) => set({ sort });
export const setFilter = (filter: AgentFilter) => set({ filter });
export const setTimelineFilter = (timelineFilter: TimelineFilter) => set({ timelineFilter });

export const blockEngine = (action: EvolutionAction, block: Block): void => {
  if (get().engineBlock[action] !== block) set({ engineBlock: { ...get().engineBlock, [action]: block } });
};

/** Only an analysis is refused while evolution is off. */
export const followSwitch = (enabled: boolean): void => {
  const { requestAnalysis, ...others } = get().engineBlock;
  if (!enabled && !requestAnalysis) blockEngine('requestAnalysis', 'disabled');
  if (enabled && requestAnalysis === 'disabled') set({ engineBlock: others });
};

/** null: something has changed for all agents. */
export const bump = (changed: string | null) =>
  set(({ overviewRev, agentRev, agentId }) => ({
    overviewRev: overviewRev + 1,
    agentRev: changed === null || changed === agentId ? agentRev + 1 : agentRev,
  }));
