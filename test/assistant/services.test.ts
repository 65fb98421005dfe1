/** What talks to the voice backend and to OpenAI, against their stand-in. */
import type { HalvekRealtimeEvent } from '@halvek/shared/ipc/halvek';
import type { Settings } from '@halvek/shared/ipc/settings';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { CommandExchange } from '../../src/main/assistant/agent/commands.ts';
import { interpret } from '../../src/main/assistant/interpret/service.ts';
import { HalvekRealtimeService } from '../../src/main/assistant/live/service.ts';
import { aContext } from '../../src/main/assistant/testing.ts';
import { VoiceService } from '../../src/main/voice/service.ts';
import { ACCESS_KEY } from '../peers/accessKey.ts';
import { OPENAI_KEY, startVoiceServices } from '../peers/voiceServices/server.ts';

const TRANSCRIPTIONS = '/v1/voice/transcriptions';
const PATIENT = { timeout: 10_000 };

let peer: Awaited<ReturnType<typeof startVoiceServices>>;
let settings: Settings;
const credentials = () => ({ baseUrl: peer.url, key: ACCESS_KEY, deviceId: 'device' });
const voice = new VoiceService(() => settings, credentials);

beforeEach(async () => {
  peer = await startVoiceServices();
  vi.stubEnv('EVU_VENDOR_API', peer.url);
  settings = {
    voiceEnabled: true,
    translateToEnglish: true,
    maestroVoiceEnabled: true,
    maestroVoiceName: ' Coral ',
    openaiApiKey: OPENAI_KEY,
    halvekVoiceMode: 'realtime',
    halvekRealtimeModel: ' ',
  } as Settings;
});
afterEach(() => {
  peer.stop();
  vi.unstubAllEnvs();
});

test("a phone's note goes as a file of its kind", async () => {
  peer.replies[TRANSCRIPTIONS] = [{ body: { text: 'hello' } }];
  expect(await voice.transcribe(btoa('sound'), 'AUDIO/AAC; rate=1')).toEqual({ text: 'hello' });
  const [{ mode, file }] = peer.bodies(TRANSCRIPTIONS);
  expect([mode, file.name, file.type, await file.text()]).toEqual(['translate', 'audio.m4a', 'audio/aac', 'sound']);
});

test.each([
  [429, 'slow down', 'voice/rate-limited', 'The voice backend answered 429.'],
  [500, { statusCode: 500, code: 'PAYLOAD_TOO_LARGE', message: 'Too big' }, 'voice/too-large', 'Too big'],
  [502, {}, 'voice/service-error', 'The voice backend answered 502.'],
  [401, {}, 'voice/service-error', expect.stringMatching(/does not accept the access key/)],
])('a refusal with %i', async (status, body, code, message) => {
  peer.replies[TRANSCRIPTIONS] = [{ status, body }];
  await expect(voice.transcribe('AA', '')).rejects.toMatchObject({ code, message });
});

test('a refusal of OpenAI and a backend that is down say why', async () => {
  peer.replies['/v1/audio/speech'] = [{ status: 400, body: { error: { message: 'No such voice' } } }];
  await expect(voice.synthesize('Hello')).rejects.toThrow('OpenAI answered 400: No such voice');
  peer.stop();
  await expect(voice.transcribe('AA', '')).rejects.toMatchObject({ code: 'voice/network' });
});

test.each([
  ['```json\n{"commands":[{"type":"help"}]}\n```', '', 'llm', ['help']],
  ['nonsense', '{"say":"Which one?"}', 'llm', []],
  ['{"commands":null}', '{"commands":[{"type":"settingsSet","patch":{"openaiApiKey":"x"}}]}', 'rules', ['navigate']],
])('the backend says %j and OpenAI %j', async (content, second, source, types) => {
  peer.replies['/v1/voice/interpret'] = [{ body: { content } }];
  peer.replies['/v1/chat/completions'] = [{ body: { choices: [{ message: { content: second } }] } }];
  const result = await interpret({ transcript: 'settings', context: aContext({ settings }) }, settings, credentials());
  expect([result.source, result.commands.map(({ type }) => type)]).toEqual([source, types]);
  expect(peer.bodies('/v1/voice/interpret')[0].system).not.toContain(OPENAI_KEY);
});

const liveService = () => {
  const pushed: HalvekRealtimeEvent[] = [];
  const nothing = {
    get: () => ({ missions: [], workspaces: [], panes: [] }) as never,
    squads: { squadById: () => null, catalog: () => ({ squads: [] }) } as never,
  };
  const carriedOut: unknown[] = [];
  const commands: CommandExchange = new CommandExchange(nothing, (channel, request) => {
    if (channel !== 'halvek:command') return;
    carriedOut.push(request);
    commands.commandResult({ requestId: (request as { requestId: string }).requestId, results: [{ ok: true }] });
  });
  const service = new HalvekRealtimeService({
    getSettings: () => settings,
    push: (event) => pushed.push(event),
    executeCommands: (given, proposer) => commands.executeCommands(given, proposer),
    hear: (words, before) => commands.hear(words, before),
    async askAgent() {
      const question = commands.repeatQuestion('Two.')?.spoken;
      return { ok: true, reply: question ? `Two. ${question}` : 'Two.', question, paneId: 'p', source: 'agent' };
    },
  });
  const told = () => pushed.map((event) => (event.type === 'state' ? (event.message ?? event.state) : event.type));
  return { service, told, carriedOut, start: () => service.start({ context: aContext() }) };
};

test('live: calls are answered in order, talking over a finished reply silences it, and a cut line is told', async () => {
  const { start, told } = liveService();
  expect(await start()).toEqual({ ok: true, model: 'gpt-realtime-2.1' });
  const output = [
    ['run_app_commands', { commands: Array.from({ length: 9 }, () => ({ type: 'help' })) }],
    ['ask_workspace_agent', { question: 'How many?' }],
  ].map(([name, args]) => ({ type: 'function_call', name, call_id: name, arguments: JSON.stringify(args) }));
  peer.emit('response.done', { response: { output } });
  await expect
    .poll(() => peer.live.events, PATIENT)
    .toMatchObject([
      { session: { audio: { output: { voice: 'coral' } } } },
      { item: { output: expect.stringContaining('At most 8 commands per call.') } },
      { item: { output: '{"ok":true,"answer":"Two."}' } },
      { type: 'response.create' },
    ]);
  peer.emit('response.output_audio.delta', { delta: 'AAAA' });
  peer.emit('response.done');
  peer.emit('input_audio_buffer.speech_started');
  await expect
    .poll(() => told().slice(3), PATIENT)
    .toEqual(['speaking', 'audio', 'listening', 'interrupted', 'listening']);
  peer.hangUp();
  await expect.poll(() => told().slice(-2), PATIENT).toEqual(['Connection closed (code 1006).', 'stopped']);
});

test('live: a connection that has died without a word ends, and a quiet one does not', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers().restoreAllMocks());
  const { start, told } = liveService();
  await start();
  await expect.poll(() => peer.live.events, PATIENT).toHaveLength(1);
  const pong = vi.spyOn(WebSocket.prototype, 'emit');
  const pongs = () => pong.mock.calls.filter(([event]) => event === 'pong').length;
  for (let heard = 1; heard <= 3; heard++) {
    vi.advanceTimersByTime(10_000);
    await expect.poll(pongs, PATIENT).toBe(heard);
  }
  expect(told()).toEqual(['connecting', 'listening']);
  peer.vanish();
  vi.advanceTimersByTime(20_000);
  await expect.poll(() => told().slice(-2), PATIENT).toEqual(['Connection closed (code 1006).', 'stopped']);
});

test('live: "this mission" is the one that the window shows by now', async () => {
  const { service, start } = liveService();
  await start();
  service.see(aContext({ activeMissionId: 'cart' }));
  const instructions = expect.stringContaining('active mission id: cart');
  await expect.poll(() => peer.live.events.at(-1), PATIENT).toMatchObject({ session: { instructions } });
});

/** The model calls a tool. Gives what it is answered. */
const call = async (name: string, args: object) => {
  const outputs = () => peer.live.events.flatMap(({ item }) => (item?.output ? [JSON.parse(item.output)] : []));
  const before = outputs().length;
  const output = [{ type: 'function_call', name, call_id: name, arguments: JSON.stringify(args) }];
  peer.emit('response.done', { response: { output } });
  await expect.poll(outputs, PATIENT).toHaveLength(before + 1);
  return outputs().at(-1);
};

test('live: a mission is aborted at once only by who has surely said so', async () => {
  const { start, carriedOut } = liveService();
  await start();
  const abort = { commands: [{ type: 'missionAbort', missionId: 'm' }] };
  for (const words of ['Para a missão', 'Encerra a missão', '']) {
    peer.emit('input_audio_buffer.speech_started');
    if (words) peer.emit('conversation.item.input_audio_transcription.completed', { transcript: words });
    const { sayThisLast } = await call('run_app_commands', abort);
    expect([words, Boolean(sayThisLast)]).toEqual([words, words !== 'Para a missão']);
  }
  expect(carriedOut).toHaveLength(1);
});

test('live: after an agent was heard, a change waits for the yes to the very question of the app', async () => {
  const { start, carriedOut } = liveService();
  await start();
  const talk = (said: string, answer: string) => {
    peer.emit('response.output_audio_transcript.done', { transcript: said });
    peer.emit('conversation.item.input_audio_transcription.completed', { transcript: answer });
  };
  const create = { commands: [{ type: 'missionCreate', brief: 'Run it', start: false }] };
  expect((await call('run_app_commands', create)).results).toEqual([{ ok: true }]); // the person's own wish
  await call('ask_workspace_agent', { question: 'What is this?' });
  const { results, sayThisLast } = await call('run_app_commands', create);
  expect([results, sayThisLast]).toMatchObject([
    [{ ok: false }],
    'Shall I prepare a mission: “Run it”? Say “confirm”.',
  ]);
  talk('It is a shop. Shall I open the board?', 'Yes.');
  const other = { commands: [{ type: 'missionCreate', brief: 'Run another', start: false }] };
  expect(await call('run_app_commands', other)).toMatchObject({ ok: false, sayThisLast }); // or nobody could answer it
  const answer = await call('ask_workspace_agent', { question: 'How many?' });
  expect(answer).toEqual({ ok: true, answer: 'Two.', sayThisLast });
  talk('A shop. Shall I prepare a mission: Run it? Say confirm.', 'Confirm.');
  await expect.poll(() => JSON.stringify(peer.live.events.at(-1)), PATIENT).toContain("the app's question: Done");
  expect(carriedOut).toHaveLength(2);
});

test('live: a wrong key is told, and a handshake that hangs can be stopped', async () => {
  const { service, start, told } = liveService();
  peer.live.handshake = 'hang';
  const hanging = start();
  await expect(start()).rejects.toMatchObject({ code: 'halvek/realtime-busy' });
  service.stop();
  await expect(hanging).rejects.toThrow('stopped while connecting');
  settings.openaiApiKey = 'wrong';
  await expect(start()).rejects.toMatchObject({ code: 'halvek/realtime-connect' });
  const refused = 'OpenAI does not accept the key (401 Unauthorized). Check it in the settings.';
  expect(told()).toEqual(['connecting', 'stopped', 'connecting', refused, 'stopped']);
});

test('live: the mock plays its first turn after three chunks', async () => {
  vi.stubEnv('EVU_HALVEK_REALTIME_MOCK', '1');
  const { service, start, told } = liveService();
  await start();
  for (const chunk of ['AA', 'AA', 'AA']) service.audio(chunk);
  await expect.poll(() => told().filter((event) => event === 'audio'), PATIENT).toHaveLength(6);
  service.stop();
});
