import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { aCard, aColumn, aMission, aPane, pilot, testTools } from '../kit/testing.ts';
import type { ToolKit } from '../kit/index.ts';
import { boardTools } from './board.ts';
import { reportTools } from './report.ts';
import { speakPortuguese } from '../../state/testLanguage.ts';

speakPortuguese();

const tools = (kit: ToolKit) => [...boardTools(kit), ...reportTools(kit)];
const COLUMNS = ['Backlog', 'In development', 'Waiting for QA', 'In test', 'Bug', 'Done'];
const DEV = pilot('dev');
const REVIEWER = pilot('reviewer');

test('a card goes from the plan over a bug to its end', async () => {
  const { call, state } = testTools(tools, {
    missions: [aMission({ status: 'running' })],
    panes: [
      aPane({ id: 'dev', label: 'pane-812', missionId: 'm1', agentId: 'pilot' }),
      aPane({ id: 'reviewer', label: 'pane-813', missionId: 'm1', agentId: 'reviewer' }),
    ],
  });
  const { columns } = await call('board_columns_set', { missionId: 'm1', columns: COLUMNS });
  expect(columns.map(({ role }: { role: string }) => role)).toEqual([
    'backlog',
    'dev',
    'qa_wait',
    'qa_test',
    'bug',
    'done',
  ]);
  const [backlog, dev, qaWait, qaTest, bug, done] = columns.map(({ columnId }: { columnId: string }) => columnId);
  const created = await call('board_card_create', { missionId: 'm1', columnId: backlog, type: 'task', title: 'Page' });
  expect(created).toEqual({ ok: true, cardId: expect.any(String), columnId: backlog, order: 0 });
  const { cardId } = created;
  await call('board_card_update', { cardId, assigneePaneId: 'dev' });

  const move = (columnId: string, caller?: object) => call('board_card_move', { cardId, columnId }, caller);
  expect(await move(dev, DEV)).toEqual({ ok: true, cardId, columnId: dev, order: 0, assigneePaneId: 'dev' });
  expect(await move(qaWait, DEV)).toEqual({
    ok: true,
    cardId,
    columnId: qaWait,
    order: 0,
    assigneePaneId: 'reviewer',
    handoff: { role: 'qa_wait', assigneePaneId: 'reviewer', previousAssigneePaneId: 'dev' },
    reviewerLoad: [{ paneId: 'reviewer', label: 'pane-813', cards: 1 }],
    securityLoad: [],
  });
  expect(await move(qaTest, DEV)).toMatchObject({ code: 'BOARD_NOT_ASSIGNED' });
  expect(await move(qaTest, REVIEWER)).not.toHaveProperty('handoff');
  expect(await move(bug, REVIEWER)).toMatchObject({ handoff: { role: 'bug', assigneePaneId: 'dev' } });
  const refused = { cardId, columnId: 'nowhere', note: 'Refused' };
  expect(await call('board_card_move', refused)).toMatchObject({ code: 'NO_COLUMN' });
  const closing = { cardId, columnId: done, note: 'Delivered' };
  expect(await call('board_card_move', closing)).not.toHaveProperty('warning');
  expect(state.get().boardCards[0]!.activity).toContainEqual(expect.objectContaining({ message: 'Delivered' }));

  const board = await call('board_read', { missionId: 'ignored' }, DEV);
  expect(board).toMatchObject({ missionId: 'm1', cards: [{ cardId, columnId: done, securityGate: null }] });
  expect(state.get().boardCards[0]!.activity.map(({ actor }) => actor)).toContain('pane-812');
  expect(state.get().boardCards[0]!.activity.map(({ message }) => message)).not.toContain('Refused');
});

test('an executor is not sent to open a reviewer pane', async () => {
  const { call } = testTools(tools, {
    missions: [aMission()],
    panes: [aPane({ id: 'dev', missionId: 'm1' })],
    boardColumns: [aColumn({ id: 'wait', role: 'qa_wait' }), aColumn({ id: 'dev' })],
    boardCards: [aCard({ columnId: 'dev', assigneePaneId: 'dev' })],
  });
  const { warning } = await call('board_card_move', { cardId: 'card1', columnId: 'wait' }, DEV);
  expect(warning).toMatch(/^NO_REVIEWER: .* the maestro does: name it in agent_report\.$/);
});

test('who may change what on a card', async () => {
  const { call, snapshot } = testTools(tools, {
    missions: [aMission(), aMission({ id: 'm2' })],
    panes: [
      aPane({ id: 'dev', missionId: 'm1' }),
      aPane({ id: 'security', label: 'pane-9', missionId: 'm1', agentId: 'security' }),
    ],
    boardColumns: [aColumn()],
    boardCards: [
      aCard({ id: 'own', assigneePaneId: 'dev' }),
      aCard({ id: 'audited', assigneePaneId: 'security' }),
      aCard({ id: 'foreign', missionId: 'm2' }),
    ],
  });
  const passed = { status: 'passed', summary: 'Clean', at: 5, by: 'me' };
  const maestro = { missionId: 'm1' };
  const security = pilot('security');
  const CASES: [caller: object, cardId: string, patch: object, code: string | undefined][] = [
    [DEV, 'own', { docs: 'Done', note: 'x', description: 'y' }, undefined],
    [DEV, 'own', { title: 'x' }, 'BOARD_FIELD_FORBIDDEN'],
    [DEV, 'audited', { assigneePaneId: null }, 'BOARD_FIELD_FORBIDDEN'],
    [DEV, 'audited', { docs: 'x' }, 'BOARD_NOT_ASSIGNED'],
    [DEV, 'own', { securityGate: passed }, 'SECURITY_GATE_FORBIDDEN'],
    [DEV, 'own', { securityGate: null }, 'SECURITY_GATE_FORBIDDEN'],
    [DEV, 'gone', { docs: 'x' }, 'NO_CARD'],
    [maestro, 'own', { title: 'x', assigneePaneId: null }, undefined],
    [maestro, 'own', { securityGate: passed }, 'SECURITY_GATE_FORBIDDEN'],
    [maestro, 'own', { parentId: 'own' }, 'BOARD_BAD_PARENT'],
    [maestro, 'foreign', { title: 'x' }, 'FOREIGN_MISSION'],
    [security, 'audited', { securityGate: passed }, undefined],
  ];
  for (const [caller, cardId, patch, code] of CASES) {
    const { code: got } = await call('board_card_update', { cardId, ...patch }, caller);
    expect([cardId, patch, got]).toEqual([cardId, patch, code]);
  }
  const verdict = snapshot.boardCards[1]!.securityGate;
  expect(verdict).toMatchObject({ status: 'passed', by: 'pane-9', findings: [] });
  expect(verdict!.at).toBeGreaterThan(5);
  await call('board_card_update', { cardId: 'audited', securityGate: null }, maestro);
  expect(snapshot.boardCards[1]!.securityGate).toBeNull();

  expect(await call('board_read', {}, { caller: 'halvek' })).toMatchObject({ code: 'NO_MISSION' });
  expect(await call('board_read', { missionId: 'm2' })).toMatchObject({ missionId: 'm1' });
  expect(await call('board_card_delete', { cardId: 'own' })).toEqual({ ok: true, removed: ['own'] });
});

test('evidence is copied, and questions reach the user', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'board-tools-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'report.txt');
  writeFileSync(file, 'PASS');
  const { call, pushed } = testTools(
    tools,
    {
      missions: [aMission()],
      panes: [aPane({ id: 'dev', missionId: 'm1' })],
      boardColumns: [aColumn()],
      boardCards: [aCard({ assigneePaneId: 'dev' })],
    },
    {},
    { folders: { boardAttachments: join(folder, 'kept') } },
  );
  const attached = await call('board_card_attach', { cardId: 'card1', path: file }, DEV);
  expect(attached.path).toBe(join(folder, 'kept', 'm1', 'card1', `${attached.attachmentId}.txt`));
  expect(await call('board_card_attach', { cardId: 'card1', path: `${file}x` }, DEV)).toMatchObject({
    code: 'ATTACH_NOT_FOUND',
  });
  // The file of this name that the app would find is its own.
  expect(await call('board_card_attach', { cardId: 'card1', path: 'package.json' }, DEV)).toMatchObject({
    code: 'ATTACH_NOT_FOUND',
  });
  const asked = await call('board_card_ask', { cardId: 'card1', questions: [' ', 'Which colour?'] }, DEV);
  expect(asked.questions).toEqual([{ questionId: expect.any(String), text: 'Which colour?', status: 'open' }]);
  expect(pushed('user:notify')[0]!.message).toContain('Which colour?');
});

const REPORTING = {
  missions: [aMission({ status: 'running' })],
  panes: [aPane({ id: 'dev', label: 'pane-812', missionId: 'm1' }), aPane({ id: 'free' })],
  boardColumns: [aColumn()],
  boardCards: [aCard({ title: 'Page' }), aCard({ id: 'foreign', missionId: 'm2' })],
};

test.each([
  [{ status: 'done' }, undefined],
  [{ status: 'done', needsDecision: ' Red or blue? ' }, 'Red or blue?'],
  [{ status: 'done', needsDecision: '  ' }, 'Summary'],
  [{ status: 'blocked' }, 'Summary'],
])('the user hears of a report that waits for a decision: %o', async (report, what) => {
  const { call, pushed, state } = testTools(tools, REPORTING);
  state.missions.requireMission('m1').status = 'running'; // it is paused after a start of the app
  const result = await call('agent_report', { summary: 'Summary', cardId: 'card1', ...report }, DEV);
  expect(result).toMatchObject({
    delivered: true,
    hint: expect.stringMatching(what ? /woken up/ : /^Report delivered/),
  });
  expect(pushed('user:notify').map(({ message }) => message)).toEqual(
    what ? [`Executor pane-812 precisa de uma decisão: ${what}`] : [],
  );
  expect(state.inbox.inboxUnread('m1')).toMatchObject([{ id: result.reportId, paneId: 'dev', cardId: 'card1' }]);
});

test('an agent that ends its turn in a paused mission hears that its report waits', async () => {
  const { call, state } = testTools(tools, REPORTING);
  const result = await call('agent_report', { status: 'done', summary: 'Built' }, DEV);
  expect(result).toMatchObject({ ok: true, delivered: false, hint: expect.stringContaining('paused') });
  expect(state.inbox.inboxUnread('m1')).toHaveLength(1);
});

test('an opinion goes with the report, and never holds it back', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const opinion = { verdict: 'RETRY', model: null, agent: null, confidence: 0.9, downgraded: null } as const;
  const asked: unknown[] = [];
  const reportJudge = () => ({
    async suggestNextAction(...args: unknown[]) {
      asked.push(args);
      if (asked.length > 1) throw new Error('offline');
      return opinion;
    },
  });
  const { call, state } = testTools(tools, REPORTING, { reportJudge });
  const report = (cardId: string, caller = DEV) =>
    call('agent_report', { status: 'failed', summary: 'No', cardId }, caller);
  await report('card1');
  expect(await report('card1')).toMatchObject({ ok: true });
  const [first, second] = state.inbox.inboxList('m1');
  expect([first!.suggestedNextAction, second!.suggestedNextAction]).toEqual([opinion, undefined]);
  expect(asked).toMatchObject([
    [
      { mission: { id: 'm1' }, task: { title: 'Page' }, evaluation: { attempts: 1 } },
      { missionId: 'm1', paneId: 'dev' },
    ],
    [{ evaluation: { attempts: 2 } }, { cardId: 'card1' }],
  ]);
  expect(await report('foreign')).toMatchObject({ code: 'NO_CARD' });
  expect(await report('card1', pilot('free'))).toMatchObject({ code: 'NO_MISSION' });
});
