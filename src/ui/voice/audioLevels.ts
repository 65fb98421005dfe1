/** A sound source whose spectrum can be read. `close` lets go of it, and may be called again. */
export interface AnalyserHandle {
  analyser: AnalyserNode;
  close: () => void;
}

export const analyserOn = (source: AudioNode, context = source.context): AnalyserNode => {
  const analyser = context.createAnalyser();
  analyser.fftSize = 256;
  analyser.smoothingTimeConstant = 0.7;
  source.connect(analyser);
  return analyser;
};

/** Listens to a microphone without playing it. Null where that can't be done: the level is only an ornament. */
export const attachAnalyser = (stream: MediaStream): AnalyserHandle | null => {
  try {
    const context = new AudioContext();
    const source = context.createMediaStreamSource(stream);
    const analyser = analyserOn(source, context);
    context.resume().catch(() => {});
    const close = () => {
      if (context.state === 'closed') return;
      source.disconnect();
      context.close().catch(() => {});
    };
    return { analyser, close };
  } catch {
    return null;
  }
};

/** A spectrum as `bars` levels between 0 and 1. Voices leave its upper quarter empty. */
export const barLevels = (data: Uint8Array, bars: number): number[] => {
  const used = Math.max(1, Math.floor(data.length * 0.75));
  return Array.from({ length: Math.max(0, bars) }, (_, bar) => {
    const from = Math.floor((bar * used) / bars);
    const bins = data.subarray(from, Math.max(from + 1, Math.floor(((bar + 1) * used) / bars)));
    return bins.length === 0 ? 0 : bins.reduce((sum, bin) => sum + bin, 0) / bins.length / 255;
  });
};
