import type { Mission, MissionStatus } from '@halvek/shared/domain/mission';
import { expect, test, vi } from 'vitest';
import { maestroState } from '../maestro/fakeMaestro.ts';
import { aCard, aColumn, aMission, aPane, aTask, FakePanes, testState } from '../testing.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

test.each([
  // asked, confirmed, the user's words, then asked, confirmed
  [1, null, 'encerrar', null, 'now'],
  [1, null, 'wait, one more thing', null, null],
  [null, null, 'encerrar', null, null],
  [null, 1, 'encerrar', null, 1],
  [null, 1, 'wait, one more thing', null, null],
])('close question %s, consent %s: %j leaves %s, %s', async (asked, confirmed, text, askedAfter, confirmedAfter) => {
  const mission = aMission();
  const { state, maestro, echo } = maestroState({ missions: [mission] }, { now: () => 5 });
  await state.missions.startMission('m1');
  Object.assign(mission, { closeAskedAt: asked, closeConfirmedAt: confirmed });
  expect(await state.missions.sendUserMessage('m1', text)).toEqual({ accepted: true });
  expect(maestro.run.received).toEqual([text]);
  expect(echo.text).toContain(text);
  expect(mission).toMatchObject({
    closeAskedAt: askedAfter,
    closeConfirmedAt: confirmedAfter === 'now' ? 5 : confirmedAfter,
  });
});

test('a yes is no consent to close when it may answer what was asked since, in the chat or on a card', async () => {
  let now = 0;
  const mission = aMission();
  const { state } = maestroState({ missions: [mission], boardCards: [aCard()] }, { now: () => ++now });
  await state.missions.startMission('m1');
  const consents = async (text: string, ask = () => {}) => {
    state.missions.rememberSaid('m1', 'maestro', 'Close the mission?', { asks: true });
    state.missions.userAsked('m1', 'Close the mission?', { closes: true });
    ask();
    await state.missions.sendUserMessage('m1', text);
    return mission.closeConfirmedAt !== null;
  };
  const inChat = () => state.missions.rememberSaid('m1', 'maestro', 'Shall I update the README?');
  const onCard = () => void state.board.boardCardAsk('card1', ['Shall the table stay'], 'maestro');
  expect(await consents('Go ahead')).toBe(true);
  expect([await consents('Yes', inChat), await consents('Yes', onCard)]).toEqual([false, false]);
  expect(await consents('Yes, close it', inChat)).toBe(true);
});

test('text typed into the pane of a maestro withdraws the consent but not the question', async () => {
  const mission = aMission();
  const { state, echo, maestro } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  Object.assign(mission, { closeAskedAt: 1, closeConfirmedAt: 2 });
  expect(echo.type('m1', 'encerrar')).toBe(true);
  expect(maestro.run.received).toEqual(['encerrar']);
  expect(mission).toMatchObject({ closeAskedAt: 1, closeConfirmedAt: null });
});

test('a message to a finished mission reopens it, from its maestro pane too', async () => {
  const mission = aMission();
  const { state, snapshot, maestro } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  state.tasks.setMissionPlan('m1', ['One']);
  state.missions.markMissionCloseAsked('m1');
  const old = maestro.run;
  state.missions.finishMission('m1');
  expect(old.isInputEnded).toBe(true);

  const file = { path: '/a.png', name: 'a.png', size: 1, mime: 'image/png' };
  expect(await state.missions.sendUserPaneMessage(snapshot.panes[0]!.id, 'Add a footer', [file])).toBe(true);
  expect(maestro.run.options.brief).toMatch(
    /^Do it\n\nMISSION REOPENED — .*\nUser message: Add a footer\n\n\[USER ATTACHMENTS\][^]*○ pending/,
  );
  expect(mission).toMatchObject({ status: 'running', finishedAt: null, closeAskedAt: null });

  // The old process takes its time to end.
  await old.exit(0);
  expect(mission.status).toBe('running');
  expect(old.isStopped).toBe(true);
  expect(state.maestros.liveMaestro('m1')).toBe(maestro.run);
});

test('the message that reopens a mission outlives a start that fails or is paused, and is told once', async () => {
  const { state, maestro } = maestroState({ missions: [aMission({ status: 'done' })] });
  maestro.detection = { installed: true, ready: false, reason: 'Not logged in' };
  const kept = { accepted: true, message: 'Not logged in' };
  expect(await state.missions.sendUserMessage('m1', 'Add a footer')).toEqual(kept);
  expect(state.missions.requireMission('m1').status).toBe('failed');

  maestro.detection = { installed: true, ready: true };
  const sent = state.missions.sendUserMessage('m1', 'A blue one');
  state.missions.pauseMission('m1');
  await sent;
  expect(maestro.runs).toEqual([]);

  await state.missions.resumeMission('m1');
  expect(maestro.run.options.brief).toContain('User message: Add a footer\n\nA blue one');
  state.missions.pauseMission('m1');
  await state.missions.resumeMission('m1');
  expect(maestro.runs).toHaveLength(2);
  expect(maestro.run.options.brief).not.toContain('User message');
  expect(maestro.run.options.brief).toContain('user: Add a footer\n  user: A blue one');
});

test.each([
  ['paused', { status: 'paused' }, 'MISSION RESUME'],
  ['stopped by its budget', { status: 'aborted', abortedByBudget: true }, 'MISSION RESUME'],
  ['finished', { status: 'done', closeConfirmedAt: 1 }, 'MISSION REOPENED'],
] as const)('a message to a mission that is %s waits for a higher ceiling', async (_, fields, header) => {
  const { state, snapshot, maestro, pushed } = maestroState({
    missions: [aMission({ ...fields, archived: true, usd: 2, maxUsd: 2 })],
  });
  snapshot.settings.locale = 'en';
  const message = 'Budget cap reached — raise the cap to continue.';
  expect(await state.missions.sendUserMessage('m1', 'More')).toEqual({ accepted: true, blocked: 'budget', message });
  expect(pushed('user:notify')).toMatchObject([{ message, level: 'warn', missionId: 'm1' }]);
  expect(snapshot.missions).toMatchObject([{ status: fields.status, unheard: ['More'] }]);

  await state.missions.setMissionBudgetAndResume('m1', 2);
  expect(maestro.runs).toEqual([]);
  await state.missions.setMissionBudgetAndResume('m1', 5);
  expect(maestro.run.options.brief).toMatch(new RegExp(`${header} .*\nUser message: More$`));
  expect(snapshot.missions).toMatchObject([
    { status: 'planning', archived: false, unheard: [], closeConfirmedAt: null },
  ]);
});

test('a paused mission goes on with a message, after a restart too, and hears what follows while it starts', async () => {
  const before = maestroState({ missions: [aMission()] });
  await before.state.missions.startMission('m1');
  await before.state.missions.sendUserMessage('m1', 'Use tabs');
  before.maestro.run.unheard.push('Use tabs');
  before.state.missions.pauseMission('m1');
  await before.state.shutdown();

  const { state, maestro, echo, snapshot } = maestroState(before.repo.stored);
  state.missionLists.putMissionTalk('m1', before.state.missionLists.getMissionTalk('m1'));
  const { promise, resolve } = Promise.withResolvers<void>();
  maestro.gate = promise;
  const sent = state.missions.sendUserMessage('m1', 'In blue');
  await expect.poll(() => maestro.gate === undefined).toBe(true);
  expect(await state.missions.sendUserMessage('m1', 'And a footer')).toEqual({ accepted: true });
  resolve();
  expect(await sent).toEqual({ accepted: true });
  expect(maestro.run.options.brief).toContain('MISSION RESUME');
  expect(maestro.run.options.brief).toContain('User message: Use tabs\n\nIn blue');
  expect(maestro.run.received).toEqual(['And a footer']);
  expect(echo.text.match(/Use tabs|In blue|And a footer/g)).toEqual([
    'Use tabs',
    'In blue',
    'And a footer',
    'And a footer', // again when the maestro hears it
  ]);
  expect(snapshot.missions[0]?.unheard).toEqual([]);
});

test('the new pane of a mission that goes on shows what was said before, and stands before its team', async () => {
  const { state, maestro, echo, snapshot } = maestroState({ missions: [aMission()] });
  await state.panes.createPane({ workspaceId: 'w1', adapter: 'shell' });
  await state.missions.startMission('m1');
  await state.panes.createPane({ workspaceId: 'w1', adapter: 'claude', missionId: 'm1' });
  const sketch = { path: '/sketch.png', name: 'sketch.png', mime: 'image/png', size: 9 };
  await state.missions.sendUserMessage('m1', 'A shop,\nwith a cart', [sketch]);
  maestro.run.options.onOutput(JSON.stringify({ text: '', say: ['Which colour?'] }));
  await state.missions.closeMissionByUser('m1');
  state.missions.pauseMission('m1');
  echo.text = ''; // it goes with its pane
  await state.missions.sendUserMessage('m1', 'Blue');
  expect(echo.text).toMatch(/A shop,\r\nwith a cart[^]*Which colour\?/);
  expect(echo.text.match(/Blue/g)).toHaveLength(1);
  expect(echo.text).not.toMatch(/sketch\.png|mission_finish/); // the app's own words for the maestro
  const places = snapshot.panes.map(({ index, agentId, missionId }) => [index, missionId, agentId]);
  expect(places).toEqual([
    [1, null, null],
    [2, 'm1', 'maestro'],
    [3, 'm1', null],
  ]);
});

test('a message opens the pane of its maestro again that the person has closed', async () => {
  const { state, maestro, echo, snapshot } = maestroState({ missions: [aMission()] });
  await state.missions.startMission('m1');
  maestro.run.options.onOutput(JSON.stringify({ text: '', say: ['Which colour?'] }));
  await state.panes.closePane(snapshot.panes[0]!.id);
  await Promise.all(['Blue', 'Or green'].map((text) => state.missions.sendUserMessage('m1', text)));
  expect(snapshot.panes).toMatchObject([{ engine: 'maestro', missionId: 'm1' }]);
  expect(echo.text.match(/Which colour|Blue|Or green/g)).toEqual(['Which colour', 'Blue', 'Or green']);
  expect(maestro.run.received).toEqual(['Blue', 'Or green']);
});

test('so does a message to a maestro that is still starting', async () => {
  const { state, maestro, snapshot } = maestroState({ missions: [aMission()] });
  const { promise, resolve } = Promise.withResolvers<void>();
  maestro.gate = promise;
  const started = state.missions.startMission('m1');
  await expect.poll(() => maestro.gate === undefined).toBe(true);
  await state.panes.closePane(snapshot.panes[0]!.id);
  await state.missions.sendUserMessage('m1', 'Blue');
  resolve();
  await started;
  expect(snapshot.panes).toMatchObject([{ engine: 'maestro', missionId: 'm1' }]);
  expect(maestro.run.received).toEqual(['Blue']);
});

test('so does a question, which shows its choices only there', async () => {
  const { state, snapshot } = maestroState({ missions: [aMission()] });
  await state.missions.startMission('m1');
  await state.panes.closePane(snapshot.panes[0]!.id);
  state.missions.userAsked('m1', 'Which colour?', { choices: ['Blue', 'Green'] });
  await expect.poll(() => snapshot.panes).toMatchObject([{ engine: 'maestro', missionId: 'm1' }]);
});

test('a message reaches its maestro also while no pane can be opened for the answer', async () => {
  const { state, maestro, snapshot } = maestroState({ missions: [aMission()] });
  await state.missions.startMission('m1');
  await state.panes.closePane(snapshot.panes[0]!.id);
  vi.spyOn(state.panes, 'createPane').mockRejectedValueOnce(new Error('The disk is full'));
  for (const text of ['Blue', 'Or green']) await state.missions.sendUserMessage('m1', text);
  expect(maestro.run.received).toEqual(['Blue', 'Or green']);
  expect(snapshot.panes).toMatchObject([{ engine: 'maestro' }]);
});

test('the answer whether to close still counts when it makes a paused mission go on', async () => {
  const mission = aMission();
  const { state, maestro } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  state.missions.markMissionCloseAsked('m1');
  state.missions.pauseMission('m1');
  await state.missions.sendUserMessage('m1', 'Looks good, close it');
  expect(maestro.run.options.brief).toContain('User message: Looks good, close it');
  expect(mission).toMatchObject({ closeAskedAt: null, closeConfirmedAt: expect.any(Number) });
});

test.each(['closeMissionByUser', 'abortMission'] as const)(
  'after %s a message that still waits starts nothing by itself, and consents to nothing',
  async (end) => {
    const mission = aMission({ usd: 0.2, maxUsd: 1 });
    const { state, maestro } = maestroState({ missions: [mission] });
    await state.missions.startMission('m1');
    maestro.run.unheard.push('Use tabs');
    state.missions.pauseMission('m1');
    await state.missions[end]('m1');
    await state.missions.setMissionBudgetAndResume('m1', 5);
    expect(maestro.runs).toHaveLength(1);

    await state.missions.resumeMission('m1');
    expect(maestro.run.options.brief).toContain('User message: Use tabs');
    expect(mission.closeConfirmedAt).toBeNull();
  },
);

test('scripted missions and skill reviews are not reopened', async () => {
  const skillReview = {
    status: 'done' as const,
    startedAt: 1,
    finishedAt: 2,
    analysis: null,
    summary: null,
    recommendations: [],
  };
  for (const fields of [{ maestro: 'mock' }, { skillReview }] satisfies Partial<Mission>[]) {
    const { state, maestro } = maestroState({ missions: [aMission({ status: 'done', ...fields })] });
    expect(await state.missions.sendUserMessage('m1', 'More')).toEqual({ accepted: false });
    expect(maestro.runs).toEqual([]);
  }
});

test('the user closes a mission through its maestro, or at once when there is none', async () => {
  const mission = aMission();
  const { state, maestro } = maestroState({ missions: [mission] });
  expect(await state.missions.closeMissionByUser('m1')).toMatchObject({ status: 'draft', closeConfirmedAt: null });
  await state.missions.startMission('m1');
  state.missions.markMissionCloseAsked('m1');
  expect(await state.missions.closeMissionByUser('m1')).toMatchObject({
    status: 'planning',
    closeAskedAt: null, // the panel would ask again
    closeConfirmedAt: expect.any(Number),
  });
  expect(maestro.run.received).toEqual([expect.stringContaining('Call mission_finish now')]);
  state.missions.pauseMission('m1');
  vi.spyOn(state.missions, 'unmergedBranch').mockResolvedValue('mission/page');
  expect(await state.missions.closeMissionByUser('m1')).toMatchObject({
    status: 'done',
    summary: expect.stringContaining('a branch mission/page não foi mesclada'),
  });
});

test('what the person has typed in a web page outlives the mission, and so does a page that they have opened', async () => {
  const browser = { missionId: 'm1', adapter: 'browser', engine: 'browser' } as const;
  const panes = Object.assign(new FakePanes(), { holdsText: async (paneId: string) => paneId === 'draft' });
  const records = [
    aPane({ id: 'draft', ...browser }),
    aPane({ id: 'shop', ...browser }),
    aPane({ id: 'own', ...browser, byPerson: true }),
  ];
  const { state, snapshot } = testState({ missions: [aMission()], panes: records }, { panes });
  await state.missions.abortMission('m1');
  await expect.poll(() => snapshot.panes.map(({ id }) => id)).toEqual(['draft', 'own']);
});

test('a mission that is done but for its merge goes on, unless it is paused again', async () => {
  const { state, maestro, snapshot } = maestroState({
    missions: [aMission({ status: 'paused' })],
    tasks: [aTask({ status: 'done' })],
  });
  vi.spyOn(state.missions, 'unmergedBranch').mockResolvedValue('mission/page');
  const resumed = state.missions.resumeMission('m1');
  state.missions.pauseMission('m1');
  await resumed;
  expect([maestro.runs.length, snapshot.missions[0]?.status]).toEqual([0, 'paused']);

  await state.missions.resumeMission('m1');
  expect(maestro.run.options.brief).toContain('the branch "mission/page" is NOT merged yet');
  expect(snapshot.missions[0]?.status).toBe('running');
});

test('a maestro that follows knows what was said and noted, and what the one before has not heard', async () => {
  const { state, maestro } = maestroState({ missions: [aMission()] });
  state.attachContextEngine({
    bootMemory: async () => '',
    recycle: { notes: () => 'MISSION NOTES\nThe shop sells tea' },
  } as never);
  await state.missions.startMission('m1');
  await state.missions.sendUserMessage('m1', 'Use tabs');
  maestro.run.options.onOutput('{"text":"","usage":null,"say":["Tabs it is."]}');
  maestro.run.unheard.push('Stop');
  state.missions.pauseMission('m1');
  await state.missions.resumeMission('m1');
  expect(maestro.run.options.brief).toMatch(
    /^Do it\n\nMISSION RESUME .*\nUser message: Stop\nSaid since[^\n]*\n  user: Use tabs\n  you: Tabs it is.\nMISSION NOTES\nThe shop sells tea$/,
  );
});

test('who answers the closing words of a mission is understood by its next maestro', async () => {
  const { state, maestro } = maestroState({ missions: [aMission({ status: 'running' })] });
  state.missions.finishMissionWithSummary('m1', 'Done. Next: a footer, or a search?');
  await state.missions.sendUserMessage('m1', 'Yes, the second');
  expect(maestro.run.options.brief).toMatch(/User message: Yes, the second\n.*\n {2}you: Done\. .*a search\?$/);
});

test('a maestro whose cards wait for the user is not told to go on before the answer, wherever that comes', async () => {
  let now = 0;
  const { state, echo } = maestroState(
    {
      missions: [aMission()],
      boardColumns: [aColumn(), aColumn({ id: 'done', title: 'Done' })],
      boardCards: [aCard({ id: 'story' }), aCard({ parentId: 'story' }), aCard({ id: 'card2' })],
    },
    { now: () => ++now },
  );
  await state.missions.startMission('m1');
  const awaitsUser = () => state.missions.maestroTurnState('m1').awaitingUser;
  state.board.boardCardAsk('card1', ['Which port?'], 'Dev 1');
  expect(awaitsUser()).toBe(false); // the other card can go on
  const [shape] = state.board.boardCardAsk('card2', ['Which shape?'], 'Dev 2');
  expect(awaitsUser()).toBe(true);
  state.board.boardCardAnswer('card2', shape!.id, { text: 'Any', attachmentIds: [] });
  expect(awaitsUser()).toBe(false);
  const report = { missionId: 'm1', paneId: 'p1', cardId: 'card2', summary: '' };
  state.board.boardCardAsk('card2', ['Which font?'], 'Dev 2');
  state.inbox.inboxPush({ ...report, status: 'blocked' });
  expect(awaitsUser()).toBe(true);
  state.inbox.inboxPush({ ...report, status: 'done' }); // without the answer
  expect(awaitsUser()).toBe(false);
  const [colour, size] = state.board.boardCardAsk('card1', ['Which colour?', 'How big?'], 'maestro');
  expect(awaitsUser()).toBe(true);
  state.board.boardCardAnswer('card1', colour!.id, { text: 'Blue', attachmentIds: [] });
  expect(echo.statuses.at(-1)).toBe('thinking');
  expect(awaitsUser()).toBe(true);
  state.board.boardCardSkipQuestion('card1', size!.id);
  expect(awaitsUser()).toBe(false);

  state.board.boardCardAsk('card2', ['Round?'], 'maestro');
  expect(awaitsUser()).toBe(true);
  await state.missions.sendUserMessage('m1', 'Yes, round');
  expect(awaitsUser()).toBe(false);
  state.board.boardCardAsk('card2', ['With a border?'], 'maestro');
  expect(awaitsUser()).toBe(true);
  state.board.boardCardMove('card2', 'done', undefined, 'maestro'); // it has decided without the answer
  expect(awaitsUser()).toBe(false);
});

test('a maestro that follows learns that its question has to be asked again', async () => {
  const { state, maestro } = maestroState({ missions: [aMission({ status: 'running' })] });
  state.missions.rememberSaid('m1', 'maestro', 'Which colour?');
  await state.missions.resumeMission('m1');
  expect(maestro.run.options.brief).toMatch(/you: Which colour\?\n.*ask again with ask_user/);
});

test('a resume goes on where there is work, and ends a mission that is complete', async () => {
  const resumed = async (status: MissionStatus, taskStatus: 'done' | 'running', column: string, said?: string) => {
    const { state, snapshot } = maestroState({
      missions: [aMission()],
      tasks: [aTask({ status: taskStatus, result: 'half' })],
      boardColumns: [aColumn({ title: column })],
      boardCards: [aCard()],
    });
    snapshot.missions[0]!.status = status;
    if (said) state.missions.rememberSaid('m1', 'user', said);
    const { status: after } = await state.missions.resumeMission('m1');
    return [after, snapshot.tasks[0]?.status];
  };
  expect(await resumed('done', 'done', 'Done')).toEqual(['done', 'done']);
  expect(await resumed('done', 'done', 'Dev')).toEqual(['running', 'done']);
  expect(await resumed('paused', 'done', 'Done')).toEqual(['done', 'done']);
  expect(await resumed('paused', 'done', 'Done', 'A footer, too')).toEqual(['running', 'done']); // not answered yet
  expect(await resumed('failed', 'running', 'Dev')).toEqual(['running', 'pending']);
  expect(await resumed('draft', 'running', 'Dev')).toEqual(['draft', 'running']);
});

test('at its ceiling, a resume ends a mission that is complete, and starts no maestro for any other', async () => {
  const resume = async (column: string, said?: string) => {
    const { state, maestro } = maestroState({
      missions: [aMission({ status: 'aborted', abortedByBudget: true, maxUsd: 1, usd: 1 })],
      tasks: [aTask({ status: 'done' })],
      boardColumns: [aColumn({ title: column })],
      boardCards: [aCard()],
    });
    if (said) state.missions.keepUnheard('m1', [said]);
    const resumed = () =>
      state.missions.resumeMission('m1').then(
        ({ status }) => status,
        ({ code }) => code,
      );
    const [outcome, again] = await Promise.all([resumed(), resumed()]);
    expect([again, maestro.runs]).toEqual([outcome, []]);
    return outcome;
  };
  expect(await resume('Done')).toBe('done');
  expect(await resume('Dev')).toBe('BUDGET_EXCEEDED');
  expect(await resume('Done', 'A footer, too')).toBe('BUDGET_EXCEEDED');
});
