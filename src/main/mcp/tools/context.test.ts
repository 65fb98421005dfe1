import type { Briefing } from '@halvek/shared/domain/contextEngine/briefing';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { ContextBlock, ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextFileNotes, ContextHit } from '@halvek/shared/domain/contextEngine/search';
import { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { aCard, aColumn, aMission, aPane, aWorkspace, pilot, testTools } from '../kit/testing.ts';
import { contextTools } from './context.ts';
import type { ContextEngineForTools } from './contextPorts.ts';
import { paneTools } from './panes.ts';

const aHit = (text: string): ContextHit => ({
  id: 'h',
  kind: 'fact',
  title: 'Hit',
  text,
  score: 1,
  why: [],
  stale: false,
  sourceRef: null,
  missionId: null,
  paths: [],
  updatedAt: 1,
});

/** Finds ten long texts, knows no block, and takes every fact. */
const anEngine = () => {
  const served = new Map<string, number>();
  const blocks = new Map<string, ContextBlock>();
  return {
    enabled: true,
    settings: ContextEngineSettings.parse({}),
    status: vi.fn<ContextEngineForTools['status']>(() => ({ degraded: false })),
    search: vi.fn<ContextEngineForTools['search']>(async () => ({
      hits: Array.from({ length: 10 }, () => aHit('x'.repeat(700))),
      partial: false,
      tookMs: 1,
    })),
    fileNotes: vi.fn<ContextEngineForTools['fileNotes']>(async ({ paths }) =>
      paths.map((path): ContextFileNotes => ({
        path,
        exists: true,
        stale: false,
        facts: Array.from({ length: 20 }, () => aHit('x'.repeat(300))),
        episodes: [],
        neighbours: [],
        liveEditors: [],
      })),
    ),
    assertFact: vi.fn<ContextEngineForTools['assertFact']>(async () => ({
      fact: { id: 'f1' } as ContextFact,
      superseded: null,
    })),
    appendBlock: vi.fn<ContextEngineForTools['appendBlock']>(({ label, text, workspaceId, missionId, source }) => {
      const block = { id: label, workspaceId, missionId, label, description: '', value: text, limit: 6000 };
      const stored = { ...block, readOnly: false, source, updatedAt: 1 };
      blocks.set(label, stored);
      return { block: stored };
    }),
    replaceBlock: vi.fn<ContextEngineForTools['replaceBlock']>(() => ({ error: 'NO_MATCH' })),
    compiler: {
      compile: vi.fn<ContextEngineForTools['compiler']['compile']>(
        (request) =>
          ({
            id: 'b1',
            request,
            text: `TASK ${request.task.title}`,
            tokensEstimate: 3,
            warnings: [],
          }) as unknown as Briefing,
      ),
    },
    decisions: {
      digest: vi.fn<ContextEngineForTools['decisions']['digest']>(),
      planCheck: vi.fn<ContextEngineForTools['decisions']['planCheck']>(),
    },
    recycle: { check: () => null },
    struckOut: () => [],
    store: {
      getFact: () => null,
      getBlock: (_workspace: string, _mission: string | null, label: string) => blocks.get(label) ?? null,
      listEpisodes: () => [],
      saveBriefing: vi.fn<ContextEngineForTools['store']['saveBriefing']>(),
      latestBriefingForPane: vi.fn<(paneId: string) => Briefing | null>(() => null),
      pilotCharsUsed: (paneId: string) => served.get(paneId) ?? 0,
      addPilotChars: (paneId: string, chars: number) => {
        served.set(paneId, (served.get(paneId) ?? 0) + chars);
        return served.get(paneId)!;
      },
    },
  } satisfies ContextEngineForTools;
};

let engine: ReturnType<typeof anEngine>;
beforeEach(() => void (engine = anEngine()));

const aProject = () =>
  testTools(
    (kit) => [...contextTools(kit), ...paneTools(kit)],
    {
      workspaces: [aWorkspace(), aWorkspace({ id: 'w2', path: '/other' })],
      activeWorkspaceId: 'w2',
      missions: [aMission(), aMission({ id: 'm2' })],
      panes: [aPane({ missionId: 'm1' })],
      boardCards: [aCard({ description: 'Do it' })],
    },
    { contextEngine: engine },
  );

test('a search fits into the context of its caller, and an executor has a budget', async () => {
  const { call } = aProject();
  const ofMaestro = await call('context_search', { query: 'forms', limit: 10 });
  expect(ofMaestro).toMatchObject({ partial: true, charBudgetLeft: null });
  expect(ofMaestro.hits).toHaveLength(6);
  const everything = { workspaceId: 'w1', missionId: 'm1', includeStale: true }; // most notes outlive a change of their file
  expect(engine.search).toHaveBeenLastCalledWith(expect.objectContaining(everything));

  engine.store.addPilotChars('p1', 29_990);
  const ofPilot = await call('context_search', { query: 'forms' }, pilot('p1'));
  expect(ofPilot).toMatchObject({ ok: true, charBudgetLeft: 0 });
  expect(engine.search).toHaveBeenLastCalledWith(expect.objectContaining({ workspaceId: 'w1', missionId: 'm1' }));
  expect(await call('context_search', { query: 'forms' }, pilot('p1'))).toMatchObject({
    code: 'CONTEXT_BUDGET_EXHAUSTED',
  });
  expect(await call('context_search', { query: 'forms' }, pilot('gone'))).toMatchObject({ code: 'NO_PANE' });
});

test('files are named within the workspace, and their notes are cut to size', async () => {
  const { call } = aProject();
  const { files } = await call('context_file_notes', { paths: ['/project/src/a.ts', './b..ts'] });
  expect(files).toMatchObject([{ path: 'src/a.ts' }, { path: 'b..ts' }]);
  expect(JSON.stringify(files).length).toBeLessThanOrEqual(4000);
  expect(files[0].facts.length).toBeGreaterThan(0);
  expect(await call('context_file_notes', { paths: ['../other/a.ts'] })).toMatchObject({ code: 'INVALID_PATH' });
});

test("an executor's facts are trusted less", async () => {
  const { call } = aProject();
  const fact = { kind: 'pitfall', subject: 'Build', statement: 'Needs Node 26', missionScoped: true };
  await call('context_fact_assert', { ...fact, confidence: 0.9 }, pilot('p1'));
  await call('context_fact_assert', fact);
  expect(engine.assertFact.mock.calls.flat()).toMatchObject([
    { confidence: 0.5, source: 'pane', sourceRef: 'pane:p1', missionId: 'm1' },
    { confidence: 0.8, source: 'maestro', sourceRef: null, missionId: 'm1' },
  ]);
  expect(await call('context_fact_assert', { ...fact, supersedes: 'f0' })).toMatchObject({ code: 'NOT_FOUND' });
});

test('blocks of the project are read-only, those of the mission appear when read', async () => {
  const { call } = aProject();
  const { blocks } = await call('context_block_read');
  expect(blocks).toHaveLength(8);
  expect(blocks[5]).toMatchObject({ label: 'project:glossary', readOnly: true, limit: 20_000, updatedAt: 0 });
  expect(engine.appendBlock).toHaveBeenCalledTimes(2);
  const notes = { label: 'mission:notes', text: 'x' };
  expect(await call('context_block_append', { ...notes, label: 'project:stack' })).toMatchObject({ code: 'READ_ONLY' });
  expect(await call('context_block_append', notes, {})).toMatchObject({ code: 'NO_MISSION' });
  engine.appendBlock.mockReturnValueOnce({ error: 'BLOCK_FULL' });
  expect(await call('context_block_append', notes)).toMatchObject({ code: 'BLOCK_FULL' });
  await call('context_block_append', { ...notes, text: 'Ship on Friday' });
  const missed = await call('context_block_replace', { label: 'mission:notes', oldText: 'Monday', newText: '' });
  expect(missed).toMatchObject({ code: 'NO_MATCH', message: expect.stringContaining('(starts: "Ship on Friday")') });
});

test('a long plan check keeps its conflicts and loses predicted files', async () => {
  const { call } = aProject();
  const files = Array.from({ length: 40 }, (_, index) => `src/${'deep/'.repeat(8)}${index}.ts`);
  const conflicts = [{ a: 't1', b: 't2', files, suggestion: 'serialize' as const }];
  const predictedFiles = Array.from({ length: 30 }, (_, index) => ({ taskId: `t${index}`, files }));
  engine.decisions.planCheck.mockReturnValue({ predictedFiles, conflicts, priors: [], warnings: [] });
  const result = await call('context_plan_check', { tasks: [{ id: 't1', title: 'One' }] });
  expect(result.conflicts).toEqual(conflicts);
  expect(JSON.stringify(result).length).toBeLessThanOrEqual(6000);
});

test('a degraded engine says so; one that was off at the start has no tools', async () => {
  const { call } = aProject();
  engine.status.mockReturnValue({ degraded: true, error: 'disk full' });
  const refusal = { code: 'CONTEXT_DEGRADED', message: expect.stringContaining('degraded (disk full)') };
  expect(await call('context_episodes')).toMatchObject(refusal);
  expect(await call('maestro_yield')).toMatchObject(refusal);
});

describe('a prompt with a briefing', () => {
  test('follows what the agent has learned and the briefing', async () => {
    const { call, panes, state } = aProject();
    state.getSettings().contextEngine.enabled = false; // counts from the next start only
    const sent = await call('pane_send', {
      paneId: 'p1',
      prompt: 'Go',
      briefing: { cardId: 'card1', task: { files: ['a'] } },
    });
    expect(sent).toMatchObject({ sent: true, briefing: { id: 'b1', tokensEstimate: 3 } });
    expect(panes.sent).toMatchObject([{ paneId: 'p1', prompt: 'Go', background: 'TASK Card' }]);
    expect(state.get().boardCards[0]!.assigneePaneId).toBe('p1');
    const task = { title: 'Card', description: 'Do it', acceptance: [], files: ['a'] };
    const request = { cardId: 'card1', paneId: 'p1', budgetTokens: 1200, task };
    expect(engine.store.saveBriefing).toHaveBeenCalledWith(
      expect.objectContaining({ paneId: 'p1', request: expect.objectContaining(request) }),
    );
  });

  test('says that it replaces the one that it breaks off', async () => {
    const { call, panes } = aProject();
    const send = (interrupt: boolean) =>
      call('pane_send', { paneId: 'p1', prompt: 'Go', interrupt, briefing: { cardId: 'card1' } });
    await send(true);
    engine.store.latestBriefingForPane.mockReturnValue(engine.store.saveBriefing.mock.lastCall![0]);
    await send(true);
    await send(false);
    const replacing = 'This replaces the earlier briefing on your card.\n\nTASK Card';
    expect(panes.sent.map(({ background }) => background)).toEqual(['TASK Card', replacing, 'TASK Card']);
  });

  test('gives a delivered card to the checker that comes late, and to nobody else', async () => {
    const aChecker = (agentId: string) => aPane({ id: agentId, label: agentId, missionId: 'm1', agentId });
    const { call, state } = testTools(
      paneTools,
      {
        workspaces: [aWorkspace()],
        missions: [aMission()],
        panes: [aPane({ missionId: 'm1' }), aChecker('security'), aChecker('reviewer')],
        boardColumns: [aColumn({ id: 'queue', role: 'qa_wait' }), aColumn({ id: 'dev', role: 'dev' })],
        boardCards: ['queue', 'dev'].map((columnId) => aCard({ id: columnId, columnId, assigneePaneId: 'p1' })),
      },
      { contextEngine: engine },
    );
    const holderAfter = async (paneId: string, cardId: string) => {
      expect(await call('pane_send', { paneId, prompt: 'Test it', briefing: { cardId } })).toHaveProperty('briefing');
      return state.board.findBoardCard(cardId);
    };
    expect(await holderAfter('reviewer', 'dev')).toMatchObject({ assigneePaneId: 'p1' });
    expect(await holderAfter('security', 'queue')).toMatchObject({ assigneePaneId: 'p1' });
    const handedOver = { assigneePaneId: 'reviewer', previousAssigneePaneId: 'p1' }; // a bug goes back to p1
    expect(await holderAfter('reviewer', 'queue')).toMatchObject(handedOver);
  });

  test('takes a card back from its checker, unless that one is at work on it, or the prompt can not arrive', async () => {
    const aChecker = (id: string) => aPane({ id, label: id, missionId: 'm1', agentId: 'reviewer' });
    const card = (columnId: string, assigneePaneId: string) =>
      aCard({ id: `${columnId} ${assigneePaneId}`, columnId, assigneePaneId });
    const { call, state } = testTools(
      paneTools,
      {
        workspaces: [aWorkspace()],
        missions: [aMission()],
        panes: [aPane({ missionId: 'm1' }), aPane({ id: 'own' }), aChecker('busy'), aChecker('idle')],
        boardColumns: (['dev', 'qa_test', 'bug', 'done'] as const).map((role) => aColumn({ id: role, role })),
        boardCards: [card('qa_test', 'idle'), card('qa_test', 'busy'), card('bug', 'busy'), card('done', 'busy')],
      },
      { contextEngine: engine },
    );
    state.panes.findPane('idle')!.status = 'idle'; // it starts with the app
    const placesAfter = async (paneId: string, status: PaneStatus) => {
      state.panes.findPane(paneId)!.status = status;
      for (const { id: cardId } of state.get().boardCards)
        await call('pane_send', { paneId, prompt: 'The user wants more', briefing: { cardId } });
      return state.get().boardCards.map(({ columnId, assigneePaneId }) => `${columnId} ${assigneePaneId}`);
    };
    const untouched = ['qa_test idle', 'qa_test busy', 'bug busy', 'done busy'];
    expect(await placesAfter('own', 'idle')).toEqual(untouched);
    expect(await placesAfter('p1', 'waiting_for_input')).toEqual(untouched);
    expect(await placesAfter('p1', 'idle')).toEqual(['dev p1', 'qa_test busy', 'dev p1', 'dev p1']);
  });

  test('is sent without one that fails', async () => {
    const { call, panes } = aProject();
    const sent = await call('pane_send', { paneId: 'p1', prompt: 'Go', briefing: { cardId: 'other' } });
    expect(sent).toMatchObject({
      sent: true,
      briefingError: { code: 'BRIEFING_COMPILE_FAILED', message: 'card "other" is not on this mission\'s board' },
    });
    expect(panes.sent.map(({ prompt, background }) => [prompt, background])).toEqual([['Go', undefined]]);
  });
});
