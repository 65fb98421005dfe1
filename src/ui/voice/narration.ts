import { MAX_VOICE_SYNTHESIZE_CHARS, type VoiceAnnouncement } from '@halvek/shared/ipc/records';
import { cutText } from '@halvek/shared/values';
import { useApp } from '../store/app.ts';
import { speak } from './playback.ts';

interface NarrationView {
  current: Line | null;
  analyser: AnalyserNode | null;
}
export const silent: NarrationView = { current: null, analyser: null };

type Line = Pick<VoiceAnnouncement, 'text'> & Partial<VoiceAnnouncement>;

export const chosenLoudspeaker = (): string => useApp.getState().settings?.audioOutputDeviceId ?? '';

/** Speaks lines one after the other. One that fails is skipped. */
export class Narration {
  private queue: Line[] = [];
  private run: AbortController | null = null;
  private readonly show: (view: NarrationView) => void;
  private readonly deviceId: () => string;

  constructor(show: (view: NarrationView) => void, deviceId = () => '') {
    this.show = show;
    this.deviceId = deviceId;
  }

  readonly say = (line: Line): void => {
    this.queue.push(line);
    if (!this.run) void this.drain((this.run = new AbortController()).signal);
  };

  readonly stop = (): void => {
    this.run?.abort();
    this.run = null;
    this.queue = [];
    this.show(silent);
  };

  private async drain(signal: AbortSignal) {
    while (this.queue.length > 0) {
      const current = this.queue.shift()!;
      const onAnalyser = (analyser: AnalyserNode | null) => this.show({ current, analyser });
      onAnalyser(null);
      const options = { missionId: current.missionId ?? undefined, deviceId: this.deviceId, signal, onAnalyser };
      await speak(cutText(current.text, MAX_VOICE_SYNTHESIZE_CHARS), options);
      if (signal.aborted) return;
    }
    this.stop();
  }
}
