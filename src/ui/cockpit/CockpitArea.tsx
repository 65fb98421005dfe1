import { Tabs } from '../kit/index.ts';
import { type CockpitTab, useApp } from '../store/app.ts';
import { useActiveMission } from '../store/selectors.ts';
import { type TextKey, useText } from '../texts.ts';
import { MissionKanban } from './board/MissionKanban.tsx';
import { MemoryPressureReadout } from './grid/MemoryPressureReadout.tsx';
import { PaneGrid } from './grid/PaneGrid.tsx';
import { SkillReviewView } from './skillReview/SkillReviewView.tsx';
import { keepKeyboard } from './terminal/terminals.ts';

const TAB_LABEL = {
  terminals: 'board.tabTerminals',
  board: 'board.tabBoard',
  skills: 'skillReview.tab',
} as const satisfies Record<CockpitTab, TextKey>;

/** The cockpit: the panes of the mission in focus, its board and its skill review. */
export function CockpitArea() {
  const missionId = useApp((state) => state.activeMissionId);
  const hasReview = Boolean(useActiveMission()?.skillReview);
  const tab = useApp((state) => state.cockpitTab);
  const showsBoard = missionId !== null && tab === 'board';
  const showsSkills = missionId !== null && hasReview && tab === 'skills';
  return (
    <>
      <MemoryPressureReadout />
      {missionId !== null && (
        <CockpitTabs tabs={hasReview ? ['terminals', 'board', 'skills'] : ['terminals', 'board']} />
      )}
      {/* Hidden, never unmounted: the terminals stay as they are while another tab shows. */}
      <div className="flex min-h-0 flex-1 flex-col" hidden={showsBoard || showsSkills}>
        <PaneGrid />
      </div>
      {showsBoard && <MissionKanban />}
      {showsSkills && <SkillReviewView />}
    </>
  );
}

function CockpitTabs({ tabs }: { tabs: CockpitTab[] }) {
  const t = useText();
  const current = useApp((state) => state.cockpitTab);
  const setCockpitTab = useApp((state) => state.setCockpitTab);
  const options = tabs.map((tab) => ({ value: tab, label: t(TAB_LABEL[tab]), 'data-testid': `cockpit-tab-${tab}` }));
  return (
    <div className="cockpit-bar" data-tour="cockpit-tabs" onClick={(event) => event.detail > 0 && keepKeyboard(event)}>
      <Tabs label={t('board.tabs')} options={options} value={current} onChange={setCockpitTab} />
    </div>
  );
}
