/** One day on which everything is in use at once, in the real window. Pictures lie in dist/road. */
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { prepareDay } from '../support/fullDay.ts';
import { lacks } from '../support/systemPackages.ts';
import { until } from '../support/window.ts';

const INTERPRET = '/v1/voice/interpret';
const TRANSCRIBE = '/v1/voice/transcriptions';
const VOICE_NOTE = Buffer.from('1a45dfa3', 'hex');

test.skipIf(lacks('certificates'))(
  'a mission, bots, a plug-in, a phone, a companion and the assistant share one day',
  async () => {
    const day = await prepareDay();
    onTestFinished(day.end);
    const { site, voice } = day;
    const app = await day.start();
    const look = (name: string) =>
      app.picture(path.join(import.meta.dirname, `../../dist/road/everything-${name}.png`));
    onTestFinished(async ({ task }) => {
      if (task.result?.state !== 'fail') return;
      console.log(app.log, day.failures());
      await look('failed');
    });
    const { phone, companion } = await day.setUp(app);
    const missionId = await day.begin(app);
    const follower = (words: string) => companion.evaluate(`heard.some(({ message }) => message?.text === '${words}')`);

    // Everybody is at work
    await day.allAtWork();
    await until('the plan, at the phone', () =>
      phone.heard('mission.message').some(({ message }) => message.text === 'Planned.'),
    );
    await until('the plan, at the companion', () => follower('Planned.'));
    await app.click('Add a greeting page');
    const content = JSON.stringify({ commands: [{ type: 'cockpitTab', tab: 'board' }], say: 'Here it is.' });
    voice.replies[INTERPRET] = [{ body: { content } }];
    expect(await app.evaluate(`__halvek.run('show me the cards')`)).toEqual({ say: 'Here it is.' });
    await app.waitFor(`document.querySelector('[aria-label="In development"]')?.textContent.includes('Greeting')`);
    await look('1-noon');

    // Each ends
    day.mark('evening');
    await until('the question, at the phone', () =>
      JSON.stringify(phone.heard('mission.message')).includes('Close it?'),
    );
    voice.replies[TRANSCRIBE] = [{ body: { text: 'Encerrar' } }];
    const uploadId = await phone.upload('answer.webm', 'audio/webm', VOICE_NOTE);
    expect(await phone.call('voice.send', { missionId, uploadId })).toMatchObject({ text: 'Encerrar' });
    await app.waitFor(`evu.app.snapshot().then(({ missions }) => missions[0].status === 'done')`);
    await app.waitFor(`evu.bots.schedules().then(({ schedules }) => schedules[0].lastStatus === 'ok')`);
    await until('the end, at the companion', () => follower('Encerrar'));
    await look('2-evening');

    const of = (call: string) => app.evaluate(`evu.${call}`);
    const { boardCards, panes, activeWorkspaceId } = await of('app.snapshot()');
    expect(panes.find(({ engine }: any) => engine === 'real')).toMatchObject({ agentId: 'reviewer', model: 'haiku' });
    expect(JSON.stringify(boardCards)).toMatch(/plugin:card-log[^}]*Moved: Greeting → Done/);
    expect(await of(`contextEngine.briefings({ missionId: '${missionId}' })`)).toHaveLength(1);
    expect(await of('evolution.executions({})')).toMatchObject({ executions: [{ agentId: 'reviewer' }] });
    expect(site.got('/customers/18/notes').map((form) => form.get('note'))).toEqual(['Wants an offer']);
    expect(await of(`workspace.testFigma('${activeWorkspaceId}', 'f')`)).toMatchObject({ user: '<ana>' });
    expect(await of(`vercel.test('${activeWorkspaceId}', 'v')`)).toMatchObject({ user: 'ana' });
    expect(day.failures()).toBeNull();
    expect(app.log).not.toMatch(/error|exception|failed|could not|rejection/i);
  },
);
