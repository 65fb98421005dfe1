import type { Mission } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import { ChevronLeft, ChevronRight, MessageCircleQuestionMark, Plus, ScanSearch } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { IconButton, RequestButton, StatusDot } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { pickMission, startSkillReview } from '../../store/missions.ts';
import { useWorkspaceMissions } from '../../store/selectors.ts';
import { useText } from '../../texts.ts';
import { dismissMissionsIntro, useMissionsIntroDue } from './intro.ts';
import { MissionRow } from './MissionRow.tsx';
import { MissionsIntro } from './MissionsIntro.tsx';

const STRIP_SIZE = 8;

/** The missions of the workspace. */
export function MissionSidebar() {
  const workspaceId = useApp((state) => state.activeWorkspaceId);
  const missions = useWorkspaceMissions(workspaceId);
  const live = missions.filter(({ archived }) => !archived);
  const collapsed = useApp((state) => state.sidebarCollapsed);
  const introDue = useMissionsIntroDue();
  if (collapsed) return <Strip workspaceId={workspaceId} missions={live} />;
  return (
    <>
      <Rail workspaceId={workspaceId} missions={live} archivedCount={missions.length - live.length} />
      {introDue && <MissionsIntro onDismiss={dismissMissionsIntro} />}
    </>
  );
}

interface RailProps {
  workspaceId: string | null;
  missions: Mission[];
  archivedCount: number;
}

function Rail({ workspaceId, missions, archivedCount }: RailProps) {
  const t = useText();
  const activeId = useApp((state) => state.activeMissionId);
  const isCockpit = useApp((state) => state.screen === 'cockpit');
  const { setScreen, toggleSidebar } = useApp.getState();
  // Two flat records: a pane's status changes many times a minute, and mostly redraws nothing here.
  const paneCounts = useApp(useShallow((state) => countByMission(state.panes, workspaceId)));
  const waitingCounts = useWaitingCounts(workspaceId);
  return (
    <aside className="rail" data-tour="mission-sidebar">
      <header className="rail-head">
        <h2 className="label">{t('missions.title')}</h2>
        {workspaceId !== null && (
          <RequestButton
            label={t('skillReview.trigger')}
            icon={<ScanSearch className="icon" />}
            request={() => startSkillReview(workspaceId)}
          />
        )}
        <IconButton label={t('missions.new')} data-tour="new-mission" onClick={() => setScreen('squads')}>
          <Plus className="icon" />
        </IconButton>
      </header>
      {missions.length === 0 ? (
        <div className="rail-list empty content-center">
          <b>{t('missions.empty')}</b>
          <p>{t('missions.emptyHint')}</p>
        </div>
      ) : (
        <ul className="rail-list">
          {missions.map((mission) => (
            <MissionRow
              key={mission.id}
              mission={mission}
              paneCount={paneCounts[mission.id] ?? 0}
              waiting={waitingCounts[mission.id] !== undefined}
              active={mission.id === activeId}
              inView={isCockpit && mission.id === activeId}
              onClick={pickMission}
            />
          ))}
        </ul>
      )}
      {archivedCount > 0 && (
        <div className="rail-foot">
          <span className="label grow">{t('missions.archived')}</span>
          <span className="count">{archivedCount}</span>
        </div>
      )}
      <button type="button" className="rail-foot" onClick={toggleSidebar}>
        <ChevronLeft className="icon icon-12" />
        <span className="label">{t('missions.collapse')}</span>
      </button>
    </aside>
  );
}

const countByMission = (panes: readonly Pane[], workspaceId: string | null): Record<string, number> => {
  const counts: Record<string, number> = {};
  for (const { missionId, workspaceId: own } of panes) {
    if (missionId !== null && own === workspaceId) counts[missionId] = (counts[missionId] ?? 0) + 1;
  }
  return counts;
};

/** An aborted mission waits for nobody, though a menu may still be open in its panes. */
const useWaitingCounts = (workspaceId: string | null): Record<string, number> =>
  useApp(
    useShallow(({ panes, missions }) => {
      const isAborted = (missionId: string | null) => missions.find(({ id }) => id === missionId)?.status === 'aborted';
      return countByMission(
        panes.filter(({ status, missionId }) => status === 'waiting_for_input' && !isAborted(missionId)),
        workspaceId,
      );
    }),
  );

/** The latest missions, and all that wait for the person. */
function Strip({ workspaceId, missions }: Pick<RailProps, 'workspaceId' | 'missions'>) {
  const t = useText();
  const waitingCounts = useWaitingCounts(workspaceId);
  const shown = missions.filter(({ id }, at) => at < STRIP_SIZE || waitingCounts[id] !== undefined);
  const activeId = useApp((state) => state.activeMissionId);
  const { toggleSidebar } = useApp.getState();
  return (
    <aside className="rail rail-strip" data-tour="mission-sidebar">
      <IconButton label={t('missions.collapse')} onClick={toggleSidebar}>
        <ChevronRight className="icon" />
      </IconButton>
      {shown.map(({ id, name, status }) => {
        const waits = waitingCounts[id] !== undefined;
        const label = `${name}: ${t(waits ? 'pane.status.waiting_for_input' : `missions.status.${status}`)}`;
        return (
          <button
            key={id}
            type="button"
            className="strip-dot"
            title={label}
            aria-label={label}
            aria-current={id === activeId || undefined}
            onClick={() => pickMission(id)}
          >
            <StatusDot status={status} />
            {waits && <MessageCircleQuestionMark className="icon icon-12 warn" />}
          </button>
        );
      })}
    </aside>
  );
}
