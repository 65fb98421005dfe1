/** The first steps of a new user, read from what the app holds. Nobody reports them. */
import { columnRole } from '@halvek/shared/domain/columnRole';
import type { AppState } from '../../store/app.ts';
import type { Milestone } from '../tour.ts';
import type { TourStepId } from '../tour/steps.ts';

export const JOURNEY_MILESTONES = [
  'workspaceOpened',
  'missionCreated',
  'maestroPlanned',
  'firstPaneLive',
  'cardInQa',
  'missionFinished',
] as const satisfies readonly Milestone[];

/** The step of the tour that points at where a milestone is reached. */
export const STEP_FOR_MILESTONE: Readonly<Partial<Record<Milestone, TourStepId>>> = {
  workspaceOpened: 'workspace-bar',
  missionCreated: 'new-mission',
  maestroPlanned: 'mission-sidebar',
  firstPaneLive: 'pane-grid',
  cardInQa: 'mission-board',
};

const WORKING = ['thinking', 'tool_use', 'waiting_for_input', 'done'];
const QA_OR_LATER = ['qa_wait', 'qa_test', 'done'];

export const JOURNEY_SOURCES = ['workspaces', 'missions', 'tasks', 'panes', 'boardColumns', 'boardCards'] as const;
export type JourneySource = Pick<AppState, (typeof JOURNEY_SOURCES)[number]>;

/** The milestones that show. One may show without those before it. */
export const deriveJourney = (source: JourneySource): Milestone[] => {
  const missions = source.missions.filter(({ skillReview }) => !skillReview); // those are the app's own
  const ids = new Set(missions.map(({ id }) => id));
  const isOurs = ({ missionId }: { missionId: string | null }) => missionId !== null && ids.has(missionId);
  const tasks = source.tasks.filter(isOurs);
  const cards = source.boardCards.filter(isOurs);
  const roles = new Map(source.boardColumns.map((column) => [column.id, columnRole(column)]));

  const reached: Record<Milestone, boolean> = {
    workspaceOpened: source.workspaces.some(({ closed }) => !closed),
    missionCreated: missions.length > 0,
    maestroPlanned: tasks.length > 0 || cards.length > 0,
    firstPaneLive:
      source.panes.some((pane) => isOurs(pane) && pane.engine !== 'maestro' && WORKING.includes(pane.status)) ||
      tasks.some(({ assignedPaneId, status }) => assignedPaneId && (status === 'running' || status === 'done')),
    cardInQa: cards.some(({ columnId }) => QA_OR_LATER.includes(roles.get(columnId) ?? 'backlog')),
    missionFinished: missions.some(({ status }) => status === 'done'),
  };
  return JOURNEY_MILESTONES.filter((milestone) => reached[milestone]);
};
