/** The microphone and the loudspeaker of a live conversation, both until its signal. */
import { applySink } from '../../settings/voice/audioOutput.ts';
import { analyserOn } from '../../voice/audioLevels.ts';
import { openMicrophone } from '../../voice/devices.ts';
import { stopTracks } from '../../voice/recording.ts';
import { base64ToFloat32, LIVE_SAMPLE_RATE, pcmChunker } from './pcm.ts';

const openContext = (signal: AbortSignal) => {
  signal.throwIfAborted();
  const context = new AudioContext({ sampleRate: LIVE_SAMPLE_RATE });
  signal.addEventListener('abort', () => void context.close().catch(() => {}));
  context.resume().catch(() => {});
  return context;
};

export const openCapture = async (
  onChunk: (base64: string) => void,
  onLost: () => void,
  signal: AbortSignal,
): Promise<AnalyserNode> => {
  const audio = { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true };
  const stream = await openMicrophone(audio, onLost);
  if (signal.aborted) stopTracks(stream);
  signal.addEventListener('abort', () => stopTracks(stream));
  const context = openContext(signal);
  await context.audioWorklet.addModule('captureWorklet.js');
  const node = new AudioWorkletNode(context, 'evu-halvek-capture', { numberOfOutputs: 0 });
  const take = pcmChunker(onChunk);
  node.port.onmessage = ({ data }: MessageEvent<Float32Array>) => take(data);
  const source = context.createMediaStreamSource(stream);
  source.connect(node);
  return analyserOn(source);
};

export const openPlayback = (deviceId: string, signal: AbortSignal) => {
  const context = openContext(signal);
  void applySink(context, deviceId);
  const output = context.createGain();
  output.connect(context.destination);
  const queued = new Set<AudioBufferSourceNode>();
  let next = 0;
  return {
    analyser: analyserOn(output),
    /** Right after what is queued, or at once. */
    play(base64: string) {
      const samples = base64ToFloat32(base64);
      if (samples.length === 0) return;
      const buffer = context.createBuffer(1, samples.length, LIVE_SAMPLE_RATE);
      buffer.copyToChannel(samples, 0);
      const source = new AudioBufferSourceNode(context, { buffer });
      source.connect(output);
      source.onended = () => queued.delete(source);
      queued.add(source);
      const start = Math.max(context.currentTime, next);
      source.start(start);
      next = start + buffer.duration;
    },
    flush() {
      for (const source of queued) source.stop();
      next = 0;
    },
  };
};
export type Playback = ReturnType<typeof openPlayback>;
