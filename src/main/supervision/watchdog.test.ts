import { emptyMetrics } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { aMission, aPane, testState } from '../state/testing.ts';
import { diagnoseStall, type StallFacts, stallMsFromEnv } from './stall.ts';
import { attachSupervision } from './supervision.ts';
import { MissionWatchdog } from './watchdog.ts';
import { followLanguage } from '../common/sentences.ts';

followLanguage(() => 'pt-BR');

const MINUTE = 60_000;

test.each([
  [undefined, 300_000],
  ['', 300_000],
  ['soon', 300_000],
  ['5000', 300_000],
  ['60000', 60_000],
])('a stall time of %j is %i ms', (value, ms) => expect(stallMsFromEnv(value)).toBe(ms));

const waiting = aPane({ id: 'p9', status: 'waiting_for_input' });
const questions = ['Which colour?', 'Which size?', 'When?'].map((text) => ({ cardTitle: 'Page', text }));

test.each<[string, Partial<StallFacts>, string | null, string]>([
  [
    'a password',
    { openPanes: [waiting], pendingPrompt: () => ({ kind: 'password', question: 'Password:' }), question: 'Ship it?' },
    'p9',
    'A missão está parada há 6 min: o executor pane-811 está esperando a sua senha, que só você pode digitar no pane',
  ],
  [
    'a question',
    { openPanes: [waiting], pendingPrompt: () => ({ kind: 'choice', question: ' Overwrite? ' }) },
    'p9',
    'A missão está parada há 6 min: o executor pane-811 está esperando uma resposta: Overwrite?',
  ],
  [
    'a decision',
    { question: 'Ship it?', cardQuestions: questions },
    null,
    'A missão continua parada há 6 min esperando a sua decisão: Ship it?',
  ],
  [
    'answers on cards',
    { cardQuestions: questions },
    null,
    'A missão continua parada há 6 min esperando a sua resposta no card Page: Which colour? (e mais 2)',
  ],
  [
    'nothing, for 20 seconds',
    { idleMs: 20_000, openPanes: [{ ...waiting, engine: 'maestro' }] },
    null,
    'A missão está parada há 1 min sem nenhuma atividade do maestro. Verifique o pane do maestro.',
  ],
])('a mission that waits for %s', (_what, facts, paneId, text) => {
  const calm = { idleMs: 5.66 * MINUTE, openPanes: [], pendingPrompt: () => null, question: null, cardQuestions: [] };
  expect(diagnoseStall({ ...calm, ...facts })).toMatchObject({ paneId, text });
});

/** One running mission with one pane, looked at from time to time. */
const watched = () => {
  const mission = aMission({ status: 'running' });
  const pane = aPane({ missionId: 'm1' });
  const told: string[] = [];
  const clock = { now: 0 };
  const watchdog = new MissionWatchdog({
    snapshot: () => ({ missions: [mission], panes: [] }),
    panesOf: () => [pane],
    pendingPrompt: () => null,
    announce: () => {},
    notify: (message, _level, cause) => told.push(`${cause.paneId ?? '-'} ${message.slice(0, 29)}`),
    now: () => clock.now,
  });
  /** The kinds of what is announced when this much later someone looks. */
  const after = (minutes: number) => {
    clock.now += minutes * MINUTE;
    return watchdog.tick().map(({ kind }) => kind);
  };
  return { mission, pane, watchdog, after, told };
};

test('each stall is announced once, and activity begins a new one', () => {
  const { pane, watchdog, after, told } = watched();
  expect([after(0), after(4.9), after(0.1), after(1), after(60)].flat()).toEqual(['no_activity']);

  pane.status = 'waiting_for_input'; // activity, and the next stall has another reason
  expect([after(1), after(5), after(5)].flat()).toEqual(['waiting_input']);
  expect(told).toEqual(['- A missão está parada há 5 min', 'p1 A missão está parada há 5 min']);

  pane.metrics = { ...emptyMetrics(), outputTokens: 1 };
  expect([after(1), after(4)].flat()).toEqual([]);
  watchdog.touch('m1');
  expect([after(4), after(1)].flat()).toEqual(['waiting_input']);
});

test("the maestro's question stays open until the user speaks", () => {
  const { watchdog, after } = watched();
  after(0);
  watchdog.askUser('m1', { question: 'Ship it?', choices: [] });
  watchdog.touch('m1', 'report');
  expect(after(5)).toEqual(['user_decision']);
  expect(watchdog.pendingDecision('m1')?.question).toBe('Ship it?');
  watchdog.touch('m1', 'user');
  expect(watchdog.pendingDecision('m1')).toBeNull();
  expect(after(5)).toEqual(['no_activity']);
});

test('a paused mission stands still on purpose, and starts anew afterwards', () => {
  const { mission, watchdog, after } = watched();
  after(0);
  watchdog.askUser('m1', { question: 'Ship it?', choices: [] });
  mission.status = 'paused';
  expect(after(60)).toEqual([]);
  expect(watchdog.pendingDecision('m1')).toBeNull();
  mission.status = 'running';
  expect([after(60), after(4)].flat()).toEqual([]);
});

test("what the person's own pane does moves a mission only while it is for its maestro, as they have asked", () => {
  const stalls = (isLent: boolean) => {
    const own = aPane({ missionId: 'm1', byPerson: true, status: 'thinking' });
    const { state, snapshot } = testState({ missions: [aMission()], panes: [own] });
    snapshot.missions[0]!.status = 'running';
    const clock = { now: 0 };
    attachSupervision(
      state,
      () => [],
      () => clock.now,
    );
    if (isLent) state.maestros.news.works(snapshot.panes[0]!, 'm1');
    return [1, 2, 3].flatMap((outputTokens) => {
      snapshot.panes[0]!.metrics = { ...emptyMetrics(), outputTokens };
      clock.now += 4 * MINUTE;
      return (state.watchdog as MissionWatchdog).tick();
    }).length;
  };
  expect([stalls(false), stalls(true)]).toEqual([1, 0]);
});
