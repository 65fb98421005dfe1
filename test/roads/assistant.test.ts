/** The assistant in the real window, with speech through a real sound server. */
import { writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { OPENAI_KEY, startVoiceServices } from '../peers/voiceServices/server.ts';
import { openWorkspace, prepareProject, startMission } from '../support/agentsAtWork.ts';
import { openSound } from '../support/sound.ts';
import { lacks } from '../support/systemPackages.ts';
import { startApp, until } from '../support/window.ts';

const TRANSCRIPTIONS = '/v1/voice/transcriptions';
const SHOW_PANES = { type: 'cockpitTab', tab: 'terminals' };

test.skipIf(lacks('sound'))('it wakes at its name, obeys, asks its agent, talks live and narrates', async () => {
  const { folder, project, env } = prepareProject();
  const turn = [
    { mcp: 'app_overview' },
    { mcp: 'halvek_execute', args: { commands: [SHOW_PANES] }, expect: { results: [{ ok: true }] } },
    { say: 'There is no mission yet.' },
  ];
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify({ claude: [turn] }));
  const sound = await openSound(folder);
  onTestFinished(() => sound.end());
  const services = await startVoiceServices();
  onTestFinished(() => services.stop());
  const app = await startApp({ folder, env: { ...env, ...sound.env, ...services.env } });
  onTestFinished(() => app.discard());
  const set = (settings: object) => app.evaluate(`evu.settings.set(${JSON.stringify(settings)})`);
  await set({ halvekVoiceMode: 'classic', maestroVoiceEnabled: true, openaiApiKey: OPENAI_KEY });
  await openWorkspace(app, project);
  const edges = `['.hud', '.rail'].map((name) => document.querySelector(name)?.getBoundingClientRect().right)`;
  await until('the orb in the sidebar, where it covers nothing', async () => {
    const [orb, sidebar] = await app.evaluate(edges);
    return orb < sidebar;
  });
  const heard = sound.listen('ear');
  const isAnswered = async (text: string) => {
    const before = heard();
    await app.sees(text);
    await until('the spoken reply', () => heard() > before + 0.1);
    expect(services.bodies('/v1/audio/speech').at(-1).input).toBe(text);
    await app.sees('Standing by');
  };
  const dictate = async (text: string) => {
    services.replies[TRANSCRIPTIONS] = [{ body: { text } }];
    await app.sees('Listening…');
    await sound.say(text);
    await app.press('Control+Shift+J');
  };

  services.replies['wake'] = [{ body: { text: 'Alvek.' } }];
  await until('the wake listener', () => sound.isMicrophoneOpen());
  await until('the name to be heard', async () => {
    await sound.say('Halvek, Halvek');
    return services.bodies(TRANSCRIPTIONS).length > 0;
  });
  await dictate('open settings and turn off the translation');
  await isAnswered('Opening settings. Turning off translation to English.');
  expect((await app.evaluate('evu.settings.get()')).translateToEnglish).toBe(false);

  await app.press('Control+Shift+J');
  await dictate('what is the last mission about?');
  await isAnswered('There is no mission yet.');
  expect((await app.evaluate('evu.app.snapshot()')).panes).toMatchObject([{ engine: 'halvek', status: 'idle' }]);

  const devices: { label: string; deviceId: string }[] = await app.evaluate(
    'navigator.mediaDevices.enumerateDevices().then((all) => all.map((one) => one.toJSON()))',
  );
  const audioOutputDeviceId = devices.find(({ label }) => label === 'other')!.deviceId;
  await set({ halvekVoiceMode: 'realtime', voiceEnabled: false, audioOutputDeviceId });
  await app.reload();
  await app.sees('Standing by');
  await until('a closed microphone', async () => !(await sound.isMicrophoneOpen()));
  await app.press('Control+Shift+J');
  const chunks = () => services.live.events.flatMap(({ audio }) => (audio ? [Buffer.from(audio, 'base64')] : []));
  const isLoud = (chunk: Buffer) => chunk.some((_, at) => at % 2 === 0 && chunk.readInt16LE(at) > 2000);
  await until('speech at the live model', async () => {
    await sound.say('Create a mission');
    return chunks().some(isLoud);
  });
  expect(services.live.events[0].type).toBe('session.update');
  expect(new Set(chunks().map(({ length }) => length))).toEqual(new Set([4800]));

  const commands = [{ type: 'missionCreate', brief: 'Add a greeting page', start: false }];
  const call = {
    type: 'function_call',
    name: 'run_app_commands',
    call_id: 'c',
    arguments: JSON.stringify({ commands }),
  };
  services.emit('response.done', { response: { output: [call] } });
  await until('the result', () => services.live.events.some(({ type }) => type === 'response.create'));
  expect((await app.evaluate('evu.app.snapshot()')).missions).toMatchObject([{ maxUsd: 5 }]);
  const chosen = sound.listen('other');
  for (const chunk of chunks()) services.emit('response.output_audio.delta', { delta: chunk.toString('base64') });
  await app.sees('Speaking…');
  await until('the live voice', () => chosen() > 0.02);

  const isOver = async () => services.connections() === 0 && !(await sound.isMicrophoneOpen());
  await app.press('Control+Shift+J');
  await until('the end of the call', isOver);
  await app.press('Control+Shift+J');
  await app.sees('Listening (live)…');
  await app.reload();
  await until('the end of the call with its page', isOver);

  await app.sees('Standing by');
  const [byDefault, byChosen] = [sound.listen('ear'), sound.listen('other')];
  const warning = { mcp: 'user_notify', args: { message: 'The basket is broken and needs a look', level: 'warn' } };
  await startMission(app, () => ({ maestro: [[warning, { hang: true }]] }));
  await until('the narration', () => byChosen() > 0.3);
  expect(byDefault()).toBe(0);

  await sound.end();
  const renewed = await openSound(folder);
  onTestFinished(() => renewed.end());
  await app.press('Control+Shift+J');
  await until('the microphone after a restart of the sound server', () => renewed.isMicrophoneOpen());
});
