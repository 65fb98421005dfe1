import type { BoardCard } from '@halvek/shared/domain/board';
import type { Pane } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { aCard, aColumn, aMission, aPane, testState } from '../state/testing.ts';
import { lossTexts } from './gateWords.ts';
import { attachSupervision } from './supervision.ts';
import { speakPortuguese } from '../state/testLanguage.ts';

speakPortuguese();

const MINUTE = 60_000;

const reviewer = (id: string, fields: Partial<Pane> = {}) =>
  aPane({
    id,
    label: id.toUpperCase(),
    missionId: 'm1',
    agentId: 'reviewer',
    createdAt: Number(id.slice(1)),
    ...fields,
  });

/** A running mission whose board has both columns of the QA gate. */
const gate = (panes: Pane[], cards: Partial<BoardCard>[]) => {
  const clock = { now: 1000 };
  const fixture = testState({}, { now: () => clock.now });
  const { state, snapshot, pushed } = fixture;
  attachSupervision(
    state,
    () => [],
    () => clock.now,
  );
  // Only now: a start pauses all missions and starts all panes.
  Object.assign(snapshot, {
    missions: [aMission({ status: 'running' })],
    panes,
    boardColumns: [aColumn({ id: 'wait', role: 'qa_wait' }), aColumn({ id: 'test', role: 'qa_test' })],
    boardCards: cards.map((fields, at) => aCard({ id: `card${at + 1}`, title: `Card ${at + 1}`, ...fields })),
  });
  const look = (minutesLater = 0) => {
    clock.now += minutesLater * MINUTE;
    state.qaRecovery!.tick();
    return snapshot.boardCards.map(({ assigneePaneId }) => assigneePaneId);
  };
  const notes = () => snapshot.boardCards[0]!.activity.map(({ message }) => message).filter((m) => /recovery/.test(m));
  const notices = () => pushed('user:notify').map(({ message, level }) => `${level}: ${message}`);
  return { ...fixture, look, notes, notices };
};

test('the card of a reviewer that is closed goes to the one with the fewest cards, at once', async () => {
  const { state, snapshot, look, notes, notices } = gate(
    [reviewer('r1'), reviewer('r2'), reviewer('r3'), reviewer('r4')],
    [
      { columnId: 'test', assigneePaneId: 'r1' },
      { columnId: 'wait', assigneePaneId: 'r2' },
    ],
  );
  look();
  await state.panes.closePane('r1');
  expect(snapshot.boardCards.map(({ assigneePaneId }) => assigneePaneId)).toEqual(['r3', 'r2']);
  expect(notes()[0]).toBe(
    'QA recovery: reviewer R1 is gone (pane closed or process exited); card reassigned to reviewer R3',
  );
  expect(state.inbox.inboxUnread('m1')).toMatchObject([{ paneId: 'evu', cardId: 'card1', status: 'progress' }]);
  expect(notices()).toEqual([
    'warn: O reviewer R1 saiu segurando o card Card 1. O card foi passado para o reviewer R3.',
  ]);
});

test('without another reviewer the maestro is told to open one, which then gets the cards', async () => {
  const card = { columnId: 'test', assigneePaneId: 'r1' };
  const { state, snapshot, look, notices } = gate([reviewer('r1', { status: 'error' })], [card, card]);
  expect(look()).toEqual([null, null]);
  expect(snapshot.boardCards[0]!.qaOrphanedAt).toBe(1000);
  const [report] = state.inbox.inboxUnread('m1');
  expect(report!.status).toBe('blocked');
  expect(report!.summary).toMatch(/^QA STOPPED: reviewer R1 is gone .* Card "Card 1" is orphaned in QA\.$/);
  expect(report!.needsDecision).toContain('pane_create agentId=reviewer');
  expect(notices()).toHaveLength(2);

  snapshot.panes.push(reviewer('r2'), reviewer('r3'));
  expect(look(1)).toEqual(['r2', 'r3']);
  expect(snapshot.boardCards[0]!.qaOrphanedAt).toBeNull();
  expect(notices()).toHaveLength(2);
});

test('a developer who leaves a card in the queue is no reviewer that is gone', async () => {
  const developer = (id: string) => reviewer(id, { agentId: 'pilot' });
  const { state, snapshot, look, notices } = gate(
    [developer('r1'), developer('r2')],
    [
      { columnId: 'wait', assigneePaneId: 'r1' },
      { columnId: 'wait', assigneePaneId: 'r2' },
    ],
  );
  await state.panes.closePane('r1');
  snapshot.panes[0]!.status = 'done';
  expect(look()).toEqual([null, 'r2']);
  snapshot.panes.push(reviewer('r3'));
  expect(look()).toEqual(['r3', 'r3']);
  expect(snapshot.boardCards.map((card) => card.previousAssigneePaneId)).toEqual(['r1', 'r2']);
  expect(notices()).toEqual([]);
});

test('a silent reviewer loses the card that it tests, and gets none until it moves', () => {
  const { state, snapshot, look, notes } = gate(
    [reviewer('r1'), reviewer('r2', { status: 'thinking' })],
    [{ columnId: 'test', assigneePaneId: 'r1' }],
  );
  look();
  expect(look(4)).toEqual(['r1']);
  state.board.boardCardUpdate('card1', { note: 'half done' }, 'r1');
  expect([look(1), look(4.9)].flat()).toEqual(['r1', 'r1']);
  expect(look(0.2)).toEqual(['r2']);
  expect(notes()[0]).toContain(
    'stalled (idle with flat cost for 5+ min, no verdict — cost $0, likely a usage limit); card reassigned',
  );

  const [silent] = snapshot.panes;
  expect(state.qaRecovery!.isQuarantined(silent!)).toBe(true);
  silent!.metrics.turns++;
  expect(state.qaRecovery!.isQuarantined(silent!)).toBe(false);
});

test.each([
  ['waits for its test', reviewer('r1'), 'wait'],
  ['is tested by a busy reviewer', reviewer('r1', { status: 'tool_use' }), 'test'],
  ['is held by a developer', reviewer('r1', { agentId: 'pilot' }), 'test'],
  ['has its verdict', reviewer('r1'), 'test', 'done'],
])('a card stays where it %s', (_why, holder, columnId, verdict?: string) => {
  const { look, state } = gate([holder, reviewer('r2')], [{ columnId, assigneePaneId: 'r1' }]);
  const report = { missionId: 'm1', paneId: 'r1', cardId: 'card1', summary: 'PASS' };
  if (verdict) state.inbox.inboxPush({ ...report, status: 'done' });
  expect([look(), look(60), look(60)].flat()).toEqual(['r1', 'r1', 'r1']);
});

test.each(['on the card', 'in a message', 'by the maestro'])(
  'a reviewer that waits for the user keeps its card until it is answered %s, and no other',
  (how) => {
    const card = { columnId: 'test', assigneePaneId: 'r1' };
    const { look, state } = gate([reviewer('r1')], [card, card]);
    const ask = () =>
      how === 'by the maestro'
        ? state.missions.userAsked('m1', 'Which port?')
        : state.board.boardCardAsk('card1', ['Which port?'], 'R1')[0];
    const question = ask();
    state.inbox.inboxPush({
      missionId: 'm1',
      paneId: 'r1',
      cardId: 'card1',
      status: 'blocked',
      summary: 'Which port?',
    });
    expect([look(), look(60), look(60)]).toEqual([
      ['r1', 'r1'],
      ['r1', null],
      ['r1', null],
    ]);
    if (how === 'in a message') {
      look(1);
      state.missions.rememberSaid('m1', 'user', '80');
    } else if (question) state.board.boardCardAnswer('card1', question.id, { text: '80', attachmentIds: [] });
    else state.watchdog!.touch('m1', 'user');
    expect([look(4)[0], look(5)[0]]).toEqual(['r1', null]); // nobody has told it
  },
);

test('the security gate has words of its own', () => {
  const loss = { gate: 'security', cardTitle: 'API', fromLabel: 's1', toLabel: null, stallMinutes: 5 } as const;
  expect(lossTexts({ ...loss, reason: 'stalled', isFree: false })).toEqual({
    note: 'Security recovery: security pane s1 stalled (idle with flat cost for 5+ min, no verdict); NO security pane alive — card is ORPHANED until a security pane takes it',
    summary:
      'SECURITY GATE STOPPED: security pane s1 stalled (idle with flat cost for 5+ min, no verdict) and no other security pane is alive. Card "API" is orphaned at the security gate.',
    needsDecision:
      'Open a new security pane now (pane_create agentId=security): the orphaned card "API" is adopted automatically by the first security pane of the mission; then pane_send it the card. Do not wait for the user.',
    spoken:
      'O gate de segurança parou: o agente de segurança s1 travou com custo parado e não há outro agente de segurança. O card API está sem dono até o maestro abrir um agente de segurança.',
  });
});
