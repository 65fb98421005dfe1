/** The board's columns, and what a move between them changes. */
import type {
  BotJourneyEntityPatch,
  BotJourneyEntitySummary,
  BotJourneyPlaybook,
  BotJourneyStage,
  BotJourneyStatus,
} from '@halvek/shared/domain/bot/journey';

export const DRAG_TYPE = 'application/x-evu-journey-entity';
const TERMINAL_STATUSES = ['won', 'lost', 'opted_out'] as const;

export const STATUS_TONE: Record<BotJourneyStatus, string> = {
  active: 'accent',
  paused: 'warn',
  won: 'accent',
  lost: 'error',
  opted_out: 'error',
};

export type JourneyColumn =
  | { id: string; kind: 'stage'; stage: BotJourneyStage; last: boolean }
  | { id: string; kind: 'terminal'; status: BotJourneyStatus };
type Place = Pick<BotJourneyEntitySummary, 'stageId' | 'status'>;

export const isTerminal = (status: BotJourneyStatus): boolean => TERMINAL_STATUSES.some((one) => one === status);

const columnIdOf = ({ stageId, status }: Place): string =>
  isTerminal(status) ? `status:${status}` : `stage:${stageId}`;

export const boardColumns = ({ stages }: BotJourneyPlaybook): JourneyColumn[] => [
  ...stages.map((stage) => ({ id: `stage:${stage.id}`, kind: 'stage', stage, last: stage === stages.at(-1) }) as const),
  ...TERMINAL_STATUSES.map((status) => ({ id: `status:${status}`, kind: 'terminal', status }) as const),
];

/** Due cards first. One whose stage is gone stands in the first column. */
export const groupByColumn = (
  entities: readonly BotJourneyEntitySummary[],
  columns: readonly JourneyColumn[],
): Map<string, BotJourneyEntitySummary[]> =>
  Map.groupBy(
    entities.toSorted((a, b) => Number(b.due) - Number(a.due) || b.updatedAt - a.updatedAt),
    (entity) => (columns.find(({ id }) => id === columnIdOf(entity)) ?? columns[0]!).id,
  );

/** null where it would change nothing. */
export const moveTargetPatch = (entity: Place, column: JourneyColumn): BotJourneyEntityPatch | null => {
  if (columnIdOf(entity) === column.id) return null;
  if (column.kind === 'terminal') return { status: column.status };
  return {
    ...(entity.stageId !== column.stage.id && { stageId: column.stage.id }),
    ...(isTerminal(entity.status) && { status: 'active' }),
  };
};
