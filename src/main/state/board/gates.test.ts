import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type { Squad } from '@halvek/shared/domain/squad';
import { expect, test } from 'vitest';
import { aCard, aColumn, aMission, aPane, testState } from '../testing.ts';
import { joinWarnings } from './handoff.ts';

const ROLES = ['dev', 'sec_wait', 'sec_test', 'qa_wait', 'qa_test', 'bug', 'done'] as const;

/** One column for each role, named by it. Panes are named by their agent: "reviewer-1". */
const gated = (paneIds: string[], { roles = ROLES as readonly BoardColumnRole[], hasSecurity = false } = {}) => {
  const kit = testState({
    missions: [aMission({ squadId: 'squad' })],
    panes: paneIds.map((id, index) =>
      aPane({ id, label: id, index: index + 1, missionId: 'm1', createdAt: index, agentId: id.split('-')[0]! }),
    ),
    boardColumns: roles.map((role, order) => aColumn({ id: role, title: role, role, order })),
    boardCards: [aCard({ columnId: 'dev', assigneePaneId: 'dev-1' }), aCard({ id: 'card2', columnId: 'dev' })],
  });
  const { board } = kit.state;
  kit.state.squads.squadById = () => ({ agentIds: hasSecurity ? ['security'] : [] }) as unknown as Squad;
  const move = (to: BoardColumnRole, cardId = 'card1') => board.boardCardMoveWithHandoff(cardId, to, undefined, 'x');
  const entries = () => board.requireBoardCard('card1').activity.map(({ message }) => message);
  return { ...kit, board, move, entries };
};

test('cards in QA are shared out evenly, and a bug goes back to who delivered it', () => {
  const { board, move, entries } = gated(['dev-1', 'reviewer-1', 'reviewer-2']);
  const { handoff } = move('qa_wait');
  expect(handoff).toEqual({
    role: 'qa_wait',
    assigneePaneId: 'reviewer-1',
    previousAssigneePaneId: 'dev-1',
    warning: null,
    reviewerLoad: [
      { paneId: 'reviewer-1', label: 'reviewer-1', cards: 1 },
      { paneId: 'reviewer-2', label: 'reviewer-2', cards: 0 },
    ],
    securityLoad: [],
  });
  expect(move('qa_wait', 'card2').handoff).toMatchObject({
    assigneePaneId: 'reviewer-2',
    previousAssigneePaneId: null,
  });
  expect(move('qa_test').handoff).toBeNull();
  expect(move('bug').handoff).toMatchObject({ role: 'bug', assigneePaneId: 'dev-1', warning: null });
  expect(move('bug', 'card2').handoff).toMatchObject({
    assigneePaneId: 'reviewer-2',
    warning: expect.stringMatching(/^NO_PREVIOUS_ASSIGNEE: /),
  });
  move('qa_wait');
  expect(board.requireBoardCard('card1').previousAssigneePaneId).toBe('dev-1');
  expect(entries().filter((message) => !message.startsWith('moved'))).toEqual([
    'QA handoff: reassigned from dev-1 to reviewer-1 (least-loaded reviewer, 0 card(s) in QA)',
    'bug handoff: reassigned back from reviewer-1 to dev-1 for the fix',
    'QA handoff: reassigned from dev-1 to reviewer-1 (least-loaded reviewer, 0 card(s) in QA)',
  ]);
});

test('a reviewer that is opened late gets the card when it is moved into the queue again', () => {
  const { board, snapshot, move } = gated(['dev-1']);
  expect(move('qa_wait').handoff?.warning).toMatch(/^NO_REVIEWER: /);
  const open = (id: string) => snapshot.panes.push(aPane({ id, label: id, missionId: 'm1', agentId: 'reviewer' }));
  open('late');
  expect(move('qa_wait').handoff).toMatchObject({ assigneePaneId: 'late', previousAssigneePaneId: 'dev-1' });
  open('free');
  expect(move('qa_wait').handoff).toBeNull(); // it has its reviewer
  expect(board.requireBoardCard('card1').assigneePaneId).toBe('late');
});

test('reviewers that have ended or hang get no card; those that hang still show theirs', () => {
  const { state, board, snapshot, move } = gated(['dev-1', 'reviewer-1', 'reviewer-2', 'reviewer-3']);
  snapshot.panes[1]!.status = 'error';
  state.qaRecovery = { start() {}, stop() {}, tick() {}, isQuarantined: ({ id }) => id === 'reviewer-2' };
  const { handoff } = move('qa_wait');
  expect(handoff?.assigneePaneId).toBe('reviewer-3');
  expect(handoff?.reviewerLoad.map(({ paneId }) => paneId)).toEqual(['reviewer-2', 'reviewer-3']);
  expect(board.isGatePane('m1', 'reviewer-1')).toBe(true);
});

test.each([
  { to: 'qa_wait', word: 'none' },
  { to: 'qa_test', word: 'failed' },
  { to: 'done', word: 'pending' },
] as const)('a card without an approved verdict ($word) goes to security instead of $to', ({ to, word }) => {
  const { board, snapshot, move, entries } = gated(['dev-1'], { hasSecurity: true });
  const card = board.requireBoardCard('card1');
  if (word !== 'none') board.boardCardUpdate('card1', { securityGate: { status: word, summary: '' } }, 'sec');
  snapshot.boardCards.push(aCard({ id: 'waiting', columnId: 'sec_wait' }));
  const { handoff } = move(to);
  expect(card).toMatchObject({ columnId: 'sec_wait', order: 1, assigneePaneId: 'dev-1' });
  expect(handoff).toMatchObject({ role: 'sec_wait', assigneePaneId: 'dev-1' });
  expect(handoff!.warning).toMatch(/^SECURITY_GATE_REQUIRED: .* on FAIL .* developer\. NO_SECURITY_AGENT: /);
  expect(handoff!.warning).toContain(`(securityGate=${word})`);
  expect(entries().slice(-3)).toEqual([
    `moved to "${to}"`,
    'security gate: routed to "sec_wait" before QA — no approved security verdict on this card',
    'security handoff skipped: no security pane on this mission',
  ]);
  board.boardCardUpdate('card1', { securityGate: { status: 'passed', summary: '' } }, 'sec');
  move(to);
  expect(card.columnId).toBe(to);
});

test('without a column for security the card passes, with a warning', () => {
  const { board, move, entries } = gated(['dev-1'], { hasSecurity: true, roles: ['dev', 'qa_wait', 'done'] });
  expect(move('done').handoff).toMatchObject({
    role: 'done',
    assigneePaneId: 'dev-1',
    warning: expect.stringMatching(/^SECURITY_GATE_REQUIRED: .*NO waiting-for-security column/),
  });
  expect(board.requireBoardCard('card1').columnId).toBe('done');
  expect(entries()).toContain('security gate not applied: this mission has no waiting-for-security column');
  expect(move('qa_wait').handoff?.warning).toMatch(/^SECURITY_GATE_REQUIRED: .* NO_REVIEWER: /);
});

test('a card can not be made as done past the audit', () => {
  const { board } = gated(['dev-1', 'security-1']);
  const { card, warning } = board.boardCardCreateWithGate(
    { missionId: 'm1', columnId: 'done', type: 'task', title: 'Quick', assigneePaneId: 'dev-1' },
    'maestro',
  );
  expect(card).toMatchObject({ columnId: 'sec_wait', order: 0, assigneePaneId: 'security-1' });
  expect(card).toMatchObject({ previousAssigneePaneId: 'dev-1' });
  expect(card.activity.map(({ message }) => message)).toEqual([
    'created',
    'security gate: routed to "sec_wait" instead of Done — no approved security verdict on this card',
    'security handoff: reassigned from dev-1 to security-1 (least-loaded security pane, 0 card(s) at the gate)',
  ]);
  expect(warning).toMatch(/^SECURITY_GATE_REQUIRED: /);
});

test('a bug whose developer is gone stays where it is; a lost reviewer can be replaced', () => {
  const { board, snapshot, move, entries } = gated(['dev-1', 'reviewer-1']);
  move('qa_wait');
  snapshot.panes.shift();
  expect(move('bug').handoff).toMatchObject({
    assigneePaneId: 'reviewer-1',
    warning: expect.stringMatching(/^PREVIOUS_ASSIGNEE_GONE: .*\(dev-1\) is closed/),
  });
  expect(board.boardCardRecover('card1', null, 'lost', true)).toMatchObject({ assigneePaneId: null });
  expect(board.requireBoardCard('card1').qaOrphanedAt).toBeGreaterThan(0);
  expect(board.boardCardRecover('card1', 'reviewer-1', 'found', false)).toMatchObject({ qaOrphanedAt: null });
  expect(entries().slice(-2)).toEqual(['lost', 'found']);
  expect(joinWarnings(null, '', 'a', undefined, 'b')).toBe('a b');
  expect(joinWarnings()).toBeNull();
});
