/** Missions in which one pilot works, for the tests of agent evolution. */
import type { Step } from '../peers/fakeCli/scenario.ts';

/** As a page on the web might have it. */
export const HOSTILE = '<img src="http://127.0.0.1:9/a"> ![b](http://127.0.0.1:9/b) \u001b[201~';
const CARDS = [1, 2, 3, 4, 5];

const openPilot: Step = { mcp: 'pane_create', args: { agentId: 'pilot' }, save: { P: 'paneId' } };
const tell = (prompt: string): Step[] => [
  { mcp: 'pane_send', args: { paneId: '$P', prompt }, within: 30_000 },
  { await: prompt },
  { mcp: 'pane_wait', args: { paneId: '$P' }, expect: { status: 'idle' }, within: 30_000 },
];

/** The pilot is given five cards and reports three as failed; the maestro moves two to Done. */
export const fiveCards = (missionId: string) => ({
  maestro: [
    [
      {
        mcp: 'board_columns_set',
        args: { missionId, columns: ['In development', 'Done'] },
        save: { dev: 'columns.0.columnId', done: 'columns.1.columnId' },
      },
      openPilot,
      ...CARDS.map((number) => ({
        mcp: 'board_card_create',
        args: {
          missionId,
          columnId: '$dev',
          type: 'task',
          title: `Page ${number} ${HOSTILE}`,
          description: 'Build it.',
          assigneePaneId: '$P',
        },
        save: { [`card${number}`]: 'cardId' },
      })),
      ...tell('Build the pages.'),
      ...CARDS.slice(3).map((number) => ({
        mcp: 'board_card_move',
        args: { cardId: `$card${number}`, columnId: '$done' },
      })),
    ],
  ],
  pilot: [
    [
      ...CARDS.slice(0, 3).map((number) => ({
        mcp: 'agent_report',
        args: { status: 'failed', summary: 'It does not load.', cardId: `$card${number}` },
      })),
      { mark: 'Build the pages.' },
    ],
  ],
});

/** A new pilot gets these prompts, one after the other. */
export const prompting = (...prompts: string[]) => ({
  maestro: [[openPilot, ...prompts.flatMap(tell)]],
  pilot: prompts.map((mark) => [{ mark }]),
});

export const proposing = (instruction: string) => ({
  hypothesis: `It never looks at its pages. ${HOSTILE}`,
  expectedImpact: 'Fewer pages fail.',
  changes: [{ field: 'instructions', after: [instruction] }],
});
