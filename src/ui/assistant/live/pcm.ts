/** The live conversation's sound on the wire: 16-bit little-endian PCM, one channel, as base64. */
export const LIVE_SAMPLE_RATE = 24_000;
const LIVE_CHUNK_SAMPLES = 2400;

const scaleOf = (sample: number) => (sample < 0 ? 32_768 : 32_767);

/** Takes samples in batches of any size, and hands on each 100 ms of them. */
export const pcmChunker = (onChunk: (base64: string) => void) => {
  const chunk = new Int16Array(LIVE_CHUNK_SAMPLES);
  let filled = 0;
  return (samples: Float32Array): void => {
    for (const sample of samples) {
      chunk[filled++] = Math.round(Math.max(-1, Math.min(1, sample)) * scaleOf(sample));
      if (filled < LIVE_CHUNK_SAMPLES) continue;
      filled = 0;
      onChunk(btoa(String.fromCharCode(...new Uint8Array(chunk.buffer))));
    }
  };
};

/** No samples for a text that is not base64. */
export const base64ToFloat32 = (base64: string): Float32Array<ArrayBuffer> => {
  try {
    const bytes = Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0));
    return Float32Array.from(new Int16Array(bytes.buffer, 0, bytes.length >> 1), (sample) => sample / scaleOf(sample));
  } catch {
    return new Float32Array();
  }
};
