import { toBase64 } from '../../voice/attachments.ts';
import { openMicrophone } from '../../voice/devices.ts';
import { record, stopTracks } from '../../voice/recording.ts';
import { TICK_MS, WAKE, WakeDecisions } from './decisions.ts';

const MIN_RECORDING_BYTES = 1000;
/** A sound server that starts anew needs about a second. */
const DEVICE_BACK_MS = 5000;

const holdsName = async (recording: Blob): Promise<boolean> =>
  recording.size >= MIN_RECORDING_BYTES &&
  WAKE.test((await evu.voice.transcribe(await toBase64(recording), recording.type || 'audio/webm', 'wake')).text);

/** Holds the microphone until the signal, and has the voice backend read each short burst of speech. */
export const listenForName = async (onWake: () => void, until: AbortSignal): Promise<void> => {
  if (until.aborted) return;
  const device = new AbortController();
  const signal = AbortSignal.any([until, device.signal]);
  // The app is silent while it listens. To take its own sound out of the recording would be 43 % of all the work.
  const stream = await openMicrophone({ echoCancellation: false }, () => {
    device.abort();
    setTimeout(() => listenForName(onWake, until).catch(() => {}), DEVICE_BACK_MS);
  });
  if (signal.aborted) return stopTracks(stream);
  signal.addEventListener('abort', () => stopTracks(stream)); // which also ends a recording

  // It plays nothing and is in no hurry, which halves its cost.
  const context = new AudioContext({ latencyHint: 'playback', sinkId: { type: 'none' } } as AudioContextOptions);
  const analyser = new AnalyserNode(context, { fftSize: 2048 });
  context.createMediaStreamSource(stream).connect(analyser);
  context.resume().catch(() => {});
  const wave = new Float32Array(analyser.fftSize);
  const decisions = new WakeDecisions();
  let burst: { recorder: MediaRecorder; recording: Promise<Blob> } | undefined;

  const send = async (recording: Promise<Blob>) => {
    const isMatch = await recording.then((whole) => !signal.aborted && holdsName(whole)).catch(() => false);
    decisions.answered(isMatch, performance.now());
    if (isMatch && !signal.aborted) onWake();
  };
  const tick = () => {
    analyser.getFloatTimeDomainData(wave);
    const level = Math.sqrt(wave.reduce((sum, sample) => sum + sample * sample, 0) / wave.length);
    const step = decisions.tick(level, performance.now());
    if (step === 'record') {
      const { promise, resolve } = Promise.withResolvers<Blob>();
      burst = { recorder: record(stream, resolve), recording: promise };
    } else if (step && burst) {
      burst.recorder.stop();
      if (step === 'send') void send(burst.recording);
    }
  };

  const timer = setInterval(tick, TICK_MS);
  for (const type of ['keydown', 'pointerdown']) {
    addEventListener(type, () => decisions.personActed(performance.now()), { capture: true, signal });
  }
  signal.addEventListener('abort', () => {
    clearInterval(timer);
    context.close().catch(() => {});
  });
};
