import { expect, test } from 'vitest';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { deriveJourney, type JourneySource } from './journey.ts';

const { workspaces, missions, tasks, panes, boardColumns, boardCards } = sampleSnapshot;
const mission = { ...missions[0]!, status: 'running' as const };
const opened: JourneySource = { workspaces, missions: [], tasks: [], panes: [], boardColumns, boardCards: [] };
const created = { ...opened, missions: [mission] };
const pane = panes.find(({ label }) => label === 'pilot-2')!;
const cardIn = (columnId: string) => [{ ...boardCards[0]!, columnId }];
const task = (status: 'running' | 'pending') => [{ ...tasks[0]!, status, assignedPaneId: 'gone' }];

test.each<[string, JourneySource, string[]]>([
  ['closed workspaces', { ...opened, workspaces: [{ ...workspaces[0]!, closed: true }] }, []],
  ['a workspace', opened, ['workspaceOpened']],
  ['a mission', created, ['workspaceOpened', 'missionCreated']],
  [
    'the review of skills, which is no goal of the person',
    { ...created, tasks, panes, boardCards, missions: [{ ...mission, status: 'done', skillReview: {} as never }] },
    ['workspaceOpened'],
  ],
  [
    'a task that waits',
    { ...created, tasks: task('pending') },
    ['workspaceOpened', 'missionCreated', 'maestroPlanned'],
  ],
  [
    'a task at work, whose pane is gone',
    { ...created, tasks: task('running') },
    ['workspaceOpened', 'missionCreated', 'maestroPlanned', 'firstPaneLive'],
  ],
  ['an idle agent', { ...created, panes: [{ ...pane, status: 'idle' }] }, ['workspaceOpened', 'missionCreated']],
  ['the maestro alone', { ...created, panes: [{ ...pane, engine: 'maestro' }] }, ['workspaceOpened', 'missionCreated']],
  [
    'an agent with a question',
    { ...created, panes: [{ ...pane, status: 'waiting_for_input' }] },
    ['workspaceOpened', 'missionCreated', 'firstPaneLive'],
  ],
  [
    'a card in QA',
    { ...created, boardCards: cardIn('qa') },
    ['workspaceOpened', 'missionCreated', 'maestroPlanned', 'cardInQa'],
  ],
  [
    'a card in no column',
    { ...created, boardCards: cardIn('?') },
    ['workspaceOpened', 'missionCreated', 'maestroPlanned'],
  ],
  [
    'a finished mission without a workspace',
    { ...created, workspaces: [], missions: [{ ...mission, status: 'done' }] },
    ['missionCreated', 'missionFinished'],
  ],
])('%s', (_name, source, reached) => {
  expect(deriveJourney(source)).toEqual(reached);
});
