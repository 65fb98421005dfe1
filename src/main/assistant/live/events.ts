import type { HalvekRealtimeEvent, HalvekRealtimeSessionState } from '@halvek/shared/ipc/halvek';
import { type JsonObject, listOf, objectOf, shownOf } from '../../common/jsonFields.ts';
import { say } from './texts.ts';

const IGNORED_SERVER_ERROR_CODES = ['response_cancel_not_active'];

export interface FunctionCall {
  name: string;
  callId: string;
  argumentsText: string;
}

const functionCallsOf = (response: unknown): FunctionCall[] =>
  listOf(objectOf(response)['output']).flatMap(({ type, name, call_id: callId, arguments: given }) =>
    type === 'function_call' && typeof name === 'string' && typeof callId === 'string'
      ? { name, callId, argumentsText: shownOf(given, '') }
      : [],
  );

/** Turns the server's events into those of the page. Gives the calls that an event asks for. */
export const createEventReader = (push: (event: HalvekRealtimeEvent) => void) => {
  let state: HalvekRealtimeSessionState = 'listening';
  let assistantText = '';
  let responding = false;
  /** The server sends sound faster than it is heard: the page may play a reply long after its end. */
  let hasSentSound = false;
  const enter = (next: HalvekRealtimeSessionState) => push({ type: 'state', state: (state = next) });

  return (event: JsonObject): FunctionCall[] => {
    const delta = shownOf(event['delta'], '');
    switch (event['type']) {
      case 'input_audio_buffer.speech_started':
        if (responding || hasSentSound) push({ type: 'interrupted' });
        [responding, hasSentSound, assistantText] = [false, false, ''];
        enter('listening');
        break;
      case 'input_audio_buffer.speech_stopped':
      case 'input_audio_buffer.committed':
        if (state === 'listening') enter('thinking');
        break;
      case 'conversation.item.input_audio_transcription.completed': {
        const text = shownOf(event['transcript'], '').trim();
        if (text) push({ type: 'userTranscript', text });
        break;
      }
      case 'response.created':
        [responding, assistantText] = [true, ''];
        enter('thinking');
        break;
      case 'response.output_audio.delta':
        if (!delta) break;
        hasSentSound = true;
        if (state !== 'speaking') enter('speaking');
        push({ type: 'audio', data: delta });
        break;
      case 'response.output_audio_transcript.delta':
        if (delta) push({ type: 'assistantTranscript', text: (assistantText += delta), final: false });
        break;
      case 'response.output_audio_transcript.done':
        if (typeof event['transcript'] === 'string') assistantText = event['transcript'];
        if (assistantText.trim()) push({ type: 'assistantTranscript', text: assistantText, final: true });
        break;
      case 'response.done': {
        responding = false;
        const calls = functionCallsOf(event['response']);
        enter(calls.length > 0 ? 'thinking' : 'listening');
        return calls;
      }
      case 'error': {
        const { code, message } = objectOf(event['error']);
        if (IGNORED_SERVER_ERROR_CODES.includes(shownOf(code, ''))) break;
        push({ type: 'state', state, message: shownOf(message, '') || say('serverError') });
      }
    }
    return [];
  };
};
