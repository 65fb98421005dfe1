import type { HalvekContext, HalvekRealtimeEvent, HalvekRealtimeSessionState } from '@halvek/shared/ipc/halvek';
import { ipcCode, ipcMessage } from '../../kit/errors.ts';
import { findSound } from '../../voice/devices.ts';
import { chosenLoudspeaker } from '../../voice/narration.ts';
import { currentText } from '../texts.ts';
import type { Playback } from './audio.ts';

export interface LiveView {
  state: 'idle' | Exclude<HalvekRealtimeSessionState, 'stopped'>;
  /** Why the last conversation ended: shown until the next one. */
  error: string;
  userTranscript: string;
  assistantTranscript: string;
  micAnalyser: AnalyserNode | null;
  playbackAnalyser: AnalyserNode | null;
}
export const notLive: LiveView = {
  state: 'idle',
  error: '',
  userTranscript: '',
  assistantTranscript: '',
  micAnalyser: null,
  playbackAnalyser: null,
};

const NOT_SET_UP = ['halvek/realtime-no-api-key', 'halvek/realtime-disabled'];

/** The page's side of the live conversation. All that one start has opened ends with its signal. */
export class LiveConversation {
  private view = notLive;
  private run: AbortController | null = null;
  private ending: Promise<unknown> | undefined;
  private playback: Playback | null = null;
  /** Tells the model what the window shows, if that has changed since it was told last. */
  private tellContext = () => {};
  private readonly onChange: (view: LiveView) => void;

  constructor(onChange: (view: LiveView) => void) {
    this.onChange = onChange;
  }

  /** "unavailable": no key, or switched off. The microphone is opened only once there is somebody to hear it. */
  async start(contextNow: () => HalvekContext): Promise<'unavailable' | undefined> {
    this.stop();
    const { signal } = (this.run = new AbortController());
    this.show({ state: 'connecting' });
    await this.ending; // or the end of the last one would be taken for the end of this one
    if (signal.aborted) return;
    signal.addEventListener(
      'abort',
      evu.halvek.onRealtimeEvent((event) => this.take(event)),
    );
    let context = contextNow();
    this.tellContext = () => {
      const now = contextNow();
      if (JSON.stringify(now) === JSON.stringify(context)) return;
      context = now;
      void evu.halvek.realtimeContext({ context }).catch(() => {}); // the conversation has just ended
    };
    try {
      await evu.halvek.realtimeStart({ context });
    } catch (error) {
      if (signal.aborted) return;
      const isNotSetUp = NOT_SET_UP.includes(ipcCode(error));
      this.end(isNotSetUp ? '' : ipcMessage(error));
      return isNotSetUp ? 'unavailable' : undefined;
    }
    const fail = () => {
      if (signal.aborted) return;
      this.stop();
      this.show({ error: currentText()('voice.micDenied') });
    };
    try {
      const { openCapture, openPlayback } = await import('./audio.ts');
      await findSound();
      const playback = (this.playback = openPlayback(chosenLoudspeaker(), signal));
      const micAnalyser = await openCapture(
        (chunk) => void evu.halvek.realtimeAudio(chunk).catch(() => {}),
        fail,
        signal,
      );
      if (!signal.aborted) this.show({ micAnalyser, playbackAnalyser: playback.analyser });
    } catch {
      fail();
    }
  }

  stop(): void {
    if (this.run) this.ending = evu.halvek.realtimeStop().catch(() => {});
    this.end('');
  }

  private take(event: HalvekRealtimeEvent) {
    if (event.type === 'audio') this.playback?.play(event.data);
    else if (event.type === 'interrupted') this.playback?.flush();
    else if (event.type === 'userTranscript') this.show({ userTranscript: event.text, assistantTranscript: '' });
    else if (event.type === 'assistantTranscript') this.show({ assistantTranscript: event.text });
    else if (event.state === 'stopped') this.end(this.view.error);
    else {
      const error = event.message ?? (event.state === 'error' ? currentText()('halvek.live.error') : '');
      this.show({ state: event.state, error });
      if (event.state === 'listening') this.tellContext(); // as they begin to speak
    }
  }

  private end(error: string) {
    this.run?.abort();
    this.run = null;
    this.playback = null;
    this.show({ ...notLive, error });
  }

  private show(change: Partial<LiveView>) {
    this.view = { ...this.view, ...change };
    this.onChange(this.view);
  }
}
