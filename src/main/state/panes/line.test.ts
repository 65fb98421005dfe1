import { expect, test, vi } from 'vitest';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Delivery } from '../../panes/contract.ts';
import { aMission, aPane, testState } from '../testing.ts';

/** An agent that takes a prompt only at rest, and works until it is told to rest. */
const atWork = async (missionId: string | null = 'm1') => {
  const kit = testState({ panes: [aPane({ missionId })] });
  kit.snapshot.missions.push(aMission({ status: 'running' }));
  const [pane] = kit.snapshot.panes;
  const heard: string[] = [];
  kit.panes.send = async (_paneId, prompt, options): Promise<Delivery> => {
    if (pane!.status === 'thinking' && options?.mayInterrupt === false) return 'busy';
    heard.push(prompt);
    pane!.status = 'thinking';
    return 'taken';
  };
  const onTaken = vi.fn<() => void>();
  const send = (prompt: string) => kit.state.panes.sendInTurn({ paneId: 'p1', missionId: 'm1' }, prompt, {}, onTaken);
  const rest = () => kit.state.panes.onPaneEvent({ type: 'status', paneId: 'p1', status: 'idle' });
  const becomes = (status: Mission['status']) =>
    kit.state.missions.missionChanged(Object.assign(kit.snapshot.missions[0]!, { status }));
  return { ...kit, heard, onTaken, send, rest, becomes };
};

test('prompts for a pane that works wait for their turn, and those of a paused mission for its return', async () => {
  const { state, heard, onTaken, send, rest, becomes } = await atWork();
  expect([await send('one'), await send('two'), await send('three')]).toEqual(['taken', { place: 1 }, { place: 2 }]);
  rest();
  await expect.poll(() => heard).toEqual(['one', 'two']);
  expect(state.panes.waitingPrompts('p1')).toBe(1);

  becomes('paused');
  rest();
  await state.panes.sendToPane('p1', 'by the person');
  rest();
  becomes('running');
  await expect.poll(() => heard).toEqual(['one', 'two', 'by the person', 'three']);
  await expect.poll(() => state.panes.waitingPrompts('p1')).toBe(0);
  expect(onTaken).toHaveBeenCalledTimes(3);
  expect(state.inbox.inboxUnread('m1')).toEqual([]);
});

test("in a pane of the user's own, what a paused mission has sent holds up no other mission", async () => {
  const { state, snapshot, heard, send, rest, becomes } = await atWork(null);
  snapshot.missions.push(aMission({ id: 'm2', status: 'running' }));
  await send('one');
  await send('two');
  becomes('paused');
  rest();
  expect(state.maestros.news.standing('p1')).toBe('rests');
  expect(await state.panes.sendInTurn({ paneId: 'p1', missionId: 'm2' }, 'other', {}, () => {})).toBe('taken');
  becomes('running');
  expect(state.missions.resumeContext('m1')).toContain('1 prompt(s) of yours wait in its line');
  expect(state.missions.resumeContext('m2')).not.toContain('of yours');
  rest();
  await expect.poll(() => heard).toEqual(['one', 'other', 'two']);
});

test.each<[string, (state: Awaited<ReturnType<typeof atWork>>['state']) => Promise<unknown>, null?]>([
  ['the pane was closed', (state) => state.panes.closePane('p1')],
  ['the mission was stopped', (state) => state.missions.abortMission('m1', undefined, true)],
  ['the mission was stopped', (state) => state.missions.abortMission('m1'), null], // a pane of the user's own
  ['the user has stopped the agent', (state) => state.panes.interruptPane('p1')],
])('a prompt that never gets its turn is reported: %s', async (why, end, missionId) => {
  const { state, heard, send } = await atWork(missionId);
  await send('one');
  await send('two');
  await end(state);
  await expect.poll(() => state.inbox.inboxUnread('m1')).toMatchObject([{ summary: expect.stringContaining(why) }]);
  expect(heard).toEqual(['one']);
});
