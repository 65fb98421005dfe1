import { ipcCode, ipcMessage } from '../kit/errors.ts';
import { currentText } from '../texts.ts';
import { toBase64 } from './attachments.ts';
import { type AnalyserHandle, attachAnalyser } from './audioLevels.ts';
import { useVoiceBackend } from './backend.ts';
import { openMicrophone } from './devices.ts';
import { record, stopTracks } from './recording.ts';

export interface DictationView {
  state: 'idle' | 'recording' | 'transcribing' | 'ready' | 'error';
  transcript: string;
  error: string;
  analyser: AnalyserNode | null;
  /** There is a recording that `retry` can turn into text. */
  isKept: boolean;
}
export const idle: DictationView = { state: 'idle', transcript: '', error: '', analyser: null, isKept: false };

/** The texts for the failures of the voice service that a person can do something about. */
export const VOICE_ERROR_I18N_KEY = {
  'voice/rate-limited': 'voice.errorRateLimited',
  'voice/too-large': 'voice.errorTooLarge',
  'voice/service-error': 'voice.errorServiceUnavailable',
} as const;

const errorText = (error: unknown): string => {
  const code = ipcCode(error);
  return Object.hasOwn(VOICE_ERROR_I18N_KEY, code)
    ? currentText()(VOICE_ERROR_I18N_KEY[code as keyof typeof VOICE_ERROR_I18N_KEY])
    : ipcMessage(error);
};

/**
 * One microphone recording that becomes text. Each start and reset begins a new `take`; what an earlier one still
 * brings is dropped.
 */
export class Dictation {
  view = idle;
  private take = {};
  private stream: MediaStream | null = null;
  private level: AnalyserHandle | null = null;
  private recorder: MediaRecorder | null = null;
  /** What was said and is no text yet. A start or reset throws it away. */
  recording: Blob | null = null;
  private readonly onChange: (dictation: Dictation) => void;

  constructor(onChange: (dictation: Dictation) => void) {
    this.onChange = onChange;
  }

  readonly start = async (): Promise<void> => {
    this.reset();
    if (useVoiceBackend.getState().hasBackend === false) return this.fail(currentText()('voice.noBackend'));
    const { take } = this;
    let stream: MediaStream;
    try {
      stream = await openMicrophone(true, () => take === this.take && this.stop());
    } catch {
      if (take === this.take) this.fail(currentText()('voice.micDenied'));
      return;
    }
    if (take !== this.take) {
      stopTracks(stream);
      return;
    }
    this.stream = stream;
    this.level = attachAnalyser(stream);
    try {
      this.recorder = record(stream, (recording) => {
        if (take !== this.take) return;
        this.release();
        void this.transcribe(recording);
      });
      this.show({ ...idle, state: 'recording', analyser: this.level?.analyser ?? null });
    } catch {
      this.fail(currentText()('voice.micDenied'));
    }
  };

  readonly stop = (): void => {
    if (this.recorder?.state !== 'recording') return;
    this.recorder.stop();
    this.recorder = null;
    this.show({ ...this.view, state: 'transcribing' });
  };

  readonly reset = (): void => {
    this.take = {};
    this.recording = null;
    this.release();
    this.show(idle);
  };

  /** Begins anew where there is no recording. */
  readonly retry = (): Promise<void> => (this.recording ? this.transcribe(this.recording) : this.start());

  readonly setError = (error: string): void => this.show({ ...this.view, error });

  async transcribe(recording: Blob): Promise<void> {
    const { take } = this;
    this.recording = recording;
    this.show({ ...this.view, state: 'transcribing', analyser: null }); // also when the microphone was unplugged
    try {
      const { text } = await evu.voice.transcribe(await toBase64(recording), recording.type || 'audio/webm');
      if (take !== this.take) return;
      this.recording = null;
      this.show({ ...idle, state: 'ready', transcript: text });
    } catch (error) {
      if (take === this.take) this.fail(errorText(error));
    }
  }

  private fail(error: string) {
    this.release();
    this.show({ ...idle, state: 'error', error, isKept: this.recording !== null });
  }

  private release() {
    if (this.recorder?.state === 'recording') this.recorder.stop();
    this.recorder = null;
    if (this.stream) stopTracks(this.stream);
    this.stream = null;
    this.level?.close();
    this.level = null;
  }

  private show(view: DictationView) {
    if (view === this.view) return;
    this.view = view;
    this.onChange(this);
  }
}
