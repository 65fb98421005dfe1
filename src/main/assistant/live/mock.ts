/** Plays the Realtime API's part without key or network: its first turn opens the settings, later ones ask the agent. */
import { setTimeout as sleep } from 'node:timers/promises';
import { objectOf, shownOf } from '../../common/jsonFields.ts';
import type { RealtimeTransportFactory } from './transport.ts';

const MOCK_FIRST_TURN_CHUNKS = 3;
const MOCK_TURN_GAP_CHUNKS = 35;
const MOCK_SAMPLE_RATE = 24_000;
const MOCK_CHUNK_SAMPLES = 2400;
const MOCK_TONE_HZ = 440;
const MOCK_TONE_SECONDS = 0.6;
const FADE_SAMPLES = 480;
const QUESTION = 'how many missions are there';

const mockToneChunks = (): string[] => {
  const length = Math.round(MOCK_TONE_SECONDS * MOCK_SAMPLE_RATE);
  const samples = Int16Array.from({ length }, (_, at) => {
    const envelope = Math.min(1, at / FADE_SAMPLES, (length - at) / FADE_SAMPLES);
    return Math.round(Math.sin((2 * Math.PI * MOCK_TONE_HZ * at) / MOCK_SAMPLE_RATE) * 0.3 * 32_767 * envelope);
  });
  const bytes = MOCK_CHUNK_SAMPLES * 2;
  return Array.from({ length: length / MOCK_CHUNK_SAMPLES }, (_, chunk) =>
    Buffer.from(samples.buffer, chunk * bytes, bytes).toString('base64'),
  );
};

const answerFromOutput = (output: string): string => {
  const { ok, answer, message } = objectOf(JSON.parse(output));
  if (ok && shownOf(answer, '').trim()) return shownOf(answer, '').trim();
  return shownOf(message, '').trim()
    ? `Sorry, that failed: ${shownOf(message, '').trim()}`
    : 'Sorry, I could not get an answer.';
};

export const mockTransportFactory: RealtimeTransportFactory = async ({ signal, onEvent }) => {
  let turn = 0;
  /** Chunks until the next turn; none while it is at one. */
  let awaited = MOCK_FIRST_TURN_CHUNKS;
  let output = '';
  const emit = (type: string, fields: object = {}) => {
    if (!signal.aborted) onEvent({ type, ...fields });
  };

  const hear = async () => {
    await sleep(300);
    const [transcript, name, args] =
      ++turn === 1
        ? ['open the settings', 'run_app_commands', { commands: [{ type: 'navigate', screen: 'settings' }] }]
        : [QUESTION, 'ask_workspace_agent', { question: QUESTION }];
    const id = `resp_mock_${turn}`;
    const call = { type: 'function_call', name, call_id: `call_mock_${turn}`, arguments: JSON.stringify(args) };
    emit('input_audio_buffer.speech_started');
    emit('input_audio_buffer.speech_stopped');
    emit('conversation.item.input_audio_transcription.completed', { transcript });
    emit('response.created', { response: { id } });
    emit('response.done', { response: { id, output: [call] } });
  };

  const speak = async () => {
    const text = turn === 1 ? 'Opening the settings.' : answerFromOutput(output);
    const id = `resp_mock_${turn}_say`;
    output = '';
    emit('response.created', { response: { id } });
    emit('response.output_audio_transcript.delta', { delta: text });
    for (const delta of mockToneChunks()) {
      emit('response.output_audio.delta', { delta });
      await sleep(40);
    }
    emit('response.output_audio_transcript.done', { transcript: text });
    emit('response.done', { response: { id, output: [{ type: 'message', role: 'assistant' }] } });
    awaited = MOCK_TURN_GAP_CHUNKS;
  };

  return ({ type, item }) => {
    if (type === 'input_audio_buffer.append' && awaited > 0 && --awaited === 0) void hear();
    if (type === 'conversation.item.create') output = shownOf(objectOf(item)['output'], '');
    if (type === 'response.create' && output) void speak();
  };
};
